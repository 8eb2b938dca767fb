/*
 * Checks the settings files group from both sides: what it sends for a page's arguments and what
 * it returns for an answer. In between, `jsonValue` is tested alone, since sections pass through
 * it in both directions.
 */
import { describe, expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import {
  jsonValue,
  MAX_SECTION_JSON_CHARS,
  SETTINGS_FILES_UNAVAILABLE,
  SETTINGS_SECTION_TOO_LARGE,
} from './contract.ts';
import { createSettingsFilesGroup } from './group.ts';

const prefix = 'corvanta:settings-files:';

describe('what the page asks', () => {
  test('a read and a write send their rebuilt values alone', async () => {
    const { transport, sent } = recordedTransport({ [`${prefix}write`]: { ok: true, extra: 1 } });
    const group = createSettingsFilesGroup(transport);
    const value = { PATH: { set: true } };
    // The tab in the root is deliberate: control characters other than the null character are
    // allowed in folder names.
    expect(await group.write('project', '/p\tq', 'env', value)).toEqual({ ok: true });
    expect(await group.write('person', '/ignored', 'hooks', null)).toEqual({ ok: true });
    await group.read('project-local', '/p');
    expect(sent).toEqual([
      [`${prefix}write`, 'project', '/p\tq', 'env', value],
      [`${prefix}write`, 'person', null, 'hooks', null],
      [`${prefix}read`, 'project-local', '/p'],
    ]);
    // Equal but not the same object: what crosses is a copy, so later changes by the page cannot
    // reach it.
    expect(sent[0]?.[4]).not.toBe(value);
  });

  // Each row spoils one argument of an otherwise valid write.
  test.each<[string, unknown[]]>([
    ['an unknown target', ['home', '/p', 'env', {}]],
    ['a folder target without a root', ['project', undefined, 'env', {}]],
    ['a root with a null character', ['project', '/p\0', 'env', {}]],
    ['an unknown section', ['person', null, '$schema', {}]],
    ['no value', ['person', null, 'env', undefined]],
  ])('%s is refused and never sent', async (_, [target, root, section, value]) => {
    const { transport, sent } = recordedTransport();
    const answer = await createSettingsFilesGroup(transport).write(target, root, section, value);
    expect(answer).toEqual(SETTINGS_FILES_UNAVAILABLE);
    expect(sent).toEqual([]);
  });
});

describe('a section value is a copy of plain data', () => {
  const cycle: { self?: unknown } = {};
  cycle.self = cycle;

  // A function has no JSON text, while NaN and the `toJSON` object serialize to null without being
  // null, which would delete a section. The last row is one unit short of the limit, but its two
  // quotes bring the JSON text to 262,145, one over.
  test.each<[string, unknown]>([
    ['a cycle', cycle],
    [
      'a getter that throws',
      {
        get a() {
          throw new Error('read');
        },
      },
    ],
    ['a function', () => 1],
    ['something that serializes to null', Number.NaN],
    ['a value that says it is null', { toJSON: () => null }],
    ['ten million characters', 'x'.repeat(10_000_000)],
    ['one character too many', 'x'.repeat(MAX_SECTION_JSON_CHARS - 1)],
  ])('%s is refused', (_, value) => {
    expect(jsonValue(value)).toBeUndefined();
  });

  test('half characters and prototype members do not cross', () => {
    // After parsing, `c` holds a lone surrogate, then a real backslash followed by the letters
    // ud800, then a whole emoji. Only the first may be replaced; the backslash is written as a
    // pair in JSON, and the pattern consumes that pair before it can be taken for an escape.
    // `JSON.parse` makes `__proto__` an ordinary own member, so it does reach the copy step.
    const given = JSON.parse('{"a":{"__proto__":{"b":1},"c":"\\ud800x \\\\ud800 😀"},"\\udfff":2}');
    const rebuilt = jsonValue(given);
    expect(rebuilt).toEqual({ a: { c: '\ufffdx \\ud800 😀' }, '\ufffd': 2 });
    expect(JSON.stringify(rebuilt)).not.toContain('__proto__');
    // The longest text that passes: 262,142 units and two quotes make exactly 262,144.
    expect(jsonValue('x'.repeat(MAX_SECTION_JSON_CHARS - 2))).toHaveLength(MAX_SECTION_JSON_CHARS - 2);
  });
});

describe('what the page is answered', () => {
  async function read(value: unknown) {
    const { transport } = recordedTransport({ [`${prefix}read`]: value });
    return createSettingsFilesGroup(transport).read('person', null);
  }

  // The refusal of 2001 units is cut to 2000. The null `hooks` and the unknown `other` vanish,
  // while an oversized `env` turns the whole answer into a refusal.
  test.each<[string, unknown, unknown]>([
    ['nothing', null, SETTINGS_FILES_UNAVAILABLE],
    ['a refusal without words', { ok: false, error: '' }, SETTINGS_FILES_UNAVAILABLE],
    ['a long refusal', { ok: false, error: 'x'.repeat(2001) }, { ok: false, error: 'x'.repeat(2000) }],
    [
      'sections known and unknown',
      { ok: true, shownAs: '~/.larkpin/settings.json', sections: { env: { A: 'b' }, hooks: null, other: 1 } },
      { ok: true, shownAs: '~/.larkpin/settings.json', sections: { env: { A: 'b' } } },
    ],
    [
      'a section too large',
      { ok: true, shownAs: 'x', sections: { env: 'x'.repeat(MAX_SECTION_JSON_CHARS) } },
      { ok: false, error: SETTINGS_SECTION_TOO_LARGE },
    ],
  ])('%s', async (_, value, answer) => {
    expect(await read(value)).toEqual(answer);
  });

  test('only well-formed folders are listed, and none when the request fails', async () => {
    // Only the first entry is complete: the others have an empty root, no name, or are no record
    // at all.
    const folders = [{ root: '/p', name: 'p', secret: 1 }, { root: '', name: 'q' }, { root: '/r' }, null];
    const { transport } = recordedTransport({ [`${prefix}folders`]: folders });
    expect(await createSettingsFilesGroup(transport).folders()).toEqual([{ root: '/p', name: 'p' }]);
    // This transport has no answer prepared, and the page still gets a list, an empty one.
    expect(await createSettingsFilesGroup(recordedTransport().transport).folders()).toEqual([]);
  });
});
