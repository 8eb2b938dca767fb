import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { FileDialog } from '../contract.ts';
import type { PickerOptions } from './file-picker.ts';

/** Not in any path that a person would choose. */
const SEPARATOR = '\u001f';

/** Anything else that the program ends with is a fault of its own. */
const CHOSEN = 0;
const CANCELLED = 1;

/** The desktop's own file dialog. Null when there is none that works, an empty list when the person chose nothing. */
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
  return new Promise(resolve => {
    const child = spawn('zenity', args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
    const chunks: Buffer[] = [];
    child.stdout.on('data', chunk => chunks.push(chunk));
    // Nobody would hear what is chosen after the app's end.
    const end = () => void child.kill();
    process.once('exit', end);
    child.on('error', () => resolve(null));
    child.on('close', code => {
      process.off('exit', end);
      if (code !== CHOSEN && code !== CANCELLED) return resolve(null);
      const chosen = Buffer.concat(chunks).toString().replace(/\n$/, '');
      resolve(chosen ? chosen.split(SEPARATOR) : []);
    });
  });
}
