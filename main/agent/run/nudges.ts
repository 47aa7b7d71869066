import { isStaged } from "./stage-gate";
import type { Run } from "./state";
import { asksForAction, declined, made, madeAnything, untrue } from "./truth";
import {
  FAKE_EXHAUSTION,
  LEAKED_META,
  PROMPT_REQUEST,
  WANTS_IMAGE,
  WANTS_VIDEO,
  wantsNoDeliverable,
} from "./vocabulary";

/** A model that does not act after this will not act at all. */
const MOST_NUDGES = 2;

const GO_ON =
  '请立刻输出下一个 {"tool":...} 或 {"kind":"question",...} 单个 JSON 对象继续执行当前阶段任务，禁止纯文本结束。';
const IMAGE_MISSING =
  '画布上还没有生成目标图片（generate_image 一次都没成功执行）。请立刻只输出一个 JSON 对象调用 generate_image（多张图可用 {"tools":[{"tool":"generate_image","args":{...}},...]}），prompt 里指代素材写 @图1/@图2…，reference_node_ids 给对应节点 id。禁止输出 <｜DSML｜...> 或自我介绍。';
const VIDEO_MISSING =
  '用户要的是视频，但画布上还没有视频节点（generate_video 一次都没成功执行）。现在就输出 {"tool":"generate_video",...} 把提示词落到画布：整片一条，按目标秒数给 seconds（4–120），参考素材写 @图1/@图2…，reference_node_ids 给对应节点 id。不要再只回文字。';
const NOTHING_DONE =
  "[system] 你说事情已经做好，但这次运行里没有任何工具成功执行，用户在画布上什么都看不到。请现在输出一个 JSON 对象调用需要的工具；如果确实做不到，就如实说明原因。";
const NOTHING_BEGUN =
  "[system] 你只说了要做，还没有做：写出 reply 这一轮就结束了，写成文字的调用也不会执行。请现在输出一个 JSON 对象调用需要的工具；如果确实做不到，就如实说明原因。";
const NOT_AGREED =
  "[system] 你说事情已经做好，但用户没有同意这次调用，什么都没有做出来。请用 reply 如实告诉他，并问他想怎么改；不要再提交同一个调用。";
const FILM_WAITS =
  "[system] 视频还没有生成：画布上只是建好了节点，还没有提交。请如实告诉用户，由他在节点上点生成；只有他明确要你直接出片时，才用 submit_video_node 提交。";
const PROMPT_ON_CANVAS =
  "[system] 用户要的提示词应该放在画布上才能直接使用。请输出一个 JSON 对象，用 canvas_write_node 把完整提示词写成文本节点（已有对应节点时用 canvas_update_node），然后再收尾。";
const STAY_ON_TASK = "[system] 不要谈论模型自身。请只输出一个 JSON 对象，继续完成用户的任务。";

/** Of several objects in one answer only the first counts. */
export const leftOut = (calls: number) =>
  `[system] 上一条回复里还有 ${calls} 个调用没有执行，需要的话用 tools 一次写出来。`;

/** Also a call that the user declined: asking for it again would press them to pay. */
const tried = ({ state }: Run, tool: string) =>
  [...state.repeats.keys()].some((signature) => signature.startsWith(`${tool}:`));

const wantsWork = ({ input }: Run) => !wantsNoDeliverable(input.message);
const wantsImageDeliverable = (run: Run) =>
  wantsWork(run) && (run.flow?.stage?.()?.images ?? WANTS_IMAGE.test(run.input.message));
const wantsVideoDeliverable = (run: Run) =>
  wantsWork(run) &&
  !run.flow?.isChange &&
  (run.flow?.stage?.()?.videos ??
    (WANTS_VIDEO.test(run.input.message) || /daihuo/i.test(run.input.skillId ?? "")));

function missing(run: Run, tool: string, kind: RegExp) {
  return run.services.registry.get(tool) !== null && !tried(run, tool) && !made(run, kind);
}

/** What the user asked for and has not got. */
function deliverableGap(run: Run): string {
  // A skill's scripts make it, perhaps at a price; a push to our own tools would have it made twice.
  if (run.state.subtasks.length > 0) return "";
  // So does a panel.
  if (run.state.toolCalls.some(({ tool }) => tool === "call_plugin_method")) return "";
  if (wantsImageDeliverable(run) && missing(run, "generate_image", /image|frame|panorama/))
    return IMAGE_MISSING;
  if (wantsVideoDeliverable(run) && missing(run, "generate_video", /video/)) return VIDEO_MISSING;
  return "";
}

function buildDeliverableNudge(run: Run, fallback: string): string {
  const blocked = run.flow?.stage?.()?.blocked;
  return blocked
    ? `${blocked} 请只输出一个 JSON 对象推进当前阶段。`
    : deliverableGap(run) || run.settings.nudgeHint || fallback;
}

function buildWorkflowRecoveryNudge(run: Run): string {
  const { steps } = run.state;
  const { maxSteps } = run.limit;
  const left = Math.max(1, maxSteps - steps);
  const head = `[system] 当前仅执行了第 ${steps}/${maxSteps} 步，剩余 ${left} 步可用，所有工具均已完整挂载，系统并未停止执行！严禁谎称「步数/额度已用尽」「系统自动停止」或要求用户回复「继续」！`;
  return `${head}\n${run.flow?.stage?.()?.nextStep || GO_ON}`;
}

/** What goes back to the model in place of accepting its reply; empty when the reply may stand. */
export function correction(run: Run, reply: string, others: number): string {
  const { input, state, limit, services } = run;
  // A push needs a step in which it can be followed.
  if (state.nudges >= MOST_NUDGES || state.steps >= limit.maxSteps) return "";
  if (others > 0) return leftOut(others);
  if (asksForAction(run)) {
    if (FAKE_EXHAUSTION.test(reply)) return buildWorkflowRecoveryNudge(run);
    const begun = state.toolCalls.length > 0 || state.questions.length > 0;
    if (run.flow?.stage?.()?.nextStep || (!begun && !run.flow?.isChange && isStaged(run)))
      return buildWorkflowRecoveryNudge(run);
    if (LEAKED_META.test(reply)) return buildDeliverableNudge(run, STAY_ON_TASK);
  }
  const claim = untrue(run, reply);
  if (claim === "film") return FILM_WAITS;
  if (claim === "rest") return leftOut(run.leftOut);
  if (claim && declined(run).length > 0) return NOT_AGREED;
  if (claim) return buildDeliverableNudge(run, claim === "done" ? NOTHING_DONE : NOTHING_BEGUN);
  // Small talk is answered as it comes, and a reply that asks back is no refusal to work.
  if (!asksForAction(run) || /[?？]\s*$/.test(reply)) return "";
  if (deliverableGap(run)) return buildDeliverableNudge(run, "");
  const writes = services.registry.get("canvas_write_node") !== null;
  return PROMPT_REQUEST.test(input.message) && writes && !madeAnything(run) ? PROMPT_ON_CANVAS : "";
}
