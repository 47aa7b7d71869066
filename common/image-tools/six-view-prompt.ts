/*
 * Writes the prompt for a sheet of 3 × 2 pictures of one subject. The plan is looked up by id, its
 * shots become one numbered sentence, and its kind picks one of three bodies: expressions, product
 * views or a turnaround. Heading, ban on text and picture ratio surround whichever body was
 * chosen, and the parts are joined without separators.
 */
import { SIX_VIEW_PLANS, SIX_VIEW_SUBJECTS, type SixViewPlan } from "./six-view";

export interface SixViewDraft {
  subject: keyof typeof SIX_VIEW_SUBJECTS;
  /**
   * Should name a plan of the same subject: the heading takes its noun from the subject, the body
   * follows the plan.
   */
  plan: string;
  ratio: string;
  tier: string;
}

export const sixViewPlansFor = (subject: string): SixViewPlan[] =>
  SIX_VIEW_PLANS.filter((plan) => plan.subject === subject);

const NO_TEXT =
  "画面里不要出现文字、数字、标签、箭头、辅助线、分隔边框线、水印、促销贴纸或尺寸标注，也不要把六格做成带外框的海报。";
const ONE_LIGHTING = "六格共用同一套布光：主光方向、色温、明暗对比和背景亮度一致，不要一格一种光。";
const PLAIN_GROUND = "背景统一为干净的中性灰，脚下只留轻微的接触阴影，不要场景、道具和地面纹理。";

/**
 * Has no entry for people, so a plan of the kind "product" must not have the subject "person", or
 * the sentence would begin with "undefined".
 */
const SAMENESS: Record<string, string> = {
  garment: "六格必须是同一件衣服：版型、色号、面料纹理、纽扣拉链与口袋的位置、印花刺绣的位置完全一致",
  accessory: "六格必须是同一件饰品：外形与比例、材质光泽、宝石与镶嵌的位置、扣件和链条结构完全一致",
  object: "六格必须是同一个产品：外轮廓、部件构成、材质、表面纹理、颜色和 logo 位置完全一致",
};

const LAID_FLAT = [
  "不要出现模特，除人台外也不要手或支架：就是一件衣服平铺在白色台面上。",
  "衣服熨烫平整，没有多余的褶皱和堆叠；摆放端正、居中对称，袖口对齐，下摆拉直，领口自然敞开，不翻折、不重叠。",
];
const WORN = [
  "衣服穿在身上自然合体，垂坠合理，没有不合理的褶皱、错位或穿模；模特只当衣架，版型、面料和颜色才是重点。",
  "模特站姿自然、不抢戏，脸部裁掉或保持中性，不要夸张的表情和手势。",
];
const ACCESSORY = "六格里饰品的大小比例和摆放基准一致，不要一格大一格小；宝石与金属的光泽真实，不要塑料感。";
const ON_SKIN = "佩戴格里的手和皮肤自然干净、不抢戏，指甲整洁，透明或裸色；饰品本身必须清晰可辨。";

function extras({ id, subject }: SixViewPlan): string[] {
  // Any garment plan other than "flat" counts as worn, so a new flat-lay plan needs its own case
  // here.
  if (subject === "garment") return id === "flat" ? LAID_FLAT : WORN;
  if (subject === "accessory") return id === "wear" ? [ACCESSORY, ON_SKIN] : [ACCESSORY];
  return [];
}

function expressions(shots: string): string[] {
  return [
    `六格是同一个人在同一机位下的六种表情，${shots}`,
    "六格的机位、景别（脸到胸口）、构图、发型、服装、光线和背景完全相同，唯一的差别是表情，不改变角度、姿势和衣服。",
    "六格是同一个人：脸型、五官、发型、发色、肤色、身高体型、服装款式与颜色、配饰完全一致，比例不变；是一个人，不是六个长得像的人。",
    "表情自然适度，眼睛看向镜头，不闭眼、不歪头、不要卡通式夸张。",
    ONE_LIGHTING,
    PLAIN_GROUND,
  ];
}

function product(plan: SixViewPlan, shots: string): string[] {
  return [
    shots,
    `${SAMENESS[plan.subject]}；不要换款、不要换色、不要加减配件，六格是${SIX_VIEW_SUBJECTS[plan.subject].unit}的六个展示角度。`,
    "六格共用一套柔光布光：方向、色温和对比一致；金属与漆面反光柔和均匀，没有杂乱高光和死黑；颜色真实不偏色。",
    "背景是电商主图标准的纯白无缝底，产品下方只留轻微自然阴影，不要道具、场景、地面纹理和渐变。",
    ...extras(plan),
  ];
}

function turnaround(shots: string): string[] {
  return [
    shots,
    "六格是同一个人：脸型、五官、发型、发色、肤色、头身比、骨架体型、服装款式与颜色、配饰完全一致；这是同一次拍摄的六个机位，不是六个不同的人。",
    ONE_LIGHTING,
    PLAIN_GROUND,
    "除标明俯视或仰视的格子外，机位始终与视线齐平，不要广角变形和透视扭曲；自然站立，双臂放松下垂，六格都是同样的中性表情，不笑、不皱眉、不张嘴，不摆拍也不换姿势。",
  ];
}

/** One sheet that shows the source's subject six times. */
export function sixViewPrompt({ subject, plan: id, ratio }: SixViewDraft): string {
  const plan = SIX_VIEW_PLANS.find((one) => one.id === id) ?? SIX_VIEW_PLANS[0];
  // 转面六视 becomes 转面, giving 人物的转面设定板, while 全身六向 lacks the suffix and stays whole.
  const name = plan.label.replace("六视", "");
  const shots = `六格按顺序依次是：${plan.shots.map((shot, index) => `${index + 1} ${shot}`).join("；")}。`;
  // A plan without a kind is a turnaround, which is how most plans for people are written.
  const body =
    plan.kind === "expression"
      ? expressions(shots)
      : plan.kind === "product"
        ? product(plan, shots)
        : turnaround(shots);
  return [
    `生成一张${SIX_VIEW_SUBJECTS[subject].noun}的${name}设定板：3 列 × 2 行共六格，六格大小完全相同，间距均匀，四边对齐。`,
    ...body,
    NO_TEXT,
    `整体画幅 ${ratio}，六格占满画面，四周不要留大白边。`,
  ].join("");
}
