import { setTimeout as sleep } from "node:timers/promises";
import type { ConfirmAnswer, ConfirmRequest } from "../../common/records/agent";
import { isRunning } from "../../common/records/node-status";
import { type NodeView, nodeIn } from "../../common/records/node-view";
import type { ChatOrigin, RunCanvas } from "../base/tools/record";
import type { ProjectStore } from "../stores/project-store";

/** What every run needs that starts with nobody at the window. */

const WISHED = "用户对成片的要求：";
/** What a scheduled task wants of its films, as a line of the run's rules. */
export const wishesLine = (wishes: string[]) => (wishes.length > 0 ? `${WISHED}${wishes.join("，")}。` : "");
export const wishesIn = (rules = "") => new RegExp(`^${WISHED}.*`, "m").exec(rules)?.[0] ?? "";
export const FILMS_FOLLOW =
  "视频节点建好后，程序会自动提交生成并拼成一部，不要自己提交，也不要让用户去点生成。";

/**
 * How a film is ordered from a phone, where nobody presses anything on its cards; empty elsewhere, and for what belongs to a
 * `drama`, which has its own way. Of parts that are submitted one by one the limit may leave half a film.
 */
export const ordersInChat = ({ channelContext }: ChatOrigin, drama: unknown) =>
  channelContext && !drama
    ? "。这位用户在聊天里，现在点不到画布：他要成片，又没说以后自己点，就先把这次要做的各段都建好，再由你用 submit_video_node 一起提交"
    : "";

/** For a run that has heard of a further message of its sender's. */
export const AFTER_NEWS =
  "这条消息随后会单独处理。它取消或改变了这一步，就不要再做，用 reply 收尾；和这一步无关，就原样再调用一次";

export const CHAT_LIMIT_NAME = "每条消息的积分上限";
export const CHAT_LIMIT = `电脑上「定时任务 → 消息通道」里的「${CHAT_LIMIT_NAME}」`;

/** Whoever is not at the window sees no canvas: what the run has really done stands behind its reply. */
export const withRecord = (reply: string, record = "") => (record ? `${reply}\n（${record}）` : reply);

/** The page may be starting or loading anew. */
const CANVAS_WAIT = 120_000;
const LOOK_AGAIN = 5000;

/**
 * Makes the project, or with `orUse` takes the one that is there; answers false when the name is taken, or belongs to
 * another account.
 */
export type PrepareProject = (name: string, orUse: boolean) => Promise<boolean>;

export const projectPreparer =
  (
    projects: Pick<ProjectStore, "save">,
    announce: (workspace: string, isNew: boolean) => void,
  ): PrepareProject =>
  async (workspace, orUse) => {
    const made = await projects.save({
      projectName: workspace,
      reason: "schedule",
      createOnly: true,
      // The user's own last project stays the one that a start opens.
      background: true,
      doc: { nodes: [], edges: [] },
    });
    if (!made.ok && made.error.code === "PROJECT_OWNER_DENIED") return false;
    const isTaken = !made.ok && made.error.code === "PROJECT_EXISTS";
    // What could not be saved there must not be bought.
    if (!made.ok && !isTaken) throw new Error(`项目「${workspace}」不能写入：${made.error.message}`);
    if (isTaken && !orUse) return false;
    announce(workspace, made.ok);
    return true;
  };

/** A new project of this name, numbered when it is taken. */
export async function numberedProject(prepareProject: PrepareProject, wanted: string): Promise<string> {
  for (let number = 1; ; number += 1) {
    const name = number > 1 ? `${wanted} ${number}` : wanted;
    // Another run may ask for the same name at the same moment.
    if (await prepareProject(name, false)) return name;
  }
}

/** Without a canvas all that is bought has nowhere to go. */
export async function whenCanvasAnswers(
  canvas: RunCanvas,
  workspace: string,
  signal: AbortSignal,
  wait: (ms: number) => Promise<unknown> = sleep,
) {
  for (let left = CANVAS_WAIT; ; left -= LOOK_AGAIN) {
    const answer = await canvas.call("canvas_list_nodes", { limit: 1 }, { workspace });
    if (answer.ok || signal.aborted) return;
    if (left <= 0) throw new Error(`画布没有打开，没有执行也没有花费积分：${answer.error}`);
    await wait(LOOK_AGAIN);
  }
}

const SPEECH_WAIT = 10 * 60_000;
export const FILM_WAIT = 3 * 3_600_000;

/**
 * A speech is done some time after its order, and so is a long film. Answers its node with the file or the failure;
 * undefined when it takes too long.
 */
export async function whenSpoken(
  canvas: RunCanvas,
  id: string,
  workspace: string | undefined,
  wait: (ms: number) => Promise<unknown>,
  signal: AbortSignal | undefined,
  most = SPEECH_WAIT,
): Promise<NodeView | undefined> {
  for (let left = most; left > 0 && !signal?.aborted; left -= LOOK_AGAIN) {
    const node = nodeIn(await canvas.call("canvas_get_node", { id }, { workspace }));
    // One that is made anew still has what was there before.
    if (node && !isRunning(node) && (node.src || node.path || node.status === "error")) return node;
    await wait(LOOK_AGAIN);
  }
  return undefined;
}

/** Somebody else works on the project: the user, or another run. */
const BUSY_WAIT = 30 * 60_000;

/** Starts a run as soon as its project is free, for as long as `mayWait` says so; nobody is there to ask again. */
export async function startWhenFree<Result extends { stopReason?: string }>(
  start: () => Promise<Result>,
  mayWait: () => boolean,
  wait: (ms: number) => Promise<unknown> = sleep,
): Promise<Result> {
  let result = await start();
  for (let left = BUSY_WAIT; result.stopReason === "busy" && left > 0 && mayWait(); left -= LOOK_AGAIN) {
    await wait(LOOK_AGAIN);
    result = await start();
  }
  return result;
}

const AT_THE_WINDOW = "需要你在电脑上确认";

/** Nobody watches, so a tool may spend within the run's budget, and do what it says needs no yes. */
export function answerUnasked(
  { tool, credits, each, mayBePaid, whyAsked }: ConfirmRequest,
  onlyCosts: (tool: string) => boolean,
): ConfirmAnswer {
  if (whyAsked === "") return true;
  const reason =
    whyAsked ||
    (mayBePaid && `上一次可能已经计费，${AT_THE_WINDOW}`) ||
    ((each || !onlyCosts(tool)) && AT_THE_WINDOW) ||
    (credits === null && `价格未知，${AT_THE_WINDOW}`);
  return reason ? { approve: false, reason } : true;
}

const PAYER_WAIT = 30_000;

/** Whether the work of this account may begin; nothing is known of an owner that is empty. */
export async function isSignedIn(
  owner: string,
  payer: () => string | null,
  signal: AbortSignal,
  wait: (ms: number) => Promise<unknown> = sleep,
): Promise<boolean> {
  // Right after the start nobody knows yet whose account it is.
  for (let left = PAYER_WAIT; owner && !payer() && left > 0 && !signal.aborted; left -= LOOK_AGAIN) {
    await wait(LOOK_AGAIN);
  }
  return !owner || (payer() ?? owner) === owner;
}

/** Whoever signs in meanwhile does not pay for a run of somebody else. */
export function watchPayer(payer: () => string | null, stop: AbortSignal, known = "") {
  const changed = new AbortController();
  const signal = AbortSignal.any([stop, changed.signal]);
  let owner = known || payer();
  return {
    signal,
    hasChanged: () => changed.signal.aborted,
    mayGoOn() {
      const present = payer();
      owner ??= present;
      if (present && present !== owner) changed.abort();
      return !signal.aborted;
    },
  };
}
