/*
 * Declares the tools that put new media on the canvas: pictures, video nodes, speech, voice
 * samples cut from a film, and a grid stitched from nine pictures. An entry's run passes the
 * call's arguments on to context.generation and shapes the answer with answered, which gets a
 * fallback error text and the names of result fields. Entries that cost credits may also carry
 * whyRefused and estimateCredits; these work from the same arguments and context as run, and
 * nothing is carried over between them, so the speech order is built anew in each. The video entry
 * first chooses between audited clips, a character transfer and the user's own model.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL, DEFAULT_IMAGE_MODEL } from "../../../common/models/catalogue";
import { answered } from "../../base/tools/answers";
import { RATIO_TO_SIZE } from "../agreed";
import { whyWordless } from "../generation/audio";
import { dearerThanPlanned } from "../generation/prices";
import { SPEAKER_FORM } from "../generation/prompt-guard/wording";
import { pictureReferences, readReferenceNodes } from "../generation/references";
import { speechOrder, whyUnheard } from "../generation/speech-order";
import { failure } from "../hand";
import { whyUnread } from "../source";
import type { AgentContext } from "../types";
import { writeAuditedClips } from "./audits";
import { builtIn, LISTENING_CREDITS, nodeId, references, title } from "./built-in";

/**
 * The const assertion keeps type as the literal "string", so types computed from a declaration
 * still know what kind of argument it is.
 */
const prompt = (desc: string) => ({ type: "string", maxLength: 7500, desc }) as const;

/** Without a price nobody could order it from afar; at the window the question says that it is not known. */
const UNLISTED_SPEECH = 1;

/**
 * The part of generate_video's arguments that decides on a character transfer. The elements of
 * both lists stay unknown because exchangeOf only counts the dialogue lines and hands the ids on
 * to readReferenceNodes.
 */
interface Exchange {
  seconds?: number;
  video_subject_to_replace?: string;
  dialogue_lines?: unknown[];
  reference_node_ids?: unknown[];
}

/**
 * Only one model puts somebody else into a film. It keeps the film's sound, so whoever wants another has the usual one. All of
 * the film is meant, unless a length is named.
 */
async function exchangeOf(args: Exchange, { canvas }: AgentContext) {
  // Tested before any node is read, so an ordinary video costs no look at the canvas here. An
  // empty dialogue_lines has length 0 and does not prevent a transfer, while a single line does.
  if (!args.video_subject_to_replace || args.dialogue_lines?.length) return undefined;
  const nodes = await readReferenceNodes(args.reference_node_ids, canvas);
  // The first video among the references is the one whose length counts; further ones do not
  // change the result.
  const film = nodes.find(({ type }) => type === "video");
  const hasPhoto = nodes.some(({ type }) => type === "image" || type === "subject");
  // A transfer needs a film to change and a picture or subject to put into it. A video with a
  // subject qualifies; add an audio node and the result is undefined, which sends run back to the
  // usual model.
  if (!film || !hasPhoto || nodes.some(({ type }) => type === "audio")) return undefined;
  // A named length wins over the film's own, and 0 counts as not given in both places. A film of
  // 12.4 seconds gives 12; one of 0.3 rounds to 0 and becomes undefined, so that no length of zero
  // is ordered.
  const seconds = Math.round(args.seconds || film.durationSec || 0) || undefined;
  return { modelId: CHARACTER_TRANSFER_VIDEO_MODEL, seconds };
}

/** Making new media. The models are the user's choice, not the agent's. */
export const generationTools = [
  builtIn({
    name: "generate_image",
    title: "生成图片",
    description:
      "生成 1 到 4 张图片并放到画布上，会花费积分。提示词写清主体、动作、环境、光线、构图和风格；有参考图时用 reference_node_ids 连上，并在提示词里说明 @图1、@图2 各取什么。",
    args: {
      prompt: prompt("完整的画面描述；参考节点已写明内容时可以省略"),
      title: title(),
      count: { type: "number", min: 1, max: 4, desc: "张数，默认 1" },
      ratio: {
        type: "string",
        enum: Object.keys(RATIO_TO_SIZE),
        desc: "画面比例，默认 1:1",
      },
      reference_node_ids: references,
    },
    sideEffect: "cost",
    countsAs: "new",
    inDramas: true,
    leaves: "medium",
    needsConfirm: true,
    confirmEditableFields: ["prompt"],
    // The context may be absent here, and an empty model id counts as none, so the question can
    // name a model in either case.
    confirmDetails: (_, context) => ({ model: context?.imageModelId || DEFAULT_IMAGE_MODEL }),
    async whyRefused(args, context) {
      // This local name hides the imported references, which is the declaration of the argument
      // used above. An error thrown while reading is turned into the same refused shape as an
      // ordinary refusal, so the one check below covers both.
      const references = await pictureReferences(args, context).catch((error) => ({
        refused: failure(error, "生成失败"),
      }));
      return "refused" in references ? references.refused.error : undefined;
    },
    async run(args, context) {
      // The model comes after the spread so that it replaces one that the call brought along:
      // model "other" with "mine" in the context is sent as "mine".
      const answer = await context.generation.image({ ...args, model: context.imageModelId || "" }, context);
      return answered(answer, "生成失败", "node_id", "node_ids", "credits");
    },
  }),
  builtIn({
    name: "generate_video",
    title: "添加视频节点",
    description: "在画布上建好一个视频节点：提示词、时长、比例和参考。它不提交生成，也不花费积分。",
    args: {
      prompt: prompt("镜头描述：画面、动作、运镜、声音；角色迁移时可以省略"),
      title: title(),
      seconds: { type: "number", min: 1, max: 120, desc: "时长，秒，默认 5" },
      ratio: { type: "string", maxLength: 10, desc: "画面比例，例如 16:9、9:16" },
      resolution: { type: "string", maxLength: 10, desc: "清晰度，例如 768P、1080P" },
      reference_node_ids: references,
      dialogue_lines: {
        type: "array",
        items: "string",
        desc: `这一段必须说出的台词，逐句。中文台词在 prompt 里写成「<Subject N> speaks in Chinese: "台词"」，${SPEAKER_FORM}。说话的人以前在片子里出现过、画布上有他的「角色音色」卡时，把那张卡也写进 reference_node_ids，声音才和以前一样`,
      },
      segment_group: { type: "string", maxLength: 80, desc: "同一部片子的各段写同一个名字" },
      segment_index: { type: "number", min: 1, desc: "这是第几段" },
      video_subject_to_replace: { type: "string", maxLength: 200, desc: "角色迁移：要替换的主体，英文名称" },
      audited: { type: "boolean", desc: "为全部已过审的分段各建一个节点，不用再传 prompt" },
    },
    sideEffect: "canvas",
    countsAs: "new",
    inDramas: true,
    // The flag is taken out of args here, so neither the audited path nor the single video passes
    // it on.
    async run({ audited, ...args }, context) {
      if (audited) return writeAuditedClips(args, context);
      const usual = { modelId: context.videoModelId || "" };
      // These settings are spread over args below. The usual ones hold only modelId and leave the
      // ordered seconds alone; those of a transfer bring seconds too, so a call without a length
      // on a film of 12.4 seconds is sent with 12.
      const settings = (await exchangeOf(args, context)) ?? usual;
      const answer = await context.generation.video({ ...args, ...settings }, context);
      // Keeps the new node's id in the run's set of films, where the context has one. An answer
      // without node_id adds nothing.
      if (answer.node_id) context.films?.add(String(answer.node_id));
      return answered(answer, "创建视频节点失败", "node_id");
    },
  }),
  builtIn({
    name: "generate_audio",
    title: "生成音频",
    description:
      "把文字读成语音，放到画布上，会花费积分。prompt 写要读的原文，不要写舞台说明；连上文本或表格节点会读出它们的内容，连上音频节点则参考它的音色。",
    args: {
      prompt: { type: "string", maxLength: 3000, desc: "要读的文字" },
      title: title("新节点的标题。和长片的「旁白」卡同名，就换掉它；另录一版来对比，要用别的标题"),
      reference_node_ids: references,
      model: { type: "string", maxLength: 120, desc: "语音模型 id；用户指定，或照抄卡上的时才写" },
      voiceId: { type: "string", maxLength: 160, desc: "音色 id，来自 audio_voice_op" },
      voiceDesc: {
        type: "string",
        maxLength: 300,
        desc: "想要的声音、情绪和语气，例如 温和的中年男声，开心一点",
      },
      emotion: { type: "string", maxLength: 60, desc: "情绪；多数模型只认 voiceDesc 里写的" },
      emotionMode: { type: "string", maxLength: 60, desc: "情绪的来源，默认与音色参考音频相同" },
      speed: { type: "number", min: 0.5, max: 2, desc: "语速，默认 1" },
      pitch: { type: "number", min: -12, max: 12, desc: "音调" },
      pitchRate: { type: "number", min: -12, max: 12, desc: "同 pitch" },
    },
    sideEffect: "cost",
    countsAs: "new",
    inDramas: true,
    leaves: "medium",
    needsConfirm: true,
    confirmEditableFields: ["prompt"],
    // The words are checked first, so for a speech without any the order and its voices are not
    // looked up. Only null or undefined from the first check lets the second one run.
    whyRefused: async (args, context) =>
      (await whyWordless(args, context)) ?? whyUnheard(await speechOrder(args, context), context),
    async estimateCredits(args, context) {
      const price = await context.generation
        .creditsForSpeech(await speechOrder(args, context), context.canvas)
        .catch(() => undefined);
      // A null price means unlisted and becomes 1 when nobody is at the window, else it stays
      // null. A lookup that failed gives undefined instead, which ends as null in both cases. A
      // price of 0 is kept, as ?? does not replace it.
      return price === null && context.unattended ? UNLISTED_SPEECH : (price ?? null);
    },
    async run(args, context) {
      // The same order object is checked, priced and sent below, so the price compared with the
      // plan belongs to exactly what goes out.
      const order = await speechOrder(args, context);
      // Which model speaks rests on lists of voices that may answer otherwise by now.
      const error = await whyUnheard(order, context);
      if (error) return { ok: false, error };
      const price = await context.generation.creditsForSpeech(order, context.canvas).catch(() => null);
      // The comparison comes after the order is known and before anything is submitted. Its
      // result, if there is one, already has the form of a tool's answer and ends the run without
      // a speech being ordered.
      const dearer = dearerThanPlanned(price, context.plannedCredits);
      if (dearer) return dearer;
      const answer = await context.generation.audio(order, context);
      return answered(answer, "音频生成失败", "node_id", "task_id", "credits");
    },
  }),
  builtIn({
    name: "video_extract_voices",
    title: "提取视频角色音色",
    description:
      "从已完成的视频里剪出各个角色的台词作为音色参考，并可连到后面的视频节点，让同一个角色的声音保持一致。",
    args: {
      video_node_id: nodeId("已完成的视频节点"),
      clips: {
        type: "array",
        items: "span",
        desc: "已知时间段时直接写，每项 {label,start,end}，秒；这样不用转写，不花费积分",
      },
      roles: { type: "array", items: "object", desc: "要找的角色，每项 {name,line}，line 是他说过的一句话" },
      seconds: { type: "number", min: 0, desc: "只听视频开头的多少秒，默认全部" },
      attach_to_video_node_ids: { type: "array", items: "string", desc: "把音色连到这些视频节点" },
    },
    sideEffect: "cost",
    countsAs: "new",
    // Spans given by the caller need no transcription, so nothing is asked. The estimate below
    // makes the same test on clips and then gives 0; both must change together, or a free call
    // would be asked about or a paid one would not.
    needsConfirm: ({ clips }) => !clips?.length,
    whyRefused: whyUnread("video"),
    estimateCredits: async ({ clips }) => (clips?.length ? 0 : LISTENING_CREDITS),
    async run(args, context) {
      const answer = await context.generation.extractVoices(args, context);
      return answered(answer, "提取视频角色音色失败", "audio_node_ids", "credits");
    },
  }),
  builtIn({
    name: "stitch_image_grid",
    title: "拼合九宫格",
    description:
      "把九张已完成的图片按顺序拼成一张 3×3 的 9:16 竖图，每格也是竖的，横图和方图的两边会裁掉；不花费积分。",
    args: {
      node_ids: {
        type: "array",
        items: "string",
        required: true,
        desc: "正好九个图片节点，从左到右、从上到下",
      },
      title: title(),
      prompt: prompt("写在新图片上的说明"),
      cell_width: { type: "number", min: 360, max: 1080, desc: "每格宽度，默认 720" },
      gap: { type: "number", min: 0, max: 24, desc: "间隔，默认 8" },
    },
    sideEffect: "canvas",
    countsAs: "new",
    inDramas: true,
    leaves: "edited medium",
    run: async (args, context) =>
      answered(await context.generation.stitchImageGrid(args, context), "拼合九宫格失败", "node_id"),
  }),
];
