/** Runs all works at once. The first failure stops the others; it can be thrown once all have ended. */
export async function together<Result>(
  works: ((signal: AbortSignal) => Promise<Result>)[],
  signal?: AbortSignal,
) {
  const failure = new AbortController();
  const stopped = signal ? AbortSignal.any([signal, failure.signal]) : failure.signal;
  const results = await Promise.all(
    works.map((work) => work(stopped).catch((error) => void failure.abort(error))),
  );
  return { results, throwFailure: () => failure.signal.throwIfAborted() };
}
