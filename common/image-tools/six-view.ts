/** One subject seen six times on one sheet, three beside each other. */

export const SIX_VIEW_SUBJECTS = {
  person: { label: "人物", noun: "人物", unit: "同一个人", ratio: "9:16" },
  garment: { label: "服饰", noun: "服装", unit: "同一件衣服", ratio: "1:1" },
  accessory: { label: "饰品", noun: "饰品", unit: "同一件饰品", ratio: "1:1" },
  object: { label: "其它物品", noun: "产品", unit: "同一个产品", ratio: "1:1" },
};

/**
 * Describes one way to fill the sheet. Each plan needs exactly six shots, as the prompt speaks of
 * six cells whatever the list holds, and their order is the order of the cells.
 */
export interface SixViewPlan {
  /**
   * Must be unique across all subjects, because the prompt looks a plan up by this id alone and
   * takes the first match.
   */
  id: string;
  /**
   * Decides under which subject a plan is offered, and for product plans also the wording of what
   * must stay the same.
   */
  subject: keyof typeof SIX_VIEW_SUBJECTS;
  /**
   * Left out for turnarounds of a person. Garments, accessories and objects all use "product",
   * without which they would get sentences about faces and posture.
   */
  kind?: "expression" | "product";
  /**
   * The prompt strips 六视 from it and uses the rest as the name of the sheet.
   */
  label: string;
  /**
   * Not part of the prompt, so it can be reworded without changing a picture.
   */
  desc: string;
  /** Line by line. */
  shots: string[];
}

/** The first plan of a subject is its usual one. */
export const SIX_VIEW_PLANS: SixViewPlan[] = [
  {
    id: "turn",
    subject: "person",
    label: "转面六视",
    desc: "正/四分之三/侧/背 + 远景 + 特写",
    shots: [
      "正面全身站姿",
      "左侧 3/4 机位",
      "正侧面 90°",
      "背面",
      "远景全身（环境更多、主体偏小）",
      "面部特写",
    ],
  },
  {
    id: "full",
    subject: "person",
    label: "全身六向",
    desc: "正背左右 + 俯视 + 仰视",
    shots: [
      "正面全身",
      "正背面全身",
      "左侧全身",
      "右侧全身",
      "俯视全身（能看到头顶）",
      "仰视全身（能看到下巴底面）",
    ],
  },
  {
    id: "face",
    subject: "person",
    kind: "expression",
    label: "表情六视",
    desc: "同一机位六种情绪",
    shots: ["平静", "微笑", "愤怒", "悲伤", "惊讶", "坚定"],
  },
  {
    id: "shot",
    subject: "person",
    label: "景别六视",
    desc: "远景到特写的镜头语言",
    shots: ["正面站姿", "侧面站姿", "背面站姿", "远景（全身带环境）", "中景（腰部以上）", "特写（面部）"],
  },
  {
    id: "flat",
    subject: "garment",
    kind: "product",
    label: "平铺六视",
    desc: "电商平铺主图：正背侧 + 三处细节",
    shots: [
      "正面平铺",
      "背面平铺",
      "侧面轮廓（保留厚度感）",
      "领口与袖口细节",
      "面料纹理与走线特写",
      "下摆与内里细节",
    ],
  },
  {
    id: "worn",
    subject: "garment",
    kind: "product",
    label: "上身六视",
    desc: "上身效果：正侧背 + 半身 + 细节 + 动态",
    shots: [
      "正面全身",
      "侧面全身",
      "背面全身",
      "腰部以上半身",
      "面料上身效果特写（肩线/垂坠）",
      "走动中的动态",
    ],
  },
  {
    id: "mainshot",
    subject: "accessory",
    kind: "product",
    label: "主图六视",
    desc: "电商主图：六个展示角度",
    shots: ["正面平视", "45° 立体角度", "正侧面", "背面与底部", "扣件与镶嵌细节特写", "与手部的大小参照"],
  },
  {
    id: "wear",
    subject: "accessory",
    kind: "product",
    label: "佩戴六视",
    desc: "佩戴与搭配效果",
    shots: [
      "佩戴正面",
      "佩戴 45° 侧",
      "佩戴侧面",
      "佩戴在身上的细节特写",
      "与服装搭配展示",
      "取下后手持展示",
    ],
  },
  {
    id: "around",
    subject: "object",
    kind: "product",
    label: "环绕六视",
    desc: "绕一圈 + 俯视 + 底面",
    shots: ["正面平视", "左侧 45°", "正侧面 90°", "背面", "俯视顶面", "底面与底部结构"],
  },
  {
    id: "detail",
    subject: "object",
    kind: "product",
    label: "细节六视",
    desc: "整体 + 材质/结构/标识细节",
    shots: [
      "整体外观",
      "材质与表面纹理特写",
      "接缝与结构细节",
      "标识 / logo 特写",
      "接口与按键特写",
      "与手部的大小参照",
    ],
  },
];
