import type { LayerCandidate } from "../chat";

/** What image models are told when something is to be taken out of a picture, or taken apart. */

export const eraseOrder = (wish: string) =>
  [
    "第一张是原图，第二张是蒙版：蒙版上的白色区域就是需要擦除的部分。",
    "请把白色区域内的物体彻底移除，并用周围的背景、材质、光影自然补全，做到看不出修改痕迹。",
    "蒙版以外的所有区域必须与原图完全一致：不要改颜色、不要改构图、不要重画主体。",
    wish && `补充要求：${wish}。`,
  ].join("");

export const cutOutOrder = ({ isHard, keepsShadow }: { isHard: boolean; keepsShadow: boolean }) =>
  [
    "把画面中的主体完整抠出来，背景完全去除，输出透明背景。",
    isHard ? "主体边缘干净利落，不要羽化过渡。" : "主体边缘自然柔和，发丝与绒毛要保留细节。",
    keepsShadow
      ? "保留主体自身投下的接触阴影，但不要保留任何背景元素。"
      : "不要保留原背景的任何痕迹，也不要额外添加投影。",
    "主体的颜色、材质、光影、比例与朝向必须与原图完全一致，不要重画或美化主体。",
  ].join("");

/** With the places of the chosen elements, in the notation of the models that can do this. */
export function layersOrder(chosen: Pick<LayerCandidate, "name" | "box">[], wish: string): string {
  if (chosen.length === 0)
    return wish || "把画面拆成独立图层，每个语义元素单独一层，保持各自的原始位置与外观不变。";
  return [
    `把画面拆成 ${chosen.length} 个独立图层，每个元素单独一层，保持各自的原始位置、比例与外观完全不变，图层背景透明。`,
    ...chosen.map(({ name, box }, place) => `${place + 1}. ${name}：<bbox>${box.join(" ")}</bbox>`),
    wish ? `补充要求：${wish}` : "除这些元素外不要额外拆出其它图层。",
  ].join("\n");
}
