/** The steps that make, move or remove separate copies of a repository. A quit waits for them. */
export function createCopySteps() {
  const running = new Set<Promise<unknown>>();
  let closed = false;

  /** Runs the step, or answers "busy" at once while the app is quitting. */
  async function asCopyStep<T>(step: () => Promise<T>): Promise<T | 'busy'> {
    if (closed) return 'busy';
    const done = step();
    running.add(done);
    try {
      return await done;
    } finally {
      running.delete(done);
    }
  }

  /** Takes no new step and waits until none runs. */
  async function finish(): Promise<void> {
    closed = true;
    while (running.size > 0) await Promise.allSettled(running);
  }

  return {
    asCopyStep,
    finish,
    reopen: () => {
      closed = false;
    },
  };
}

export type CopySteps = ReturnType<typeof createCopySteps>;
