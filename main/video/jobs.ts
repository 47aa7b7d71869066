import type { Page } from "../channels";

/** Plain work on a film, a decomposition, or the reading of a film into prompts. */
export type JobKind = "tool" | "reverse" | "reverse-prompt";

export type Jobs = ReturnType<typeof createJobs>;

/** All work on films that runs under a name, so that one stop button reaches any of it. */
export function createJobs() {
  const running = new Map<string, { kind: JobKind; page?: Page; stop: AbortController }>();
  const followed = new WeakSet<Page>();

  /** Nobody is left who would put the result anywhere. */
  function follow(page: Page) {
    if (followed.has(page)) return;
    followed.add(page);
    page.onGone(() => {
      for (const job of running.values()) if (job.page === page) job.stop.abort();
    });
  }

  return {
    async run<Result>(
      { jobId, kind, page }: { jobId: string; kind: JobKind; page?: Page },
      work: (signal: AbortSignal) => Promise<Result>,
    ): Promise<Result> {
      const job = { kind, page, stop: new AbortController() };
      if (page) follow(page);
      running.set(jobId, job);
      try {
        return await work(job.stop.signal);
      } finally {
        if (running.get(jobId) === job) running.delete(jobId);
      }
    },
    cancel(jobId: string) {
      const job = running.get(jobId);
      job?.stop.abort();
      return { cancelled: !!job };
    },
    cancelAll() {
      for (const { stop } of running.values()) stop.abort();
    },
    count: () => [...running.values()].filter(({ stop }) => !stop.signal.aborted).length,
    has: (jobId: string) => running.has(jobId),
    active: (kind: JobKind) => [...running].filter(([, job]) => job.kind === kind).map(([jobId]) => jobId),
  };
}
