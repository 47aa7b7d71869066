/*
 * Declares tools for media that already exist: bringing it in from links, putting sound onto a
 * film, exporting it, and editing, animating or reading single pictures. No entry has a run of its
 * own; each names a service and one of its operations, and the registry sends both lists through
 * withOperations before offering them. What is written here is therefore what surrounds the
 * operation: its arguments, when the user is asked, why a call is refused and what it is expected
 * to cost. There are two lists because the registry places the canvas tools between them, which
 * fixes the order in which the model reads them.
 */
import { AI_TOOL_TITLES, AZIMUTH_PRESETS } from "../../../common/image-tools/edit-texts";
import { LIVE_MOTIONS } from "../../../common/image-tools/live-motions";
import type { ToolArgs } from "../../base/tools/record";
import { editModel, LIVE_FILM } from "../agreed";
import { whyNoOrder } from "../images/edit-prompts";
import { whyAskedToWrite } from "../media/exchange";
import { whyUnread } from "../source";
import type { AgentContext } from "../types";
import { builtIn, LOOKING_CREDITS, nodeId, title } from "./built-in";

/** Media from elsewhere, and back out. */
export const mediaTools = [
  builtIn({
    service: ["mediaToolOps", "resolveVideoLink"],
    name: "resolve_video_link",
    title: "解析视频链接",
    description:
      "把视频或图文平台的分享链接、整段分享文字或媒体直链变成画布上的链接节点，并下载其中的视频或图片。",
    args: {
      url: { type: "string", maxLength: 4000, desc: "链接或整段分享文字；已有链接节点时可以省略" },
      link_node_id: { type: "string", desc: "已有的链接节点" },
      title: title(),
      probe_only: { type: "boolean", desc: "只看信息，不下载，默认 false" },
      save_to_canvas: { type: "boolean", desc: "要不要放到画布，默认 true" },
      trim_start: { type: "number", min: 0, desc: "只要其中一段：起点，秒" },
      trim_end: { type: "number", min: 0, desc: "只要其中一段：终点，秒；不写就到结尾" },
    },
    sideEffect: "canvas",
    countsAs: "new",
  }),
  builtIn({
    service: ["mediaToolOps", "muxRefAudio"],
    name: "media_mux_ref_audio",
    title: "视频贴回参考原声",
    description:
      "把参考视频的原声贴回照着它生成的视频：原来的声音会被换掉，长度以短的为准，结果是一段新视频。不花费积分。配旁白或音乐不用它，用 video_stitch_clips 的 audio_node_id。",
    args: {
      video_node_id: nodeId("要配上声音的视频"),
      source_node_id: nodeId("提供声音的视频或音频"),
      title: title(),
    },
    sideEffect: "canvas",
    countsAs: "new",
    leaves: "edited film",
  }),
  builtIn({
    service: ["mediaToolOps", "exportMedia"],
    name: "canvas_export_media",
    title: "导出画布媒体文件",
    description:
      "把一个节点的图片、视频、音频或动态照片存成用户电脑上的文件，也用来放进绑定的项目文件夹。不写 target_path 时由用户选择位置；写了的话，已有的文件从不替换：重名会失败，要先换一个文件名。",
    args: {
      node_id: nodeId("要导出的媒体节点"),
      target_path: {
        type: "string",
        maxLength: 1000,
        desc: "用户或技能说明了位置时才写：文件，或以 / 结尾的文件夹，桌面是 ~/Desktop/，下载文件夹是 ~/Downloads/；相对路径从绑定的项目文件夹算起",
      },
    },
    sideEffect: "external",
    // Without a path the user is asked for one anyway.
    needsConfirm: ({ target_path }) => !!target_path,
    // The path is optional, so it defaults to an empty text that trim can work on. Blanks around
    // it are cut before the reason is looked up, so " ~/Desktop/ " and "~/Desktop/" are judged
    // alike. The context goes along because a relative path counts from the bound project folder
    // and means nothing by itself.
    whyAsked: ({ target_path = "" }, context) => whyAskedToWrite(target_path.trim(), context),
  }),
];

/**
 * Prices one new picture made from one reference, whichever tool is chosen: six views or a list of
 * three layers to take out are still estimated as a single picture. The model is resolved from
 * both the arguments and the context, so a model named in the call can change the estimate. An
 * edit that started to return several pictures would need its count changed here as well.
 */
const aiToolCredits = async (args: ToolArgs, context: AgentContext) =>
  context.generation.creditsForImage({ model: editModel(args, context), refCount: 1, count: 1 });

/** Work on single pictures. */
export const imageTools = [
  builtIn({
    service: ["imageTools", "aiTool"],
    name: "image_ai_tool",
    title: "AI 图片工具箱",
    description:
      "用 AI 处理一张图片，结果是一张新图片，原图不变，会花费一张图片的积分：de-ai 去 AI 味，super-resolution 高清放大，redraw 重绘，outpaint 扩图，remove-bg 去背景，multi-angle 换角度，relight 重打光，six-view 六视图，layer-decompose 拆图层，erase 消除。",
    args: {
      tool: {
        type: "string",
        required: true,
        enum: Object.keys(AI_TOOL_TITLES),
        desc: "用哪个工具",
      },
      node_id: nodeId("图片节点"),
      prompt: { type: "string", maxLength: 4000, desc: "补充要求；redraw 和 erase 必填" },
      title: title(),
      model: { type: "string", maxLength: 120, desc: "图片模型 id；用户指定时才写" },
      realism: { type: "boolean", desc: "de-ai：用更真实的模型，默认 true" },
      deai_scene: {
        type: "string",
        enum: ["auto", "portrait", "street", "food", "product", "nature"],
        desc: "de-ai：画面类型，默认 auto",
      },
      deai_level: { type: "string", enum: ["light", "medium", "heavy"], desc: "de-ai：力度，默认 medium" },
      resolution: { type: "string", enum: ["2K", "4K", "2k", "4k"], desc: "super-resolution：默认 2K" },
      ratio: { type: "string", maxLength: 10, desc: "outpaint：目标比例" },
      azimuth: {
        type: "string",
        enum: Object.keys(AZIMUTH_PRESETS),
        desc: "multi-angle：机位",
      },
      h: { type: "number", min: -360, max: 360, desc: "multi-angle / relight：水平角度" },
      v: { type: "number", min: -90, max: 90, desc: "multi-angle / relight：俯仰角度" },
      zoom: { type: "number", min: 0, max: 10, desc: "multi-angle：远近，越大越近，默认 5" },
      temp: { type: "number", min: 1000, max: 12_000, desc: "relight：色温，默认 5500" },
      intensity: { type: "number", min: 0, max: 200, desc: "relight：强度百分比，默认 75" },
      preset: { type: "string", maxLength: 40, desc: "relight：光线氛围" },
      subject: { type: "string", enum: ["character", "product"], desc: "six-view：人物或商品" },
      views: { type: "array", items: "string", desc: "six-view：要哪些视图" },
      layers: { type: "array", items: "string", desc: "layer-decompose：要拆出的图层名称" },
      mode: {
        type: "string",
        enum: ["extract", "background"],
        desc: "layer-decompose：拆出图层，或只留背景",
      },
    },
    sideEffect: "cost",
    countsAs: "new",
    leaves: "edited medium",
    needsConfirm: true,
    // The check on the arguments comes first because it needs no look at the canvas; only when it
    // gives null or undefined is the picture node examined. whyUnread("image") returns a checking
    // function, which is why it is called a second time with the arguments and the context. The
    // other tools can hand that function over directly, as they have nothing else to check.
    whyRefused: async (args, context) => whyNoOrder(args) ?? whyUnread("image")(args, context),
    confirmEditableFields: ["prompt"],
    estimateCredits: aiToolCredits,
  }),
  builtIn({
    service: ["imageTools", "livePhoto"],
    name: "image_live_photo",
    title: "Live 实况图片",
    description:
      "让一张图片轻轻动起来，做成手机相册能长按播放的动态照片，下载节点即可得到。会花费一段视频的积分。",
    args: {
      node_id: nodeId("图片节点"),
      prompt: { type: "string", maxLength: 2000, desc: "怎样动；不写时自动编写" },
      motion: {
        type: "string",
        enum: Object.keys(LIVE_MOTIONS),
        desc: "动态类型，默认 auto",
      },
      auto_optimize: { type: "boolean", desc: "没有 prompt 时由模型编写，默认 true" },
      resolution: { type: "string", enum: ["768P", "1080P"], desc: "默认 768P" },
      target: {
        type: "string",
        enum: ["google", "apple", "both"],
        desc: "google 安卓动态照片（默认），apple 实况照片（JPEG 加 MOV），both 两种都要",
      },
      title: title(),
    },
    sideEffect: "cost",
    countsAs: "new",
    leaves: "edited medium",
    needsConfirm: true,
    whyRefused: whyUnread("image"),
    confirmEditableFields: ["prompt"],
    // An omitted argument arrives here as undefined, so the default named in its description has
    // to be repeated; a change to one needs the other. The resolution stands after LIVE_FILM and
    // replaces a value of the same name in it: without the argument the film is priced at 768P,
    // with "1080P" at 1080P. Motion, target and prompt have no part in the price.
    estimateCredits: async ({ resolution = "768P" }, { generation }) =>
      generation.creditsForVideo({ ...LIVE_FILM, resolution }),
  }),
  builtIn({
    service: ["imageTools", "inspect"],
    name: "image_inspect",
    title: "读取图片/节点元数据",
    description:
      "读取节点的提示词、尺寸，以及以前反推过的提示词和识别过的图层。反推或识别图层之前先看这里，已有结果就不必再花积分。",
    args: { node_id: nodeId("任意节点") },
    sideEffect: "none",
    resultLimit: 11_500,
  }),
  builtIn({
    service: ["imageTools", "reversePrompt"],
    name: "image_reverse_prompt",
    title: "反推图片/视频提示词",
    description: "看一张图片或视频的一帧，写出能生成它的提示词。会花费少量文本积分。",
    args: {
      node_id: nodeId("图片、视频或已解析的链接节点"),
      model: { type: "string", maxLength: 120, desc: "看图的模型 id；用户指定时才写" },
      save_text_node: { type: "boolean", desc: "同时写成画布上的文本节点，默认 false" },
    },
    sideEffect: "cost",
    countsAs: "nothing",
    needsConfirm: true,
    whyRefused: whyUnread("image", "video", "link"),
    // A flat sum: neither the arguments nor the context is read, so a model named in the call does
    // not change the estimate, and neither does saving the text as a node. It is asynchronous only
    // to keep the form of the estimates that have to look a price up.
    estimateCredits: async () => LOOKING_CREDITS,
    resultLimit: 8000,
  }),
  builtIn({
    service: ["imageTools", "scanLayers"],
    name: "image_scan_layers",
    title: "识别图片可拆图层",
    description: "识别一张图片里可以拆开的主体、文字、装饰和背景。会花费少量文本积分。",
    args: {
      node_id: nodeId("图片节点"),
      model: { type: "string", maxLength: 120, desc: "看图的模型 id；用户指定时才写" },
    },
    sideEffect: "cost",
    countsAs: "nothing",
    needsConfirm: true,
    whyRefused: whyUnread("image"),
    // The same flat sum as for reversing a prompt, since here too a model looks at one picture and
    // answers in text. The number of layers it finds is not known beforehand and has no part in
    // the estimate.
    estimateCredits: async () => LOOKING_CREDITS,
  }),
];
