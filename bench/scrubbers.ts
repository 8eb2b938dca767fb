// How long each scrubber takes for 64 KB of a text made to slow it down. Run it with:
// npx esbuild bench/scrubbers.ts --bundle --platform=node --format=esm | node --input-type=module -
import { scrubSentryLog } from '../src/foundation/redaction/crash-report-scrubbers.ts';
import { scrubEventText } from '../src/foundation/redaction/deep-scrubbing.ts';
import { redactAddresses } from '../src/foundation/redaction/email-addresses.ts';
import { redactHomePaths } from '../src/foundation/redaction/home-paths.ts';
import { scrubSensitiveKeyedText } from '../src/foundation/redaction/keyed-text.ts';
import { redactDiagnostic } from '../src/foundation/redaction/redact-diagnostic.ts';
import { isSecretShapedName } from '../src/foundation/redaction/secret-shaped-name.ts';
import { scrubSensitiveUrl, urlIsSensitive } from '../src/foundation/redaction/url-scrubbing.ts';
import { logLine } from '../src/main/log.ts';

const TEXT_LENGTH = 64 * 1024;
/**
 * Work that grows with the square of the length shows here: scanning to the end from each of
 * 65,536 characters takes about two billion steps, far more than 100 ms allow.
 */
const LIMIT_MS = 100;

const scrubbers: Record<string, (text: string) => unknown> = {
  redactDiagnostic,
  logLine: text => logLine('', text),
  redactHomePaths,
  redactAddresses,
  scrubSensitiveUrl,
  urlIsSensitive,
  scrubSensitiveKeyedText,
  scrubEventText,
  scrubSentryLog: text => scrubSentryLog({ message: text }),
  isSecretShapedName,
};

const repeated = [
  ...['a-', 'a.', '@', 'a@', '%25', '?', 'token=[', ' ', 'a', '%', '%2525', 'a%40', '1.'],
  ...['://', 'a://', 'https://a@', 'https://a/?', '.,', '/home/', "'/home/a b", '//a', 'C:\\Users\\a '],
  ...['bearer ', 'bearer\t-', 'token ', 'token="', "sid:'\\", 'eyJ', 'sk-', 'a_a-'],
  ...['?lv_', '&lv_%3d', '?code ', '/book/', '/book/change', '=?', 'a=b&', '%3f', '%3d'],
  ...[
    '"value":',
    '"value":x',
    '"value":{',
    '"value":"\\',
    '\\"value\\":\\"',
    '"value":\\"\\\\',
    '[ "',
    '{"a":[',
  ],
  ...['token:{', 'a.token', '"name":"token",'],
];
/**
 * repeat drops the fraction: a unit of three characters comes 21,845 times, which makes 65,535
 * characters.
 */
const texts = new Map(repeated.map(unit => [unit, unit.repeat(TEXT_LENGTH / unit.length)]));
const half = TEXT_LENGTH / 2;
// One percent sign with 100 times 25 behind it: each decoding turns %25 into % and leaves a new
// %25, so a scrubber that decodes until nothing changes goes through many rounds on a long text.
texts.set('%2525…25 and a@', `%${'25'.repeat(100)}${'a@'.repeat(half)}`);
texts.set('%2525…25 and a', `%${'25'.repeat(100)}${'a'.repeat(TEXT_LENGTH)}`);
texts.set('%2525…25 and a=b&', `%${'25'.repeat(100)}${'a=b&'.repeat(half / 2)}`);
// The divisors are the lengths of the units, so each half fills about 32 KB: 9 characters here, 19
// in the next text.
texts.set('"value":x and blanks', `${'"value":x'.repeat(half / 9)},${' '.repeat(half)}`);
texts.set(
  '"value":{ in one another and line breaks',
  '{"value":\\"value\\":'.repeat(half / 19) + '\n'.repeat(half),
);
// The blank ends a run that began long before, so a pattern that needs something else there fails
// only at the very end.
texts.set('?lv_ and a blank', `a+b?${'?lv_'.repeat(half / 2)} `);

let slowest = 0;
for (const [name, scrub] of Object.entries(scrubbers)) {
  // Not timed: the first use pays for compiling the patterns.
  scrub('warm up https://a.example/?token=a%20b jane@a.example');
  const times = [...texts].map(([unit, text]) => ({ unit, ms: timeOf(() => scrub(text)) }));
  times.sort((a, b) => b.ms - a.ms);
  // Taken after the sort, so the first entry is the worst text; the maximum over all scrubbers
  // decides the exit code.
  slowest = Math.max(slowest, times[0]?.ms ?? 0);
  const shown = times.slice(0, 3).map(({ unit, ms }) => `${ms.toFixed(1)} ms ${JSON.stringify(unit)}`);
  console.log(`${name.padEnd(24)} ${shown.join('   ')}`);
}
if (slowest > LIMIT_MS) {
  console.log(`Slower than ${LIMIT_MS} ms.`);
  process.exitCode = 1;
}

/** The best of three, so that a busy machine does not count. */
function timeOf(run: () => void): number {
  const times = [1, 2, 3].map(() => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return Math.min(...times);
}
