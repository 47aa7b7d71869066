import { KELVO_DEFAULT_VIDEO_MODEL } from "../../common/models/catalogue";
import { canvasVideoModelId, videoCapsOf } from "../../common/models/catalogue-rules";
import type { ToolCallRecord } from "../../common/records/agent";
import { type NodeChange, type NodeView, nodeIn } from "../../common/records/node-view";
import type { ScheduledTask } from "../../common/records/schedules";
import { asText, fieldsOf, listOf, sum } from "../../common/values";
import { prepareSubmission } from "../agent/generation/video-request";
import { isUnpaid } from "../agent/run/model-errors";
import type { AgentContext, AgentTool, AskConfirm, ToolRegistry, ToolServices } from "../agent/types";
import type { RunCanvas, ToolArgs, ToolResult } from "../base/tools/record";

export interface FilmOptions {
  registry: Pick<ToolRegistry, "get">;
  canvas: RunCanvas;
  /** What the tools work with beyond the canvas. */
  services: Pick<ToolServices, "generation" | "videoOps"> & { mediaDir(): string };
  /** What the account still has for films; null when nobody can tell. */
  videoSecondsLeft(): Promise<number | null>;
  log(line: string): void;
}

interface FilmOrder {
  runId: string;
  workspace: string;
  signal: AbortSignal;
  /** False after a stop or a change of account. */
  mayGoOn(): boolean;
  confirm: AskConfirm;
  /** Credits that the run may still spend. */
  left: number;
  /** What the film has cost so far, and in words what there is of it. */
  onStep(credits: number, line: string): void;
}

export interface Films {
  credits: number;
  /** For the user; empty when there was nothing to make. */
  report: string;
  error: string;
  /** The address of the joined film. */
  film?: string;
  /** The gateway took none of its shots, and charged nothing. */
  isFree?: boolean;
}

export type MakeFilms = (task: ScheduledTask, calls: ToolCallRecord[], order: FilmOrder) => Promise<Films>;

interface Shot {
  node: NodeView;
  callId: string;
  args: { node_id: string; resolution?: string; wait: true; voices_follow: true };
  price: number | null;
  isSent?: true;
  result?: ToolResult;
}

/** One film in the making. */
interface Work extends FilmOrder {
  task: ScheduledTask;
  context: AgentContext;
  submit: AgentTool;
  shots: Shot[];
  voiceCredits: number;
}

const AT_ONCE = 2;
/** Nobody knows a transcription's price beforehand; this much is kept free for it. */
const VOICE_CREDITS = 1;

const totalOf = (shots: Shot[]) => sum(shots.map(({ price }) => price ?? Number.POSITIVE_INFINITY));
const isMade = ({ result }: Shot) => Boolean(result?.ok && fieldsOf(result.data).mediaUrl);
/** What may have been charged counts as paid. */
const paidFor = ({ isSent, result, price }: Shot) =>
  (isSent && !result) || result?.ok || result?.noRetrySameRequest ? (result?.credits ?? price ?? 0) : 0;
/** With nothing left on the account, another try would end the same way. */
const isRefused = ({ isSent, result }: Shot) =>
  !isSent || (result?.ok === false && !result.noRetrySameRequest && !result.credits && !isUnpaid(result));
const costOf = ({ shots, voiceCredits }: Work) => sum(shots.map(paidFor)) + voiceCredits;

function noteStep(work: Work) {
  const { shots, onStep } = work;
  const made = shots.filter(isMade).length;
  const sent = shots.filter(({ isSent, result }) => isSent && !result).length;
  const facts = [made > 0 && `已生成 ${made} 段`, sent > 0 && `${sent} 段已提交，可能已经计费`];
  onStep(costOf(work), facts.filter(Boolean).join("，") || "没有完成");
}

/** The nodes that these calls have answered with, each once. */
export async function nodesOfCalls(canvas: RunCanvas, calls: ToolCallRecord[], workspace: string) {
  const ids = new Set(calls.flatMap(({ ok, node_id, node_ids }) => (ok && (node_ids ?? node_id)) || []));
  const nodes: NodeView[] = [];
  for (const id of ids) {
    const node = nodeIn(await canvas.call("canvas_get_node", { id }, { workspace }));
    if (node) nodes.push({ ...node, id });
  }
  return nodes;
}

/** Whether the last step with one of these tools has failed: what the agent planned is not whole then. */
export function lacksSome(calls: ToolCallRecord[], ...tools: string[]): boolean {
  const stepOf = ({ id = "" }: Partial<ToolCallRecord>) => Number(/^call-(\d+)/.exec(id)?.[1] ?? 0);
  const own = calls.filter(({ tool }) => tools.includes(tool));
  const last = Math.max(...own.map(stepOf));
  return own.some((call) => !call.ok && stepOf(call) === last);
}

const call = (
  { context }: Work,
  tool: AgentTool,
  args: ToolArgs,
  callId: string,
  plannedCredits: number | null = null,
) =>
  tool
    .run(args, { ...context, callId, plannedCredits })
    .catch((error): ToolResult => ({ ok: false, error: error?.message || "没有完成" }));

async function agreed(
  { confirm, runId }: Work,
  { name: tool, title, sideEffect }: AgentTool,
  request: { id: string; args: ToolArgs; credits: number | null; about?: string },
) {
  const { about, ...asked } = request;
  // The same question for every shot would look as if the answer had not been heard.
  const named = about ? `${title} · ${about}` : title;
  return (await confirm({ ...asked, runId, tool, title: named, editableFields: [], sideEffect })) === true;
}

const agreedToShot = (work: Work, { callId: id, args, node, price: credits }: Shot) =>
  agreed(work, work.submit, { id, args, credits, about: node.title });

const priced = async ({ submit, context }: Work, shot: Shot): Promise<Shot> => ({
  ...shot,
  price: (await submit.estimateCredits?.(shot.args, context)) ?? null,
});

/** The seconds that a shot takes from the quota; what cannot be sent takes none. */
async function lengthOf({ context }: Work, { args }: Shot): Promise<number> {
  const prepared = await prepareSubmission(args, context);
  return "error" in prepared ? 0 : Number(prepared.request.seconds) || 0;
}

/** Two at a time, each when the earlier shots that it is made from are there; after a failure no further one is sent. */
async function send(work: Work, shots: Shot[]) {
  const waiting = [...shots];
  let underWay = 0;
  const isFed = (shot: Shot) =>
    work.shots
      .slice(0, work.shots.indexOf(shot))
      .every((earlier) => isMade(earlier) || !shot.node.upstream?.some(({ id }) => id === earlier.node.id));
  async function lane(): Promise<void> {
    const next = waiting.findIndex(isFed);
    if (next < 0 || underWay === AT_ONCE || !work.mayGoOn()) return;
    const [shot] = waiting.splice(next, 1);
    underWay += 1;
    shot.isSent = true;
    noteStep(work);
    shot.result = await call(work, work.submit, shot.args, shot.callId, shot.price);
    underWay -= 1;
    noteStep(work);
    if (!isMade(shot)) waiting.length = 0;
    await lanes();
  }
  const lanes = () => Promise.all(Array.from({ length: AT_ONCE }, lane));
  await lanes();
}

function takesVoices({ modelId }: NodeView, { videoModelId }: ScheduledTask) {
  const model = canvasVideoModelId(modelId || videoModelId || KELVO_DEFAULT_VIDEO_MODEL);
  return (videoCapsOf(model)?.maxRefAudios ?? 0) > 0;
}

/** Gives the later shots the first one's voices, and answers a line about it. Whatever goes wrong here is one line, and the film goes on. */
async function passVoicesOn(work: Work, extract: AgentTool | null, first: Shot, later: Shot[]) {
  const { task, context } = work;
  const { autoExtractVoices, audioMode } = task.pipeline;
  const hearers = later.filter(({ node }) => takesVoices(node, task));
  const spare = work.left - paidFor(first) - totalOf(later);
  const args = { video_node_id: first.node.id };
  const isWanted = autoExtractVoices && audioMode !== "music" && hearers.length > 0 && spare >= VOICE_CREDITS;
  if (
    !extract ||
    !isWanted ||
    !(await agreed(work, extract, { id: "film-voices", args, credits: VOICE_CREDITS }))
  ) {
    return "";
  }
  const taken = await call(work, extract, args, "film-voices");
  const credits = taken.credits ?? 0;
  work.voiceCredits = credits;
  const without = (reason: string) => `后面的镜头没有沿用第一段的音色：${reason}`;
  const voices = listOf(taken.audio_node_ids);
  if (!taken.ok || voices.length === 0) return without(taken.error?.split("\n")[0] || "没有听到台词");

  const update = (shot: Shot, change: NodeChange) =>
    context.canvas.call("canvas_update_node", { id: shot.node.id, ...change });
  async function takeBack(reason: string) {
    // A list of references would leave a film its voices.
    for (const { node } of hearers)
      for (const from_id of voices)
        await context.canvas.call("canvas_graph_op", { action: "disconnect", from_id, to_id: node.id });
    return without(reason);
  }
  const voiced: Shot[] = [];
  for (const shot of hearers) {
    const joined = await update(shot, { append_reference_node_ids: voices });
    if (!joined.ok) return takeBack(joined.error);
    voiced.push(await priced(work, shot));
  }
  if (totalOf(voiced) - totalOf(hearers) > Math.max(0, spare - credits))
    return takeBack("带上音色后积分不够");
  for (const [index, shot] of voiced.entries()) {
    const isCovered = shot.price === hearers[index]!.price || (await agreedToShot(work, shot));
    if (!isCovered) return takeBack("新的价格没有得到同意");
  }
  for (const [index, shot] of hearers.entries()) shot.price = voiced[index]!.price;
  return `后面 ${hearers.length} 段沿用了第一段的音色。`;
}

function whyUnfinished(shots: Shot[]): string {
  const failed = shots.find((shot) => shot.result && !isMade(shot))?.result;
  const reason = failed ? failed.error || "还在生成，完成后会自动出现在画布上" : "任务已停止";
  const unsent = shots.filter(({ result }) => !result).length;
  const missing = shots.filter((shot) => !isMade(shot)).length;
  return `${shots.length} 段视频中有 ${missing} 段没有完成：${reason}${unsent > 0 ? `（其中 ${unsent} 段没有提交）` : ""}`;
}

/** Has the shots made that a run has planned, and joins them: the last steps, which the agent leaves to the user. */
export function createFilmMaker({
  registry,
  canvas,
  services,
  videoSecondsLeft,
  log,
}: FilmOptions): MakeFilms {
  return async (task, calls, order) => {
    const { runId, workspace, signal, left } = order;
    const nothing = { credits: 0, report: "", error: "" };
    if (lacksSome(calls, "generate_video"))
      return { ...nothing, error: "有镜头没有建成视频节点，整片没有提交生成" };
    // Only nodes of this run: what else waits on the canvas is the user's own.
    const nodes = (workspace ? await nodesOfCalls(canvas, calls, workspace) : []).filter(
      ({ type, src, status }) => type === "video" && !src && (!status || status === "empty"),
    );
    if (nodes.length === 0) return nothing;
    const submit = registry.get("submit_video_node");
    if (!submit) return { ...nothing, error: "视频节点已建好，但现在不能提交生成" };

    // The window may show any other project.
    const own: RunCanvas = {
      call: (tool, args, options) => canvas.call(tool, args, { workspace, ...options }),
    };
    const context = {
      ...services,
      mediaDir: services.mediaDir(),
      canvas: own,
      workspace,
      signal,
      runId,
      log,
      unattended: true,
      emit() {},
      videoModelId: task.videoModelId,
    } as unknown as AgentContext;
    const shots: Shot[] = [];
    const work: Work = { ...order, task, context, submit, shots, voiceCredits: 0 };

    // All are priced before the first is sent: half a film is of no use to anybody.
    const { videoResolution: resolution } = task.pipeline;
    for (const [index, node] of nodes.entries()) {
      const args = {
        node_id: node.id,
        ...(resolution && { resolution }),
        wait: true as const,
        voices_follow: true as const,
      };
      shots.push(await priced(work, { node, callId: `film-${index + 1}`, args, price: null }));
    }
    const total = totalOf(shots);
    if (total > left) {
      const needed = Number.isFinite(total)
        ? `需要约 ${total} 积分，这次只剩 ${Math.max(0, left)}`
        : "价格未知";
      return {
        ...nothing,
        error: `${shots.length} 段视频没有提交生成：${needed}。可以提高任务的积分上限，或在画布上手动生成`,
      };
    }
    const lengths = await Promise.all(shots.map((shot) => lengthOf(work, shot)));
    const seconds = sum(lengths);
    const secondsLeft = await videoSecondsLeft().catch(() => null);
    if (secondsLeft !== null && seconds > secondsLeft) {
      const lack = `需要 ${seconds} 秒视频额度，当前剩余 ${secondsLeft} 秒`;
      return { ...nothing, error: `${shots.length} 段视频没有提交生成：${lack}。请补充额度` };
    }
    for (const shot of shots) {
      if (await agreedToShot(work, shot)) continue;
      return { ...nothing, error: "视频没有提交生成：没有得到同意" };
    }

    const [first, ...later] = shots;
    let voices = "";
    await send(work, [first]);
    if (isMade(first)) {
      voices = await passVoicesOn(work, registry.get("video_extract_voices"), first, later);
      await send(work, later);
    }
    const credits = costOf(work);
    if (!shots.every(isMade)) {
      const isFree = work.mayGoOn() && shots.every(isRefused);
      return { credits, report: "", error: whyUnfinished(shots), isFree };
    }

    // Of shots that were made shorter than planned.
    const notices = shots.map(({ result }) => asText(fieldsOf(result?.data).notice));
    const told = (line: string) => ({
      credits,
      report: [line, voices, ...new Set(notices)].filter(Boolean).join("\n"),
      error: "",
    });
    const made = `${shots.length} 段视频已生成`;
    const stitch = registry.get("video_stitch_clips");
    if (!task.pipeline.autoStitchVideo || shots.length < 2 || !stitch) return told(`${made}。`);
    const film = await call(
      work,
      stitch,
      { node_ids: nodes.map(({ id }) => id), title: task.name },
      "film-whole",
    );
    if (!film.ok) return { ...told(""), error: `${made}。拼成一部时失败：${film.error}` };
    return { ...told(`${made}，并拼成了一部。`), film: asText(fieldsOf(film.data).mediaUrl) };
  };
}
