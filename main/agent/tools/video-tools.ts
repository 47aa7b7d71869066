/*
 * Declares the tools that work on clips, voices and reference figures, each bound by its service
 * pair to a method of videoOps, with its arguments, its side effect and its rules for price and
 * consent. The paid submission of a video node has the most logic: submissionCredits prices it,
 * beforePaying gathers the warnings for confirmEach and whyAsked, and prepareSubmission feeds both
 * whyRefused and orderedFilm. These hooks read the node anew on each call and share no state
 * except context.selected, from which beforePaying removes a film once it has told of it.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { canvasVideoModelId, mediaModelName } from "../../../common/models/catalogue-rules";
import { PORTRAIT_SECTIONS } from "../../../common/records/gallery";
import type { NodeView } from "../../../common/records/node-view";
import { isFateOpen } from "../../../common/task-failures";
import { asText } from "../../../common/values";
import { whenInputsMade, whyBusy } from "../generation/film";
import {
  prepareSubmission,
  readFilm,
  TRANSFER_RESOLUTION,
  takeFor,
  whyInParts,
} from "../generation/video-request";
import { whyUnread } from "../source";
import type { AgentContext } from "../types";
import { builtIn, LISTENING_CREDITS, LOOKING_CREDITS, nodeId, title } from "./built-in";

/**
 * Shared by the white model tool and the submission, so a prompt that the first accepts is not too
 * long for the second.
 */
const MAX_PROMPT = 7500;

/**
 * Used for both the watermark's position and the crop's anchor; a name added here is offered by
 * both.
 */
const CORNERS = ["top-left", "top-right", "bottom-left", "bottom-right"] as const;
/**
 * The range is wide enough for both ways of writing a level: 0.3 and 30 each pass, and telling a
 * fraction from a percentage is left to the service.
 */
const level = (what: string) =>
  ({ type: "number", min: -100, max: 100, desc: `color：${what}，-1~1 或百分比` }) as const;

const source = nodeId("视频节点或已解析的链接节点");

/** What the submission will take, since the user agrees to this price. */
async function submissionCredits(
  args: { node_id: string; model?: string; seconds?: number; ratio?: string; resolution?: string },
  context: AgentContext,
): Promise<number | null> {
  // Without a node the price rests on the arguments and the context's defaults alone.
  const node: Partial<NodeView> = (await readFilm(args, context)).node ?? {};
  // The call's model comes before the node's, and the node's before the context's. An empty string
  // counts as none, which is why these are joined by || and not by ??.
  const model = args.model || node.modelId || context.videoModelId || undefined;
  // A character transfer has one fixed resolution, and its seconds come from the call, then the
  // node's videoInput, then the node itself. With none given and 8 in videoInput the price is for
  // 8 seconds; where the value is missing, zero or no number, it is for 10. Other models leave
  // both figures to takeFor, which needs a model and so gets the default one when none is known.
  const { seconds, resolution } =
    model === CHARACTER_TRANSFER_VIDEO_MODEL
      ? {
          seconds: Number(args.seconds ?? node.videoInput?.seconds ?? node.seconds) || 10,
          resolution: TRANSFER_RESOLUTION,
        }
      : takeFor(node, args, model || KELVO_DEFAULT_VIDEO_MODEL);
  // The model may still be undefined here. The answer may be null, so whoever shows the price must
  // be ready for no figure.
  return context.generation.creditsForVideo({ modelId: model, seconds, resolution });
}

/** What the user should know of this very film before paying for it. */
async function beforePaying(
  args: { node_id: string; seconds?: number },
  context: AgentContext,
): Promise<{ hasFilm: boolean; isUnclear: boolean; late: string }> {
  // A node that was not found is no error here: late falls back to an empty list, and the result
  // then holds two false flags and an empty text.
  const { node } = await readFilm(args, context);
  const { late = [], videoInput } = node ?? {};
  // selected is the context's own list, not a copy. The splice below therefore lasts beyond this
  // call, and a later call with the same context no longer treats that film as pointed at.
  const { unattended, selected, generation } = context;
  // Each late film becomes a pair of its node's id and the words for it; empty words mean that it
  // need not be mentioned.
  const names = late.map(async ({ id, title, task, isSame }): Promise<[id: string, name: string]> => {
    const isOwn = id === node?.id;
    // Whoever changes what is late wants another film; that is no reason to wait for a yes that nobody can give.
    const isPointed = isOwn ? !unattended : selected.includes(id);
    // The node's own late film counts only while somebody attends. Another node's film counts when
    // it is selected, or else when it is the same as the one asked for. So a film that is neither
    // selected nor the same is passed over before mayCome is asked.
    if (!isPointed && (isOwn || !isSame)) return [id, ""];
    // For a film that is merely the same, the length now wanted goes along to mayCome, the call's
    // seconds before the node's. For the node's own or a selected one no length is given, so a
    // different length does not rule it out.
    const seconds = isPointed ? undefined : (args.seconds ?? videoInput?.seconds);
    if (!(await generation.mayCome(task, seconds))) return [id, ""];
    return [id, isOwn ? "这个节点上一次的视频" : `${isSame ? "同样" : "选中"}的视频「${title}」`];
  });
  // Promise.all keeps the order of late, so the first film with words is told of, whichever check
  // finishes first. If there is none, the empty pair stands in and selected stays as it was.
  const [told, name] = (await Promise.all(names)).find(([, words]) => words) ?? ["", ""];
  // Once in a run is enough: the other clips of a film are no second try of the chosen one.
  if (selected.includes(told)) selected.splice(selected.indexOf(told), 1);
  // An unclear earlier submission is reported only when somebody attends. The text in late is a
  // full sentence with its stop, so that callers can append their own to it.
  return {
    hasFilm: Boolean(node?.src),
    isUnclear: Boolean(node && isFateOpen(node)) && !unattended,
    late: name ? `${name}已经付过费，还没出片，出来会自动放到画布上。` : "",
  };
}

/** Work on clips that exist. */
export const videoTools = [
  builtIn({
    service: ["videoOps", "probe"],
    name: "video_probe",
    title: "探测视频属性与切点",
    description: "读取视频或音频的时长、尺寸、帧率和有没有声音，需要时找出镜头切换的时间点。不花费积分。",
    args: {
      node_id: nodeId("视频、音频或已解析的链接节点"),
      scan_shots: { type: "boolean", desc: "要不要找切点，默认 false" },
      scan_detail: { type: "boolean", desc: "逐帧找出所有可能的切点，结果需要再核对" },
      max_shots: { type: "number", min: 2, max: 24, desc: "最多几个镜头，默认 12" },
    },
    sideEffect: "none",
    resultLimit: 8000,
  }),
  builtIn({
    service: ["videoOps", "extractFrame"],
    name: "video_extract_frame",
    title: "视频截帧提取图片",
    description: "从视频里截出一张或多张画面，放到画布上。不花费积分。",
    args: {
      node_id: source,
      time: { type: "number", min: 0, desc: "截哪一秒，默认 0.2" },
      times: { type: "array", items: "number", desc: "一次截多张：秒数列表，最多 12 个" },
      title: title(),
    },
    sideEffect: "canvas",
    countsAs: "new",
    leaves: "medium",
  }),
  builtIn({
    service: ["videoOps", "extractAudio"],
    name: "video_extract_audio",
    title: "分离视频音轨",
    description: "把视频的声音取出来，成为画布上的音频节点。不花费积分。",
    args: {
      node_id: source,
      quality: { type: "string", enum: ["media", "asr"], desc: "media 原音质（默认），asr 适合转文字" },
      title: title(),
    },
    sideEffect: "canvas",
    countsAs: "new",
    leaves: "medium",
  }),
  builtIn({
    service: ["videoOps", "editLocal"],
    name: "video_edit_local",
    title: "视频本地编辑工具",
    description:
      "在本地处理视频，结果是新视频，原片不变，不花费积分：watermark 加文字水印，color 调色，upscale 放大，crop_ratio 改比例，slice 剪出片段，原声还在。要字幕，或要字在别的位置，请用户在剪辑台点「＋ 文字」自己加，每条先显示 3 秒，可以拉长。",
    args: {
      action: {
        type: "string",
        required: true,
        enum: ["watermark", "color", "upscale", "crop_ratio", "slice"],
        desc: "处理方式",
      },
      node_id: source,
      text: { type: "string", maxLength: 80, desc: "watermark：文字，必填，全片都显示；首尾的空格会去掉" },
      position: {
        type: "string",
        enum: ["tl", "tr", "bl", "br", "center", ...CORNERS],
        desc: "watermark：只能在四角或画面正中，没有底部居中；默认 br",
      },
      size: { type: "number", min: 8, max: 160, desc: "watermark：字号，默认 28" },
      opacity: { type: "number", min: 0, max: 100, desc: "watermark：不透明度，0~1 或百分比，默认 0.85" },
      brightness: level("亮度"),
      contrast: level("对比度"),
      saturation: level("饱和度"),
      factor: { type: "number", min: 1.2, max: 3, desc: "upscale：倍数，默认 2" },
      ratio: { type: "string", maxLength: 10, desc: "crop_ratio：目标比例，默认 9:16" },
      mode: { type: "string", enum: ["crop", "pad"], desc: "crop_ratio：裁满或留边，默认 crop" },
      anchor: {
        type: "string",
        enum: ["center", "top", "bottom", "left", "right", ...CORNERS],
        desc: "crop_ratio：保留哪一侧，默认 center",
      },
      short_side: { type: "number", max: 3840, desc: "crop_ratio：短边像素，默认 1080；负数保持原片的大小" },
      segments: { type: "array", items: "span", desc: "slice：要剪出的片段，每项 {start,end}，秒" },
      start: { type: "number", min: 0, desc: "slice：只剪一段时的起点，默认 0" },
      end: { type: "number", min: 0, desc: "slice：只剪一段时的终点，不写就到结尾" },
      title: title(),
    },
    sideEffect: "canvas",
    countsAs: "new",
    leaves: "edited film",
  }),
  builtIn({
    service: ["videoOps", "transcribe"],
    name: "video_transcribe",
    title: "音视频语音转文字",
    description: "把视频或音频里说的话转成带时间的文字，并写成文本节点。按时长花费积分。",
    args: {
      node_id: nodeId("视频、音频或已解析的链接节点"),
      seconds: { type: "number", min: 0, desc: "只转开头多少秒，默认全部" },
      model: { type: "string", maxLength: 120, desc: "语音识别模型 id；用户指定时才写" },
      save_text_node: { type: "boolean", desc: "要不要写成文本节点，默认 true" },
      title: title(),
    },
    sideEffect: "cost",
    countsAs: "nothing",
    needsConfirm: true,
    whyRefused: whyUnread("video", "link", "audio"),
    estimateCredits: async () => LISTENING_CREDITS,
    resultLimit: 11_500,
  }),
  builtIn({
    service: ["videoOps", "stitchClips"],
    name: "video_stitch_clips",
    title: "拼合多段视频成片",
    description:
      "把几段视频按顺序接成一部成片；也用来给一段或几段视频配旁白、音乐：写 audio_node_id，画面长度和原声都保留。不花费积分。",
    args: {
      node_ids: { type: "array", items: "string", desc: "视频节点，按播放顺序" },
      group_id: { type: "string", desc: "或者：装着这些视频的编组。规划好的长片只写它" },
      audio_node_id: {
        type: "string",
        desc: "铺在整片下面的音频或视频。合成或录下的旁白盖过原声，其他声音压在原声之下；只留它的声音时 keep_clip_audio 为 false。换掉已有的配音：node_ids 写配音之前的视频，否则两个声音会一起响",
      },
      keep_clip_audio: {
        type: "boolean",
        desc: "保留各段原声，默认 true；规划好的长片不写，照它自己的声音，写了 true 又没有 audio_node_id，就没有旁白",
      },
      transition: { desc: "cut 硬切（默认），fade 淡入淡出，或叠化的秒数" },
      width: { type: "number", min: 0, max: 3840, desc: "宽度，一般不用写" },
      height: { type: "number", min: 0, max: 3840, desc: "高度，一般不用写" },
      fps: { type: "number", min: 1, max: 60, desc: "帧率，默认 30" },
      title: title("成片标题"),
    },
    sideEffect: "canvas",
    countsAs: "new",
    leaves: "edited film",
    // It may tell a whole narration that is still to be read.
    resultLimit: 8000,
    // Minutes of work would end in hard cuts.
    whyRefused: async ({ transition = "cut" }) =>
      /^(?:cut|fade|none|硬切)$/.test(`${transition}`) || Number.isFinite(Number(transition))
        ? undefined
        : "没有拼合：transition 只能写 cut、fade，或叠化的秒数，例如 0.5",
  }),
  builtIn({
    service: ["videoOps", "whiteModel"],
    name: "video_white_model",
    title: "提取白膜动作参考",
    description:
      "从视频里剪出一段动作参考，并建好一个照着它的动作和运镜生成的视频节点，之后用 submit_video_node 提交。这一步不花费积分。",
    args: {
      node_id: source,
      start: { type: "number", min: 0, desc: "从第几秒开始，默认 0" },
      seconds: { type: "number", min: 2, max: 15, desc: "参考多少秒，默认 5" },
      reference_node_ids: { type: "array", items: "string", desc: "新画面的人物、服装、场景参考" },
      prompt: { type: "string", maxLength: MAX_PROMPT, desc: "新视频的提示词" },
      title: title(),
    },
    sideEffect: "canvas",
    countsAs: "new",
  }),
  builtIn({
    service: ["videoOps", "splitStoryboard"],
    name: "video_split_storyboard",
    title: "拆解视频为分镜编组",
    description:
      "扫描视频的切镜与转场，截取每个镜头的首帧；describe 为 true 时用多模态视觉模型识别角色与场景；并在画布上建好完整的分镜编组，每个镜头一个待生成的节点。",
    args: {
      node_id: nodeId("video 或已解析的 link 节点 id"),
      max_shots: { type: "number", min: 2, max: 20, desc: "最多切出几个镜头，默认 12" },
      describe: {
        type: "boolean",
        desc: "是否用视觉模型识别角色与场景（true 消耗文本额度，false 为免费本地切分），默认 true",
      },
      build_group: { type: "boolean", desc: "是否在画布上建立可视化分镜编组，默认 true" },
    },
    sideEffect: "cost",
    countsAs: "new",
    // describe is true by default, so leaving it out has to ask as well; only an explicit false
    // goes without a question.
    needsConfirm: (args) => args?.describe !== false,
    whyRefused: whyUnread("video", "link"),
    // Follows the same test as needsConfirm: an absent describe is priced like true. If the two
    // drifted apart, a paid run could start unasked or a free one could show a price.
    estimateCredits: async ({ describe }) => (describe === false ? 0 : LOOKING_CREDITS),
    resultLimit: 11_500,
  }),
  builtIn({
    service: ["videoOps", "submitVideoNode"],
    name: "submit_video_node",
    title: "提交视频节点生成出片",
    description:
      "把画布上已建好的视频节点（或白膜节点，连同上游的参考图、参考视频和参考音频）真正提交给视频模型生成。会花费视频积分，用户确认后才提交。成片完成后才返回，不用为了等待或查看再调一次：节点已有成片时，再调用会重新生成、再次计费并替换它。",
    args: {
      node_id: nodeId("要生成的画布视频节点"),
      prompt: {
        type: "string",
        maxLength: MAX_PROMPT,
        desc: "可选：换掉节点的整条提示词。只补充或改一处时，也要把原文连同改动写全",
      },
      model: {
        type: "string",
        maxLength: 120,
        desc: "可选：换用其他视频模型 id（例如 video-film 或 video-value）",
      },
      seconds: {
        type: "number",
        min: 4,
        max: 30,
        desc: "可选：秒数，不写就用节点自己的；角色迁移为 5–25 的整数，其他模型 4–15，少数可到 30",
      },
      resolution: {
        type: "string",
        enum: ["480P", "720P", "768P", "1080P"],
        desc: "可选：输出清晰度",
      },
      ratio: {
        type: "string",
        enum: ["16:9", "9:16", "4:3", "3:4", "1:1", "21:9"],
        desc: "可选：输出比例",
      },
      video_subject_to_replace: {
        type: "string",
        desc: "可选：角色迁移要跟踪的主体，多个英文名称用英文逗号分隔",
      },
      wait: { type: "boolean", desc: "可选：等成片完成后再返回，默认 true" },
    },
    sideEffect: "cost",
    countsAs: "changed",
    inDramas: true,
    needsConfirm: true,
    confirmEditableFields: ["prompt"],
    // Up to three warnings are joined into one text, the unclear submission first, then the late
    // film, then the one to be replaced. A node with a finished film and another on its way gets
    // both of the latter. With nothing to warn of, the text is empty.
    async confirmEach(args, context) {
      const { hasFilm, isUnclear, late } = await beforePaying(args, context);
      const texts = [
        isUnclear && "这个节点上一次的提交没有等到回应，可能已经计费。先核对用量，再决定要不要重做。",
        late && `${late}确认后会再付一次费，另做一条。`,
        hasFilm && "这个节点已经有视频。确认后会重新生成、再次计费，并替换现在的视频。",
      ];
      return texts.filter(Boolean).join("");
    },
    // Gives one reason at most, and a film that is paid for and still to come goes before one that
    // exists. Only in the latter case is a new node offered as the way out, because a late film of
    // the same kind would be held up there too.
    async whyAsked(args, context) {
      const { hasFilm, late } = await beforePaying(args, context);
      if (late) return `${late}再做一条需要你在电脑上确认`;
      return hasFilm
        ? "这个节点已经有成片，换掉它需要你在电脑上确认；另建一个视频节点来重做就不用"
        : undefined;
    },
    // The wait comes first, so that the submission is prepared from inputs as they stand after it.
    // An error from the preparation is itself the refusal, and nothing further is asked.
    async whyRefused(args, context) {
      await whenInputsMade(args.node_id, context);
      const prepared = await prepareSubmission(args, context);
      if ("error" in prepared) return prepared.error;
      const { node } = prepared;
      // The debt is looked up only when the node is not busy, since the first reason found is
      // enough.
      const busy = (await whyBusy(node, context.canvas)) || (await context.generation.whyOwed(prepared));
      // The canvas has planned a long film's own shots. The clips that an agent groups have a span, too.
      const isPlanned = node.span && !node.segment_group;
      // A length given in the call, or a shot that the canvas has planned, settles the matter, so
      // whyInParts is not asked. A node with a span and a segment_group is not planned in this
      // sense and is still checked.
      const cut = args.seconds || isPlanned ? "" : whyInParts(prepared);
      // The order sets which reason the model hears: a busy node or an earlier debt, then the
      // length, and last what the generation service says of the request. That service is asked
      // only if the others had nothing.
      return busy || cut || context.generation.whyNoFilm(prepared.request);
    },
    // Describes the film as it is about to be ordered, from the same preparation that whyRefused
    // uses, so both speak of one request. A submission that cannot be prepared has nothing to show
    // and gives undefined.
    async orderedFilm(args, context) {
      const prepared = await prepareSubmission(args, context);
      if ("error" in prepared) return undefined;
      const { node, request, notice, isCut } = prepared;
      const { model, seconds, ratio, resolution, prompt = "" } = request;
      // The node's own wording of the prompt is shown where it has one; otherwise the request's
      // prompt takes its place, and an empty text if that is missing too.
      const { madeFrom = [], prompt: words = prompt } = node.inWords ?? {};
      const id = asText(model);
      // A model id that the canvas does not know is looked up as it is, so the lookup is not made
      // with undefined.
      const name = mediaModelName("video", canvasVideoModelId(id) ?? id);
      // Settings that are empty drop out: 8 seconds at 9:16 without a resolution give the name,
      // the seconds and the ratio, with no blank entry between them.
      const settings = [name, `${seconds} 秒`, asText(ratio), asText(resolution)].filter(Boolean);
      const film = { title: node.title ?? "", settings, madeFrom, prompt: words };
      // The notice goes along only when the request was cut, and gets its closing stop here.
      return isCut ? { ...film, notice: `${notice}。` } : film;
    },
    estimateCredits: submissionCredits,
  }),
  builtIn({
    service: ["videoOps", "audioVoiceOp"],
    name: "audio_voice_op",
    title: "音色库管理与克隆",
    description:
      "配音音色库：list 列出系统内置音色和克隆的自定义音色，clone 从画布上的音频或视频节点克隆音色并返回音色 id，delete 删除自定义音色。",
    args: {
      action: { type: "string", required: true, enum: ["list", "clone", "delete"], desc: "要做的操作" },
      node_id: { type: "string", desc: "clone：来源音频或视频节点" },
      name: { type: "string", maxLength: 60, desc: "clone：新音色的名称" },
      voice_id: { type: "string", maxLength: 160, desc: "delete：要删除的音色" },
    },
    // A voice that is made costs credits, and one that is gone does not come back.
    sideEffect: "cost",
    countsAs: "nothing",
    inDramas: true,
    // Anything but list asks first, so an action that is missing or unfamiliar falls on the side
    // of asking.
    needsConfirm: ({ action }) => action !== "list",
    confirmEach: true,
    // Only clone has to read a node as its source; list and delete would be refused for no reason
    // if they were checked for one.
    whyRefused: async (args, context) =>
      args.action === "clone" ? whyUnread("audio", "video", "link")(args, context) : undefined,
    // null stands for a clone whose price is not stated here, which is different from the 0 given
    // for list and delete.
    estimateCredits: async ({ action }) => (action === "clone" ? null : 0),
    resultLimit: 11_500,
  }),
  builtIn({
    service: ["videoOps", "characterGalleryOp"],
    name: "character_gallery_op",
    title: "人物服装姿势库",
    description:
      "内置的人像、服装和姿势参考图库，以及用户自己存下的人物：list 查找人像、服装、姿势或自定义人物，send_to_canvas 把选中的一项作为参考图放到画布，import_node 把画布图片存为自定义人物。",
    args: {
      action: {
        type: "string",
        required: true,
        enum: ["list", "send_to_canvas", "import_node"],
        desc: "要做的操作",
      },
      kind: {
        type: "string",
        enum: ["portraits", "costumes", "poses", "custom"],
        desc: "list 和 send_to_canvas 的类别，默认 portraits",
      },
      query: { type: "string", maxLength: 80, desc: "list：搜索词，例如 长发、汉服、站姿" },
      limit: { type: "number", min: 1, max: 40, desc: "list：最多几项，默认 15" },
      item_id: { type: "string", maxLength: 120, desc: "send_to_canvas：list 给出的 id" },
      node_id: { type: "string", desc: "import_node：画布图片节点" },
      name: { type: "string", maxLength: 60, desc: "import_node：人物的名称" },
      section: {
        type: "string",
        maxLength: 40,
        desc: `import_node：用途，${PORTRAIT_SECTIONS.join("或")}，默认「正脸参考」`,
      },
      title: title("send_to_canvas：新节点的标题"),
    },
    sideEffect: "canvas",
    countsAs: "nothing",
    inDramas: true,
    mayRepeat: ["list"],
    resultLimit: 11_500,
  }),
];
