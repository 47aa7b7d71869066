/** How a picture that looks generated gets back the surface of a real photo. */

/** The first scene of which a word occurs in the picture's prompt is the picture's. */
export const DEAI_SCENE_RULES: { scene: string; words: string[] }[] = [
  {
    scene: "product_real",
    words: [
      "产品",
      "开箱",
      "种草",
      "瓶",
      "包装",
      "静物",
      "商品",
      "护肤品",
      "香水",
      "手机壳商品",
      "product",
      "bottle",
      "unboxing",
      "packaging",
      "still life",
    ],
  },
  {
    scene: "party_gathering",
    words: [
      "聚会",
      "派对",
      "酒吧",
      "KTV",
      "夜宵",
      "生日",
      "碰杯",
      "喝酒",
      "party",
      "bar",
      "club",
      "birthday",
      "toast",
    ],
  },
  {
    scene: "guofeng_hanfu",
    words: [
      "汉服",
      "古风",
      "汉元素",
      "马面裙",
      "襦裙",
      "发簪",
      "步摇",
      "团扇",
      "琵琶",
      "花灯",
      "古镇",
      "水镇",
      "古装",
      "汉服写真",
      "hanfu",
      "guofeng",
      "ancient costume",
      "hairpin",
    ],
  },
  {
    scene: "cafe_selfie",
    words: ["咖啡", "探店", "下午茶", "甜品", "托腮", "cafe", "coffee", "latte", "dessert", "cafe selfie"],
  },
  {
    scene: "ootd_outfit",
    words: [
      "穿搭",
      "OOTD",
      "对镜",
      "全身",
      "试衣",
      "镜子",
      "outfit",
      "mirror selfie",
      "full body",
      "fitting",
    ],
  },
  {
    scene: "commercial_headshot",
    words: [
      "职场",
      "商务",
      "高管",
      "证件",
      "肖像",
      "领英",
      "职业照",
      "headshot",
      "corporate",
      "executive",
      "linkedin",
      "business portrait",
    ],
  },
  {
    scene: "street_outdoor",
    words: [
      "街拍",
      "街头",
      "马路",
      "斑马线",
      "户外",
      "旅行",
      "city walk",
      "street",
      "outdoor",
      "crossing",
      "travel",
    ],
  },
  {
    scene: "closeup_portrait",
    words: [
      "特写",
      "怼脸",
      "近景",
      "脸部",
      "肖像特写",
      "closeup",
      "close-up",
      "headshot macro",
      "face detail",
    ],
  },
  {
    scene: "daily_female",
    words: ["居家", "日常", "沙发", "卧室", "在家", "素颜", "home", "daily", "casual", "bedroom", "sofa"],
  },
];

/**
 * Stands in whenever no scene can be told: no rule's word occurs in the prompt, or the chosen id
 * is unknown. It must be a key of DEAI_SCENES, because the lookup falls back to it without a
 * further check. The same scene also has the last rule, so its own words, such as "home" or
 * "daily", count only after the eight other scenes have found none of theirs.
 */
export const DEAI_SCENE_DEFAULT = "daily_female";

/**
 * What the realism order says about one kind of photo. The scene forms the last numbered item of
 * that order, after the items the level brings: "soft" has three, so the scene is number 4;
 * "normal" has five and makes it 6; "strong" has seven and makes it 8. A scene named in
 * DEAI_SCENE_RULES needs an entry under the same key, or its pictures are treated as the default
 * scene.
 */
export interface RealScene {
  /**
   * Goes into the order itself, inside the brackets of the scene's heading, so it must make sense
   * to the image model: 本场景（产品实拍）.
   */
  name: string;
  /**
   * A two-character form of the name that the order does not use, so changing it leaves the
   * model's instructions as they are.
   */
  short: string;
  /** What a photo of such a scene must show. */
  focus: string[];
}

/** In the order in which they are offered. */
export const DEAI_SCENES: Record<string, RealScene> = {
  product_real: {
    name: "产品实拍",
    short: "产品",
    focus: [
      "包装边缘有轻微磕碰和指印，标签印刷有真实的网点与反光",
      "材质各有质感：玻璃有折射，金属有拉丝，塑料有细小划痕",
      "桌面保留自然的灰尘和使用痕迹，阴影方向与窗光一致",
    ],
  },
  party_gathering: {
    name: "聚会派对",
    short: "聚会",
    focus: [
      "室内混合光源，肤色带一点环境色偏",
      "杯壁有水珠和指纹，桌上有用过的餐具与纸巾",
      "人物妆容略有脱妆，额头和鼻翼有自然油光",
    ],
  },
  guofeng_hanfu: {
    name: "国风汉服",
    short: "国风",
    focus: [
      "织物看得出经纬纹理，刺绣有线头和高低起伏",
      "发髻边缘有碎发，发饰有真实的重量感和轻微磨损",
      "衣料按重力下垂，系带与叠压处有自然褶皱",
    ],
  },
  cafe_selfie: {
    name: "咖啡馆自拍",
    short: "咖啡",
    focus: [
      "窗边自然光从一侧照来，另一侧有柔和的过渡阴影",
      "咖啡有奶泡痕迹，杯口和桌面有水渍",
      "手机前置镜头的轻微畸变和细小噪点",
    ],
  },
  ootd_outfit: {
    name: "穿搭全身",
    short: "穿搭",
    focus: [
      "衣服在腋下、腰部和膝盖处有真实的受力褶皱",
      "镜面有细小污点和指印，镜中反射与实物一致",
      "鞋面有折痕，裤脚自然堆叠",
    ],
  },
  commercial_headshot: {
    name: "商务肖像",
    short: "商务",
    focus: [
      "西装面料有细密织纹，领口和袖口有轻微褶皱",
      "皮肤保留毛孔和细纹，不做影楼式磨皮",
      "眼镜与眼球有真实的环境反光",
    ],
  },
  street_outdoor: {
    name: "街头户外",
    short: "街头",
    focus: [
      "阳光或阴天的光线方向明确，地面阴影与之相符",
      "背景有真实的行人、路牌和车辆，虚化自然",
      "头发被风吹乱几缕，衣角有摆动",
    ],
  },
  closeup_portrait: {
    name: "近景特写",
    short: "特写",
    focus: [
      "鼻翼、脸颊能看到毛孔，脸侧有逆光的细绒毛",
      "嘴唇有唇纹和轻微干皮，睫毛长短不一",
      "焦点落在眼睛上，耳朵与发梢自然虚化",
    ],
  },
  daily_female: {
    name: "日常居家",
    short: "日常",
    focus: [
      "室内自然光柔和，白平衡略有偏差",
      "家居物品摆放随意，有生活痕迹",
      "素颜或淡妆，眼下有极淡的阴影，发丝松散",
    ],
  },
};

/** The second is the usual one. */
export const DEAI_LEVELS = [
  {
    id: "soft",
    label: "轻",
    note: "只补纹理",
    hint: "只重建皮肤与发丝的微观质感，光线、脸色、五官都不动。适合已经比较像、只差一点皮的情况。",
  },
  {
    id: "normal",
    label: "标准",
    note: "纹理 + 光照",
    hint: "补回皮肤纹理，同时把光照改成有方向、有衰减的真实布光，衣物补上褶皱与透光。最常用。",
  },
  {
    id: "strong",
    label: "强力",
    note: "连五官一起还原",
    hint: "在标准档基础上把五官从模板脸往普通人拉：眼睛不放大、鼻头变圆钝、脸型不 V。人物会有轻微变化。",
  },
];

/** Every order begins and ends with what must not happen. */
export const DEAI_KEEP =
  "严格保持原图的构图、机位、景别、人物身份与五官骨相、发型轮廓、姿态、服装款式、背景里所有物品的位置，以及原有的光线方向和整体明暗关系。不要换脸，不要改年龄，不要改变任何物体。";
/**
 * Closes the realism order at every level, right after the sentence about the phone photo. The
 * parts are joined without separators, so it needs its own full stop. The generic order for
 * products and drawings does not include this constant but spells out similar bans in its own
 * text; a ban added here does not reach it.
 */
export const DEAI_BAN = "严禁磨皮、严禁提亮、严禁美白肤色、严禁美颜滤镜、严禁把画面变干净、严禁加 HDR。";
