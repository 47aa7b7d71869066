/*
 * Writes the Chinese instruction that goes to the image model for each editing tool. The tool's
 * name selects a builder, which returns a list of sentences; empty ones are dropped and the rest
 * joined by spaces, so a builder may leave optional parts blank. Options arrive unchecked, so
 * small helpers turn them into numbers, names or table entries with a fallback. The same path
 * serves as a trial run that tells in advance whether an order can be written.
 */
import {
  type AiToolId,
  AZIMUTH_PHRASES,
  AZIMUTH_PRESETS,
  REALISM_LEVELS,
  SCENE_REPAIR_HINT,
  SCENE_WORDS,
  SIX_VIEWS,
} from "../../../common/image-tools/edit-texts";
import { enlargeOrder, outpaintOrder, redrawOrder } from "../../../common/image-tools/orders";
import { isMereOrder } from "../../../common/image-tools/realism-order";
import type { NodeView } from "../../../common/records/node-view";
import { reasonOf, trimmedText } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import { ratioOfNode } from "./shape";

/**
 * Looks at own keys only: "toString" as a key gives undefined and so reaches the caller's
 * fallback, not a function from the prototype.
 */
const own = <Value>(table: Record<string, Value>, key: unknown): Value | undefined =>
  typeof key === "string" && Object.hasOwn(table, key) ? table[key] : undefined;

/**
 * Only a missing or empty value takes the fallback. "30" becomes 30, while text that is no number
 * becomes 0.
 */
const numberOr = (value: unknown, otherwise: number) =>
  value === undefined || value === null || value === "" ? otherwise : Number(value) || 0;

/**
 * Anything but an array counts as no names, and blanks are dropped: ["帽子", " "] leaves just "帽子".
 */
const namesOf = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).map(trimmedText).filter(Boolean);

export const is4K = (resolution: unknown) => trimmedText(resolution).toUpperCase() === "4K";

export function azimuthDescription(degrees: number): string {
  // The second modulo brings negative angles into 0 to 360: -45 becomes 315, and 480 becomes 120.
  const angle = ((degrees % 360) + 360) % 360;
  // The front sector spans zero, so it needs both tests: 22 and 338 are still frontal, 23 and 337
  // are not. It is always worded as 0°.
  const isFront = angle <= 22 || angle >= 338;
  // The first bound above the angle wins, so the table has to stay in ascending order.
  const phrase = !isFront && AZIMUTH_PHRASES.find(([below]) => angle < below)?.[1];
  return phrase ? `${phrase}（${Math.round(angle)}°）` : "正面平视机位（0°）";
}

/**
 * The unrounded angle picks the band and the rounded one is printed. Anything strictly between -12
 * and 12 is called eye level.
 */
export function elevationDescription(degrees: number): string {
  const angle = Math.round(degrees);
  if (degrees >= 35) return `高角度俯拍/鸟瞰（仰俯角 +${angle}°）`;
  if (degrees >= 12) return `略微高机位俯拍（+${angle}°）`;
  return degrees <= -12 ? `低机位仰拍（${angle}°）` : "与主体平视高度（0°）";
}

/**
 * The text is lowercased but the table is not, so its words must be lower case. Rows are tried in
 * order and the first with a word in the text wins; without a match it is a portrait.
 */
function detectDeAiScene(text: string): string {
  const words = text.toLowerCase();
  return SCENE_WORDS.find(([, known]) => known.some((word) => words.includes(word)))?.[0] ?? "portrait";
}

function realistic(args: ToolArgs, extra: string, node: NodeView): string[] {
  const scene = trimmedText(args.deai_scene);
  // After a mere order, such as an enlargement, the stored prompt tells of the edit and not of
  // what is in the picture. It would mislead the scene search, which then relies on the title and
  // the user's words.
  const told = isMereOrder(node.derivedKind) ? "" : node.prompt;
  const seen = scene && scene !== "auto" ? scene : detectDeAiScene([extra, told, node.title].join(" "));
  return [
    "对@图1进行「去 AI 味」真实化重绘。",
    own(REALISM_LEVELS, args.deai_level) ?? REALISM_LEVELS.medium,
    own(SCENE_REPAIR_HINT, seen) ?? SCENE_REPAIR_HINT.portrait,
    "严格保持主体身份、姿态、物体位置与基本色彩逻辑和@图1一致。",
    extra,
  ];
}

function fromAnotherAngle(args: ToolArgs, extra: string): string[] {
  // Each number given by the caller replaces the preset's on its own: "back" with v 30 keeps the
  // preset's 180° and only raises the camera.
  const preset = own(AZIMUTH_PRESETS, args.azimuth) ?? { h: 45, v: 0, zoom: 5 };
  const zoom = numberOr(args.zoom, preset.zoom);
  const shot = zoom >= 7 ? "景别推近特写" : zoom <= 3 ? "景别拉远全景" : "中景距";
  const [around, above] = [numberOr(args.h, preset.h), numberOr(args.v, preset.v)];
  return [
    "保持@图1中所有人物的外貌、服饰、道具、材质纹理和环境光色完全一致，只移动相机，从新的角度重新拍摄同一场景。",
    `相机参数为${azimuthDescription(around)}，${elevationDescription(above)}，${shot}。`,
    "严禁改变人物服饰或替换核心物体造型。",
    extra,
  ];
}

function relit(args: ToolArgs, extra: string): string[] {
  // Both limits belong to the outer bands: 3800 is already warm and 6500 already cool.
  const temp = Math.round(numberOr(args.temp, 5500));
  const warmth = temp <= 3800 ? "暖金色低色温灯光" : temp >= 6500 ? "冷调清冽高色温光线" : "自然日光色温";
  const [around, above, strength] = [
    numberOr(args.h, 45),
    numberOr(args.v, 25),
    numberOr(args.intensity, 75),
  ].map(Math.round);
  const preset = trimmedText(args.preset);
  return [
    "保持@图1的主体、造型、五官、构图和全部材质细节不变，只对画面做符合物理的重新布光。",
    preset && `应用灯光氛围预设「${preset}」。`,
    `主光源位于方位角 ${around}°、仰角 ${above}°，光照强度约 ${strength}%，光色为${warmth}（约 ${temp}K），受光面、轮廓高光和投影都要与光源方向相符。`,
    extra,
  ];
}

function sixViews(args: ToolArgs, extra: string): string[] {
  const isCharacter = args.subject === "character";
  // Views named by the caller replace the whole default list, which otherwise depends on the
  // subject.
  const views = namesOf(args.views).join("、") || SIX_VIEWS[isCharacter ? "character" : "product"];
  return [
    `严格依据@图1的外形、配色、比例和标识纹理细节，在干净均匀的浅灰白摄影棚背景上生成一张${isCharacter ? "角色设定" : "产品结构"}六视图设计稿。`,
    `按 3x2 网格整齐排列 6 个视图：${views}。`,
    "六个视图的比例、材质和文字标识必须 100% 一致，互不遮挡，不要出现乱码标注。",
    extra,
  ];
}

function layered(args: ToolArgs, extra: string): string[] {
  const layers = namesOf(args.layers).join("、");
  // This mode is the reverse of the other: the named layers are what gets removed, and the
  // background is what stays.
  if (args.mode === "background") {
    return [
      "干净移除@图1中的主要前景人物或物体，还原被遮挡的地面、墙面和光线等背景结构，得到一张干净的背景图层。",
      layers && `需移除的前景物体：${layers}。`,
      extra,
    ];
  }
  // Without layer names the user's own words name the target, and they are also appended after it.
  return [
    `对@图1进行图层拆分提取：精准分离并单独保留图层目标【${layers || extra || "核心前景主体"}】，外形、比例、姿态和光线与原图一致，去除其余一切内容，放在干净的纯白或透明背景上。`,
    extra,
  ];
}

/**
 * Used where an order is meaningless without the user's words; the refusal thrown here is the text
 * that whyNoOrder hands back.
 */
const need = (extra: string, refusal: string) => {
  if (!extra) throw new Error(refusal);
  return extra;
};

/**
 * Typed over every tool id, so a new id does not compile until it has a builder.
 */
const BUILDERS: Record<AiToolId, (args: ToolArgs, extra: string, node: NodeView) => string[]> = {
  "de-ai": realistic,
  "super-resolution": ({ resolution }, extra) => [enlargeOrder(is4K(resolution) ? "4K" : "2K"), extra],
  redraw: (_, extra) => [redrawOrder(need(extra, "局部/重绘工具需要传入 prompt 说明想修改或重绘的内容"))],
  outpaint: ({ ratio }, extra, node) => [outpaintOrder(trimmedText(ratio) || ratioOfNode(node), extra)],
  "remove-bg": (_, extra) => [
    "对@图1进行精确主体抠图并完全去除背景：",
    "保留主体的轮廓、半透明边缘、发丝和受光颜色，背景为干净均匀的透明或无阴影纯白，不要添加任何装饰。",
    extra,
  ],
  "multi-angle": fromAnotherAngle,
  relight: relit,
  "six-view": sixViews,
  "layer-decompose": layered,
  erase: (_, extra) => [
    `保持@图1的其他细节、光线和构图不变，干净无痕地消除「${need(extra, "AI 消除工具需要传入 prompt 指定要擦除的对象或区域")}」，并根据周围画面修复被遮挡的背景纹理与地面或墙面结构。`,
  ],
};

/** The order for one edit of a picture, which the model knows as "@图1". Fails when the user's own words are missing. */
export function buildAiToolPrompt(tool: string, args: ToolArgs, node: NodeView): string {
  const build = own(BUILDERS, tool);
  if (!build) throw new Error(`不支持的 AI 图片工具：${tool}`);
  return build(args, trimmedText(args.prompt), node).filter(Boolean).join(" ");
}

/** Why there is no order for the edit, whatever the picture; nothing when there is. */
export function whyNoOrder(args: ToolArgs): string | undefined {
  try {
    // The node is empty on purpose, so a builder must cope with missing fields. In the scene
    // search, join turns an undefined title or prompt into an empty string.
    buildAiToolPrompt(String(args.tool), args, {} as NodeView);
    return undefined;
  } catch (error) {
    return reasonOf(error);
  }
}
