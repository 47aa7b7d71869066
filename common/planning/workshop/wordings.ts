/* How a product film's prompt speaks of its references. */

export type ReferenceRole = "keyframe" | "scene" | "character" | "product" | "motion" | "voice";

export interface Wording {
  /** What follows a reference's tag in the definitions, and in the retention analysis. */
  lines: Record<ReferenceRole, (token: string, name: string) => [string, string]>;
  /** The order and the names under which the summary lists them. */
  summary: [ReferenceRole, string][];
  /** The background picture is named by its token, and is the place of every shot. */
  sceneByToken: boolean;
  handling: string;
}

/** For a prompt that comes with an adaptation. */
export const PLAIN_WORDING: Wording = {
  lines: {
    keyframe: (token, name) => [
      `：来自 ${token} 的首帧锚点图（${name}），负责起幅构图、人物与商品相对位置、场景陈设与光线基调；不锁定静态僵硬动作。`,
      "（出现在 [Shot 1]）：fully_preserved - 保持首帧构图、站位与光线氛围，随后自然展开连续动作。",
    ],
    scene: (token) => [
      `：来自 ${token} 的固定场景参考，负责空间布局、陈设与光线。`,
      "（贯穿全片）：fully_preserved - 镜头可改变景别与角度，背景陈设、空间方位和主光方向保持一致。",
    ],
    character: (token, name) => [
      `：来自 ${token} 的出镜人物（${name}），严格负责面部特征、骨相、发型、肤色肌理与服装造型；不提供环境背景与镜头运动。`,
      `（贯穿出镜镜头）：fully_preserved - 人物外貌、发型与穿着全程与 ${token} 保持一致。`,
    ],
    product: (token, name) => [
      `：来自 ${token} 的主推商品（${name}），严格负责物理几何造型、表面材质、配色分区与原包装印刷字样；不提供背景环境与运镜。`,
      "（商品展示镜头）：fully_preserved - 商品外形、结构比例与原有印刷标识清晰稳定不变形。",
    ],
    motion: (token) => [
      `：来自 ${token} 的动作与运镜参考，负责机位移动轨迹、手势操作节奏与切镜时序；不提供原视频人物身份、原商品与画面文字。`,
      "（贯穿全片）：attribute_transfer - 继承运镜轨迹与节奏，不保留原片人物外貌与旧品细节。",
    ],
    voice: (token, name) => [
      `：来自 ${token} 的人声音色参考（${name}），仅参考音色质感与语调风格；不复制原环境底噪。`,
      "（口播片段）：reference - 保留音色特征与自然呼吸节奏，语句贴合当前口型与表情。",
    ],
  },
  summary: [
    ["keyframe", "首帧构图"],
    ["scene", "固定场景"],
    ["character", "人物参考"],
    ["product", "商品参考"],
    ["motion", "运镜节奏"],
    ["voice", "音色参考"],
  ],
  sceneByToken: false,
  handling: "机械/物理交互声",
};

/** For the studio's own segments. */
export const STUDIO_WORDING: Wording = {
  lines: {
    keyframe: (token, name) => [
      `：来自 ${token} 的首帧锚点图（${name}），负责起幅构图、人物与商品站位以及光线基调；不锁定静态僵硬动作。`,
      "（出现在 [Shot 1]）：fully_preserved - 保持首帧构图与站位，随后自然展开连续动作。",
    ],
    scene: (token) => [
      `：来自 ${token} 的固定拍摄场景，负责空间布局、背景物件相对位置、材质和光线方向。`,
      "（贯穿所有镜头）：fully_preserved - 换景别时仍处于同一场景。",
    ],
    character: (token, name) => [
      `：来自 ${token} 的出镜人物（${name}），严格负责面部特征、骨相、发型、肤色肌理与服装造型；不提供环境背景与运镜。`,
      `（贯穿出镜镜头）：fully_preserved - 人物外貌、发型与穿着全程与 ${token} 一致。`,
    ],
    product: (token, name) => [
      `：来自 ${token} 的主推商品（${name}），严格负责物理几何造型、表面材质、配色分区与原包装印刷字样；不提供背景与运镜。`,
      "（商品展示镜头）：fully_preserved - 商品外形、比例与原有印刷标识清晰稳定不变形。",
    ],
    motion: (token) => [
      `：来自 ${token} 的动作与运镜参考，负责机位轨迹、操作手势节奏与切镜时序；不提供原视频人物外貌、原商品与画面文字。`,
      "（贯穿全片）：attribute_transfer - 继承运镜轨迹与节奏，不保留原片人物与旧品细节。",
    ],
    voice: (token) => [
      `：来自 ${token} 的人声音色参考，仅参考音色质感与语调风格；不复制环境底噪。`,
      "（口播片段）：reference - 保留音色特征与自然呼吸节奏，口型贴合当前台词。",
    ],
  },
  summary: [
    ["keyframe", "首帧构图"],
    ["character", "人物参考"],
    ["product", "商品参考"],
    ["scene", "固定背景"],
    ["motion", "运镜节奏"],
    ["voice", "音色参考"],
  ],
  sceneByToken: true,
  handling: "物理交互声",
};
