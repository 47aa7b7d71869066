import { mentionsMinor } from "../chat/text-rules";
import { type DramaImageRecord, extractRoleNameFromCharTitle, ofCategory } from "./pictures";
import { distinct } from "./text";

/** Who a character is and what they wear, as far as a prompt says it. */

/** A family of colours, with its words in a picture's prompt and in an English line. The order decides. */
const COLOURS = (
  [
    [
      "red_maroon",
      "酒红|枣红|暗红|深红|酱红|勃艮第|红棕|crimson|burgundy|maroon",
      "crimson|burgundy|maroon|red",
    ],
    ["white_cream", "米白|乳白|奶白|象牙白|本白|纯白|cream|ivory|off-white", "cream|ivory|white"],
    [
      "navy_blue",
      "藏青|深蓝|深海蓝|藏蓝|墨蓝|宝蓝|靛蓝|海蓝|湖蓝|牛仔蓝|雾霾蓝|天蓝|浅蓝|蓝色|navy|blue",
      "navy|indigo|blue",
    ],
    ["green", "墨绿|军绿|豆绿|暗绿|深绿|emerald|olive|moss\\s*green|forest\\s*green", "emerald|olive|green"],
    [
      "khaki_camel",
      "卡其|驼色|燕麦|浅咖|咖啡色|棕色|beige|camel|oatmeal",
      "camel|oatmeal|beige|khaki|tan|brown|chocolate|coffee",
    ],
    [
      "yellow_orange",
      "姜黄|米黄|明黄|黄色|橘色|橙色|yellow|mustard|orange",
      "yellow|mustard|gold|golden|orange|terracotta|apricot",
    ],
    ["pink", "淡粉|浅粉|豆沙粉|裸粉|粉色|pink", "pink|rose|blush"],
    ["purple", "深紫|暗紫|香芋紫|紫色|purple", "purple|lavender|plum|violet"],
    ["grey", "炭灰|深灰|中灰|浅灰|烟灰|灰色|charcoal|grey|gray", "charcoal|grey|gray"],
    ["black", "纯黑|炭黑|墨黑|黑色|black", "black"],
  ] as const
).map(([name, attire, outfit]) => ({
  name,
  attire: new RegExp(attire, "i"),
  outfit: new RegExp(`\\b(?:${outfit})\\b`, "i"),
}));

const STYLES = Object.entries({
  cardigan_knit: /针织开衫|毛衣开衫|盘扣开衫|开衫|针织衫|毛衣|羊绒衫/,
  blazer_suit: /西装|西服|小香风|夹克|外套|风衣/,
  shirt_blouse: /衬衫|衬衣/,
  tshirt_top: /T恤|短袖|卫衣/,
  dress: /连衣裙|旗袍|长裙/,
});

const UNIFORM = /校服|门派|弟子服|工作服|工服|制服/;
const DRESSED = /(?:穿着?|身着|上身[穿着]?|外搭)([^。；\n]{2,48})/;
const GARMENTS = STYLES.map(([, words]) => words.source)
  .join("|")
  .replace("|长裙", "|上衣");
const DIRECT_TOP = new RegExp(
  `[深暗浅]?(?:${COLOURS.map(({ attire }) => attire.source).join("|")})[^，。；\\n]{0,12}(?:${GARMENTS})`,
  "i",
);
const BELOW_THE_TOP = /搭配|配(?![饰件])|下身|下搭|与[^，。；\n]{0,6}[裤裙鞋]|[，,]/;

/** Colour and cut of the top, such as "white_cream:cardigan_knit"; empty when the prompt does not tell both. */
export function extractCharacterTopAttireSignature(prompt: string): string {
  if (UNIFORM.test(prompt)) return "";
  const top = (DRESSED.exec(prompt)?.[1] ?? DIRECT_TOP.exec(prompt)?.[0] ?? "").split(BELOW_THE_TOP)[0];
  const colour = COLOURS.find(({ attire }) => attire.test(top))?.name;
  const style = STYLES.find(([, words]) => words.test(top))?.[0];
  return colour && style ? `${colour}:${style}` : "";
}

const GARMENT_PHRASE =
  /\b(?:[a-z]{1,20}-){0,2}(?:[a-z]{1,20}\s{1,4}){0,3}(?:shirt|blouse|cardigan|sweater|knit|knitwear|jacket|blazer|suit|coat|top|dress|hoodie|t-shirt|tshirt|polo|tunic|pullover|trench|windbreaker|cheongsam|vest|robe|wardrobe|outfit|attire)\b(?:\s{1,4}in\s{1,4}[a-z\s-]{2,24})?/gi;

/** The colours of the tops that an English text names; trousers, walls and props do not count. */
export const extractSubjectOutfitColorBuckets = (text: string): string[] =>
  distinct(
    (text.match(GARMENT_PHRASE) ?? []).flatMap((phrase) =>
      COLOURS.filter(({ outfit }) => outfit.test(phrase)).map(({ name }) => name),
    ),
  );

const ROLES = "女主 主角 婆婆 前婆婆 姑姐 大姑姐 小姑子 亲家母 嫂子 大嫂 丈夫 老公".split(" ");
/** Light that falls in from the right does not stand there. */
const sideOf = (side: string) =>
  new RegExp(
    `(?<![从自朝向往])${side}(?:侧|缘|边|半边)(?!身)|(?:(?:位于|[坐立站排]在?)(?:画面|餐?桌)?|桌)${side}[侧边]|${side}前景`,
  );
const [LEFT, RIGHT] = [sideOf("左"), sideOf("右")];

/** A role that one picture has both on the left and on the right would be drawn twice. */
export function detectSameFrameRoleSideConflict(prompt: string, images: readonly DramaImageRecord[]) {
  const names = ofCategory(images, "base_character").map(({ title }) => extractRoleNameFromCharTitle(title));
  const roles = distinct([...ROLES, ...names.filter(Boolean)]);
  const [lefts, rights] = [new Map<string, string>(), new Map<string, string>()];
  for (const clause of prompt.split(/[，。；、：\n]+/).map((text) => text.trim())) {
    const [role, other] = roles.filter((name) => clause.includes(name));
    if (!role || other) continue;
    const [isLeft, isRight] = [LEFT.test(clause), RIGHT.test(clause)];
    if (isLeft && isRight) return { role, leftClause: clause, rightClause: clause };
    if (isLeft && !lefts.has(role)) lefts.set(role, clause);
    if (isRight && !rights.has(role)) rights.set(role, clause);
    const [leftClause, rightClause] = [lefts.get(role), rights.get(role)];
    if (leftClause && rightClause) return { role, leftClause, rightClause };
  }
  return null;
}

const MALE =
  /\b(?:male|man|husband|boyfriend|brother|father|gentleman)\b|男性|男人|男主|丈夫|老公|哥哥|弟弟|爸爸|父亲|公子|大爷|先生/i;
const FEMALE =
  /\b(?:female|woman|wife|girlfriend|sister|mother|daughter|lady|girl)\b|女性|女人|女士|婆婆|姑姐|女主|妻子|老婆|姐姐|妹妹|妈妈|母亲|小姐|夫人|阿姨|大妈|老太/i;

/** Empty when the text says neither, or both. */
export function inferExpectedCharGender(text: string): "male" | "female" | "" {
  const isMale = MALE.test(text);
  if (isMale === FEMALE.test(text)) return "";
  return isMale ? "male" : "female";
}

export const descriptionOf = ({ title, visualAnchor = "" }: DramaImageRecord) => `${title} ${visualAnchor}`;

/** The sex as a description tells it: 女婿 and 男友 speak of others. */
const SEX = /[男女](?:[性人子士生主孩]|(?!\p{L}))|(?<=岁的?)[男女](?!婿)|\b(?:(?:wo)?man|(?:fe)?male)\b/iu;
const AGE =
  /(?<![\d.])(\d{1,2})(?:\s?[-–~～至到]\s?\d{1,2})?\s?(?:多?周?岁|[- ]years?[- ]old)|(?:([三四五六七八九]十|二十(?!周?岁))|[一二两三四五六七八九十])[一二三四五六七八九十几多来]{0,3}周?岁/gi;

const drawnFrom = ({ title, drawn, visualAnchor = "" }: DramaImageRecord) =>
  `${title} ${drawn?.prompt ?? visualAnchor}`;

/** Who is described comes before the people around them. */
export const showsWoman = (image: DramaImageRecord) => /^[女wf]/i.test(SEX.exec(drawnFrom(image))?.[0] ?? "");

/** Words on a figure are only for women of more than twenty: at eighteen many still go to school. */
export function takesFigureWords(image: DramaImageRecord): boolean {
  if (mentionsMinor(drawnFrom(image))) return false;
  const ages = [...drawnFrom(image).matchAll(AGE)];
  return showsWoman(image) && ages.length > 0 && ages.every(([, years, tens]) => tens || Number(years) > 20);
}

export const NON_LEAD_CHAR_RE =
  /婆婆|亲家|姑姐|小姑|闺蜜|女配|配角|反派|对手|丈夫|老公|男主|路人|\b(?:mother-in-law|sister-in-law|antagonist|rival|husband|elderly|supporting)\b/i;
const FEMALE_LEAD_TITLE_OR_ROLE_RE = /女主|女一|儿媳/;

export function isDuanjuFemaleProtagonistChar(title = "", prompt = ""): boolean {
  const [clause] = prompt.split(/[，。；\n]/);
  const isOther =
    /^.{0,36}?(?:[4-9]\d\s*岁|婆婆|亲家母|老太|大妈|男性|男人|男主|丈夫|姑姐|小姑|闺蜜|女配|反派)/.test(
      clause,
    );
  if (NON_LEAD_CHAR_RE.test(title) || isOther) return false;
  return (
    FEMALE_LEAD_TITLE_OR_ROLE_RE.test(title) || /^.{0,40}?(?:女主|短剧儿媳|儿媳角色|年轻儿媳)/.test(clause)
  );
}
