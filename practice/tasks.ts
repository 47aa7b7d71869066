/*
 * Runs paid tasks in the background, at most three at a time, and reports how they stand. `submit`
 * writes the request to disk, charges for it and queues the task; `pump` passes it to `work`,
 * which calls the worker for its kind and then settles or refunds the bill. The queue and the
 * count of busy slots live in memory, but tasks and bills live in the store's `state`, from which
 * `resume` rebuilds the queue after a start. `hold`, `failNext` and `reuse` steer what happens to
 * coming tasks, and `clear` takes that back.
 */
import { readFileSync, rmSync } from "node:fs";
import type { Accounts } from "./accounts";
import { type Call, Refusal, type Routes } from "./http";
import { newId } from "./ids";
import type { Ledger, Price } from "./ledger";
import type { Key, Store, Task } from "./store";

/** Does the work of one kind of task; `request` is what `submit` was given, read back from disk. */
export type Worker = (task: Task, request: never) => Promise<Partial<Task>>;

interface Submission {
  kind: Task["kind"];
  price: Price;
  seconds?: number;
  request: unknown;
}

/** A task that will fail, or one whose result is there but could not be stored: `recover` fetches that. */
export interface TaskFailure {
  message?: string;
  code?: string;
  recoverable?: boolean;
}

/**
 * Tasks held at the gate count too: while three are held, the others stay queued.
 */
const AT_ONCE = 3;

export type Tasks = ReturnType<typeof createTasks>;

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
  workers: Record<Task["kind"], Worker>;
}

/** Work that outlives its request, and the program: what was paid for is finished after the next start. */
export function createTasks({ store, accounts, ledger, workers }: Options) {
  const { state, save } = store;
  const waiting: Task[] = [];
  let busy = 0;
  /** Unfinished while tasks are to stay running. */
  let gate = Promise.resolve();
  // Resolves the current gate. Before the first hold, or after an earlier call, it has no effect,
  // so `hold` and `clear` need not check.
  let open = () => undefined as void;
  let failures: TaskFailure[] = [];
  let reused: string | undefined;

  const requestFile = (task: Task) => store.file(`request_${task.id}.json`);

  // Extra calls do no harm, since the loop checks both the free slots and the queue. With five
  // waiting and none busy it starts three; the fourth starts when one of those ends.
  function pump() {
    while (busy < AT_ONCE && waiting.length > 0) {
      const task = waiting.shift()!;
      busy += 1;
      void work(task).finally(() => {
        busy -= 1;
        pump();
      });
    }
  }

  async function work(task: Task) {
    const bill = state.bills[task.billId];
    // Taken before the wait at the gate, so a failure added while this task is held falls to a
    // later one.
    const failure = failures.shift();
    task.state = "running";
    save();
    await gate;
    try {
      // Thrown before the worker runs, so it takes the same path as a real failure, refund
      // included.
      if (failure && !failure.recoverable)
        throw new Refusal(500, failure.code ?? "upstream_failed", failure.message ?? "生成失败，额度已退回");
      const request = JSON.parse(readFileSync(requestFile(task), "utf8"));
      Object.assign(task, await workers[task.kind](task, request as never));
      task.state = "succeeded";
      // The worker has finished and its result is on the task, so the bill is settled, not
      // refunded, and `recover` has only to change the state.
      if (failure) {
        task.state = "failed";
        task.recoverable = true;
        task.error = {
          code: failure.code ?? "store_failed",
          message: failure.message ?? "结果转存失败，可以取回",
        };
      }
      if (bill) ledger.settle(bill);
    } catch (reason) {
      if (!(reason instanceof Refusal)) console.error("[practice]", reason);
      const { code, message } = reason as Refusal;
      task.state = "failed";
      task.error = {
        code: code ?? "upstream_failed",
        message: reason instanceof Refusal ? message : "生成失败，额度已退回",
      };
      if (bill) ledger.refund(bill);
    }
    task.finishedAt = Date.now();
    save();
    // Removed after the final state is saved: a task still stored as running needs this file when
    // it begins again.
    rmSync(requestFile(task), { force: true });
  }

  function taskOf(call: Call): Task {
    const key = accounts.keyOf(call);
    const task = state.tasks[call.params.id];
    // An unknown id and another user's task get the same answer, so a caller cannot tell whether
    // the id exists.
    if (task?.uid !== key.uid) throw new Refusal(404, "task_not_found", "没有这个任务");
    return task;
  }

  /** One record for both readers: pages read `output`, the older provider path `cost`. */
  function report(task: Task, origin: string) {
    const bill = state.bills[task.billId];
    const url = task.file && task.state === "succeeded" ? `${origin}/files/${task.file}` : undefined;
    const paid = task.state === "succeeded" ? bill?.credits : undefined;
    return {
      id: task.id,
      model: task.model,
      state: task.state,
      seconds: task.seconds,
      duration_sec: task.durationSec,
      error: task.error ?? null,
      ...(url && {
        output: {
          [task.kind === "video" ? "video_url" : "audio_url"]: url,
          duration_sec: task.durationSec,
          elapsed_ms: (task.finishedAt ?? Date.now()) - task.createdAt,
          format: task.format,
          voice_id: task.voiceId,
        },
      }),
      ...(paid !== undefined && { cost: paid }),
      mirabo: { ...(paid !== undefined && { cost_credits: paid }), request_id: task.billId },
    };
  }

  const routes: Routes = {
    "GET /v1/tasks/:id": (call) => ({ json: report(taskOf(call), call.origin) }),

    "POST /v1/tasks/:id/recover": (call) => {
      const task = taskOf(call);
      // A task in any other state is reported as it is, so recovering twice gives the same answer.
      if (task.state === "failed") {
        if (!task.recoverable) throw new Refusal(409, "not_recoverable", "这个任务没有可以取回的结果");
        task.state = "succeeded";
        task.error = undefined;
        save();
      }
      return { json: report(task, call.origin) };
    },
  };

  return {
    routes,
    report,

    /** Charges and records in one step: a task exists exactly when it is paid. */
    submit(key: Key, { kind, price, seconds, request }: Submission): Task {
      // Holds for one submission. The old task comes back without a charge or a new request file;
      // an id that matches no task leads to an ordinary submission.
      const old = reused ? state.tasks[reused] : undefined;
      reused = undefined;
      if (old) return old;
      const task: Task = {
        id: newId("task"),
        uid: key.uid,
        kind,
        billId: "",
        model: price.model,
        seconds: seconds ?? null,
        state: "queued",
        createdAt: Date.now(),
      };
      store.writeFile(`request_${task.id}.json`, JSON.stringify(request));
      ledger.charge(key, price, (bill) => {
        bill.taskId = task.id;
        task.billId = bill.id;
        state.tasks[task.id] = task;
      });
      waiting.push(task);
      // The caller learns the id before the work begins.
      setImmediate(pump);
      return task;
    },

    /** After a start: whatever was under way begins again. */
    resume() {
      // Belongs before the first `submit`: a task already in `waiting` would be queued a second
      // time.
      waiting.push(
        ...Object.values(state.tasks).filter((task) => task.state === "queued" || task.state === "running"),
      );
      pump();
    },

    // An earlier gate is opened first, so that its tasks are not left waiting on a promise that
    // nothing can resolve any more.
    hold(keep: boolean) {
      open();
      if (keep) gate = new Promise((resolve) => void (open = resolve));
    },
    failNext: (failure: TaskFailure = {}) => void failures.push(failure),
    reuse: (id?: string) => void (reused = id ?? Object.keys(state.tasks).at(-1)),
    clear() {
      failures = [];
      reused = undefined;
      open();
    },
  };
}
