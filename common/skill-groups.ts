/** Genres of short drama. */
const DRAMA_GENRES = [
  "duanju-poxi",
  "duanju-xianxia",
  "duanju-dushi",
  "duanju-gongdou",
  "duanju-gudaimaihuo",
  "duanju-xiaoyuan",
  "duanju-chouxiang",
] as const;

/** Staged productions with long instructions of their own. */
export const DRAMA_SKILL_IDS: ReadonlySet<string> = new Set([
  "duanju-daihuo",
  "daihuo-shipin",
  "juben-daoyan",
  ...DRAMA_GENRES,
]);

const GROWTH_SKILLS = [
  "fozu-qifu",
  "guanyin-songyuan",
  "caishen-laicai",
  "character-dance",
  "mengwa-mengchong",
  "lizhi-qingxing",
  "jingyan-fenxiang",
];
const COMMERCE_SKILLS = [...DRAMA_GENRES, "daihuo-shipin", "duanju-daihuo", "changjing-daihuo"];

const commerce: ReadonlySet<string> = new Set(COMMERCE_SKILLS);
const guided: ReadonlySet<string> = new Set([...GROWTH_SKILLS, ...COMMERCE_SKILLS]);

/** They lead through long productions, and go on with what is recommended while the user is away. */
export const isGuidedSkill = (id: string): boolean => guided.has(id);
/** Short dramas and product films: their decisions are shown on the canvas too. */
export const isCommerceSkill = (id: string): boolean => commerce.has(id);
