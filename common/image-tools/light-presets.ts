/**
 * Holds a fixed table of named lighting setups and the three small builders that fill it. Two
 * builders give a light its colour by temperature, as directional or spot light, and the third
 * gives a spot light a colour string instead. A preset groups such lights with a title, a category
 * and optional hints on backdrop and effect. Nothing is computed or changed here; whoever imports
 * the table reads it as plain data.
 */
export interface PresetLight {
  type: "directionalLight" | "spotLight";
  /**
   * Stands in place of `kelvin`: the builders set one of the two and leave the other undefined, so
   * a reader has to handle both cases.
   */
  color?: string;
  kelvin?: number;
  /** Degrees around the subject and above it. */
  azimuth?: number;
  /**
   * Negative values light from below, as the candle does at -20; the top light at 88 is almost
   * straight overhead.
   */
  elevation?: number;
  /**
   * Strength relative to the other lights; the presets range from 15 for a faint fill to 90.
   */
  lightness?: number;
}

export interface LightPreset {
  id: string;
  title: string;
  category: "portrait" | "product";
  /**
   * Left out by most presets, so undefined has to be expected as well as "default".
   */
  background?: "default" | "black" | "white";
  effect?: string;
  /**
   * Order carries meaning and strength cannot replace it: the two neon lights are both 75, and
   * only their place tells which one leads.
   */
  lights: PresetLight[];
}

/**
 * All four arguments are plain numbers, so the compiler does not notice a swap: `sun(55, 40, 5400,
 * 90)` is azimuth 55, elevation 40, 5400 K, lightness 90.
 */
const sun = (azimuth: number, elevation: number, kelvin: number, lightness: number): PresetLight => ({
  type: "directionalLight",
  azimuth,
  elevation,
  kelvin,
  lightness,
});
const spot = (azimuth: number, elevation: number, kelvin: number, lightness: number): PresetLight => ({
  type: "spotLight",
  azimuth,
  elevation,
  kelvin,
  lightness,
});
/**
 * The third argument is a colour string here, which lets a preset mix this with `spot`, as a 9500
 * K main light beside a blue one.
 */
const tinted = (azimuth: number, elevation: number, color: string, lightness: number): PresetLight => ({
  type: "spotLight",
  azimuth,
  elevation,
  color,
  lightness,
});

/** Lighting that photographers know by name. The first light of each is its main one. */
export const LIGHT_PRESETS: LightPreset[] = [
  {
    id: "rembrandt",
    title: "伦勃朗光",
    category: "portrait",
    effect: "暗侧脸颊留一块三角形亮斑，沉稳有戏",
    lights: [spot(45, 45, 4800, 80), spot(-60, 10, 5600, 15)],
  },
  {
    id: "butterfly",
    title: "蝴蝶光",
    category: "portrait",
    effect: "鼻下一小片对称阴影，皮肤干净、轮廓立体",
    lights: [spot(0, 55, 5600, 80), spot(0, -25, 5600, 25)],
  },
  {
    id: "split",
    title: "侧分光",
    category: "portrait",
    effect: "一半亮一半暗，对比强烈",
    lights: [spot(90, 10, 5200, 85)],
  },
  {
    id: "rim",
    title: "轮廓逆光",
    category: "portrait",
    background: "black",
    effect: "头发与肩线被光勾边，正面压暗",
    lights: [spot(160, 35, 6500, 90), spot(-160, 35, 6500, 70), spot(10, 15, 5600, 15)],
  },
  {
    id: "golden-hour",
    title: "黄昏暖阳",
    category: "portrait",
    effect: "低角度暖光斜照，长阴影，空气感",
    lights: [sun(-70, 12, 3200, 80), sun(100, 40, 8000, 20)],
  },
  {
    id: "window",
    title: "窗边柔光",
    category: "portrait",
    effect: "大面积柔和侧光，过渡细腻",
    lights: [spot(-60, 20, 5800, 65)],
  },
  {
    id: "neon",
    title: "霓虹双色",
    category: "portrait",
    effect: "青与品红对撞，夜色氛围",
    lights: [tinted(-70, 10, "#21d4fd", 75), tinted(70, 10, "#ff3cac", 75)],
  },
  {
    id: "candle",
    title: "烛光",
    category: "portrait",
    effect: "从下方照来的微弱暖光，四周沉入黑暗",
    lights: [spot(15, -20, 1900, 55)],
  },
  {
    id: "softbox",
    title: "棚拍柔光箱",
    category: "product",
    background: "white",
    effect: "左右均匀布光，阴影浅、颜色准",
    lights: [spot(-45, 35, 5600, 70), spot(45, 35, 5600, 70), spot(0, 85, 5600, 30)],
  },
  {
    id: "top",
    title: "顶光质感",
    category: "product",
    effect: "正上方一盏光，强调材质与厚度",
    lights: [spot(0, 88, 5600, 80)],
  },
  {
    id: "dark-luxury",
    title: "暗调高级感",
    category: "product",
    background: "black",
    effect: "黑底上两道边缘光，勾出轮廓与反光",
    lights: [spot(120, 30, 5200, 85), spot(-120, 30, 5200, 60)],
  },
  {
    id: "sunlit",
    title: "阳光硬影",
    category: "product",
    effect: "晴天直射光，影子清晰利落",
    lights: [sun(55, 40, 5400, 90)],
  },
  {
    id: "glow",
    title: "背光通透",
    category: "product",
    effect: "光从背后穿过，玻璃与液体透亮",
    lights: [spot(180, 20, 6000, 85), spot(0, 30, 5600, 25)],
  },
  {
    id: "cool-tech",
    title: "冷调科技",
    category: "product",
    background: "black",
    effect: "偏蓝冷光，线条锐利",
    lights: [spot(-80, 25, 9500, 80), tinted(80, 15, "#3d7bff", 45)],
  },
];
