import { fitShotsToDuration } from "../../../common/planning/replicate/timing";
import { promptFormatIssue } from "../../../common/prompts/prompt-format";
import type { AdaptRequest } from "../../../common/records/viral";
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import type { Workshop } from "../workshop";
import type { Desk } from "./desk";
import { optimiserPrompt, repaired } from "./optimiser-texts";
import {
  clipSeconds,
  compiledPrompt,
  isOptimised,
  optimizationContext,
  presenterOf,
  submissionOf,
} from "./request";
import { buildCopyTextFromShots, type Segment, type SegmentData } from "./segment";
import { refreshDraft } from "./timing";

function adaptationInput(data: SegmentData): AdaptRequest {
  const { productName, sellingPoints, forbiddenClaims, extraDirection, presenterMode, marketMode, language } =
    data;
  return {
    productName,
    sellingPoints,
    forbiddenClaims,
    extraDirection,
    presenterMode,
    marketMode,
    language,
    template: data.template ?? {},
    productImages: data.productImages.map(({ src }) => src),
    presenterName: presenterOf(data)?.title ?? "",
    presenterImage: presenterOf(data)?.src ?? "",
    backgroundImage: data.sceneImage?.src ?? "",
    backgroundName: data.sceneImage?.name ?? "",
    durationSec: clipSeconds(data),
    modelId: data.adaptModelId,
  };
}

/** A prompt that the compiler wrote is no edit of the user's; it appears by merely looking at the last stage. */
const fingerprintOf = ({ id, data }: Segment) =>
  JSON.stringify([
    id,
    adaptationInput(data),
    data.shots,
    data.promptEdited && data.videoPrompt,
    data.keyframePrompt,
    data.audioScript,
  ]);

const knowsProduct = ({ productName, sellingPoints, productImages }: SegmentData) =>
  !!(productName.trim() || sellingPoints.trim() || productImages.length);

/** The two steps in which a model writes: the script for the user's product, and the prompt for the video model. */
export function createWriting({ shell, bridge, toast, warn, fail, focus }: Workshop, desk: Desk) {
  const { state } = desk;

  async function adapt() {
    const [input, before] = [adaptationInput(state.current.data), fingerprintOf(state.current)];
    const adapted = await dataOf(bridge.viralStudio.adaptPrompt(input), "AI 改写失败");
    if (fingerprintOf(state.current) !== before) return warn("商品或脚本已更改，已保留当前编辑");
    const { data } = state.current;
    const shots = fitShotsToDuration(adapted.shots, input.durationSec);
    Object.assign(data, {
      adapted,
      shots,
      optimizedFor: "",
      optimizationPreviousDraft: "",
      shotsChanged: false,
      promptEdited: false,
      keyframePrompt: adapted.keyframePrompt,
      audioScript: buildCopyTextFromShots(shots),
    });
    data.videoPrompt = compiledPrompt(data) || adapted.h3VideoPrompt;
    state.errors.optimize = "";
    state.quote = null;
    const movesOn = data.stage === "product";
    if (movesOn) data.stage = "script";
    desk.changed();
    if (movesOn) focus("viralStageTitle", "viralStages");
    toast(`改写完成（${adapted.model || input.modelId}）`);
  }

  async function runAiAdapt() {
    if (!knowsProduct(state.current.data)) return warn("请至少填写商品名称/卖点，或上传一张商品图");
    if (desk.isBusy("adapt")) return;
    state.errors.adapt = "";
    await desk.during("adapt", async () => {
      if (!(await shell.requireModelLogin())) return;
      await adapt().catch((error) => {
        state.errors.adapt = fail(error, "AI 改写失败");
      });
    });
  }

  /** Answers whether the optimised prompt was saved. */
  async function optimise(): Promise<boolean> {
    const { data } = state.current;
    const request = submissionOf(data);
    const { references, seconds, ratio } = request;
    const [context, text, draft] = [
      optimizationContext(state.current),
      data.videoPrompt,
      compiledPrompt(data),
    ];
    const isStale = data.optimizedFor !== "" && data.optimizedFor !== context;
    const written = (isStale ? (draft ? "" : data.optimizationPreviousDraft) : text).trim();
    const lacking = !draft && !written && !knowsProduct(data) && "请先填写商品信息、分镜或这段视频的拍摄要求";
    const refusal = request.missingReference || lacking;
    if (refusal) warn(refusal);
    if (refusal || !(await shell.requireModelLogin())) return false;

    state.errors.optimize = "";
    state.quote = null;
    const isSame = () => optimizationContext(state.current) === context;
    try {
      const reply = await bridge.mirabo.optimize({
        id: `workshop-opt-${crypto.randomUUID()}`,
        kind: "video",
        workflow: "product-video",
        videoModelId: request.modelId,
        seconds,
        ratio,
        prompt: optimiserPrompt(data, request, draft, written),
        spokenLanguage: data.language,
        voiceDescription: data.audioVoiceDesc.trim(),
        references: references.map(({ kind, src, label }) => ({ kind, src, label })),
      });
      if (!isSame() || state.current.data.videoPrompt !== text) {
        warn("分镜或素材已更改，已保留当前内容；请按新设置优化");
        return false;
      }
      const issue = promptFormatIssue(reply.prompt.trim(), references);
      if (issue) throw new Error(`${issue} 原稿已保留，可重新优化。`);
      Object.assign(state.current.data, {
        ...(!isStale && { optimizationPreviousDraft: written || draft }),
        optimizedFor: context,
        shotsChanged: false,
        promptEdited: true,
        videoPrompt: repaired(reply.prompt.trim(), data, request),
      });
      return desk.saveCurrentSegment();
    } catch (error) {
      if (isSame()) state.errors.optimize = failureOf(error).message || "优化失败，请重试。";
      return false;
    } finally {
      void shell.refreshAccountSession();
    }
  }

  async function optimizeStudioVideoPrompt() {
    if (desk.isBusy("optimize", "submit", "batch")) return;
    if (await desk.during("optimize", optimise)) toast("提示词已保存。确认内容后，可以核对本段视频额度。");
  }

  /** One after another; the first that fails ends it, and stays in sight. */
  async function optimizeSourceSegments() {
    if (desk.isBusy()) return warn("请等待当前操作完成后再优化。");
    if (!desk.saveCurrentSegment()) return;
    const waiting = desk.group().filter((segment) => desk.reviewStateOf(segment) === "待优化");
    await desk.during("batch", async () => {
      for (const { id } of waiting) {
        if (!desk.restoreSegment(id, { batch: true })) return;
        state.current.data.stage = "generate";
        refreshDraft(state.current.data);
        if (!isOptimised(state.current) && !(await desk.during("optimize", optimise))) return;
      }
      toast("各段提示词已就绪，可逐段查看或修改。");
    });
  }

  function compileCurrentShotsToH3Prompt() {
    const { data } = state.current;
    Object.assign(data, { promptEdited: false, optimizationPreviousDraft: "" });
    refreshDraft(data);
    state.errors.optimize = "";
    state.quote = null;
    desk.changed();
    toast("已按当前分镜编译为 MiniMax H3 无字幕提示词");
  }

  return { runAiAdapt, optimizeStudioVideoPrompt, optimizeSourceSegments, compileCurrentShotsToH3Prompt };
}
