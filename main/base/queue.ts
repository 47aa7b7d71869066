/**
 * Runs one piece of work after the other. Who is stopped while waiting for its turn hears it at once; work that has
 * begun sees to its signal itself.
 */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> => {
    let begun = false;
    const stopped = new Promise<never>((_, reject) => {
      const stop = () => !begun && reject(new Error("操作已取消"));
      if (signal?.aborted) stop();
      signal?.addEventListener("abort", stop, { once: true });
    });
    const turn = last.then(() => {
      if (signal?.aborted) return stopped;
      begun = true;
      return work();
    });
    last = turn.catch(() => undefined);
    return Promise.race([turn, stopped]);
  };
}
