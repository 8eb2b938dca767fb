/*
 * Runs the opener on real files and links in a temporary home, with a recorded `openPath` in place
 * of the system's. `app` is the primary folder, `docs` and `team` are added ones. Each refusal is
 * checked by its code, and mostly also by `opened` staying empty.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createOpenInDefaultApp } from './open-in-default-app.ts';

let home = '';
let opened: string[];
let folders: Record<string, string>;
beforeEach(() => {
  // The temporary directory may itself be reached through a link, and resolved paths would then
  // not be relative to `home`.
  home = realpathSync(mkdtempSync(path.join(tmpdir(), 'larkpin-open-')));
  for (const folder of ['app/docs', 'app/team', 'docs', 'team'])
    mkdirSync(path.join(home, folder), { recursive: true });
  for (const file of ['app/Plan.DOCX', 'app/docs/own.docx', 'docs/added.xlsx', 'team/a.pptx', 'app/run.sh'])
    writeFileSync(path.join(home, file), '');
  symlinkSync(path.join(home, 'app/run.sh'), path.join(home, 'app/link.docx'));
  // Leads into a folder that is shared as well, but a path is held to the one root it was asked
  // in, hence OUTSIDE_GRANT.
  symlinkSync(path.join(home, 'docs/added.xlsx'), path.join(home, 'app/out.xlsx'));
  rmSync(path.join(home, 'app/team'), { recursive: true });
  opened = [];
  folders = { app: path.join(home, 'app'), docs: path.join(home, 'docs'), team: path.join(home, 'team') };
});
afterEach(() => rmSync(home, { recursive: true }));

function open(file: string, { live = true, openPath = async () => '' } = {}) {
  const { openInDefaultApp } = createOpenInDefaultApp({
    device: {
      // Looks at `folders` on each call, so replacing that object ends the share.
      folderRoot: (_owner, _session, name) => folders[name ?? 'app'] ?? null,
      folderNames: () => Object.keys(folders),
    },
    async openPath(place) {
      opened.push(path.relative(home, place));
      return openPath();
    },
  });
  return openInDefaultApp(1, { sessionId: 'a', path: file }, () => live);
}

test.each([
  ['Plan.DOCX', 'app/Plan.DOCX'],
  ['app/Plan.DOCX', 'app/Plan.DOCX'],
  ['@docs/added.xlsx', 'docs/added.xlsx'],
  // The primary folder's own entry goes before an added folder of that name.
  ['docs/own.docx', 'app/docs/own.docx'],
])('%s opens', async (file, expected) => {
  expect(await open(file)).toEqual({ ok: true });
  expect(opened).toEqual([expected]);
});

test.each([
  ['run.sh', 'INVALID_ARGUMENTS'],
  ['.docx', 'INVALID_ARGUMENTS'],
  ['link.docx', 'INVALID_ARGUMENTS'],
  ['out.xlsx', 'OUTSIDE_GRANT'],
  ['../docs/added.xlsx', 'OUTSIDE_GRANT'],
  ['gone.docx', 'NOT_FOUND'],
  ['team/a.pptx', 'NOT_FOUND', '@team/a.pptx'],
  ['@other/a.docx', 'NO_GRANT'],
])('%s does not open: %s', async (file, code, sentence = '') => {
  expect(await open(file)).toMatchObject({ ok: false, code, error: expect.stringContaining(sentence) });
  expect(opened).toEqual([]);
});

test('nothing opens once the page or the share has gone, and the words of the system come back', async () => {
  expect(await open('Plan.DOCX', { live: false })).toMatchObject({ code: 'REVOKED' });
  // Not awaited: the call has read its root by the time `folders` is emptied, so the second look
  // finds the change and gives REVOKED rather than NO_GRANT.
  const revoked = open('Plan.DOCX');
  folders = {};
  expect(await revoked).toMatchObject({ code: 'REVOKED' });
  expect(opened).toEqual([]);

  folders = { app: path.join(home, 'app') };
  const failing = [
    async () => 'No app.',
    () => Promise.reject(new Error('No app.')),
    () => Promise.reject(new Error()),
  ];
  // The error without a message counts too: its text becomes 'Error', as an empty one would read
  // as success.
  for (const openPath of failing)
    expect(await open('Plan.DOCX', { openPath })).toMatchObject({ code: 'TOOL_ERROR' });
});
