/*
 * Writes the order that changes only the light of a picture, and works out a display colour for a
 * colour temperature. A preset found by its id replaces the hand-set angles, strength and
 * temperature with its list of lamps, while the background is told either way.
 */
import { LIGHT_PRESETS, type PresetLight } from "./light-presets";

export interface RelightDraft {
  /** Degrees around the subject and above it. */
  h: number;
  v: number;
  /** 0 to 100. */
  intensity: number;
  /** Kelvin. */
  temp: number;
  bg: string;
  presetId: string;
}

const BACKGROUNDS: Record<string, string> = { black: "纯黑影棚", white: "纯白影棚" };

function describe(
  { type, color, kelvin, azimuth, elevation, lightness }: PresetLight,
  index: number,
): string {
  const said: [string, unknown][] = [
    ["颜色", color],
    ["色温", kelvin],
    ["水平方位", azimuth],
    ["俯仰", elevation],
    ["强度", lightness],
  ];
  // Zero goes the same way as a missing value, so a lamp straight ahead gets no azimuth.
  const details = said.filter(([, value]) => value).map(([name, value]) => `${name} ${value}`);
  const kind = type === "directionalLight" ? "平行光" : "聚光灯";
  return `第 ${index + 1} 盏：${[kind, ...details].join("、")}`;
}

/** Has the source lit anew; a chosen style counts before the light that was set by hand. */
export function relightPrompt({ presetId, h, v, intensity, temp, bg }: RelightDraft): string {
  const preset = LIGHT_PRESETS.find(({ id }) => id === presetId);
  const effect = preset?.effect ? `（${preset.effect}）` : "";
  const lights = preset?.lights.map(describe).join("；");
  return [
    "主体、构图、材质、透视、文字和所有细节与原图完全一致，只改变光线与阴影。",
    preset
      ? `灯光风格参考「${preset.title}」${effect}。${lights ? `${lights}。` : ""}`
      : `主光：水平角 ${h}°，垂直角 ${v}°，强度 ${intensity}，色温 ${temp}K。`,
    `背景：${BACKGROUNDS[bg] ?? "保持原背景"}。`,
    "只调整光的方向、色温、明暗对比和环境反射，不改变任何物体的结构。",
  ].join("");
}

/** The colour of light of a temperature. */
export function kelvinColor(kelvin: unknown): string {
  const given = Number(kelvin);
  // Zero, negative values and NaN become 6500; the rest is held within 1000 to 12,000, then
  // counted in hundreds.
  const t = (given > 0 ? Math.min(12_000, Math.max(1000, given)) : 6500) / 100;
  const isWarm = t <= 66;
  // The power curve is left to t above 66, since a negative base with such an exponent gives NaN.
  const red = isWarm ? 255 : 329.7 * (t - 60) ** -0.1332;
  const green = isWarm ? 99.47 * Math.log(t) - 161.12 : 288.12 * (t - 60) ** -0.0755;
  const cool = t <= 19 ? 0 : 138.52 * Math.log(t - 10) - 305.04;
  const channels = [red, green, isWarm ? cool : 255];
  return `rgb(${channels.map((value) => Math.min(255, Math.max(0, Math.round(value)))).join(", ")})`;
}
