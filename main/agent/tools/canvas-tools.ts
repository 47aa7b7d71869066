/*
 * Declares the tools with which a model reads, writes and arranges the project's canvas. A call
 * usually goes through onCanvas, which sends one named operation to the canvas and brings the
 * answer into a common shape; where more is needed, a tool wraps that call with a check before it
 * or a note after it. Changing a node takes the longest way: rewrite first reads the old text, so
 * that a text cut by mistake can be written back. The size limits tie these steps together, as
 * they decide both what a result may hold and whether a change is allowed.
 */
import { type NodeChange, nodeIn } from "../../../common/records/node-view";
import { asText, fieldsOf, trimmedText } from "../../../common/values";
import { answered, refusal } from "../../base/tools/answers";
import type { CanvasArgs, CanvasOperation } from "../../base/tools/canvas-operations";
import { defineTool, type ToolContext, type ToolResult } from "../../base/tools/record";
import { whenAllMade } from "../generation/film";
import { whyUnread } from "../source";
import type { AgentTool } from "../types";
import { auditTools } from "./audits";
import { nodeId, references, title } from "./built-in";

/** A page may take longer than the bridge usually waits; a picture that comes late would be made twice. */
const DRAWING_TIMEOUT = 60_000;

/** A tool that is one operation of the canvas. */
const onCanvas =
  <Tool extends CanvasOperation>(operation: Tool, fallback: string, timeoutMs?: number) =>
  async (args: CanvasArgs<Tool>, context: ToolContext) => {
    // Without a timeout of its own the operation passes no options, and the bridge's usual wait
    // applies.
    const answer = await context.canvas.call(operation, args, timeoutMs ? { timeoutMs } : undefined);
    // The id may stand at the top of the answer or inside its data; the top one wins. After this,
    // callers find it in one place.
    const nodeId = answer?.node_id ?? answer?.data?.node_id;
    // Spreading a missing answer gives an empty object, so answered gets an object even then,
    // along with the fallback message for this operation.
    return answered({ ...answer, node_id: nodeId }, fallback, "node_id");
  };

/**
 * These six have names because their tools do something around the call, such as fixing flags or
 * checking the arguments. Tools that only pass their arguments on build theirs in place.
 */
const listNodes = onCanvas("canvas_list_nodes", "读取画布失败");
const writeNode = onCanvas("canvas_write_node", "写入画布失败");
const readNode = onCanvas("canvas_get_node", "读取节点失败");
const updateNode = onCanvas("canvas_update_node", "修改节点失败");
/**
 * The only one of the six with the long wait, since here a picture is being made.
 */
const makePanorama = onCanvas("canvas_create_panorama", "提交全景生成失败", DRAWING_TIMEOUT);

const editTimeline = onCanvas("canvas_editor_op", "剪辑操作失败");

/**
 * Used for the list of nodes and for the editing timeline.
 */
const LIST_LIMIT = 16_000;
/**
 * Besides being the result limit for reading and changing a node, this is compared with the length
 * of the JSON in canvas_get_node and rewrite. Changing it therefore also moves the point at which
 * a shortening is refused.
 */
const NODE_LIMIT = 28_000;
const ONLY_A_PART =
  "这个节点太长，下面只有前一部分。不要据此重写它的全部正文或全部行：没有看到的内容会丢失。";

/**
 * Goes out with text_before after a text has lost more than half its length. The change is already
 * made by then; the model decides whether the old text has to come back.
 */
const MUCH_SHORTER =
  "正文只剩不到一半，原文在 text_before。用户只是要补充或改一处，就现在把原文连同改动完整写回 content；用户要的就是缩短，不用再改。";
/**
 * Sent instead of making the change, so the old text is still whole when the model reads this.
 */
const TOO_LONG_TO_KEEP =
  "没有修改：content 会替换整篇正文，而原文太长，改错了就写不回来。把新的内容另写成一个文本节点，并告诉用户";

/**
 * The longest content that the writing and changing tools accept in one call. rewrite relies on
 * the same number: a text that does not fit into one call could not be restored by one.
 */
const TEXT_MAX = 20_000;

/** One new sentence may stand in for a whole text: its writer gets the old one, to write it back. */
async function rewrite(args: NodeChange, context: ToolContext): Promise<ToolResult> {
  // A prompt is measured when there is no content, so a text node that is changed through prompt
  // does not slip past the check.
  const content = asText(args.content ?? args.prompt);
  // The extra read happens only when new words came. When just a title or references change, node
  // stays undefined, isCut is false and the update goes straight through.
  const node = content
    ? nodeIn(await context.canvas.call("canvas_get_node", { id: asText(args.id) }))
    : undefined;
  const before = asText(node?.text);
  // Only text nodes are guarded, and only below half: for an old text of 1000 characters, 499 new
  // ones are a cut and 500 are not.
  const isCut = node?.type === "text" && content.length < before.length / 2;
  // Bringing the old text back takes two things. Old and new together must fit into one content:
  // 15,000 plus 6,000 is over 20,000, so that cut is refused. And the old text must fit into this
  // tool's result, measured as JSON because quotes and line breaks grow when escaped; the 1000
  // held back leave room for the other fields.
  const mayComeBack =
    before.length + content.length <= TEXT_MAX && JSON.stringify(before).length < NODE_LIMIT - 1000;
  // Must come before the update: afterwards the old text would be replaced, and too long to be
  // handed back whole.
  if (isCut && !mayComeBack) return refusal(TOO_LONG_TO_KEEP);
  const result = await updateNode(args, context);
  // The note stands first and the long old text last, so if the end is dropped the instruction
  // still arrives. A failed update is passed on without a note.
  return isCut && result.ok ? { note: MUCH_SHORTER, ...result, text_before: before } : result;
}

/** Reading and writing nodes. */
export const nodeTools: AgentTool[] = [
  defineTool({
    name: "canvas_list_nodes",
    title: "查看画布节点",
    description:
      "按用户看到的顺序（从上到下、每行从左到右）列出当前项目画布上的节点：id、类型、标题、状态。detail 为 true 时附带提示词、正文摘要、位置和上游数量。节点多时用 limit 和 offset 分页。",
    args: {
      detail: { type: "boolean", desc: "要不要详情，默认 false" },
      limit: { type: "number", min: 1, max: 500, desc: "最多列多少个" },
      offset: { type: "number", min: 0, desc: "从第几个开始，默认 0" },
    },
    sideEffect: "none",
    inDramas: true,
    resultLimit: LIST_LIMIT,
    // Comparing with true turns a missing detail into false, so the canvas gets a plain boolean.
    // The fixed as_read is not open to the model, as it is no declared argument.
    run: ({ detail, limit, offset }, context) =>
      listNodes({ detail: detail === true, limit, offset, as_read: true }, context),
  }),
  defineTool({
    name: "canvas_get_node",
    title: "读取节点详情",
    description:
      "读取一个节点的全部内容：图片和视频的画面、完整正文、提示词、整张表格、素材地址、模型和生成参数、上游节点、失败原因。修改节点前先用它看清原文。",
    args: { id: nodeId("节点 id") },
    sideEffect: "none",
    inDramas: true,
    resultLimit: NODE_LIMIT,
    async run(args, context) {
      // The two flags come after the arguments, so nothing in the arguments can override them.
      const result = await readNode({ ...args, told: true, with_photos: true }, context);
      // It may be a voice that a model has made up, which nobody can order; `voiceId` tells the others.
      delete fieldsOf(result.data).audioVoiceId;
      // First, since the end is what the model does not get.
      const isCut = JSON.stringify(result).length > NODE_LIMIT;
      // The length is taken after the voice id is gone and before the note is added: 28,000
      // characters pass without a note, 28,001 get one. The result is not shortened here; the note
      // only warns the model not to write back a text it saw in part.
      return isCut ? { note: ONLY_A_PART, ...result } : result;
    },
  }),
  defineTool({
    name: "canvas_write_node",
    title: "写入画布",
    description:
      "在画布上新建一个节点：文本写正文；图片、视频、音频写好提示词和参数，由用户在节点上点生成；链接放一个网址。不会花费积分。表格用 canvas_write_table。",
    args: {
      kind: {
        type: "string",
        required: true,
        enum: ["text", "image", "video", "audio", "link"],
        desc: "节点类型",
      },
      title: title("节点标题"),
      content: {
        type: "string",
        maxLength: TEXT_MAX,
        desc: "text：正文，必填；卡片照原样显示，不要用 Markdown 排版",
      },
      prompt: { type: "string", maxLength: 7500, desc: "image / video / audio：生成提示词" },
      url: { type: "string", maxLength: 2000, desc: "link：网址，必填" },
      ratio: { type: "string", maxLength: 10, desc: "image / video：画面比例，例如 16:9、9:16、1:1" },
      seconds: { type: "number", min: 1, max: 120, desc: "video：时长，秒" },
      reference_node_ids: references,
    },
    sideEffect: "canvas",
    countsAs: "new",
    inDramas: true,
    async run(args, context) {
      // Content and prompt stand in for each other when one is left out, as a model may pick the
      // wrong field. An image with only a content gets it as its prompt, and a text with only a
      // prompt gets it as its body. An empty string is not replaced, since defaults apply to
      // undefined alone.
      const { kind, content = args.prompt, prompt = args.content } = args;
      // An empty card would pass for work that was done.
      if (kind === "text" && !trimmedText(content)) return refusal("文本节点缺少正文 content");
      if (kind === "link" && !trimmedText(args.url)) return refusal("链接节点缺少网址 url");
      // Puts the chosen words under the field that fits the kind. For a link this is false, which
      // spreads to nothing, so its arguments go on unchanged.
      const words = kind === "text" ? { content } : kind !== "link" && { prompt };
      return writeNode({ ...args, ...words }, context);
    },
  }),
  defineTool({
    name: "canvas_write_table",
    title: "写入表格",
    description: "在画布上新建一张表格：分镜、镜头清单、对比、计划都用它。每行的单元格与 columns 一一对应。",
    args: {
      title: title("表格标题"),
      columns: { type: "array", items: "string", required: true, desc: "列名，最多 20 列" },
      rows: {
        type: "array",
        items: "tableRow",
        required: true,
        desc: "每行一个单元格数组，或以列名为键的对象，最多 200 行",
      },
      audited: { type: "boolean", desc: "质检结果要求时才写，代替 columns 和 rows" },
    },
    sideEffect: "canvas",
    countsAs: "new",
    inDramas: true,
    run: onCanvas("canvas_write_table", "写入表格失败"),
  }),
  ...auditTools,
  defineTool({
    name: "canvas_update_node",
    title: "修改画布节点",
    description:
      "修改已有节点，只写要改的字段：标题、生成提示词、文本节点的正文、表格的全部列和行，或它的参考连线。",
    args: {
      id: nodeId("要修改的节点 id"),
      title: title("新标题"),
      prompt: { type: "string", maxLength: 7500, desc: "图片 / 视频 / 音频节点的新提示词" },
      content: {
        type: "string",
        maxLength: TEXT_MAX,
        desc: "文本节点的完整新正文；新写的部分不要用 Markdown 排版",
      },
      columns: { type: "array", items: "string", desc: "表格的全部列名，与 rows 一起提交" },
      rows: { type: "array", items: "tableRow", desc: "表格的全部行，没有改动的行也要写上" },
      reference_node_ids: {
        type: "array",
        items: "string",
        desc: "换完之后的全部参考：把 canvas_get_node 的 upstream 改好写回来。没写上的会拿掉，新写的顶替它在提示词里的位置；其中的图片按顺序对应 @图1、@图2…；空数组表示全部断开",
      },
      append_reference_node_ids: { type: "array", items: "string", desc: "在原有参考之外再连上这些节点" },
    },
    sideEffect: "canvas",
    countsAs: "changed",
    inDramas: true,
    resultLimit: NODE_LIMIT,
    // The required id is one key, so a second one means there is something to change: an id alone
    // is refused, an id with a title goes on. The flag is added after the count, or it would pass
    // for a change itself.
    run: async (args, context) =>
      Object.keys(args).length > 1
        ? rewrite({ ...args, with_photos: true }, context)
        : refusal("没有写明要修改什么"),
  }),
  defineTool({
    name: "canvas_open_image_tool",
    title: "打开图片工具",
    description: "替用户打开某张图片的编辑工具面板，由用户亲手完成精细操作。",
    args: {
      node_id: nodeId("图片节点 id"),
      tool: { type: "string", required: true, maxLength: 40, desc: "工具名，例如 crop、erase、relight" },
    },
    sideEffect: "canvas",
    countsAs: "nothing",
    run: onCanvas("canvas_open_image_tool", "打开图片工具失败"),
  }),
  defineTool({
    name: "canvas_create_panorama",
    title: "生成全景图",
    description: "按场景描述或一张参考图生成可以环视的 360° 全景节点。会花费一张图片的积分。",
    args: {
      prompt: { type: "string", maxLength: 4000, desc: "场景描述；没有参考图时必填" },
      node_id: { type: "string", desc: "参考图片节点 id" },
      title: title("全景节点标题"),
    },
    sideEffect: "cost",
    countsAs: "new",
    leaves: "medium",
    needsConfirm: true,
    confirmEditableFields: ["prompt"],
    // Only a reference node needs this check; a panorama made from a description has nothing to
    // read. With "image" as the one type, whyUnread accepts pictures and panoramas but not films,
    // because it then passes no way to take a frame. Its failures come back as the reason for the
    // refusal.
    whyRefused: async (args, context) => (args.node_id ? whyUnread("image")(args, context) : undefined),
    // The canvas has a usual model of its own; the price was that of the user's choice.
    run: (args, context) => makePanorama({ ...args, modelId: context.imageModelId }, context),
  }),
];

/** Canvas work beyond single nodes. */
export const canvasTools: AgentTool[] = [
  defineTool({
    name: "canvas_graph_op",
    title: "画布连线与编组排版",
    description:
      "整理画布：连线、断线、删除、复制、编组、解组、排版、重命名、撤销、重做。删除只在用户要求时使用。",
    args: {
      action: {
        type: "string",
        required: true,
        enum: "connect disconnect delete duplicate group ungroup tidy rename undo redo".split(" "),
        desc: "要做的操作",
      },
      from_id: { type: "string", desc: "connect / disconnect：起点节点；disconnect 也能写卡片上照片的 id" },
      to_id: { type: "string", desc: "connect / disconnect：终点节点" },
      node_id: {
        type: "string",
        desc: "delete / duplicate / rename：一个节点；undo：要放回的已删节点，写标题或 id，一次删掉的一起回来，后来的改动都留着，不知道标题就写个大概，会列出能放回的；不写就撤销最近一步",
      },
      node_ids: {
        type: "array",
        items: "string",
        desc: "delete / duplicate / group：多个节点，编组至少 2 个",
      },
      group_id: { type: "string", desc: "ungroup / tidy / rename：编组；tidy 不写时整理散放的节点" },
      label: title("group：编组名称"),
      layout: { type: "string", enum: ["grid", "horizontal", "vertical"], desc: "tidy：排列方式，默认 grid" },
      title: title("rename：新名称"),
    },
    sideEffect: "canvas",
    countsAs: "nothing",
    // There may be more to arrange by the second tidying.
    mayRepeat: ["undo", "redo", "duplicate", "tidy"],
    run: onCanvas("canvas_graph_op", "画布操作失败"),
  }),
  defineTool({
    name: "canvas_subject_op",
    title: "角色主体库节点",
    description: "把同一个角色、商品或场景的多张图片收进一个主体节点，之后整体作为参考，保持形象一致。",
    args: {
      action: {
        type: "string",
        required: true,
        enum: ["create", "list_members", "add_members", "remove_member"],
        desc: "新建、查看成员、加入成员、移除成员",
      },
      node_id: { type: "string", desc: "主体节点 id；除 create 外必填" },
      title: title("create：主体名称"),
      member_node_ids: { type: "array", items: "string", desc: "create / add_members：已有图片的节点" },
      role: { type: "string", maxLength: 40, desc: "这些图片的用途，例如 正脸、全身" },
      member_id: { type: "string", desc: "remove_member：list_members 给出的成员 id" },
    },
    sideEffect: "canvas",
    countsAs: "nothing",
    mayRepeat: ["list_members"],
    run: onCanvas("canvas_subject_op", "主体库操作失败"),
  }),
  defineTool({
    name: "canvas_editor_op",
    title: "轻量视频剪辑工作台",
    description:
      "编辑项目的剪辑时间线：放入画布上的视频、图片和音频，分割、删除片段，或打开剪辑台给用户看。一个项目只有一条时间线：create 也是接在已有的片段后面；要另做一条短片，用 video_stitch_clips；没有用户同意，不要为它删掉已有的片段。视频和图片放 v1，音频放 a1，放错轨道的片段不会导出。用户在剪辑台导出的成片会放到画布上。",
    args: {
      action: {
        type: "string",
        required: true,
        enum: ["create", "get_timeline", "add_clips", "split_clip", "delete_clip", "open_workspace"],
        desc: "要做的操作",
      },
      title: title("create：成片名称"),
      source_node_ids: {
        type: "array",
        items: "string",
        desc: "create / add_clips：素材节点，按播放顺序；图片每写一次放 3 秒，可以重复写",
      },
      track: { type: "string", maxLength: 10, desc: "v1（视频、图片）或 a1（音频）；默认按素材类型" },
      clip_id: { type: "string", desc: "split_clip / delete_clip：get_timeline 给出的片段 id" },
      time: { type: "number", min: 0, desc: "split_clip：分割点，时间线上的秒数" },
    },
    sideEffect: "canvas",
    countsAs: "nothing",
    mayRepeat: ["get_timeline"],
    resultLimit: LIST_LIMIT,
    // Waits before the whole step: a desk that is opened in it would lay the same films itself.
    async whyRefused(args, context) {
      // This hook is used for its wait alone: the outcome is dropped and undefined is returned, so
      // it gives no reason to refuse.
      await whenAllMade(args.source_node_ids, context);
      return undefined;
    },
    // Only opening the desk is held back in an unattended run; adding, splitting and deleting
    // clips still reach the canvas. The answer is ok with opened: false, so the model can tell the
    // user where the clips are rather than report a failure.
    run: async (args, context) =>
      // Whoever works at the computer meanwhile keeps their screen.
      args.action === "open_workspace" && context.unattended
        ? { ok: true, data: { opened: false, notice: "没有替用户打开剪辑台；片段都在，自己打开就能看到" } }
        : editTimeline(args, context),
  }),
  defineTool({
    name: "canvas_panorama_op",
    title: "全景节点截图与视角",
    description: "转动全景节点的视角，或把全景截成普通图片：当前视角一张，或 4、12 个方向的宫格。",
    args: {
      action: {
        type: "string",
        required: true,
        enum: ["set_camera", "capture", "capture4", "capture12"],
        desc: "转动视角或截图",
      },
      node_id: nodeId("全景节点 id"),
      yaw: { type: "number", min: -360, max: 360, desc: "水平角度，度" },
      pitch: { type: "number", min: -85, max: 85, desc: "俯仰角度，度" },
      fov: { type: "number", min: 30, max: 110, desc: "视野，度" },
    },
    sideEffect: "canvas",
    countsAs: "nothing",
    // The view may have been turned in between.
    mayRepeat: true,
    run: onCanvas("canvas_panorama_op", "全景操作失败", DRAWING_TIMEOUT),
  }),
  defineTool({
    name: "image_local_edit",
    title: "图片本地编辑",
    description: "在本地裁剪、旋转图片，加文字水印或标注，结果是一张新图片，原图不变，不花费积分。",
    args: {
      action: {
        type: "string",
        required: true,
        enum: ["crop", "rotate", "watermark", "annotate"],
        desc: "编辑方式",
      },
      node_id: nodeId("图片节点 id"),
      ratio: { type: "string", maxLength: 10, desc: "crop：居中裁成这个比例，例如 1:1" },
      crop_x: { type: "number", min: 0, max: 1, desc: "crop：左边界，占宽度的比例" },
      crop_y: { type: "number", min: 0, max: 1, desc: "crop：上边界，占高度的比例" },
      crop_w: { type: "number", min: 0, max: 1, desc: "crop：保留的宽度比例" },
      crop_h: { type: "number", min: 0, max: 1, desc: "crop：保留的高度比例" },
      angle: { type: "number", min: -270, max: 270, desc: "rotate：顺时针角度，默认 90" },
      text: { type: "string", maxLength: 40, desc: "watermark / annotate：文字" },
      position: {
        type: "string",
        enum: ["tl", "tr", "bl", "br", "center", "tile"],
        desc: "watermark：左上、右上、左下、右下、画面正中或平铺，默认 br；其他位置用 annotate 的文字",
      },
      size: { type: "number", min: 2, max: 20, desc: "watermark：字号，占宽度的百分比，默认 4" },
      opacity: { type: "number", min: 5, max: 100, desc: "watermark：不透明度，默认 60" },
      annotations: {
        type: "array",
        items: "object",
        desc: "annotate：图形列表，每个写 type（rectangle / ellipse / arrow / text / mosaic）、x、y、w、h（0 到 1）、color（例如 #ff3b30）、text；图片长边算 700，文字的大小只看 fontSize（默认 24），不看 w、h；mosaic 不写 w、h，写 points（[{x,y}]，沿要遮住的地方涂过去）和 strokeWidth（涂的宽度是它的 5 倍）",
      },
      title: title("新图片的标题"),
    },
    sideEffect: "canvas",
    countsAs: "new",
    leaves: "edited medium",
    run: onCanvas("image_local_edit", "图片编辑失败", DRAWING_TIMEOUT),
  }),
];
