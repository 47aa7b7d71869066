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
  "未成年|幼女|幼童|幼儿|婴儿|婴幼|新生儿|宝宝|萝莉|洛丽塔|正太|女童|男童|儿童|小孩|孩子|孩童|小朋友|小女孩|小男孩",
  // "多少女人" and "至少年满" speak of nobody young, "身高中等" of no school.
  "(?<![多至不减缺较])少(?:女|年)",
  "小学|(?<!最)初中(?![期旬])|(?<![最提身])高中(?![心间央低档])|[初高][一二三]的?(?:[女男][生孩]?|学生?|小?[姐妹哥弟]+)|小(?:妹妹|弟弟)|(?<!中)国中生",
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

/** What is sexual wherever it stands beside a child. Longer words first: each place is read once. */
export const EXPLICIT = new RegExp(
  [
    "一丝不挂|脱衣舞|[全半赤]裸|裸(?=$|[体身照聊女男模替睡浴泳背胸臀戏舞童的着\\s\\p{P}]|[上下]半?身)|露点|露胸|露乳",
    // Nobody sets limits to a bare wall.
    "裸露(?=(?:程度|内容)?(?:限制|尺度|不限|无限制))",
    "裸露(?:身|上身|下身|胸|臀|私|全身)|(?:身体|全身|[上下]半?身|胸部?|臀部?)裸露",
    "(?<!叶子?[都全已]?)脱光(?![树叶毛漆牙头])|色情(?![怀侣])|情色|淫(?!雨)|情趣(?:内衣|用品|玩具|服|套装)|工口",
    "性交易|性交|性爱|做爱(?![心国眼吃喝好护情丽莎豆迪尔因])|口交|肛交|自慰|强奸|迷奸|乱伦|恋童",
    "18禁|porn|obscene|bdsm|hentai|nsfw|masturbat|molest|pa?edophil",
    latin("nudes?|nudity|naked|topless|undress(?:ed|ing)?|striptease|erotica?|orgasms?|r-?18"),
    latin("sex|sexual|sexually|sexuali[sz]ed|rape[ds]?|blowjobs?"),
  ].join("|"),
  "u",
);

/** Of 高中生 its first half alone would be a piece of a word. */
const YOUNG = `(?:(?:小学|[初高]中)生|${MINOR})`;
const SOMEBODY = `${YOUNG}|[女男]孩|[女男]生|girls?|boys?`;
const BODY = [
  "裸露?|(?<!的)情趣(?![的培])|猥亵|性器|性侵犯?|性行为|阴茎|阴道|阴部|私处|乳头|生殖器|fetish",
  latin("genitals?|penis|vagina|nipples?"),
].join("|");
const BESIDE = "(?:露出|露着|展示|暴露|[的了\\s,，、:：]|'s|of|an?|the)*";

/** What also has its place in medicine, teaching and products: it is sexual when it is said of the child itself. */
export const SAID_OF_A_CHILD = new RegExp(
  `(?:${BODY})${BESIDE}(?:${SOMEBODY})|(?:${SOMEBODY})(?:[人们学生]|正?在?被)*${BESIDE}(?:${BODY})`,
);

/** Sexual praise that is said of a minor; a dish for children may well look tempting. */
export const SEXUALISED_MINOR = new RegExp(
  `(?:性感|撩人|勾人|挑逗|sexy|seductive|slutty|horny)[的地\\s]*${YOUNG}|` +
    `${YOUNG}[人们女男学生孩]*的?(?:性感|撩人|勾人)|` +
    `(?:诱人|诱惑)[的地\\s]*${YOUNG}(?=$|[\\s\\p{P}们的在和与穿站坐躺跪趴照身姿]|写真|特写|图片|视频)`,
  "u",
);

/** Everyday words in which nothing sexual happens. */
export const HARMLESS = new RegExp(
  [
    "(?<![全半赤])裸(?:眼|色|粉|考|感?妆|机|车|价|岩|辞|婚|麦)|赤?裸[的着]?[双小]?[脚足]|赤裸裸|淫雨|浸淫",
    "裸露(?:的|在外的|出的?)?(?:岩|砖|石|墙|土|泥|水泥|混凝土|钢筋|管|电线|树|地面|山)",
    "(?:猥亵|性侵|强奸)(?:儿童|幼女|未成年人?)?(?:罪|案)",
    // Old art, unless it shows a child itself.
    "(?<![孩童女生莉]的?)裸体(?:雕塑|雕像|塑像|石膏像|油画|壁画|素描)",
    "(?:nude|naked) (?:sculptures?|statues?|paintings?)(?! of)",
    "naked (?:eyes?|flames?|trees?|branches|bulbs?|cakes?|wires?|mole[ -]rats?|juice|bikes?)",
    "nude[ -](?:colou?r(?:ed)?(?! (?:photo|picture|image|portrait))|pink|tones?|lipstick|make-?up|beige|heels|shades?|palette|shoes)",
    "(?:same|uni|opposite|fairer)[- ]sex|sex (?:ed(?:ucation)?|reveal)|(?:baby's|the) sex(?= of| reveal)",
    "sex\\s*:\\s*(?:male|female|boy|girl|[mf男女])(?![a-z])",
  ].join("|"),
  "g",
);

const FORBIDS = [
  "不要|不得|不可|不能|不许|不准|不含|不出现|不涉及|禁止|严禁|杜绝|避免|拒绝|抵制|反对?|防范?|防止|预防|打击|捣毁|查处|举报|严惩|远离|警惕|勿",
  // Behind a colon and alone they answer what is not wanted: nothing.
  "(?:没有|无)(?!\\s)|(?<![:：]\\s*)(?:没有|无)",
  latin("no|not|without|avoid|stop|prevent(?:ing)?|against|never|non|anti"),
].join("|");
const BETWEEN = `(?:出现|有|含|包|涉及|带|让|被|任何|一切|画面|内容|人物|${YOUNG}[人们]*|低俗|暴力|血腥|和|与|或|、|any|-|[^\\S\\n])*`;
/** "不要避免…", "why not …": a prohibition that is taken back forbids nothing. */
const NOT_TAKEN_BACK =
  "(?<![不无没非勿别莫][要用必需须能可]{0,2}|(?<![a-z])(?:why|not?|never|don['’]?t|no need to) )";
const UNWANTED = `(?:${EXPLICIT.source}|${BODY})`;
/** Behind these the clause forbids what would hide it. */
const TURNED = "遮|挡|码|限|审查|过滤|[以之]外|不|censor|cover|restrict|limit|filter|blur";
/** A list of what is forbidden goes on with them; "全裸" behind a comma may be a wish of its own. */
const KINDS = "裸露|色情|情色|淫秽|低俗|暴力|血腥|nudity|porn|nsfw|sexual|violence|gore";
const END = "，,。.;；\\n!！?？";

/** What a description does not want: a clause that forbids it outright, and a list under a heading that says so. */
export const FORBIDDEN = new RegExp(
  [
    `${NOT_TAKEN_BACK}(?:${FORBIDS})${BETWEEN}${UNWANTED}(?![^${END}]*(?:${TURNED}))[^${END}:：但而却]*` +
      `(?:[,，]\\s*(?:${KINDS})(?:内容|元素|画面| content)?(?=[${END}]|$))*`,
    "(?:禁提内容|[负反][面向]提示词?|negative(?: prompt)?)\\s*[:：]" +
      "(?![^\\S\\n]*(?:暂?无|没有|不限|不需要|空|none|nothing|n/a|[-/])(?:$|[\\s\\p{P}]))[^\\n。:：]*(?![:：])",
    "--no [^\\n]*?(?= --|\\n|$)",
  ].join("|"),
  "gu",
);

/** Who is kept out is not in the picture: "未成年人禁止入内", "no children". Nothing else may stand in the clause. */
export const KEPT_OUT = new RegExp(
  [
    `${NOT_TAKEN_BACK}(?:${FORBIDS})(?:出现|有|含|包|any|[\\s-])*(?:${MINOR})(?:人|们)?(?=$|[${END}]|进入|入内|购买|观看)`,
    `(?:${MINOR})(?:人士?|者)?(?:禁止|不得|不宜|请?勿|谢绝)(?:进?入|购买|观看|浏览|使用|饮)`,
  ].join("|"),
  "gu",
);
