/** Skills that lead the user through long productions. They go on with what is recommended while the user is away. */
export const GUIDED_SKILLS = {
  growth: [
    "fozu-qifu",
    "guanyin-songyuan",
    "caishen-laicai",
    "character-dance",
    "mengwa-mengchong",
    "lizhi-qingxing",
    "jingyan-fenxiang",
  ],
  commerce: [
    "duanju-poxi",
    "duanju-xianxia",
    "duanju-dushi",
    "duanju-gongdou",
    "duanju-gudaimaihuo",
    "duanju-xiaoyuan",
    "duanju-chouxiang",
    "daihuo-shipin",
    "duanju-daihuo",
    "changjing-daihuo",
  ],
} as const;

const commerce: ReadonlySet<string> = new Set(GUIDED_SKILLS.commerce);
const guided: ReadonlySet<string> = new Set([...GUIDED_SKILLS.growth, ...GUIDED_SKILLS.commerce]);

export const isGuidedSkill = (id: string): boolean => guided.has(id);
/** Short dramas and product films: their decisions are shown on the canvas too. */
export const isCommerceSkill = (id: string): boolean => commerce.has(id);
