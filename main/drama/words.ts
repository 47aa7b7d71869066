import { foundMeant } from "./text";

/*
 * The words by which storyboards and prompts are judged. The audits and the repairs that answer them share these, so
 * that a repaired shot no longer raises its issue. Every gap is bounded: they run on the main process.
 */

// Lines.
export const BANNED_B2B_OR_JARGON_RE =
  /(赋能|闭环|抓手(?![\u4e00-\u9fa5])|底层逻辑|降本增效|私域|招商加盟|一件代发|颗粒度|用户心智)/;
export const BORING_NAMES = ["小明", "小红", "张三", "李四"];
/** Who has such a name speaks or is spoken to; 小红包 and 李四光 go on. */
export const BANNED_BORING_NAMES_RE = new RegExp(`(?:${BORING_NAMES.join("|")})(?![\\u4e00-\\u9fa5])`);
export const DUANJU_WEAK_EMOTION_TAG_RE = /【[^】]{0,24}(?:平静|平稳|不抬眼|低声|忍着|点头)[^】]{0,24}】/;

export const INTERJECTIONS = "哎哟|哎呀|哟|啧|咳|哼|呵|嗨|天哪|天呐|不是|完了|糟了";
export const ADDRESSES = "妈|婆婆|亲家母|儿媳妇?|大妹子|大姐|妹子|姐|哥|爸|阿姨|叔|行|好|对|嗯|哦|喂";
export const DUANJU_TAIL_OPENING_PAUSE_RE = new RegExp(
  `^(?:(?:${INTERJECTIONS})[，,、！!？?。…]|(?:${ADDRESSES})[，,、！!])[，,、！!？?。…]{0,5}[^，,、！!？?。…\\s]`,
);

export const SELF_ACCIDENT_RE =
  /(?:自己|挥手|甩手|抬手|挥臂|一甩袖)[^，。；\n]{0,10}(?:撞翻|打翻|碰翻|碰倒|扫倒|带翻|洒)/;
export const SELF_BLAME_INVERTED_LINE_RE =
  /(?:你|谁)[^，。！？]{0,6}(?:赔|负责|担得起|怎么交代)|看你怎么(?:办|收场)/;
export const BLAME_OTHER_SAFE_RE = /谁让你|都怪|要不是你|是你放|不是故意|不关我|赖不着我/;
export const BAD_VILLAIN_APOLOGY_RE =
  /是(?:我|妈)错了|我错怪你了?|我向你道歉|是我(?:太)?(?:糊涂|小心眼|不好)|我一定改/;
export const DUANJU_BAOJIAOZI_DIALOGUE_RE =
  /一笔勾销|既往不咎|过去的(?:事)?就(?:让它)?过去|重归于好|我原谅你|和和美美/;
/** Early in a film this is how somebody demands to be given in to. */
const FAMILY_PEACE_RE = /(?:还|都)是一家人|家和万事兴/;
/** What a line says to make peace; empty when it refuses to. */
export const peaceIn = (spoken: string, isLate: boolean) =>
  foundMeant(DUANJU_BAOJIAOZI_DIALOGUE_RE, spoken) || (isLate ? foundMeant(FAMILY_PEACE_RE, spoken) : "");
/** From this part of a film on it is drawing to its end. */
export const LATE = 0.55;
export const DUANJU_BAOJIAOZI_ACTION_RE =
  /相视一笑|相拥而泣|破涕为笑|握手言和|其乐融融|笑着[^，。；\n]{0,12}塞(?:进|到|给)[^，。；\n]{0,6}(?:怀|手)/;
export const FORCED_RECONCILIATION_RE =
  /冰释前嫌|握手言和|重归于好|和好如初|相拥而泣|含泪(?:和解|相认|团圆)|大团圆|幡然悔悟|一笔勾销|婆媳和解|破冰和解/;
export const BAD_ECOM_JARGON_RE =
  /原生木浆|食品级材质|\d{1,4}克重|国标认证|性价比之王|居家必备|物美价廉|柔韧亲肤|湿水不易破|买到就是赚到/;
export const EARLY_CTA_LINE_RE =
  /(?:赶紧|快去|马上|立即|现在)(?:下单|抢购|去拍(?=[吧啊呀了]|$|[^\u4e00-\u9fa5])|囤货)|(?<![骑辆]着?)小黄车|点(?:击)?(?:下方|左下角)|下方链接|限时秒杀/;
export const PREMATURE_CRISIS_RE =
  /(?:打翻|撞翻|碰翻|摔碎)(?!的)|(?<![活撒])泼(?:了|到|在|洒)|(?<!光)洒了一(?:地|桌|身)|烫伤|(?<!一)起火/;
export const PREMATURE_PAPER_LEAK_RE = /抽纸|纸巾|面巾纸|餐巾纸|湿巾|洗脸巾/;
export const SILENT_SHOT_RE = /纯静默|无台词|纯反应|全镜静默|动作无声/;

// Cameras and faces.
export const HAND_MACRO_RE = /手部(?:特写|微距)|(?:桌面|俯拍)微距|30\s?cm|仅露手|不露脸/i;
export const FACE_CUTAWAY_RE = /切(?:回|到|至)?[^，。；]{0,6}(?:脸|表情)|(?<!不)露脸|正脸|面部/;
export const CLOSE_COVERAGE_RE = /单人(?:特写|近景)|过肩|反打|(?:面部|怼脸)特写/;
export const PLAIN_MEDIUM_RE = /中近景|中景/;
export const STRONG_CUT_RE = /85\s?mm|特写|过肩|反打|微距|30\s?cm/i;
export const MICRO_EXPR_CUE_RE =
  /瞳孔|眉(?:峰|心|头|梢|毛)|[挑皱拧蹙]眉|咬肌|咬牙|鼻翼|嘴角|抿[唇嘴]|眼(?:神|角|皮|眶|尾)|[瞪眯]眼|下颌|喉结|\b(?:pupils?|(?:eye)?brows?|jaw|nostrils?|lips?|eyelids?|smirks?|glares?|eyes (?:narrow|widen|dart|flick)\w{0,3})\b/i;

// Products.
const PRODUCT_BEAT_RE = /含产品|亮品|实测|卖点|转化|CTA/;
/** Whether the beat cell of a shot says that the product is seen. */
export const showsProduct = (beat: string) => PRODUCT_BEAT_RE.test(beat) && !/无产品|纯剧/.test(beat);

/** Words that make pictures and films look generated. */
export const BANNED_AI_WORDS = [
  "masterpiece",
  "best quality",
  "hyperrealistic",
  "unreal engine",
  "octane render",
  "8K",
  "超写实",
  "电影感",
  "电影级",
  "氛围感",
  "高级感",
];

/** A Latin word stands by itself: 8kg is no 8K. */
export const holdsWord = (text: string, word: string) =>
  new RegExp(/^[a-z\d ]+$/i.test(word) ? `\\b${word}\\b` : word, "i").test(text);

export const BEAUTY_LEAD_RE =
  /美女|高颜值|大美人|颜值(?:要)?高|漂亮(?:的)?女主|女主(?:角)?(?:要)?(?:漂亮|好看)/;
