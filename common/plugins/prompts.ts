/*
 * Writes the prompt text for plugin panels. In hubBuildPrompt the payload's kind decides whether
 * its draft goes to one of the canvas's builders or its lights are put into words here, one clause
 * for each lamp. The storyboard text is made apart from that switch, from a story and its grid.
 */
import { multiAnglePrompt } from "../image-tools/angle-prompt";
import { LIGHT_PRESETS } from "../image-tools/light-presets";
import { panoramaPrompt } from "../image-tools/orders";
import { relightPrompt } from "../image-tools/relight-prompt";
import { asText, type Fields, fieldsOf, isGiven, isRecord, listOf, trimmedText } from "../values";

const HUB_LIGHT_TYPES = new Map([
  ["spotlight", "聚光灯"],
  ["rectAreaLight", "柔光灯"],
  ["directionalLight", "平行光"],
]);
const BACKGROUNDS = new Map([
  ["black", "纯黑影棚，背景本身不要出现任何物体"],
  ["white", "纯白影棚，背景本身不要出现任何物体"],
]);

/**
 * Fields that are not given leave false in the list and are filtered out; an unknown type is
 * called 聚光灯. With only lightness 5, the first lamp reads 第 1 盏：聚光灯、强度 5/10.
 */
function lightClause({ lightType, color, azimuth, elevation, lightness, kelvin }: Fields, place: number) {
  return [
    `第 ${place} 盏：${HUB_LIGHT_TYPES.get(asText(lightType)) ?? "聚光灯"}`,
    isGiven(color) && `颜色 ${color}`,
    isGiven(azimuth) && `水平方位 ${azimuth}`,
    isGiven(elevation) && `俯仰 ${elevation}`,
    isGiven(lightness) && `强度 ${lightness}/10`,
    isGiven(kelvin) && `色温 ${kelvin}`,
  ]
    .filter(Boolean)
    .join("、");
}

function styleSentence(effect: string) {
  if (!effect || effect === "default") return "";
  // A preset is found by its effect text or its title; a text that matches neither is quoted as it
  // stands.
  const preset = LIGHT_PRESETS.find((one) => one.effect === effect || one.title === effect);
  return `灯光风格参考「${preset?.title ?? effect}」${preset?.effect ? `（${preset.effect}）` : ""}。`;
}

/** Has the source lit anew by a list of lights. */
export function hubRelightPrompt({ lights, effect, background, intent }: Fields): string {
  // The number is the place in the list as sent: when the second of three entries is no record,
  // the clauses say 1 and 3.
  const clauses = listOf(lights).flatMap((light, index) =>
    isRecord(light) ? [lightClause(light, index + 1)] : [],
  );
  return [
    "保持原图的主体、构图、材质、透视、文字与所有细节完全不变，只改变光线与阴影。",
    styleSentence(asText(effect)),
    clauses.length > 0 ? `${clauses.join("；")}。` : "",
    `背景：${BACKGROUNDS.get(asText(background)) ?? "保持原背景不变"}。`,
    trimmedText(intent) && `额外要求：${trimmedText(intent)}`,
    "只调整光线方向、色温、明暗对比与环境反射；主体的形状、边缘与纹理不能被重绘，也不要新增光源以外的物体。",
  ].join("");
}

/** A panel's prompt in the words of the canvas's own tools. */
export function hubBuildPrompt(payload: Fields): { prompt: string } {
  // The cast to never lets one draft fit both builders, so the compiler checks none of its fields.
  const draft = fieldsOf(payload.draft) as never;
  switch (payload.kind) {
    case "multi-angle":
      return { prompt: multiAnglePrompt(draft) };
    case "relight":
      return { prompt: relightPrompt(draft) };
    case "relight-lights":
      return { prompt: hubRelightPrompt(payload) };
    case "panorama":
      return { prompt: panoramaPrompt(asText(payload.scene)) };
    default:
      return { prompt: "" };
  }
}

export interface Board {
  rows: number;
  cols: number;
  ratio: string;
}

/** The panel cuts the picture by arithmetic alone, so the cells must be equal and fill it. */
export const storyboardPrompt = (story: string, { rows, cols, ratio }: Board, references: number) =>
  [
    `画一张电影分镜板：${rows} 行 × ${cols} 列，共 ${rows * cols} 格，每格按 ${ratio} 构图，从左到右、从上到下依次讲完下面的故事。`,
    "所有格子大小完全相同、对齐排列，格与格之间只用一条细线分隔；画面铺满整张图，四周不留边距。",
    "不要任何文字、编号、字幕或对话框。每格是一个不同的镜头，景别与机位有变化；人物的长相、服装以及画风和色调从头到尾保持一致。",
    references > 0 && `人物、物品与场景以 ${references} 张参考图为准。`,
    `故事：${story}`,
  ]
    .filter(Boolean)
    .join("\n");
