const NO_REASON = 'The startup step failed without reporting a reason.';

/** One line for any thrown value. It may hold anything: redact it before it is written or shown. */
export function describeUnknownError(error: unknown): string {
  if (!isError(error)) return tellingText(() => error) || NO_REASON;
  const name = tellingText(() => error.name) || 'Error';
  return `${name}: ${tellingText(() => error.message) || NO_REASON}`;
}

/** The stack where there is one, for the log of a start that failed. */
export function describeStartupDiagnostic(error: unknown): string {
  return (isError(error) && tellingText(() => error.stack)) || describeUnknownError(error);
}

function isError(value: unknown): value is Error {
  try {
    return value instanceof Error || Object.prototype.toString.call(value) === '[object Error]';
  } catch {
    return false;
  }
}

/** Empty when the value says nothing or cannot be read: thrown values may carry getters that throw. */
function tellingText(read: () => unknown): string {
  try {
    const text = String(read()).trim();
    return text === 'undefined' || text === 'null' ? '' : text;
  } catch {
    return '';
  }
}
