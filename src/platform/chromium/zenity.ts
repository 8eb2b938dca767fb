import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { FileDialog } from '../contract.ts';
import type { PickerOptions } from './file-picker.ts';

/** Not in any path that a person would choose. */
const SEPARATOR = '\u001f';

/** The desktop's own file dialog. Null when it is not installed, an empty list when the person chose nothing. */
export function chooseWithZenity(
  { kind, folder, name, many }: PickerOptions,
  { title, filters }: FileDialog,
  env: NodeJS.ProcessEnv,
): Promise<string[] | null> {
  const args = [
    '--file-selection',
    `--filename=${name ? join(folder, name) : `${folder}/`}`,
    `--separator=${SEPARATOR}`,
    ...(title ? [`--title=${title}`] : []),
    ...(kind === 'folder' ? ['--directory'] : []),
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
    ...(many ? ['--multiple'] : []),
    ...(filters ?? []).map(
      ({ name, extensions }) => `--file-filter=${name} | ${extensions.map(end => `*.${end}`).join(' ')}`,
    ),
  ];
  return new Promise((resolve, reject) => {
    const child = spawn('zenity', args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
    const chunks: Buffer[] = [];
    child.stdout.on('data', chunk => chunks.push(chunk));
    child.on('error', error =>
      (error as NodeJS.ErrnoException).code === 'ENOENT' ? resolve(null) : reject(error),
    );
    child.on('close', () => {
      const chosen = Buffer.concat(chunks).toString().replace(/\n$/, '');
      resolve(chosen ? chosen.split(SEPARATOR) : []);
    });
  });
}
