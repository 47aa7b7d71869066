/** A skill that sells a product in a short drama of one genre. */
export interface DramaGenre {
  id: string;
  name: string;
  /** Its rules are `references/genres/<genreFile>.md` of the base skill. */
  genreFile: string;
  rulePrefix: string;
  era: "modern" | "xianxia" | "ancient" | "campus" | "absurd";
  wardrobeMode: "modern" | "costume" | "campus" | "flexible";
  /** Its chapters in the library of story archetypes. */
  storyIdeaSections: readonly string[];
  /** Those that are read first, as the `section` of the read. */
  preloadSections: string;
  defaultStoryIdea: string;
  defaultDuration: number;
  /** The products that it suits. */
  suited: string;
}

/** The genre skills share the references of this one. */
export const DRAMA_BASE_SKILL_ID = "daihuo-shipin";

const PRELOADED_CHAPTERS = 3;

function genre(
  [id, name, genreFile, rulePrefix]: [string, string, string, string],
  [era, wardrobeMode]: [DramaGenre["era"], DramaGenre["wardrobeMode"]],
  chapters: string,
  suited: string,
  preloaded?: string,
): DramaGenre {
  const storyIdeaSections = Object.freeze(chapters.split(" "));
  return Object.freeze({
    id,
    name,
    genreFile,
    rulePrefix,
    era,
    wardrobeMode,
    storyIdeaSections,
    suited,
    preloadSections: preloaded ?? storyIdeaSections.slice(0, PRELOADED_CHAPTERS).join(","),
    defaultStoryIdea: storyIdeaSections[0],
    defaultDuration: 30,
  });
}

const DRAMA_GENRE_SKILLS: readonly DramaGenre[] = Object.freeze([
  genre(
    ["duanju-poxi", "婆媳关系", "mother-in-law-family", "MF-R"],
    ["modern", "modern"],
    "家庭伦理 萌宝亲子 中老年情感 乡村创业 普法反诈",
    "家居清洁、厨房日用、母婴亲子、食品滋补、适老健康",
  ),
  genre(
    ["duanju-xianxia", "仙侠玄幻", "xianxia-fantasy", "XS-R"],
    ["xianxia", "costume"],
    "仙侠玄幻 战神归来",
    "日用收纳、防水阻隔、耐用工具、户外装备、文创工艺",
  ),
  genre(
    ["duanju-dushi", "都市剧情", "urban-drama", "UD-R"],
    ["modern", "modern"],
    "职场逆袭 豪门总裁 甜宠恋爱 闪婚离婚 真假身份 大女主 神豪商战 悬疑反转",
    "护肤彩妆、服饰鞋包、数码办公、效率软件、礼赠单品",
    "职场逆袭,豪门总裁,真假身份",
  ),
  genre(
    ["duanju-gongdou", "古装宫斗", "palace-intrigue", "PI-R"],
    ["ancient", "costume"],
    "古装宅斗 重生复仇 权谋探案",
    "古风饰品、美妆护肤、器皿茶具、清洁保存、文玩手作",
  ),
  genre(
    ["duanju-gudaimaihuo", "古代卖货", "ancient-selling", "AS-R"],
    ["ancient", "costume"],
    "穿越系统 医武鉴宝",
    "高反差日用百货、吸水清洁、便携工具、地方特产、手作器物",
  ),
  genre(
    ["duanju-xiaoyuan", "校园风云", "campus", "CP-R"],
    ["campus", "campus"],
    "青春校园 热血竞技",
    "文具学习、宿舍日用、数码配件、运动健身、个护防晒",
  ),
  genre(
    ["duanju-chouxiang", "抽象喜剧", "absurdist-comedy", "AC-R"],
    ["absurd", "flexible"],
    "穿越系统 职场逆袭 家庭伦理",
    "高反差快消、日用百货、新奇好物、办公解压、休闲零食",
  ),
]);

export const DRAMA_GENRE_SKILL_IDS: readonly string[] = DRAMA_GENRE_SKILLS.map(({ id }) => id);
export const dramaGenreOf = (skillId: string) => DRAMA_GENRE_SKILLS.find(({ id }) => id === skillId);
export const isDramaGenreSkill = (skillId: string) => DRAMA_GENRE_SKILL_IDS.includes(skillId);
