import { DRAMA_GENRE_SKILL_IDS } from "./drama-genres";

/** Staged productions with long instructions of their own. */
export const DRAMA_SKILL_IDS: ReadonlySet<string> = new Set([
  "duanju-daihuo",
  "daihuo-shipin",
  "juben-daoyan",
  ...DRAMA_GENRE_SKILL_IDS,
]);

/** Skills that make a blessing video, with the figure that it shows. */
export const SKILL_ROLES: Readonly<Record<string, string>> = {
  "fozu-qifu": "佛",
  "guanyin-songyuan": "观音",
  "caishen-laicai": "财神",
};

/** Skills that make a video to win followers, with their track. */
export const GROWTH_SKILL_TRACKS: Readonly<Record<string, string>> = {
  "mengwa-mengchong": "cute",
  "lizhi-qingxing": "inspire",
  "jingyan-fenxiang": "tips",
};

export const isBlessingVideoSkill = (id: string) => Object.hasOwn(SKILL_ROLES, id);
export const isGrowthVideoSkill = (id: string) => Object.hasOwn(GROWTH_SKILL_TRACKS, id.trim());
/** The first thing that is made is a choice of ideas. */
export const beginsWithCards = (id: string) => isBlessingVideoSkill(id) || isGrowthVideoSkill(id);

const GROWTH_SKILLS = [...Object.keys(SKILL_ROLES), "character-dance", ...Object.keys(GROWTH_SKILL_TRACKS)];
const COMMERCE_SKILLS = [...DRAMA_GENRE_SKILL_IDS, "daihuo-shipin", "duanju-daihuo", "changjing-daihuo"];

const commerce: ReadonlySet<string> = new Set(COMMERCE_SKILLS);
const guided: ReadonlySet<string> = new Set([...GROWTH_SKILLS, ...COMMERCE_SKILLS]);

/** They lead through long productions, and go on with what is recommended while the user is away. */
export const isGuidedSkill = (id: string): boolean => guided.has(id);
/** Staged films that the user leads; nothing is chosen in their place. */
const STAGED = ["xiju-daihuo", "riju-guanggao", "jinbu-xiaoqu", "shitidian-yinliu", "baokuan-zhuanfen"];
/** Whoever has chosen one of them mostly wants a film. */
export const makesFilms = (id: string): boolean => guided.has(id) || STAGED.includes(id);
/** Short dramas and product films: their decisions are shown on the canvas too. */
export const isCommerceSkill = (id: string): boolean => commerce.has(id);
