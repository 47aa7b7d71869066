/**
 * Holds the tables from which the look and sound of a film are combined: statue, light, camera,
 * and voice with music. Statues and voices belong to a role, while light and camera are shared by
 * all roles. The tables of a role are put together on request, and a recipe is one entry out of
 * each.
 */
const BLESSING_WEATHER_LIGHTS = [
  { id: "dawn-mist", label: "清晨薄雾侧逆晨光（微尘与香烟穿透斜射光束）" },
  { id: "noon-slit", label: "午后古建木窗格/石窟缝隙斜照暖光斑" },
  { id: "rain-overcast", label: "雨后潮湿阴天冷青漫射光配一盏暖黄长明灯/烛火" },
  { id: "dusk-warm", label: "暮色蓝调天光交汇殿前灯笼/红烛暖晕" },
];

/** The three lines are bound to these times; only what the shots show may change. */
const threeShots = (id: string, label: string, first: string, second: string, third: string) => ({
  id,
  label,
  desc: `[Shot 1] ${first} → [Shot 2] At 00:04.400, ${second} → [Shot 3] At 00:08.800, ${third}`,
});

/**
 * Each entry gives only what the shots show; the helper adds the times, so no structure can move
 * the second line from 4.4 seconds or the third from 8.8.
 */
const BLESSING_CAMERA_STRUCTURES = [
  threeShots(
    "foreground-push",
    "前景绕行推近型",
    "前景香烟/松枝/柳枝虚化绕行推近",
    "造像侧面微距拉焦至器物与生活细节",
    "缓步后拉至对称全景定格",
  ),
  threeShots(
    "low-tilt-pan",
    "低机位仰摇横移型",
    "低机位贴近台阶/案几微仰起幅",
    "造像手印/法器与衣褶质感横移近景",
    "侧斜全景带出远景行人/僧人",
  ),
  threeShots(
    "rack-focus-depth",
    "景深前后拉焦呼应型",
    "生活细节小物件近景起幅",
    "焦点由近景拉向后方光影中的造像眉眼",
    "门框/廊柱前景遮挡收束全景",
  ),
  threeShots(
    "handheld-doc",
    "纪实手持慢步巡礼型",
    "纪实手持微晃沿廊/山路缓步推进",
    "切向造像半身逆光轮廓特写",
    "停步定格于光影流动的宽幅中全景",
  ),
];

/**
 * Voice and music are paired in one entry and so picked together, which keeps a slow voice from
 * meeting a fast tune.
 */
const sound = (id: string, voice: string, music: string) => ({ id, voice, music });

const BLESSING_ROLE_RECIPES = {
  观音: {
    statueStyles: [
      "德化白瓷立姿观音，釉面温润带细开片",
      "海边花岗岩滴水观音，衣褶留着雨痕",
      "旧樟木水月观音，彩绘半褪",
      "青铜坐莲观音，莲瓣被摸得发亮",
    ],
    voiceMusic: [
      sound("warm-alto", "38 岁女声，中音温厚，气息平稳", "古琴散音配水声，约 60 拍"),
      sound("clear-young", "26 岁女声，清亮柔和，咬字轻", "箫与风铃，约 66 拍"),
      sound("elder-woman", "58 岁女声，略带沙哑，像长辈叮嘱", "中阮轻拨配远钟，约 56 拍"),
    ],
  },
  佛: {
    statueStyles: [
      "砂岩石窟坐佛，面部有风化的细纹",
      "鎏金铜佛，金层磨出暗红的底",
      "整木雕成的立佛，木纹顺着衣褶",
      "山崖青石卧佛，肩头生着薄苔",
    ],
    voiceMusic: [
      sound("deep-chest", "50 岁男声，低沉，胸腔共鸣", "低音钟磬配松风，约 52 拍"),
      sound("calm-middle", "40 岁男声，平和清楚，不急不慢", "古琴泛音，约 58 拍"),
      sound("old-gentle", "65 岁男声，微哑带笑意", "木鱼轻点配尺八，约 54 拍"),
    ],
  },
  财神: {
    statueStyles: [
      "彩瓷文财神，手捧如意，红袍釉色饱满",
      "黄铜武财神，甲片擦得锃亮",
      "老榆木雕财神，包浆厚重",
      "泥塑彩绘财神，金边略有磨损",
    ],
    voiceMusic: [
      sound("hearty", "45 岁男声，洪亮爽朗，胸腔共鸣", "笙与小锣，约 92 拍"),
      sound("shopkeeper", "55 岁男声，厚实亲切，像老掌柜", "三弦配木梆，约 84 拍"),
      sound("bright-woman", "34 岁女声，明快带笑", "琵琶轮指配铃鼓，约 96 拍"),
    ],
  },
};

/**
 * An unknown role gets the statues and voices of 观音.
 */
export function blessingRecipeTables(role: string) {
  const { statueStyles: statue, voiceMusic } =
    BLESSING_ROLE_RECIPES[role as keyof typeof BLESSING_ROLE_RECIPES] ?? BLESSING_ROLE_RECIPES.观音;
  // These keys become the keys of a recipe, and the message for the model reads them by name.
  return { statue, camera: BLESSING_CAMERA_STRUCTURES, weather: BLESSING_WEATHER_LIGHTS, voiceMusic };
}

type Tables = ReturnType<typeof blessingRecipeTables>;
/**
 * Takes the type of one entry from each table: a plain text for the statue, an object for the
 * others. A table added to the result above appears here by itself.
 */
export type BlessingRecipe = { [Part in keyof Tables]: Tables[Part][number] };
