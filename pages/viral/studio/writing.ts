/*
 * Has a model write for the studio in two steps: `adapt` turns the template's shots into a script
 * for the user's product, and `optimise` turns the prompt into one for the video model. Both note
 * what they were asked for before they wait, compare it with the state afterwards, and drop the
 * reply when the user has changed it meanwhile. The shown segment may be another one after a wait,
 * so results go to `state.current` as read anew, or to segments by their id.
 * `optimizeSourceSegments` repeats the second step over a group, and
 * `compileCurrentShotsToH3Prompt` goes back to the compiled prompt without asking a model.
 */
import { chatModelName } from "../../../common/models/catalogue-rules";
import { fitShotsToDuration } from "../../../common/planning/replicate/timing";
import { promptFormatIssue } from "../../../common/prompts/prompt-format";
import type { Adapted, AdaptRequest } from "../../../common/records/viral";
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { friendlyMessage } from "../../friendly-message";
import type { Workshop } from "../workshop";
import { type Desk, REWRITE } from "./desk";
import { optimiserPrompt, repaired } from "./optimiser-texts";
import {
  clipSeconds,
  compiledPrompt,
  isOptimised,
  optimizationContext,
  presenterOf,
  submissionOf,
} from "./request";
import {
  buildCopyTextFromShots,
  foreignLines,
  holdsOwnText,
  isOtherProduct,
  productOf,
  type Segment,
  type SegmentData,
  untickKeyframes,
} from "./segment";
import { refreshDraft } from "./timing";

/**
 * What differs from segment to segment. The shots are those of the template, not the edited ones,
 * so adapting again starts from the source.
 */
const partOf = ({ data }: Segment) => ({
  shots: data.template?.shots ?? [],
  durationSec: clipSeconds(data),
  extraDirection: data.extraDirection,
});

/** What `data` says about product and market holds for all segments of the script. */
function adaptationInput(data: SegmentData, [first, ...others]: Segment[]): AdaptRequest {
  const { productName, sellingPoints, forbiddenClaims, presenterMode, marketMode, language } = data;
  // The first segment is not always the one shown: its template, length and direction lead the
  // request, while the product fields come from `data`. Further segments go into `following`, a
  // key that is left out when there is only one.
  const { durationSec, extraDirection } = partOf(first);
  return {
    productName,
    sellingPoints,
    forbiddenClaims,
    extraDirection,
    presenterMode,
    marketMode,
    language,
    template: first.data.template ?? {},
    productImages: data.productImages.map(({ src }) => src),
    presenterName: presenterOf(data)?.title ?? "",
    presenterImage: presenterOf(data)?.src ?? "",
    backgroundImage: data.sceneImage?.src ?? "",
    backgroundName: data.sceneImage?.name ?? "",
    durationSec,
    ...(others.length > 0 && { following: others.map(partOf) }),
    modelId: data.adaptModelId,
  };
}

/** A prompt that the compiler wrote is no edit of the user's; it appears by merely looking at the last stage. */
const fingerprintOf = ({ id, data }: Segment) => [
  id,
  data.shots,
  data.promptEdited && data.videoPrompt,
  data.keyframePrompt,
  data.audioScript,
];

/** The new script of one segment; nothing of the old one is left, nor a frame that shows another product. */
function takeScript(data: SegmentData, adapted: Adapted, adaptedFor: string) {
  // Has to come before the assignment below, which overwrites the `adaptedFor` that is compared
  // here.
  if (isOtherProduct(data.adaptedFor, adaptedFor)) untickKeyframes(data);
  // Fitted to the clip length first, because the voice-over text below is built from these very
  // shots.
  const shots = fitShotsToDuration(adapted.shots, clipSeconds(data));
  Object.assign(data, {
    adapted,
    adaptedFor,
    shots,
    optimizedFor: "",
    optimizationPreviousDraft: "",
    shotsChanged: false,
    promptEdited: false,
    writtenFor: "",
    keyframePrompt: adapted.keyframePrompt,
    audioScript: buildCopyTextFromShots(shots),
  });
  // Compiled only now, when `data` holds the new shots; before the assignment it would be given
  // the old ones. The model's own prompt steps in when the compiler yields an empty text.
  data.videoPrompt = compiledPrompt(data) || adapted.h3VideoPrompt;
}

/**
 * Blanks alone do not count as a name or selling point, but a single picture is enough.
 */
const knowsProduct = ({ productName, sellingPoints, productImages }: SegmentData) =>
  !!(productName.trim() || sellingPoints.trim() || productImages.length);

/** The two steps in which a model writes: the script for the user's product, and the prompt for the video model. */
export function createWriting({ shell, bridge, toast, warn, fail, focus }: Workshop, desk: Desk) {
  const { state } = desk;

  /**
   * The shown segment, and those of its group that have not been sent, are about something else and hold nothing of the
   * user's, become one script: a film that changes its product midway is of no use.
   */
  async function adapt() {
    // A segment cut from a source is saved before the request; if that fails, nothing is sent.
    if (state.current.data.sourceSegment && !desk.saveCurrentSegment()) return;
    // Called before and after the wait, so that the group, the input and the texts are all
    // gathered afresh and can be compared.
    const ask = () => {
      const foreign = desk.unsent().filter(({ data }) => foreignLines(data) && !holdsOwnText(data));
      // Filtering the group, rather than joining lists, keeps its order. The shown segment is in
      // even when it holds the user's own text, since the user asked for its rewriting.
      const group = desk.group().filter((one) => one === state.current || foreign.includes(one));
      // A shown segment without a group is adapted alone, so there is always a first one for
      // `adaptationInput`.
      const segments = group.length > 0 ? group : [state.current];
      const input = adaptationInput(state.current.data, segments);
      // Compared as text, hence by content: an edit that was undone during the wait does not cost
      // the reply.
      return { segments, input, fingerprint: JSON.stringify([input, segments.map(fingerprintOf)]) };
    };
    const { input, fingerprint } = ask();
    // The reply holds the first segment's script at its top level and the others under
    // `following`, which may be absent.
    const { following = [], ...adapted } = await dataOf(bridge.viralStudio.adaptPrompt(input), "AI 改写失败");
    const { segments, fingerprint: now } = ask();
    // A single difference in product, group or script discards the whole reply, so no segment is
    // left half adapted.
    if (now !== fingerprint) return warn("商品或脚本已更改，已保留当前编辑");

    const { marketMode, stage } = state.current.data;
    const product = productOf(state.current.data);
    // Noted before the stage is changed, as the focus is moved only at the end.
    const movesOn = stage === "product";
    if (movesOn) state.current.data.stage = "script";
    state.errors.optimize = "";
    state.quote = null;
    // With `map` each segment gets its script even when an earlier one could not be saved; the
    // results are judged together below.
    const areSaved = segments.map(({ id }, at) =>
      desk.changeSegment(id, ({ data }) => {
        data.marketMode = marketMode;
        // For the first segment `following[-1]` is undefined and adds nothing. The second, at 1,
        // takes `following[0]`, whose fields replace those of the first script.
        takeScript(data, { ...adapted, ...following[at - 1] }, product);
      }),
    );
    if (movesOn) focus("viralStageTitle", "viralStages");
    if (areSaved.every(Boolean)) toast(`改写完成（${chatModelName(adapted.model || input.modelId)}）`);
  }

  async function runAiAdapt() {
    if (!knowsProduct(state.current.data)) return warn("请至少填写商品名称/卖点，或上传一张商品图");
    if (desk.isBusy("adapt")) return;
    state.errors.adapt = "";
    // The login is asked for within the running operation, so `adapt` counts as such while the
    // user is still signing in. Declining ends it without a message.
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
    // `text` is kept beside the context to notice edits of the prompt itself during the wait.
    const [context, text, draft] = [
      optimizationContext(state.current),
      data.videoPrompt,
      compiledPrompt(data),
    ];
    // An empty `optimizedFor` means never optimised, which is not stale.
    const isStale = data.optimizedFor !== "" && data.optimizedFor !== context;
    // A prompt optimised for other settings must not be fed in again. If the shots compile to a
    // draft, that draft is sent alone; otherwise the text from before the optimisation is used.
    // When nothing is stale, what the user sees goes in.
    const written = (isStale ? (draft ? "" : data.optimizationPreviousDraft) : text).trim();
    // False when there is something to write from: a draft, a text or a known product.
    const lacking = !draft && !written && !knowsProduct(data) && "请先填写商品信息、分镜或这段视频的拍摄要求";
    const refusal = request.missingReference || lacking;
    if (refusal) warn(refusal);
    // The login comes last, so nobody signs in only to be told that something is missing.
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
      // The first test catches changed settings or a move to a segment with another context, the
      // second an edited prompt. Either way what is on the screen wins over the reply.
      if (!isSame() || state.current.data.videoPrompt !== text) {
        warn("分镜或素材已更改，已保留当前内容；请按新设置优化");
        return false;
      }
      // A reply in the wrong format is thrown to the handler below before anything is assigned, so
      // the old prompt stays.
      const issue = promptFormatIssue(reply.prompt.trim(), references);
      if (issue) throw new Error(`${issue} 原稿已保留，可重新优化。`);
      // On a stale run the earlier draft is left as it is; otherwise what went in is kept there.
      // With `promptEdited` set, `fingerprintOf` counts the new text as content worth guarding.
      Object.assign(state.current.data, {
        ...(!isStale && { optimizationPreviousDraft: written || draft }),
        optimizedFor: context,
        shotsChanged: false,
        promptEdited: true,
        videoPrompt: repaired(reply.prompt.trim(), data, request),
      });
      return desk.saveCurrentSegment();
    } catch (error) {
      // An error is put on display only while the context it arose in is still shown.
      if (isSame())
        state.errors.optimize = failureOf(error).message ? friendlyMessage(error) : "优化失败，请重试。";
      return false;
    } finally {
      // Done after success and failure alike, and not waited for, so the answer is not held up.
      void shell.refreshAccountSession();
    }
  }

  // Refuses quietly while a prompt is being optimised, a video submitted or a batch run.
  async function optimizeStudioVideoPrompt() {
    if (desk.isBusy("optimize", "submit", "batch")) return;
    if (!(await desk.during("optimize", optimise))) return;
    const unwritten = desk.unwritten([state.current]);
    if (unwritten) warn(`提示词已保存，但${unwritten}。${REWRITE}`);
    else toast("提示词已保存。确认内容后，可以核对本段视频额度。");
  }

  /** One after another; the first that fails ends it, and stays in sight. */
  async function optimizeSourceSegments() {
    if (desk.isBusy()) return warn("请等待当前操作完成后再优化。");
    if (!desk.saveCurrentSegment()) return;
    // Chosen once before the loop; the ids are walked, since each segment must first be made the
    // current one for `optimise` to work on it.
    const waiting = desk.group().filter((segment) => desk.reviewStateOf(segment) === "待优化");
    await desk.during("batch", async () => {
      for (const { id } of waiting) {
        if (!desk.restoreSegment(id, { batch: true })) return;
        state.current.data.stage = "generate";
        refreshDraft(state.current.data);
        // Asked again after the draft was refreshed, so a segment that is already optimised costs
        // no request. Returning here leaves the failed segment on show with its error.
        if (!isOptimised(state.current) && !(await desk.during("optimize", optimise))) return;
      }
      const unwritten = desk.unwritten();
      if (unwritten) warn(`提示词已优化，但${unwritten}。${REWRITE}`);
      else toast("各段提示词已就绪，可逐段查看或修改。");
    });
  }

  function compileCurrentShotsToH3Prompt() {
    const { data } = state.current;
    // The marks are cleared first, so that `refreshDraft` is given a prompt that no longer counts
    // as edited.
    Object.assign(data, { promptEdited: false, optimizationPreviousDraft: "" });
    refreshDraft(data);
    state.errors.optimize = "";
    state.quote = null;
    desk.changed();
    toast("已按当前分镜编译为 MiniMax H3 无字幕提示词");
  }

  return { runAiAdapt, optimizeStudioVideoPrompt, optimizeSourceSegments, compileCurrentShotsToH3Prompt };
}
