// A display for windows: the person's own, or a virtual one where there is none.
import { spawn } from 'node:child_process';

/** Answers the environment that windows need, and how to end the display that was started for them. */
export async function openDisplay() {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) {
    return { env: {}, virtual: false, close() {} };
  }
  // The server picks a free number and tells it on file descriptor 3. Without "-noreset" it starts anew whenever its
  // last window closes, and refuses whoever comes meanwhile. It ends with its shell's input, however this process
  // ends, and a Ctrl+C does not take it from an app that is still closing.
  const server = spawn(
    'sh',
    ['-c', 'Xvfb -displayfd 3 -screen 0 1600x1000x24 -nolisten tcp -noreset & exec 3>&-; cat; kill $!; wait'],
    { stdio: ['pipe', 'ignore', 'ignore', 'pipe'], detached: true },
  );
  const number = await new Promise((resolve, reject) => {
    server.stdio[3].once('data', data => resolve(String(data).trim()));
    server.once('error', reject);
    server.stdio[3].once('end', () => reject(new Error('The virtual display ended before it was ready.')));
  });
  return { env: { DISPLAY: `:${number}` }, virtual: true, close: () => server.stdin.end() };
}
