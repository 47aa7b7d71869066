/** A run that stands still until the user answers. */
export interface Wait<Answer> {
  readonly id: string;
  readonly runId: string;
  readonly open: boolean;
  end(answer: Answer): void;
}

interface OpenWait<Answer> extends Wait<Answer> {
  timeoutMs: number;
  deadline: number;
  extended: boolean;
  rearm(ms: number): void;
}

interface WaitOptions<Answer> {
  id: string;
  runId: string;
  timeoutMs: number;
  /** Nobody answered: tells the page, and says how the run goes on. */
  timedOut(waited: number): Answer;
  /** However it ended. */
  ended(): void;
}

/** How much later a deadline must be to be worth a new timer. */
const SLACK_MS = 250;
const REMEMBERED = 500;

const keyOf = (runId: string, id: string) => (runId ? `${runId}\n${id}` : id);

/** The open waits of one kind. Call ids repeat from run to run, so an answer must fit its run too. */
export function createWaitTable<Answer>() {
  const waits = new Map<string, OpenWait<Answer>>();
  /** The page may answer before the run has begun to wait. */
  const early = new Map<string, Answer>();
  // A continued run asks again under the same ids. What was answered too late must not approve its new calls.
  const over = new Set<string>();
  function remember(key: string) {
    over.add(key);
    if (over.size > REMEMBERED) over.delete(over.values().next().value!);
  }

  function find(runId: string, id: string): OpenWait<Answer> | undefined {
    const exact = waits.get(keyOf(runId, id)) ?? waits.get(id);
    if (exact || runId || !id) return exact;
    const named = [...waits.values()].filter((wait) => wait.id === id);
    return named.length === 1 ? named[0] : undefined;
  }

  return {
    takeEarly(runId: string, id: string): { answer: Answer } | undefined {
      const key = keyOf(runId, id);
      if (!early.has(key)) return undefined;
      const answer = early.get(key)!;
      early.delete(key);
      remember(key);
      return { answer };
    },

    open(options: WaitOptions<Answer>, resolve: (answer: Answer) => void): OpenWait<Answer> {
      const { id, runId } = options;
      const key = keyOf(runId, id);
      let timer: NodeJS.Timeout | undefined;
      const wait: OpenWait<Answer> = {
        id,
        runId,
        timeoutMs: options.timeoutMs,
        deadline: 0,
        extended: false,
        get open() {
          return waits.get(key) === wait;
        },
        end(answer) {
          if (!wait.open) return;
          waits.delete(key);
          remember(key);
          clearTimeout(timer);
          options.ended();
          resolve(answer);
        },
        rearm(ms) {
          clearTimeout(timer);
          wait.timeoutMs = ms;
          wait.deadline = Date.now() + ms;
          timer = setTimeout(() => wait.open && wait.end(options.timedOut(wait.timeoutMs)), ms);
        },
      };
      waits.set(key, wait);
      wait.rearm(options.timeoutMs);
      return wait;
    },

    /** Whether the answer reached a run, stands ready for one, or came too late. */
    answer(runId: string, id: string, answer: Answer): "taken" | "early" | "late" {
      const wait = find(runId, id);
      if (wait) {
        wait.end(answer);
        return "taken";
      }
      const key = keyOf(runId, id);
      if (over.has(key)) return "late";
      early.set(key, answer);
      return "early";
    },

    /** Gives the user more time; answers how many waits got it, and when the last one ends. */
    extend({ runId, id }: { runId: string; id: string }, atLeast: number) {
      let extended = 0;
      let deadline = 0;
      for (const [key, wait] of waits) {
        if ((runId && wait.runId && wait.runId !== runId) || (id && wait.id !== id && key !== id)) continue;
        const ms = Math.max(wait.timeoutMs, atLeast);
        if (!wait.extended || wait.deadline - Date.now() <= ms - SLACK_MS) {
          wait.extended = true;
          wait.rearm(ms);
          extended += 1;
        }
        deadline = Math.max(deadline, wait.deadline);
      }
      return { extended, deadline };
    },

    /** Ends the waits of a run and those of no run; without a run all of them. */
    release(runId: string | undefined, answer: Answer) {
      for (const wait of [...waits.values()]) {
        if (runId === undefined || !wait.runId || wait.runId === runId) wait.end(answer);
      }
    },
  };
}
