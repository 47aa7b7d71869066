/** The frames that the film of a live photo can have. */
export const LIVE_RATIOS = ["16:9", "9:16", "4:3", "3:4", "1:1"];

/** How a still picture may come to life when nobody has described it. */
export const LIVE_MOTIONS = {
  auto: "画面呈现符合自身物理质感的细微自然动态，发丝与衣摆被微风轻轻拂动，光线和空气缓缓流动，主体位置与构图保持稳定。",
  breeze: "微风轻拂，头发、衣袖和树叶自然地轻微摆动，镜头固定不动。",
  water: "水面的涟漪和波纹缓缓流动，反射出细碎波光，静止的物体和构图保持不变。",
  smile: "眼神光微微闪动，人物带着自然呼吸感轻轻微笑、轻轻眨眼，头部和背景保持稳定。",
  light: "阳光穿过空气或水面，光斑柔和地变化，光束里的微尘轻轻漂浮，构图锁定不动。",
  cloud: "云层缓慢飘移，远处的大气光线柔和推进，前景建筑和主体完全静止。",
};

/** How the camera moves while a picture comes to life; the first is the usual one. */
export const LIVE_CAMERA_MOVES = [
  {
    id: "push-in",
    label: "缓推",
    hint: "镜头慢慢靠近主体",
    prompt:
      "镜头极缓慢地向主体平稳推近，主体自然呼吸，发丝与衣角轻轻拂动，背景光线柔和流动，构图稳定不变形。",
  },
  {
    id: "pull-out",
    label: "缓拉",
    hint: "镜头慢慢后退，露出环境",
    prompt: "镜头极缓慢地平稳后拉，环境一点点展开，主体姿态保持稳定，空气与光线自然流动，画面不变形。",
  },
  {
    id: "pan",
    label: "横移",
    hint: "镜头轻轻向右平移",
    prompt: "镜头极缓慢地向右平移，前景与背景有自然的视差，主体始终在画面中，动作细微，光线稳定。",
  },
  {
    id: "orbit",
    label: "环绕",
    hint: "镜头绕主体转一个小角度",
    prompt:
      "镜头以主体为中心极缓慢地小幅环绕，主体几乎静止、只有自然的呼吸感，背景产生柔和的视差，画面不变形。",
  },
  {
    id: "still",
    label: "定镜",
    hint: "镜头不动，画面里的东西轻轻动",
    prompt: LIVE_MOTIONS.auto,
  },
];
