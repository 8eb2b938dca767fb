/*
 * Checks the files group from the page's side, together with the path, branch and session rules it
 * relies on. Each test builds its own group over a recorded transport, which answers by channel,
 * keeps what was sent and can push messages as the main process would. Request tests compare the
 * recorded messages, answer tests feed raw values in and compare what the page gets, and question
 * tests follow registrations from their start to their end. A channel without a recorded answer
 * makes its request fail, which the failure tests use.
 */
import { describe, expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import { FILES_CHANNELS, GENERIC_FAILURE, isShowableBranch, isSubAgentSessionOf } from './contract.ts';
import { createFilesGroup } from './group.ts';
import { isOpenableInDefaultApp } from './requests.ts';
import { folderMountNames, folderMountPath, folderPathOf, primaryFolderPath } from './workspace-paths.ts';

/**
 * 32 lowercase hex characters, the form shared by grant ids, question ids and remembered
 * conversation ids, so one value serves for all three.
 */
const id = 'ab'.repeat(16);
const other = 'cd'.repeat(16);
const LIST = 'desktop_list_directory';
const SEARCH = 'desktop_search_files';

type Files = ReturnType<typeof createFilesGroup>;
type Call = (files: Files) => Promise<unknown>;

describe('what the page asks', () => {
  // Each row gives a title, the call, and the expected message as a key of `FILES_CHANNELS`
  // followed by its values. A lone surrogate in a search pattern is sent as the replacement
  // character, and an empty path is left out. A broken token is sent as null with the principal
  // kept, while a broken principal takes the token with it.
  test.each<[string, Call, unknown[]]>([
    ['a grant', f => f.requestGrant('s1'), ['requestGrant', 's1', false, false]],
    [
      'a separate copy, flags only when exactly true',
      f => f.requestGrant('s1', { filesOnly: 'yes', separateCopy: true }),
      ['requestGrant', 's1', false, true],
    ],
    ['the folder of another conversation', f => f.copyGrant('s1', 's2'), ['copyGrant', 's1', 's2']],
    ['the end of one', f => f.endConversation('s1'), ['endConversation', 's1']],
    ['the end of all', f => f.endConversation(null), ['endConversation', null]],
    [
      'a listing, known arguments alone',
      f => f.call('s1', id, LIST, { path: 'a', pattern: '*', extra: 1 }),
      ['call', { sessionId: 's1', grantId: id, name: LIST, args: { path: 'a' } }],
    ],
    [
      'a listing whose arguments are a list',
      f => f.call('s1', id, LIST, ['a']),
      ['call', { sessionId: 's1', grantId: id, name: LIST, args: {} }],
    ],
    [
      'a search with half a character',
      f => f.call('s1', id, SEARCH, { pattern: '*\ud83d', path: '', excludePatterns: ['*.tmp'] }),
      [
        'call',
        {
          sessionId: 's1',
          grantId: id,
          name: SEARCH,
          args: { pattern: '*\ufffd', excludePatterns: ['*.tmp'] },
        },
      ],
    ],
    ['a document', f => f.openInDefaultApp('s1', 'a/Plan.DOCX'), ['openInDefaultApp', 's1', 'a/Plan.DOCX']],
    ['a sign-in', f => f.setPrincipal('1:2:3', 'token.a-b'), ['setPrincipal', '1:2:3', 'token.a-b']],
    ['a sign-in with a broken token', f => f.setPrincipal('1:2:3', 'a b'), ['setPrincipal', '1:2:3', null]],
    [
      'a broken sign-in takes no token along',
      f => f.setPrincipal('1 2', 'token'),
      ['setPrincipal', null, null],
    ],
  ])('%s', async (_, call, [key, ...values]) => {
    const channel = FILES_CHANNELS[key as keyof typeof FILES_CHANNELS];
    // Null is recorded as the answer only so that the request doesn't fail; the test looks at what
    // was sent.
    const { transport, sent } = recordedTransport({ [channel]: null });
    await call(createFilesGroup(transport));
    // Compares the whole list, so an extra message would fail the test too.
    expect(sent).toEqual([[channel, ...values]]);
  });

  const invalid = (error: string) => ({ ok: false, code: 'INVALID_ARGUMENTS', error });
  // The third member is what the caller gets: null, nothing, or a refusal in words. A missing
  // grant id has its own code, NO_GRANT, while a malformed one is an invalid argument. In the
  // search row both pattern and path are bad, and the refusal names the pattern. 33 exclusions are
  // one more than the limit.
  test.each<[string, Call, unknown]>([
    ['a grant for a path', f => f.requestGrant('../s1'), null],
    ['a copy to itself under no id', f => f.copyGrant('s1', undefined), null],
    ['the end of a sub-agent', f => f.endConversation('s1~a'), undefined],
    ['an answer with a strange option', f => f.answerFolderQuestion(id, 'Allow'), undefined],
    [
      'a call without a conversation',
      f => f.call(null, id, LIST, {}),
      invalid('That conversation id is not valid.'),
    ],
    [
      'a call with half a grant id',
      f => f.call('s1', id.slice(1), LIST, {}),
      invalid('That folder id is not valid.'),
    ],
    [
      'a call without a grant',
      f => f.call('s1', null, LIST, {}),
      { ok: false, code: 'NO_GRANT', error: 'Choose one of the folders you granted for this conversation.' },
    ],
    [
      'a tool that only main has',
      f => f.call('s1', id, 'desktop_write_file', {}),
      { ok: false, code: 'UNKNOWN_TOOL', error: 'That is not a local-file tool this app offers.' },
    ],
    [
      'a search without a pattern or a good path',
      f => f.call('s1', id, SEARCH, { pattern: '', path: 'a\0' }),
      invalid('pattern must be a short glob pattern, for example **/*.pdf.'),
    ],
    [
      'a path with a line break',
      f => f.call('s1', id, LIST, { path: 'a\nb' }),
      invalid('The path must be a short text path inside the granted folder.'),
    ],
    [
      'too many exclusions',
      f => f.call('s1', id, SEARCH, { pattern: '*', excludePatterns: Array(33).fill('a') }),
      invalid('excludePatterns must be a short list of short glob patterns.'),
    ],
    ['a program', f => f.openInDefaultApp('s1', 'run.exe'), invalid('That file cannot be opened here.')],
  ])('%s is refused and never sent', async (_, call, answer) => {
    // Nothing is recorded here, so each answer must come from the group's own checks.
    const { transport, sent } = recordedTransport();
    expect(await call(createFilesGroup(transport))).toEqual(answer);
    expect(sent).toEqual([]);
  });

  test('a failed request answers in words where the page cannot do with less', async () => {
    const files = createFilesGroup(recordedTransport().transport);
    expect(await files.call('s1', id, LIST, {})).toEqual(GENERIC_FAILURE);
    expect(await files.openInDefaultApp('s1', 'a.docx')).toEqual({
      ok: false,
      code: 'HOST_UNAVAILABLE',
      error: 'The desktop app did not answer. Try again.',
    });
    expect(await files.conversationFolders()).toEqual({});
    // `getGrants` has no substitute answer: its failure stays a rejection, unlike the three calls
    // above.
    await expect(files.getGrants()).rejects.toThrow();
  });
});

describe('what the page is answered', () => {
  test('a window sees only well-formed grants', async () => {
    const grant = { id, sessionId: 's1', name: 'Notes', mode: 'read' };
    // The first three grants are usable and differ in branch and flags. The others fail on mode,
    // on an uppercase id and on being null.
    const { transport } = recordedTransport({
      [FILES_CHANNELS.getGrants]: {
        ready: true,
        multiFolder: true,
        grants: [
          { ...grant, root: '/home/ada/Notes', branch: 'main', detached: true, filesOnly: 1 },
          { ...grant, branch: 'two words', detached: true },
          { ...grant, branch: 'two words' },
          { ...grant, mode: 'write' },
          { ...grant, id: 'AB'.repeat(16) },
          null,
        ],
      },
    });
    // `root` is gone and `filesOnly: 1` is not true, so neither appears. 'main' hides `detached`
    // in the first grant; 'two words' can't be a branch, so the second shows `detached` and the
    // third shows neither.
    expect(await createFilesGroup(transport).getGrants()).toEqual({
      ready: true,
      multiFolder: true,
      grants: [{ ...grant, branch: 'main' }, { ...grant, detached: true }, grant],
    });
  });

  // Each row gives a title, the raw answer and the result for the page. Unusable content blocks
  // disappear one by one, but a resource with a bad mimeType loses only that member.
  test.each<[string, unknown, unknown]>([
    ['nothing', undefined, GENERIC_FAILURE],
    ['neither yes nor no', { ok: 1, content: [] }, GENERIC_FAILURE],
    ['a carried-out request without content', { ok: true }, { ok: true, content: [] }],
    [
      'an unknown refusal',
      { ok: false, code: 'EXPLODED', error: 'It did.' },
      { ok: false, code: 'TOOL_ERROR', error: 'It did.' },
    ],
    [
      'content of every kind, good and bad',
      {
        ok: true,
        content: [
          { type: 'text', text: 'a', extra: 1 },
          { type: 'text' },
          { type: 'image', data: 'AA==', mimeType: 'image/png' },
          { type: 'audio', data: 'AA==' },
          { type: 'resource', resource: { uri: 'file-grant:a', blob: 'AA==', mimeType: 3 } },
          { type: 'script', text: 'a' },
        ],
      },
      {
        ok: true,
        content: [
          { type: 'text', text: 'a' },
          { type: 'image', data: 'AA==', mimeType: 'image/png' },
          { type: 'resource', resource: { uri: 'file-grant:a', blob: 'AA==' } },
        ],
      },
    ],
  ])('a call answered with %s', async (_, answered, seen) => {
    const { transport } = recordedTransport({ [FILES_CHANNELS.call]: answered });
    expect(await createFilesGroup(transport).call('s1', id, LIST, {})).toEqual(seen);
  });

  test('conversation folders: a map of 500 without anything inherited', async () => {
    const folder = { root: '/a', name: 'a' };
    // The keys are padded to 32 characters, so they match the remembered id form. Their leading
    // zeros also keep them from being array indexes, which objects would list first in numeric
    // order.
    const many = Array.from({ length: 600 }, (_, n) => [n.toString(16).padStart(32, '0'), folder]);
    // The first two entries come before the good ones and must not use up places: '/x' 2049 times
    // is 4098 characters, over the limit of 4096, and 's1' is no bare id.
    const answered = {
      [id]: { root: '/x'.repeat(2049), name: 'x' },
      s1: folder,
      ...Object.fromEntries(many),
    };
    const { transport } = recordedTransport({ [FILES_CHANNELS.conversationFolders]: answered });
    const folders = await createFilesGroup(transport).conversationFolders();
    // Of the 600 good entries exactly the first 500 remain, in their order.
    expect(Object.keys(folders)).toEqual(many.slice(0, 500).map(([key]) => key));
    // `in` also looks at the prototype, so this would be true for an ordinary object.
    expect('constructor' in folders).toBe(false);
  });
});

describe('questions of the main process', () => {
  // A valid question that the cases below vary. U+202E in its message reverses the direction of
  // text, so the page must get it as a visible escape.
  const question = {
    id,
    sessionId: 's1',
    message: 'Share\u202E it?',
    detail: '',
    options: [
      { id: 'allow', label: 'Allow' },
      { id: 'not-now', label: 'Not now' },
    ],
    dismiss: 'not-now',
  };

  // Registers one listener. Questions and closings land in the same `heard` list, so their order
  // can be checked as well.
  function listening(options?: unknown) {
    const main = recordedTransport();
    const heard: unknown[] = [];
    const end = createFilesGroup(main.transport).listenFolderQuestions(
      asked => heard.push(asked),
      closed => heard.push(closed),
      options,
    );
    return { ...main, heard, end };
  }

  test('a page says that it listens, hears, and says when it stops', () => {
    // `holds: 1` is not exactly true, so only `endings` may appear in the request.
    const { sent, push, heard, end, listening: channels } = listening({ endings: true, holds: 1 });
    push(FILES_CHANNELS.folderQuestion, { ...question, ending: true });
    push(FILES_CHANNELS.folderQuestionClosed, id);
    // An uppercase id is no question id, so this closing is not heard.
    push(FILES_CHANNELS.folderQuestionClosed, id.toUpperCase());
    expect(heard).toEqual([{ ...question, message: 'Share\\u{202e} it?', ending: true }, id]);
    end();
    // Ending twice is allowed: the messages below contain a single false.
    end();
    const { listenFolderQuestions } = FILES_CHANNELS;
    expect(sent).toEqual([
      [listenFolderQuestions, true, { endings: true }],
      [listenFolderQuestions, false],
    ]);
    // After the end no channel may still have a listener.
    expect(channels()).toEqual([]);
  });

  test('the end of one registration leaves the others asked', () => {
    const { transport, sent, push } = recordedTransport();
    const { listenFolderQuestions: listen } = createFilesGroup(transport);
    const heard: string[] = [];
    // Only the second registration asks for holds; the first passes `holds: false`, which counts
    // as no options.
    const [endFirst, endSecond] = ['first', 'second'].map((name, at) =>
      listen(
        () => heard.push(name),
        () => {},
        { holds: at === 1 },
      ),
    );
    // Ending the first sends false, then announces the second again with its options, so its
    // questions keep coming.
    endFirst!();
    push(FILES_CHANNELS.folderQuestion, question);
    expect(heard).toEqual(['second']);
    // A repeated end must not touch the second registration, which is still listening at this
    // point.
    endFirst!();
    endSecond!();
    // Drops the channel name and keeps the values. In order they are: the first begins without
    // options, the second begins with holds, the first ends, the second is announced again, the
    // second ends.
    const told = sent.map(([, ...values]) => values);
    expect(told).toEqual([[], [true, { holds: true }], [false], [true, { holds: true }], [false]]);
  });

  // Without a usable option the message is the channel alone, without even the true that goes with
  // options.
  test('without options the request carries nothing', () => {
    expect(listening({ holds: 'yes' }).sent).toEqual([[FILES_CHANNELS.listenFolderQuestions]]);
  });

  // Each change is spread over the valid question, so only the named fault can reject it. The five
  // options are dismissed by 'allow', which is among them, so their number alone is at fault.
  // 'Always' fails because option ids are lowercase.
  test.each<[string, object]>([
    ['five options', { options: Array(5).fill(question.options[0]), dismiss: 'allow' }],
    ['one option with a strange id', { options: [...question.options, { id: 'Always', label: 'a' }] }],
    ['no option', { options: undefined }],
    ['a dismissal that nobody offered', { dismiss: 'always' }],
    ['nothing to read', { message: '' }],
  ])('a question with %s is never shown in part', (_, change) => {
    const { push, heard } = listening();
    push(FILES_CHANNELS.folderQuestion, { ...question, ...change });
    expect(heard).toEqual([]);
  });

  test('callbacks that are none throw before anything is registered', () => {
    const { transport, sent, listening: channels } = recordedTransport();
    // The cast lets the test pass arguments that the types would refuse.
    const files = createFilesGroup(transport) as unknown as Record<string, (...callbacks: unknown[]) => void>;
    expect(() => files.subscribe!('state')).toThrow(new TypeError('subscribe(listener) requires a function'));
    expect(() => files.listenFolderQuestions!(() => {})).toThrow(
      new TypeError('listenFolderQuestions(onQuestion, onClosed) requires two functions'),
    );
    // Both lists are empty, so the checks ran before any message was sent or any channel was
    // listened to.
    expect([sent, channels()]).toEqual([[], []]);
  });
});

describe('paths as a conversation writes them', () => {
  test.each<[string, string | null, string]>([
    ['a/b.txt', null, 'a/b.txt'],
    ['@', null, '@'],
    ['@/a', null, '@/a'],
    ['@./@team/a.docx', null, '@team/a.docx'],
    ['@team/a.docx', 'team', 'a.docx'],
    ['@team', 'team', '.'],
    ['@./a', '.', 'a'],
    ['@./@team/../a', '.', '@team/../a'],
  ])('%s lies in %s at %s', (written, folder, path) => {
    expect(folderPathOf(written)).toEqual({ folder, path });
  });

  test('what is written is read back', () => {
    for (const path of ['a', '@', '@team', '@team/a b', 'x/@y'])
      expect(folderPathOf(primaryFolderPath(path))).toEqual({ folder: null, path });
    for (const path of ['.', 'a/@b'])
      expect(folderPathOf(folderMountPath('team', path))).toEqual({ folder: 'team', path });
    // A path that starts with '@' and contains a backslash can't be written, and throws instead of
    // yielding something that reads back differently.
    expect(() => primaryFolderPath('@team\\a')).toThrow(RangeError);
  });

  test('no two folders differ only in letter case', () => {
    // 'docs' clashes with 'Docs' and becomes 'docs-2'. The second 'Docs' finds that number taken
    // and becomes 'Docs-3', and the last name, itself 'docs-2', gets a suffix of its own. The
    // results keep the order of the input.
    expect(folderMountNames(['Docs', 'docs', 'Docs', 'docs-2'])).toEqual([
      'Docs',
      'docs-2',
      'Docs-3',
      'docs-2-2',
    ]);
  });
});

// The last extension decides, in any letter case and after either kind of slash. A name that is
// only '.docx' has no extension, one on a parent folder doesn't count, and 'constructor' must not
// match as an inherited property.
test.each<[string, boolean]>([
  ['a.b/Plan.XLSX', true],
  ['a\\plan.pptx', true],
  ['.docx', false],
  ['a/.docx', false],
  ['a.docx/b', false],
  ['a.constructor', false],
  ['a.docx.exe', false],
])('%s opens in the default app: %s', (name, openable) => {
  expect(isOpenableInDefaultApp(name)).toBe(openable);
});

test('a sub-agent belongs to its own conversation alone', () => {
  expect(isSubAgentSessionOf('s1', 's1~frame_2')).toBe(true);
  // In turn: no separator, an empty frame, a longer parent id that merely begins with 's1', a
  // second separator inside the frame, and an unrelated conversation.
  for (const child of ['s1', 's1~', 's10~a', 's1~a~b', other])
    expect(isSubAgentSessionOf('s1', child)).toBe(false);
});

test('only a branch that git could have made is shown', () => {
  // Letters beyond ASCII and slashes are allowed in a branch name.
  for (const branch of ['main', 'feature/ünï-1']) expect(isShowableBranch(branch)).toBe(true);
  // An empty name, a space, two dots, a tilde, a backslash and a control character each rule a
  // name out.
  for (const branch of ['', 'a b', 'a..b', 'a~1', 'a\\b', 'a\u0007'])
    expect(isShowableBranch(branch)).toBe(false);
});
