import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';

const SIZE = 64;

/**
 * A picture as window managers take it: width, height, and a number for each pixel. The browser reads the file,
 * so that any format will do.
 */
export async function readWindowIcon(
  path: string,
  evaluate: (expression: string) => Promise<unknown>,
): Promise<number[]> {
  const type = extname(path) === '.ico' ? 'image/x-icon' : `image/${extname(path).slice(1)}`;
  const picture = `data:${type};base64,${await readFile(path, 'base64')}`;
  const pixels = await evaluate(`(${readPixels})(${JSON.stringify(picture)}, ${SIZE})`);
  return [SIZE, SIZE, ...(pixels as number[])];
}

/** Runs in the browser. */
async function readPixels(picture: string, size: number): Promise<number[]> {
  const options = { resizeWidth: size, resizeHeight: size, resizeQuality: 'high' } as const;
  const bitmap = await createImageBitmap(await (await fetch(picture)).blob(), options);
  const canvas = new OffscreenCanvas(size, size).getContext('2d')!;
  canvas.drawImage(bitmap, 0, 0);
  const { data } = canvas.getImageData(0, 0, size, size);
  return Array.from({ length: size * size }, (_, at) => {
    const [red, green, blue, alpha] = data.subarray(at * 4, at * 4 + 4) as unknown as [
      number,
      number,
      number,
      number,
    ];
    return ((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0;
  });
}
