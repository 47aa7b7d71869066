/** What the agent's picture tools say to image models. */

export const AI_TOOL_TITLES = {
  "de-ai": "去 AI 味",
  "super-resolution": "高清放大",
  redraw: "重绘",
  outpaint: "扩图",
  "remove-bg": "去背景",
  "multi-angle": "多角度",
  relight: "重打光",
  "six-view": "六视图",
  "layer-decompose": "图层拆分",
  erase: "AI 消除",
};
export type AiToolId = keyof typeof AI_TOOL_TITLES;

interface Angle {
  /** Degrees around the subject and above it. */
  h: number;
  v: number;
  /** From far (0) to close (10). */
  zoom: number;
}

export const AZIMUTH_PRESETS: Record<string, Angle> = {
  front: { h: 0, v: 0, zoom: 5 },
  "front-left": { h: 45, v: 0, zoom: 5 },
  left: { h: 90, v: 0, zoom: 5 },
  "back-left": { h: 135, v: 0, zoom: 5 },
  back: { h: 180, v: 0, zoom: 5 },
  "back-right": { h: 225, v: 0, zoom: 5 },
  right: { h: 270, v: 0, zoom: 5 },
  "front-right": { h: 315, v: 0, zoom: 5 },
  "birds-eye": { h: 0, v: 55, zoom: 5 },
  "low-angle": { h: 0, v: -20, zoom: 5 },
  closeup: { h: 0, v: 0, zoom: 8 },
};

/** Where a camera position ends, in degrees, and how it is called; a position that names none is the front again. */
export const AZIMUTH_PHRASES: [below: number, phrase: string][] = [
  [68, "向右绕转至左前侧机位"],
  [112, "正左侧 90° 侧面机位"],
  [158, "左后斜侧机位"],
  [202, "正背面 180° 机位"],
  [248, "右后斜侧机位"],
  [292, "正右侧 90° 侧面机位"],
  [338, "右前侧机位"],
];

export const SCENE_REPAIR_HINT: Record<string, string> = {
  portrait:
    "皮肤保留真实的毛孔和细微纹理，去掉塑料感磨皮与蜡质反光，眼神光克制，发丝根根分明，衣物褶皱符合真实受力。",
  street: "路面与墙面保留风化的颗粒质感，路灯高光不过曝，阴影层次细腻、反差不过重，不要渲染式泛光。",
  food: "食物表面呈现真实的油脂与水分，不要光滑的蜡质质感，餐具与桌面的反光柔和真实。",
  product: "材质呈现真实的金属拉丝、磨砂颗粒或玻璃微折射，减少过于对称的 CG 反光条，保留细微瑕疵。",
  nature: "树叶、水面与岩石保留自然颗粒和空气透视，色彩接近纪实镜头，不要过饱和的 HDR 滤镜感。",
};

/** The first scene of which a word occurs is the picture's. */
export const SCENE_WORDS: [scene: string, words: string[]][] = [
  ["portrait", "人像 女孩 男孩 少女 美女 帅哥 模特 脸 肖像 人物 portrait woman man girl".split(" ")],
  ["food", "菜 美食 火锅 咖啡 甜品 汉堡 面条 餐 food dish coffee".split(" ")],
  ["product", "产品 包装 瓶 化妆品 手表 鞋 手机 耳机 product bottle".split(" ")],
  ["street", "街 街口 城市 夜景 马路 霓虹 建筑 street city alley".split(" ")],
  ["nature", "山 海 森林 草地 花 自然 风景 landscape forest sea".split(" ")],
];

export const REALISM_LEVELS: Record<string, string> = {
  light: "轻度去 AI 化：只轻微减弱算法锐化与塑料感高光，构图、姿态和服装完全保留。",
  medium: "标准真实质感化：保留人物身份、五官、姿态、构图和场景，重做表面纹理与光线的真实感。",
  heavy: "深度写实重修：像真实现场的胶片或单反纪实照片那样，重建表面细节与自然的不完美。",
};

export const SIX_VIEWS = {
  character: "正面全身、背面全身、左侧面、右侧面、45°半侧面特写、表情/装备细节",
  product: "正视图、背视图、左视图、右视图、俯视图、45° 立体展示图",
};
