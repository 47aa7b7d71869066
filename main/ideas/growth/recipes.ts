/**
 * Holds the tables from which the look and sound of a film are put together. Framing and light are
 * common to the tracks, while camera, voice and music come from the track's own entry.
 * growthRecipeTables joins the two kinds, and a GrowthRecipe is one choice out of each table,
 * whose texts then go into the model's context.
 */
const OPENING_FRAMINGS = [
  { id: "low-angle", label: "低机位微仰近景（贴近桌面/地面高度，突出主体压迫感或萌态）" },
  { id: "high-overhead", label: "高位俯拍或斜俯拍全貌（清晰交代空间关系与桌面/地面物件布局）" },
  { id: "foreground-peek", label: "门框/植物/器物前景虚化遮挡半窥视角（制造偷拍/纪实临场纵深）" },
  { id: "wide-negative", label: "大广角环境留白构图（主体占画面 1/4–1/3，留出大量真实空间负空间）" },
  { id: "side-backlight", label: "侧逆光半身或局部微距特写起幅（用轮廓光与质感细节直接抓眼）" },
];

const WEATHER_LIGHTS = [
  { id: "dawn-gold", label: "晴朗清晨低角度金光斜射（空气微尘可见，冷阴影配暖亮高光）" },
  { id: "afternoon-slit", label: "午后窗帘缝隙斜射暖光斑（局部高光微溢，暗部保留自然纹理）" },
  { id: "overcast-cool", label: "阴雨天窗外冷青漫射天光（低饱和写实生活色调，细节通透）" },
  { id: "dusk-contrast", label: "傍晚蓝调暮色交汇室内一盏暖灯（冷暖色温强对比）" },
  { id: "night-spot", label: "深夜单灯强聚光高感光微噪质感（四周暗部自然沉降，聚焦主体）" },
];

/**
 * The order of the arguments is the order in the film: shots a and b give "[Shot 1] a → [Shot 2]
 * b".
 */
const camera = (id: string, label: string, ...shots: string[]) => ({
  id,
  label,
  desc: shots.map((shot, index) => `[Shot ${index + 1}] ${shot}`).join(" → "),
});

/**
 * The keys are those of the tracks. The voices state an adult's age, as validateCard also demands
 * an age of the cards.
 */
const GROWTH_RECIPES = {
  cute: {
    camera: [
      camera("peek-catch", "门后偷拍抓包型", "门框后半遮偷拍", "急推到爪子或鼻尖", "被发现后正面定住"),
      camera("floor-follow", "贴地跟拍型", "贴地跟在身后", "横甩到出事的物件", "俯拍它抬头看镜头"),
      camera("still-reaction", "固定机位等反应型", "桌面高度固定全景", "眼神特写", "后拉露出现场全貌"),
    ],
    voice: ["32 岁男声，一本正经，胸腔共鸣", "27 岁女声，懒散微哑，口腔共鸣", "55 岁男声，慢悠悠的老干部腔"],
    music: ["拨弦贝斯配木琴，约 104 拍", "尤克里里配口哨，约 96 拍", "巴松短音配沙锤，约 88 拍"],
  },
  inspire: {
    camera: [
      camera("door-to-light", "推门见光型", "冷暗空间里的背影", "手部用力的特写", "跟随推门，过曝后回稳"),
      camera("detail-to-wide", "细节拉远型", "磨损物件的微距", "侧脸近景，呼出白气", "后拉成开阔远景"),
      camera("night-to-dawn", "同机位熬到天亮型", "深夜固定中景", "重复动作的快切", "同一机位迎来晨光"),
    ],
    voice: ["36 岁男声，低沉克制，胸腔共鸣", "45 岁男声，沙哑平静", "29 岁男声，压低而清楚"],
    music: ["单音钢琴渐入大提琴，约 68 拍", "低频合成铺底配心跳鼓点，约 76 拍", "木吉他分解和弦，约 72 拍"],
  },
  tips: {
    camera: [
      camera("top-down-steps", "固定俯拍分步型", "俯拍问题全貌", "双手逐步操作", "同机位看处理后的样子"),
      camera("half-and-half", "半边对照型", "微距看污渍或杂乱", "只处理一半", "横移比较两边"),
      camera("result-first", "先看结果型", "处理好的局部特写", "回到起点俯拍步骤", "侧面近景收尾"),
    ],
    voice: ["38 岁女声，利落家常，口腔共鸣", "42 岁男声，耐心清楚", "28 岁女声，轻快干脆"],
    music: ["轻快木吉他配响指，约 100 拍", "马林巴短句，约 108 拍", "低保真鼓点配电钢琴，约 86 拍"],
  },
};

export function growthRecipeTables(trackKey: string) {
  // An unknown key falls back to the cute entries, whereas trackOf throws for one.
  const own = GROWTH_RECIPES[trackKey as keyof typeof GROWTH_RECIPES] ?? GROWTH_RECIPES.cute;
  return {
    camera: own.camera,
    framing: OPENING_FRAMINGS,
    weather: WEATHER_LIGHTS,
    voice: own.voice,
    music: own.music,
  };
}

type Tables = ReturnType<typeof growthRecipeTables>;
/**
 * Derived from the tables, so a part added there becomes a required field here. Camera, framing
 * and weather are objects with a label; voice and music are plain strings.
 */
export type GrowthRecipe = { [Part in keyof Tables]: Tables[Part][number] };
