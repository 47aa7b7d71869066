import { asNumber, clamp } from "../values";
import { CAMERA_PRESETS } from "./camera-presets";

export interface AngleDraft {
  /** Degrees: to the right of the picture, and above the subject's eyes. */
  h: number;
  v: number;
  /** 0 is far, 5 medium, 10 close. */
  zoom: number;
  presetId: string;
}

/** Folded into half a turn to either side. */
export const foldAngle = (degrees: number) => ((((degrees + 180) % 360) + 360) % 360) - 180;

/** Where a camera so many degrees around the subject stands. Image models understand places, not angles. */
export function multiAngleAzimuth(h: unknown): { deg: number; text: string } {
  const deg = Math.round(foldAngle(asNumber(h)));
  const abs = Math.abs(deg);
  const side = deg < 0 ? "左" : "右";
  const places: [until: number, text: string][] = [
    [5, "正前方，和原图几乎同一机位"],
    [19, `主体正面偏${side}约 ${abs}° 的位置`],
    [41, `主体${side}前方的 3/4 机位（约 ${abs}°）`],
    [69, `主体${side}侧的斜侧机位（约 ${abs}°，介于 3/4 与正侧面之间）`],
    [109, `与主体几乎成 90° 的正${side}侧机位`],
    [149, `主体${side}后方的 3/4 机位（约 ${abs}°，能看到背侧）`],
    [180, "主体的正后方（背影机位）"],
  ];
  return { deg, text: places.find(([until]) => abs <= until)?.[1] ?? "" };
}

export function multiAngleElevation(v: unknown): string {
  const deg = clamp(Math.round(asNumber(v)), -30, 60);
  if (deg <= -20) return `机位明显低于主体视线（仰拍 ${-deg}°）`;
  if (deg <= -7) return `机位略低于主体视线（仰拍 ${-deg}°）`;
  if (deg <= 6) return "机位与主体视线齐平";
  if (deg <= 17) return `机位略高于主体视线（俯拍 ${deg}°）`;
  if (deg <= 37) return `机位明显高于主体视线（俯拍 ${deg}°）`;
  if (deg <= 51) return `机位在高处强力俯拍（俯拍 ${deg}°）`;
  return "机位接近主体正上方（鸟瞰，约 60°）";
}

const SHOTS: Record<number, string> = {
  0: "远景（保留较多环境，主体偏小）",
  5: "中景（主体到膝上/腰际）",
  10: "特写（面部与上胸为主）",
};

/** What of the subject the new place shows; it tells whether the camera has moved at all. */
function visibleSide(abs: number): string {
  if (abs < 20) return "主体仍大致朝向镜头，头顶、下巴与肩线的透视要跟着新的高度改变";
  if (abs < 70)
    return "人物呈 3/4 侧脸，一侧耳朵清楚可见，另一侧耳朵被脸颊挡住（两只耳朵都能看到就说明相机没有动）";
  if (abs < 110) return "人物呈正侧面轮廓，只看得到一只眼睛和一侧耳朵";
  if (abs < 150) return "人物以后侧面示人，看得到后脑、一侧耳朵和脸颊的边缘，看不到完整的脸";
  return "人物以背影示人，看得到后脑与背部，看不到脸";
}

function tilt(v: number): string {
  if (v >= 12) return "俯拍必须看得出来：能看到头顶与发旋，身形上宽下窄，地面和家具的台面露出更多。";
  if (v <= -12)
    return "仰拍必须看得出来：能看到下巴底面与颈部，身形显得更高，高处的结构露出更多，地面几乎看不到。";
  return "相机高度与主体视线齐平，不要出现明显的俯拍或仰拍。";
}

/** Has the source's scene shot again from another place. */
export function multiAnglePrompt({ presetId, h, v, zoom }: AngleDraft): string {
  const preset = CAMERA_PRESETS.find(({ id }) => id === presetId);
  const azimuth = multiAngleAzimuth(preset ? preset.horizontalAngle : h);
  const height = asNumber(preset ? preset.verticalAngle : v);
  const abs = Math.abs(azimuth.deg);
  const isSamePlace = abs < 8 && Math.abs(height) < 8;
  const moved = [
    `相机必须真的移动：①主体相对镜头转到新的角度，${visibleSide(abs)}；②背景按新机位重新投影，家具、窗帘与两侧的墙面重新排布，近处的东西比远处的位移更大；③原机位被挡住或没拍到的部分要合理补全，原图里的东西也可以被挡住或移出画面。`,
    tilt(height),
    "三不要：不要让主体自己转身去迎合镜头；不要把整张原图放大或裁切来充数；不要让背景和原图一模一样。",
  ];
  return [
    "这是同一场景移动相机后的重拍：主体、场景、材质、配色和光线方向都不变，变的只有相机的位置；左右始终以原图画面的左右为准。",
    `新机位：${preset ? `预设「${preset.label}」，` : ""}相机在${azimuth.text}；${multiAngleElevation(height)}；景别 ${SHOTS[Number(zoom)] ?? "中景"}。`,
    ...(isSamePlace
      ? ["机位基本没有变化：保持原图的透视和主体朝向，只按景别重新取景，人物五官和背景都不要改。"]
      : moved),
    "人物身份、脸型、发型、服装细节与光线方向必须和原图一致，不增加也不减少任何物体。",
  ].join("");
}
