import { steadyNow } from "../../common/steady-time";
import { taskStatusOf } from "../../common/task-failures";
import { at, failureOf, fieldsOf, trimmedText } from "../../common/values";
import { MiraboError } from "./errors";
import type { GatewayConfig, GatewayRequests, MiraboConfig, MiraboRequestOptions } from "./types";

/** A poll every few seconds that walked a large pool would flood the gateway. */
const MAX_KEYS = 4;
const MAX_TOUCHES = 40;
/** The task is not to be seen with this key; another may own it. */
const OTHER_KEY_STATUS = [401, 403, 404];

/** A gateway may say with a success status that it has no such task. */
function looksMissingTask(task: unknown): boolean {
  const state = trimmedText(fieldsOf(task).state ?? fieldsOf(task).status).toLowerCase();
  if (state) return /^(?:not[_ ]?found|missing)$/.test(state);
  return /not_?found/i.test(trimmedText(at(task, "error", "code") ?? fieldsOf(task).code));
}

type Tasks = Pick<
  GatewayConfig,
  "bindTaskKey" | "boundTaskKey" | "markTaskTouch" | "lastTaskTouch" | "withTaskQuery"
>;

/** Which key submitted a task, who asked for it last, and one query for all who ask at once. */
export function createTaskMemory({
  touchKeep,
  now = steadyNow,
}: {
  touchKeep: number;
  now?: () => number;
}): Tasks {
  const bindings = new Map<string, string>();
  const touches = new Map<string, { at: number; source: string }>();
  const running = new Map<string, Promise<unknown>>();

  function markTaskTouch(key: string, source?: string) {
    const name = trimmedText(key);
    if (!name) return;
    touches.set(name, { at: now(), source: source || "renderer" });
    if (touches.size <= MAX_TOUCHES) return;
    for (const [old, touch] of touches) if (now() - touch.at > touchKeep) touches.delete(old);
  }

  return {
    bindTaskKey(id, key) {
      const task = trimmedText(id);
      if (task && key) bindings.set(task, key);
    },
    boundTaskKey: (id) => bindings.get(trimmedText(id)),
    markTaskTouch,
    /** Callers know the bare task id or poll address; queries record it with its kind in front. The newest counts. */
    lastTaskTouch(key) {
      const name = trimmedText(key);
      const known = [`task:${name}`, `audio:${name}`, name].flatMap((form) => touches.get(form) ?? []);
      return known.sort((one, other) => other.at - one.at)[0] ?? null;
    },
    withTaskQuery(key, source, run) {
      const name = trimmedText(key);
      if (!name) return run();
      // A page that joins a running background query still counts as a page that asked.
      markTaskTouch(name, source);
      const shared = running.get(name);
      if (shared) return shared as ReturnType<typeof run>;
      const query = run();
      running.set(name, query);
      const forget = () => void running.delete(name);
      query.then(forget, forget);
      return query;
    },
  };
}

interface TaskRequestOptions {
  apiRequest: GatewayRequests["apiRequest"];
  config: Pick<GatewayConfig, "readConfig" | "orderedKeysForGeneration" | "bindTaskKey" | "boundTaskKey">;
}

/** Keys that left the pool, the newest first: what was submitted with them before a restart is paid for too. */
function setAsideKeys({ accountKeys, orphanKeys }: MiraboConfig): string[] {
  return [...Object.values(accountKeys).flat().reverse(), ...[...orphanKeys].reverse()];
}

/** Asks for a task with the key that owns it, wherever that key is by now. */
export function createRequestForTask({ apiRequest, config }: TaskRequestOptions) {
  return async function apiRequestForTask(pathname: string, id: string, options: MiraboRequestOptions = {}) {
    const task = trimmedText(id);
    const pool = config.orderedKeysForGeneration();
    const settings = config.readConfig();
    const others = pool.length ? setAsideKeys(settings) : [];
    // The submitting key comes first even when it has left the pool: the task was paid with it.
    const payer = config.boundTaskKey(task);
    const { [settings.accountKeyOwner]: own, ...elsewhere } = settings.accountKeys;
    const isOthers = Object.values(elsewhere).some((keys) => keys.includes(payer ?? ""));
    const candidates = [...new Set([payer, ...pool, ...others])]
      .filter((key) => key !== undefined)
      .slice(0, MAX_KEYS);
    if (!candidates.length) return apiRequest(pathname, options);

    let failure: unknown;
    let isOpen = false;
    for (const key of candidates) {
      try {
        const reply = await apiRequest(pathname, { ...options, key });
        if (!looksMissingTask(fieldsOf(reply).task ?? reply)) {
          config.bindTaskKey(task, key);
          return reply;
        }
        throw new MiraboError("任务不在这把 Key 的账下", {
          status: 404,
          code: "TASK_NOT_FOUND",
          isGatewaysWord: true,
        });
      } catch (error) {
        if (!OTHER_KEY_STATUS.includes(failureOf(error).status ?? 0)) throw error;
        // What a retired key says of itself tells the user nothing. Where somebody else answered for the gateway, or
        // another account that has paid is shut out, that key may have the task, whatever is said of the others.
        const status = taskStatusOf(error);
        const mayHaveIt = status === 0 || (isOthers && key === payer && status !== 404);
        if (!failure || mayHaveIt || (pool.includes(key) && !isOpen)) failure = error;
        isOpen ||= mayHaveIt;
      }
    }
    throw failure;
  };
}
