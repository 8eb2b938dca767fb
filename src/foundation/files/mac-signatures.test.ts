import { expect, test } from 'vitest';
import type { RunProgram } from '../processes/run-program.ts';
import { readMacFileSignatures, signedNow } from './mac-signatures.ts';

const RESOURCES = '/Applications/Larkpin.app/Contents/Resources';
const DESIGNATED =
  'designated => identifier "app" and anchor apple generic and certificate leaf[subject.OU] = "ABCDE12345"';

/** Answers as the system's tool does; every file but the bad one is signed. */
function codesign(display: string, commands: string[] = []): RunProgram {
  return async (_program, args) => {
    commands.push(args.join(' '));
    const text = args[0] === '-d' ? display : '';
    return { status: args.at(-1) === '/bad' ? 1 : 0, stdout: '', stderr: text };
  };
}

test('files count as signed when their signature held and they did not change meanwhile', async () => {
  const commands: string[] = [];
  const contents = new Map([
    ['/good', 'a'],
    ['/bad', 'b'],
  ]);
  let reads = 0;
  function hash(file: string): string {
    // Every look gives a new digest, so the ones taken before and after verifying differ and the
    // file is left out.
    if (file === '/changing') return String(++reads);
    const content = contents.get(file);
    if (content === undefined) throw new Error('ENOENT');
    return content;
  }
  const files = ['/good', '/bad', '/changing', '/missing'];
  const signatures = await readMacFileSignatures(
    RESOURCES,
    files,
    codesign(`Executable=x\n${DESIGNATED}`, commands),
    hash,
  );
  expect(signatures).toEqual({ team: 'ABCDE12345', signed: new Map([['/good', 'a']]) });
  // The app's own folder, two levels above its resources, is asked first, since its team goes into
  // each file's requirement.
  expect(commands.slice(0, 2)).toEqual([
    '-d -r- /Applications/Larkpin.app',
    '--verify --strict -R =anchor apple generic and certificate leaf[subject.OU] = "ABCDE12345" /good',
  ]);
  const isSigned = signedNow(signatures, hash);
  expect(files.map(isSigned)).toEqual([true, false, false, false]);
  // A changed digest alone undoes the answer, without running the tool again.
  contents.set('/good', 'replaced');
  expect(isSigned('/good')).toBe(false);
});

// The last two fail because the line must begin with "designated" and the team must have exactly
// ten characters; ABCDE123456 has eleven.
test.each(['', 'designated => cdhash H"00"', `# ${DESIGNATED}`, DESIGNATED.replace('12345"', '123456"')])(
  'without a team nothing is signed: %j',
  async display => {
    expect(await readMacFileSignatures(RESOURCES, ['/good'], codesign(display))).toEqual({
      team: null,
      signed: new Map(),
    });
  },
);
