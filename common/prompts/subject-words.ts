import { standsAlone } from "../names-in-text";

/** The words by which a picture, or the line that defines a subject, tells what it shows. */

const any = (chinese: string[], latin: string[] = []) => new RegExp([...chinese, ...latin].join("|"), "i");

const ROOMS = "主厅 大厅 宴会厅 客厅 餐厅 卧室 房间 办公室 会议室 酒店 庭院 走廊 厨房".split(" ");
const PROFESSION =
  /(?:产品|商品|场景|空镜|环境|背景|道具|实物|product|environment|scene)(?=\s*(?:经理|总监|主管|专员|助理|设计师|工程师|师|manager|designer))/gi;
/** 餐厅服务员; but 客厅设计师款沙发 is a room. */
const STAFF = new RegExp(`(?:${ROOMS.join("|")})(?=经理|主管|助理|师傅|服务员)`, "g");
export const isStaff = (text: string) => text.search(STAFF) >= 0;
/** 产品经理 and 餐厅服务员 are people. What is left of the title speaks of no thing. */
export const withoutProfessions = (text: string) => text.replace(PROFESSION, "").replace(STAFF, "");

const ROLES = ["主角", "配角", "对手"];
const ENGLISH_ROLES = ["protagonist", "antagonist"];

/** A place without people in the foreground. */
export const SCENE = any(
  ["场景空镜", "场景背景", "场景锚点", "空镜", "环境", "背景", ...ROOMS, "门口"],
  [
    "scene anchor",
    "empty\\s.*(?:room|office|hotel|courtyard|corridor|kitchen|scene)",
    "interior backdrop",
    "background anchor",
    "environment",
  ],
);

const ENGLISH_ROOM =
  "(?:(?:living|dining|conference)\\s+room|bedroom|office|hotel|courtyard|corridor|kitchen)(?:\\s+(?:room|lobby|interior))?";
const ENDS_IN_ROOM = new RegExp(`\\b${ENGLISH_ROOM}$`, "i");
/** From here on an English name tells where somebody is, or what they do there. */
const FURTHER =
  /\s(?:[-–—/|]|an?|the|my|his|her|their|in|into|inside|outside|at|on|of|from|by|near|behind|with|for|who|whose|and|(?!living|dining)\w+ing)(?:\s.*)?$/i;
/** A bright kitchen with white tiles; but no hotel receptionist, and no woman in a kitchen. */
export const isEnglishRoom = (name: string) => ENDS_IN_ROOM.test(name.replace(FURTHER, ""));

/* Lines of "subject_definitions" */

export const KEYFRAME_LINE = any(["关键帧", "切镜", "实测", "特写", "反转", "逼单"], ["keyframe", "cutaway"]);
export const PERSON_IN_SCENE = any(
  ["角色白底", "人物白底", ...ROLES],
  [...ENGLISH_ROLES, "character", "portrait"],
);
export const NOT_A_PRODUCT = any(
  [...ROLES, "人物", "角色白底", "场景空镜", "背景"],
  [...ENGLISH_ROLES, "scene anchor"],
);
export const PRODUCT_LINE = any(
  ["产品", "商品", "实物锚点", "白底净图", "品牌", "白底.*(?:产品|实物|盒|瓶|袋)"],
  ["featured product", "product anchor", "tissue pack", "packaging", "brand seal", "dispensing slot"],
);
/** The fourth subject is the product by custom, unless its line speaks of a person. */
export const PERSON_LINE = any(
  [
    ...["角色", "人物", ...ROLES, "定妆照", "瓜子脸", "桃花眼", "心形脸", "西装", "礼服", "短裙"],
    ...["长相", "五官", "发型", "岁", "男人", "女人", "男孩", "女孩", "老人"],
  ],
  [...ENGLISH_ROLES, "character", "portrait"],
);
export const NOT_A_NAME = any(
  ["产品", "商品", "实体", "空镜", "关键帧", "构图", "背景", "环境", "分镜"],
  ["product", "scene", "background", "environment", "keyframe", "anchor"],
);

/* Titles of pictures */

export const KEYFRAME_TITLE = any(
  ["切镜", "关键帧", "实测", "特写", "反转", "逼单"],
  ["A类", "B类", "Shot\\s*\\d"],
);
export const NO_ACTOR_TITLE = any(
  ["切镜", "关键帧", "实测", "特写", "反转", "逼单", "产品", "商品", "白底净图", "实物"],
  ["Shot\\s*\\d"],
);
export const PERSON_TITLE = any(["角色白底", "人物白底", ...ROLES]);
export const PRODUCT_TITLE = any([
  "产品锚点",
  "实物锚点",
  "白底净图",
  "产品白底",
  "产品实体",
  "产品图",
  "产品原图",
  "商品白底",
  "主推品",
]);
export const CHARACTER_TITLE = any(["角色", "人物", ...ROLES]);
export const FITS_PRODUCT = any(["产品", "商品", "白底净图", "实物"]);
export const FITS_KEYFRAME = any(["切镜", "关键帧", "冲突", "实测", "反转"], ["Shot"]);

/** 客厅.jpg and Kitchen.jpg; but 宝宝在客厅 may well show 宝宝. */
export const ONLY_SCENE = new RegExp(
  `^(?:${SCENE.source}|${ENGLISH_ROOM})[\\s\\d_()（）-]*(?:\\.\\w+)?$`,
  "i",
);

/** What a picture gives to a film with these people. */
export function roleByTitle(title: string, people: string[]): "product" | "scene" | "character" {
  const shown = withoutProfessions(title);
  if (people.some((name) => standsAlone(title, name))) return "character";
  if (FITS_PRODUCT.test(shown)) return "product";
  return /场景|空镜|环境/.test(shown) || ONLY_SCENE.test(shown) ? "scene" : "character";
}

const PRESENTER_TITLE = any([CHARACTER_TITLE.source, "人像", "主播", "模特"]);

/** What a picture gives to a film whose people nobody has named: 模特场景图 shows a person. */
export const shownBy = (title: string) =>
  PRESENTER_TITLE.test(title) ? "character" : roleByTitle(title, []);

/** A keyframe from the middle or the end, where the product is shown. */
export const LATE = any(
  [
    "含产品",
    "实测",
    "特写",
    "微距",
    "反转",
    "逼单",
    "护食",
    "囤货",
    "抱货",
    "亮品",
    "坐姿",
    "坐下",
    "沙发",
    "切镜\\s*[2-9]",
  ],
  ["B类", "(?:Shot|镜)\\s*[3-9]"],
);
/** A keyframe of the plot before the product appears. */
export const OPENING = any(
  ["开场", "开篇", "纯剧情", "无产品", "未亮品", "前戏"],
  ["A类", "(?:Shot|镜)\\s*1(?!\\w)"],
);
