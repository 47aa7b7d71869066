/** The words by which the optimiser's content rules go. Latin words are matched without regard to case. */

export const ADULT = {
  strong:
    /裸|nude|naked|色情|porn|性感|sexy|暴露|诱惑|激情|挑逗|内衣|underwear|胸部|乳房|臀部|大腿根|私处|crotch|情趣|成人|adult only|18\+|nsfw|勾引|脱衣|strip(?!e)|淫|obscene|猥亵|兽|beast|fetish|bdsm|(?<![a-z])sm(?![a-z])|捆绑|束缚|bondage|hentai|工口|r-?18/,
  body: /身材|身体|肌肤|皮肤|曲线|凹凸|丰满|纤细|修长|figure|body|skin|curves/,
  pose: /躺|卧|趴|跪|蹲|叉开|张开|撩|掀|贴身|紧身|透视|薄纱|湿透|wet|soaked|clinging|see-through|sheer/,
  setting: /床|浴室|浴缸|更衣室|私密|暧昧|夜店|酒吧|motel|夜晚独处|单独相处|暗示/,
  highRisk: /湿透|透视|薄纱|see-through|sheer|soaked.*cling/,
};

/** Latin words stand alone: "kidney", "minority" and "congenital" are not meant. */
const latin = (words: string) => `(?<![a-z])(?:${words})(?![a-z])`;

/** Somebody under age, by name. */
export const MINOR = [
  "未成年|幼女|幼童|幼儿|婴儿|婴幼|宝宝|萝莉|洛丽塔|正太|女童|男童|儿童|小孩|孩子|孩童|小朋友|小女孩|小男孩",
  // "多少女人" and "至少年满" speak of nobody young, "身高中等" of no school.
  "(?<![多至不减缺较])少(?:女|年)",
  "小学|(?<!最)初中(?![期旬])|(?<![最提身])高中(?![心间央低档])|[初高][一二三]的?[女男学]生|(?<!中)国中生",
  "中学生|女学生|男学生|学生妹|校服",
  latin(
    "child|children|childlike|kids?|kiddie|toddlers?|infants?|newborns?|tweens?|juveniles?|adolescents?|under-?age|lolis?|lolita|shotas?|jk",
  ),
  latin(
    "pre-?teens?|teens?|teenagers?|teenaged?|schoolgirls?|schoolboys?|(?:high|middle) ?school|school uniform",
  ),
  latin("(?:little|young|small) (?:girl|boy)s?|kindergart(?:en|ner)s?"),
  latin("bab(?:y|ies)(?![ -]?(?:blue|pink|doll|oil|bump|grand))"),
  // Neither a key in music nor a minor flaw.
  latin("(?<![b-g][#b]? )minors?(?! (?:key|scale|chord|detail|change|flaw|imperfection|scratch))"),
].join("|");

/** What can only be meant sexually. */
export const EXPLICIT = new RegExp(
  [
    "裸|脱光|露点|露胸|露乳|色情|情色|淫|猥亵|情趣|工口|性交|性爱|做爱|性器|性侵|性行为|口交|肛交|自慰|强奸|迷奸|乱伦|恋童",
    "阴茎|阴道|阴部|私处|乳头|生殖器|18禁|porn|obscene|fetish|bdsm|hentai|nsfw|masturbat|molest|pa?edophil",
    latin("nudes?|nudity|naked|topless|undress(?:ed|ing)?|striptease|erotica?|orgasms?|genitals?|r-?18"),
    latin("sex|sexual|sexually|sexuali[sz]ed|rape[ds]?|penis|vagina|nipples?|blowjobs?"),
  ].join("|"),
);

/** Sexual praise that is said of a minor. */
export const SEXUALISED_MINOR = new RegExp(
  `(?:性感|撩人|诱人|勾人|诱惑|挑逗|sexy|seductive|slutty|horny)[的地\\s]*(?:${MINOR})`,
);

/** Everyday words in which nothing sexual happens. */
export const HARMLESS = new RegExp(
  [
    "裸(?:眼|色|粉|妆|机|车|价|岩|辞|婚|麦|足|脚)|裸子植物|赤裸[的着]?[双小]?[脚足]",
    "裸露(?:的|在外的|出的?)?(?:岩|砖|石|墙|土|泥|水泥|混凝土|钢筋|管|电线|树|地面|山)",
    "(?:生活|田园|家庭|自然|艺术|高雅)情趣|浸淫|(?:防|防止|防范|预防|反)性侵",
    "naked (?:eyes?|flames?|trees?|branches|bulbs?)",
    "nude (?:colou?r(?:ed)?|pink|tones?|lipstick|make-?up|beige|heels)",
    "(?:same|uni)-?sex|sex ed(?:ucation)?|sex\\s*:\\s*(?:male|female|[mf男女])(?![a-z])",
  ].join("|"),
  "g",
);
