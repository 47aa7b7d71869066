/** Nine shots of one scene that follow each other, on one sheet. */

export interface NineScheme {
  /**
   * The prompt takes nothing from label or desc; only beats and roles reach its text or its choice
   * of roles.
   */
  label: string;
  desc: string;
  /** What the cells show that the user has left empty. */
  beats: string[];
  /** What the references are taken for, in their order. */
  roles: string[];
}

/**
 * Each scheme has nine beats, and their number decides how many cells the prompt describes: user
 * beats beyond the ninth are ignored, missing ones are filled from here. Each also has four roles,
 * one for every position a sent reference can have. The key "story" must stay, since unknown ids
 * fall back to it.
 */
export const NINE_SCHEMES: Record<string, NineScheme> = {
  story: {
    label: "剧情推进",
    desc: "起承转合九拍，一格一个动作",
    roles: ["characterA", "characterB", "scene", "style"],
    beats: [
      "建置镜头：交代地点、时间与主角在画面里的位置，环境信息最全",
      "引入细节：给一个推动剧情的物件或动作，暗示「要出事了」",
      "人物起念：主角察觉、犹豫或下定决心的瞬间，脸朝向镜头一侧",
      "动作开始：主角朝目标移动或伸出手，画面开始有明确方向感",
      "阻力出现：障碍、对手或意外进画，与主角形成对峙",
      "反应镜头：主角的即时反应，表情与身体语言承接上一格",
      "最紧的一刻：动作与情绪的最高点，构图最紧、光比最大",
      "结果落定：动作结束后的状态，环境重新安静下来",
      "收尾定格：留白或背影收束，给观众一个离开画面的方向",
    ],
  },
  dialogue: {
    label: "双人对话",
    desc: "正反打九镜，守住同一条轴线",
    roles: ["characterA", "characterB", "scene", "style"],
    beats: [
      "主镜头：宽景、略高机位，交代两位角色与环境的完整空间关系",
      "双人镜头：坐姿视线高度，两人的视觉比重均等，视线连贯",
      "过肩镜头 A：机位在 A 肩后，A 的肩膀做前景，焦点落在 B 脸上",
      "过肩镜头 B：同一条轴线反打，焦点落在 A 脸上，画面方向与上一格一致",
      "中近景 A：胸部以上，背景柔和虚化，光比可控",
      "中近景 B：与上一格镜像对应，保持同样的光位与节奏",
      "特写 A：紧凑的面部取景，浅景深，捕捉细微情绪",
      "特写 B：与上一格匹配的紧凑面部，光线质感一致",
      "插入镜头：手、杯子或道具的极特写，交代细节与潜台词",
    ],
  },
  product: {
    label: "产品广告",
    desc: "主图到卖点，九格讲完一支广告",
    roles: ["product", "characterA", "scene", "style"],
    beats: [
      "主图：产品正面完整外观，纯净背景，构图居中",
      "45° 立体角度：展示轮廓、厚度与体积感",
      "细节特写：材质、工艺与接缝的近距离特写",
      "使用场景：产品在真实环境里的使用状态，环境可辨认",
      "人物互动：手部或人物与产品的接触，强调握持与操作",
      "卖点对比：同一构图下使用前与使用后的状态并置",
      "包装同框：包装与产品一起出现，品牌信息清晰",
      "氛围空镜：环境氛围镜，产品作为画面的一部分出现",
      "收尾定格：产品主图定版，画面干净、留白充足",
    ],
  },
  mood: {
    label: "空镜氛围",
    desc: "从清晨到夜晚的九段环境",
    roles: ["scene", "style", "characterA", "characterB"],
    beats: [
      "清晨空镜：低角度侧光掠过地面，空气里有尘粒",
      "城市苏醒：远景环境全貌，人物只作为剪影出现",
      "正午硬光：强烈的阴影与高对比，结构线条清晰",
      "室内细节：窗光落在桌面物件上，静物质感可辨",
      "天气变化：风、雨或云影移动，画面开始有动势",
      "黄昏金光：逆光轮廓，边缘被暖光勾亮",
      "蓝调时刻：天色将暗未暗，窗内亮起暖光",
      "夜晚：人工光源与地面反光，冷暖色温对撞",
      "黎明前：极简留白，情绪收束，几乎没有人",
    ],
  },
};

/**
 * The order matters, because the prompt takes the second entry when a draft names an unknown
 * style. A text ends without a full stop, as the prompt adds it. The text of "original" describes
 * the look by way of the reference pictures, hence its needsReference mark; the others describe a
 * look of their own.
 */
export const NINE_STYLES: { id: string; label: string; needsReference?: true; text: string }[] = [
  {
    id: "original",
    label: "原图风格",
    needsReference: true,
    text: "沿用参考图本身的画风与影调（有「画风」参考图就以它为准）：参考图是实拍照片就保持真实摄影质感（不要插画化、不要 3D 化、不要过度磨皮），参考图是插画就保持同一种插画语言；色彩、光线质感、镜头感都与参考图一致",
  },
  {
    id: "cinematic",
    label: "电影实拍",
    text: "电影剧照质感：真实光比与浅景深，轻微胶片颗粒，色彩克制，不要滤镜感和磨皮",
  },
  {
    id: "pencil",
    label: "手绘分镜",
    text: "铅笔与马克笔手绘分镜稿：黑白灰为主，少量淡彩标色，线条利落，纸面有轻微颗粒",
  },
  { id: "anime", label: "日式动画", text: "日式动画电影画面：干净线稿、平涂上色、柔和光影、细腻的自然背景" },
  { id: "render3d", label: "3D 渲染", text: "三维动画渲染：PBR 材质、柔和全局光照、干净景深，不要照片噪点" },
];

/** What a reference can stand for, and what it fixes. */
export const NINE_REF_ROLES = [
  {
    id: "characterA",
    label: "人物A",
    lock: "脸型、五官比例、眼型、鼻型、嘴型、发型发色、年龄感、体型、身高差、这身衣服与配饰",
  },
  {
    id: "characterB",
    label: "人物B",
    lock: "脸型、五官比例、眼型、鼻型、嘴型、发型发色、年龄感、体型、身高差、这身衣服与配饰",
  },
  { id: "characterC", label: "人物C", lock: "脸型、五官比例、发型发色、年龄感、体型、这身衣服与配饰" },
  { id: "product", label: "产品", lock: "外形、比例、材质、颜色、包装与 logo 位置" },
  { id: "scene", label: "场景", lock: "空间结构、家具、桌面陈设、窗外景色、光位与色温" },
  { id: "style", label: "画风", lock: "色彩、影调、颗粒与镜头质感" },
];

/**
 * It equals the number of roles in each scheme. A higher limit needs longer role lists, or a fifth
 * reference with an unknown role could end up with none once the scheme's four are taken.
 */
export const NINE_REF_LIMIT = 4;
