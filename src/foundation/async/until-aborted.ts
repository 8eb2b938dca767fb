/**
 * The work's own outcome, unless the signal aborts first. Work that ends after that hands its value to `release`,
 * which frees what came too late: an open handle, a lock.
 */
export function untilAborted<T>(
  work: PromiseLike<T>,
  signal?: AbortSignal,
  release?: (value: T) => void,
): Promise<T> {
  return new Promise((resolve, reject) => {
    let abandoned = false;
    const abandon = () => {
      abandoned = true;
      reject(signal?.reason ?? new Error('cancelled'));
    };
    if (signal?.aborted) abandon();
    else signal?.addEventListener('abort', abandon, { once: true });

    work.then(
      value => {
        signal?.removeEventListener('abort', abandon);
        if (abandoned) release?.(value);
        else resolve(value);
      },
      error => {
        signal?.removeEventListener('abort', abandon);
        reject(error);
      },
    );
  });
}
