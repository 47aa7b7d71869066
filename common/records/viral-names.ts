/** The names of the workshop's categories, markets, forms, hooks and languages. */

const table = (names: Record<string, string>): ReadonlyMap<string, string> => new Map(Object.entries(names));

/**
 * Lookups go through a Map, so an id that is not listed gives undefined, even one like
 * "constructor" that a plain object would answer. Iteration keeps the order written here.
 */
export const CATEGORY_LABELS = table({
  "beauty-personal-care": "美妆与个护",
  "home-supplies": "居家用品",
  kitchenware: "厨房用品",
  "phones-electronics": "手机与数码",
  "womenswear-underwear": "女装与内衣",
  "menswear-underwear": "男装与内衣",
  "food-beverages": "食品与饮料",
  "pet-supplies": "宠物用品",
  "baby-maternity": "母婴用品",
  "automotive-motorcycle": "汽车与摩托",
  "tools-hardware": "工具与五金",
  health: "健康保健",
  "household-appliances": "家用电器",
  "computers-office-equipment": "电脑与办公",
  "fashion-accessories": "时尚配饰",
  shoes: "鞋靴",
  "luggage-bags": "箱包",
  "sports-outdoor": "运动与户外",
  furniture: "家具",
  "textiles-soft-furnishings": "纺织与软装",
  "home-improvement": "家装建材",
  "toys-hobbies": "玩具与爱好",
  "jewelry-accessories-derivatives": "珠宝首饰",
  "books-magazines-audio": "图书音像",
  "kids-fashion": "童装",
  collectibles: "收藏品",
  "muslim-fashion": "穆斯林时尚",
  "virtual-products": "虚拟商品",
  "pre-owned": "二手",
  "bookings-vouchers": "预订与代金券",
});

/** As a model is told them. */
export const LANG_NAMES = table({
  zh: "中文（简体普通话口语）",
  en: "English (US/UK natural conversational)",
  id: "Bahasa Indonesia",
  ms: "Bahasa Melayu",
  th: "ภาษาไทย (Thai)",
  vi: "Tiếng Việt",
  fil: "Filipino / Tagalog",
  ja: "日本語",
  ko: "한국어",
  es: "Español",
  pt: "Português (Brasil)",
  de: "Deutsch",
  fr: "Français",
  ar: "العربية",
});

/**
 * Keys are matched exactly, in lower case: "gb" finds 英国, while "GB" or "uk" finds nothing.
 */
export const MARKET_LABELS = table({ cn: "中国", us: "美国", gb: "英国" });

/**
 * The key "comparison" is also in HOOK_LABELS with another label, 对比实验 here and 前后对比 there, so the
 * two tables cannot be merged into one.
 */
export const VIDEO_TYPE_LABELS = table({
  "real-review": "真人测评",
  comparison: "对比实验",
  "hands-only-demo": "手部演示",
  "unboxing-pov": "第一视角开箱",
  ootd: "穿搭展示",
  "pov-scene": "场景代入",
  asmr: "沉浸式声音",
  "story-skit": "剧情短片",
});

export const HOOK_LABELS = table({
  "pain-point": "痛点开场",
  "result-first": "先给结果",
  comparison: "前后对比",
  question: "提问开场",
  curiosity: "制造悬念",
  sensory: "感官吸引",
  conflict: "冲突开场",
});

/** The first is the default. */
export const ALLOWED_ADAPT_MODELS = [
  "gpt-6.2-sol",
  "deepseek-v4.1-flash-1017",
  "claude-sonnet-5-5",
  "gemini-4-neon",
  "gemini-4-hydrogen",
];
/**
 * Worked out once at load, by the id's prefix alone: four of the five ids stay, in the same order,
 * so the default is still first. A model added above lands here too unless its id begins with
 * "deepseek" in lower case.
 */
export const MULTIMODAL_ADAPT_MODELS = ALLOWED_ADAPT_MODELS.filter((id) => !id.startsWith("deepseek"));
