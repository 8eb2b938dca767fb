/*
 * Hides secrets and personal data in what a crash reporter is about to send: events, breadcrumbs
 * and log records. Each entry point copies the record it gets, replaces the fields it knows and
 * leaves the others as they are; a value that is no record is returned unchanged. Whether a route
 * is sensitive is judged on the unscrubbed values, and that answer then decides whether bodies are
 * hidden as well. Free-form values go through the shared deep walk, while addresses, queries and
 * headers have rules of their own.
 */
import { isRecord } from '../text/value-guards.ts';
import {
  copiesCarrySensitiveRoute,
  type DeepScrub,
  entryName,
  entryValue,
  logKeyIsSensitive,
  scrubDeepValue,
  scrubEventText,
  scrubLogString,
  withEntryValue,
} from './deep-scrubbing.ts';
import { messageMatchesSensitiveKey } from './keyed-text.ts';
import { SENSITIVE_DATA_KEYS, SENSITIVE_HEADER_NAMES } from './keyed-text-patterns.ts';
import { REDACTED } from './redacted.ts';
import {
  isQueryAttributeKey,
  OWN_URL_ATTRIBUTE_KEYS,
  queryCarrierIsSensitive,
  requestIsSensitive,
  scrubQueryString,
  scrubStringValues,
  scrubUrlAttributes,
  scrubUrlBearingData,
  urlCarrierIsSensitive,
} from './url-bearing-data.ts';
import { scrubSensitiveUrl } from './url-scrubbing.ts';

type Fields = Record<string, unknown>;

/** The crash reporter's last look at an error event or a transaction: a scrubbed copy, never nothing. */
export function scrubSentryEvent<T>(event: T, _hint?: unknown): T | Fields {
  if (!isRecord(event)) return event;
  // The copy is shallow, so nested records are still the caller's. The steps below must replace
  // them and never write into them.
  const copy: Fields = { ...event };
  const { request, transaction, exception, message, logentry, spans, contexts, breadcrumbs } = copy;
  if (isRecord(request)) copy.request = scrubRequest(request);
  if (typeof transaction === 'string') copy.transaction = scrubSensitiveUrl(transaction);
  if (exception !== undefined) copy.exception = scrubExceptionValues(exception);
  if (typeof message === 'string') copy.message = scrubEventText(message);
  if (isRecord(logentry)) copy.logentry = scrubLogEntry(logentry);
  if (Array.isArray(spans)) copy.spans = spans.map(scrubSpan);
  // Only the trace context is scrubbed; the other contexts are passed on by reference.
  if (isRecord(contexts) && isRecord(contexts.trace)) {
    copy.contexts = { ...contexts, trace: withScrubbedData(contexts.trace) };
  }
  // Breadcrumbs may be a bare list or a record that holds the list under values; the shape is
  // kept.
  if (Array.isArray(breadcrumbs)) copy.breadcrumbs = scrubBreadcrumbs(breadcrumbs);
  else if (isRecord(breadcrumbs) && Array.isArray(breadcrumbs.values)) {
    copy.breadcrumbs = { ...breadcrumbs, values: scrubBreadcrumbs(breadcrumbs.values) };
  }
  return copy;
}

function scrubRequest(request: Fields): Fields {
  const copy = { ...request };
  if ('headers' in copy) copy.headers = scrubHeaders(copy.headers);
  if ('query_string' in copy) copy.query_string = scrubQueryString(copy.query_string);
  if (typeof copy.url === 'string') copy.url = scrubSensitiveUrl(copy.url);
  // The original request is asked, not the copy, whose address and query are already scrubbed and
  // may no longer show what makes it sensitive. The body is marked hidden even if none was sent.
  if (requestIsSensitive(request)) {
    copy.data = REDACTED;
    delete copy.cookies;
  }
  return copy;
}

export function scrubExceptionValues(exception: unknown): unknown {
  if (!isRecord(exception) || !Array.isArray(exception.values)) return exception;
  // Only the text of each exception is rewritten. Type and stack trace stay, and so does an entry
  // of another form, which keeps the list's order and length.
  const values = exception.values.map((entry: unknown) =>
    isRecord(entry) && typeof entry.value === 'string'
      ? { ...entry, value: scrubEventText(entry.value) }
      : entry,
  );
  return { ...exception, values };
}

function scrubLogEntry(entry: Fields): Fields {
  const copy = { ...entry };
  if (typeof copy.message === 'string') copy.message = scrubEventText(copy.message);
  if (Array.isArray(copy.params)) {
    // Parameters can be nested records, so they take the deep walk with the event's text rules:
    // '/home/jane/x' loses the name and { secret: 1 } its value. The empty map belongs to this one
    // walk and resolves cycles.
    copy.params = scrubDeepValue(copy.params, new Map(), {
      scrubString: scrubEventText,
      redactKey: logKeyIsSensitive(),
    });
  }
  return copy;
}

function scrubSpan(span: unknown): unknown {
  if (!isRecord(span)) return span;
  const copy = withScrubbedData(span);
  if (typeof copy.description === 'string') copy.description = scrubSensitiveUrl(copy.description);
  return copy;
}

function withScrubbedData(record: Fields): Fields {
  // Both branches return a new record, which lets scrubSpan assign the description without
  // touching the caller's span.
  return 'data' in record ? { ...record, data: scrubUrlBearingData(record.data) } : { ...record };
}

// ── Headers ─────────────────────────────────────────────────────────────────────────────────────────────

/** Headers as a record or as a list of entries. */
export function scrubHeaders(headers: unknown): unknown {
  if (Array.isArray(headers)) {
    return headers.map((entry: unknown) => {
      const name = entryName(entry);
      // The entry is rebuilt in its own shape, pair or record, so the list can still be read as
      // before.
      return name === null ? entry : withEntryValue(entry, scrubHeaderValue(name, entryValue(entry)));
    });
  }
  if (!isRecord(headers)) return headers;
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, scrubHeaderValue(name, value)]),
  );
}

function scrubHeaderValue(name: string, value: unknown): unknown {
  // Header names ignore case, so AUTHORIZATION and Authorization must meet the same rule. A
  // referrer is worth keeping and only has its address scrubbed.
  const header = name.toLowerCase();
  if (SENSITIVE_HEADER_NAMES.includes(header)) return REDACTED;
  return header === 'referer' || header === 'referrer' ? scrubStringValues(value, scrubSensitiveUrl) : value;
}

// ── Breadcrumbs ─────────────────────────────────────────────────────────────────────────────────────────

function scrubBreadcrumbs(breadcrumbs: readonly unknown[]): unknown[] {
  // Only null and undefined are dropped; a text or number in the list is kept.
  return breadcrumbs.map(breadcrumb => scrubBreadcrumb(breadcrumb)).filter(breadcrumb => breadcrumb != null);
}

export function scrubBreadcrumb<T>(breadcrumb: T, _hint?: unknown): T | Fields {
  if (!isRecord(breadcrumb)) return breadcrumb;
  const copy: Fields = { ...breadcrumb };
  const { message, data } = copy;
  const consoleArguments = isRecord(data) && Array.isArray(data.arguments) ? data.arguments : [];
  // Message and console arguments are judged together, before anything is scrubbed. In ['POST
  // /v1/messages', { body: 'b' }] the first argument is what gets the second one's body hidden.
  const routeIsSensitive = copiesCarrySensitiveRoute([message, ...consoleArguments]);
  if (typeof message === 'string') copy.message = scrubLogString(message, routeIsSensitive);
  if (isRecord(data)) copy.data = scrubBreadcrumbData(data, routeIsSensitive);
  return copy;
}

function scrubBreadcrumbData(data: Fields, routeIsSensitive: boolean): Fields {
  const copy = scrubUrlAttributes(data);
  if ('headers' in copy) copy.headers = scrubHeaders(copy.headers);
  for (const end of ['from', 'to']) {
    if (end in copy) copy[end] = scrubStringValues(copy[end], scrubSensitiveUrl);
  }
  // This reads data rather than the copy, since scrubbed addresses may have lost the telling part.
  // One sensitive attribute is enough, and a single hidden body then replaces both the request's
  // and the response's.
  if (Object.entries(data).some(namesSensitiveRequest)) {
    delete copy.request_body;
    delete copy.response_body;
    copy.body = REDACTED;
  }
  if (Array.isArray(copy.arguments)) {
    copy.arguments = scrubDeepValue(copy.arguments, new Map(), logCopyScrub(routeIsSensitive));
  }
  // Coming last, this overrides whatever the steps above left under these keys. It only replaces
  // keys that are present, so the report gains no fields.
  for (const key of SENSITIVE_DATA_KEYS) {
    if (key in copy) copy[key] = REDACTED;
  }
  return copy;
}

function namesSensitiveRequest([key, value]: [string, unknown]): boolean {
  // An address attribute is decided by its address alone; the query test applies to other keys.
  if (OWN_URL_ATTRIBUTE_KEYS.has(key)) return urlCarrierIsSensitive(value);
  return isQueryAttributeKey(key) && queryCarrierIsSensitive(value);
}

// ── Log records ─────────────────────────────────────────────────────────────────────────────────────────

export function scrubSentryLog<T>(log: T): T | Fields {
  if (!isRecord(log)) return log;
  const copy: Fields = { ...log };
  const text = messageText(copy.message);
  // Attributes and message share one answer, so a sensitive route in either hides the bodies in
  // both. It has to be found before the lines below replace them.
  const routeIsSensitive = copiesCarrySensitiveRoute([copy.attributes, text]);
  // What was filled into a message that names a secret may be that secret.
  const hidesParameters = text !== null && messageMatchesSensitiveKey(text, routeIsSensitive);
  if (text !== null) copy.message = scrubLogString(text, routeIsSensitive);
  if (isRecord(copy.attributes)) {
    // The extra test adds the parameter keys to the usual sensitive ones. For 'got token: abc' it
    // hides the parameter 'abc', which no key rule would catch.
    const scrub = logCopyScrub(routeIsSensitive, key => hidesParameters && isMessageParameterKey(key));
    copy.attributes = scrubDeepValue(copy.attributes, new Map(), scrub);
  }
  return copy;
}

function messageText(message: unknown): string | null {
  if (typeof message === 'string') return message;
  // Such a message is an object, and turning it into a string gives the filled-in text that the
  // scrubbers need.
  return isParameterizedMessage(message) ? String(message) : null;
}

function isParameterizedMessage(message: unknown): boolean {
  return message instanceof String || (isRecord(message) && '__sentry_template_string__' in message);
}

function isMessageParameterKey(key: string): boolean {
  // The prefix covers numbered keys such as 'sentry.message.parameter.0'.
  return key.toLowerCase().startsWith('sentry.message.parameter');
}

function logCopyScrub(routeIsSensitive: boolean, hidesKey?: (key: string) => boolean): DeepScrub {
  // Created once per walk, because it remembers for each record whether it carries a sensitive
  // route. Made anew for each key, it would search a record with thousands of bodies thousands of
  // times.
  const keyIsSensitive = logKeyIsSensitive(routeIsSensitive);
  return {
    scrubString: text => scrubLogString(text, routeIsSensitive),
    // Without an extra test the optional call gives undefined, and the comparison turns that into
    // false.
    redactKey: (key, record) => keyIsSensitive(key, record) || hidesKey?.(key) === true,
  };
}
