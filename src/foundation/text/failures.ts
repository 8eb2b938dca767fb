/** The system's code of a failure ("ENOENT", "EACCES"), or undefined when it carries none. */
export function errorCode(failure: unknown): string | undefined {
  const code = failure instanceof Error && 'code' in failure ? failure.code : undefined;
  return typeof code === 'string' ? code : undefined;
}

/** All that is told of a failure nobody expected: its message may name paths or secrets. */
export function failureClass(failure: unknown): string {
  return failure instanceof Error ? failure.name || failure.constructor.name || 'error' : 'error';
}

/** The failure's own words, for a log of our own steps; `otherwise` stands in for what is thrown without any. */
export function failureMessage(failure: unknown, otherwise = 'error'): string {
  return failure instanceof Error ? failure.message : otherwise;
}
