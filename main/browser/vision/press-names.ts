/**
 * Which names belong to a press that pays, publishes or ends an account. Every shop has its own words, so a stem
 * anywhere in a button's name counts, and what is known to be harmless is taken out before: a needless question costs
 * a click, a missing one money.
 */

/** A control that a press would set off. */
export interface Pressed {
  /** All that names it; its text first. */
  names: string[];
  /**
   * A `link` leads to another page, or is a tab; a `part` is no control by its markup, though a
   * script may have made it one.
   */
  kind: "button" | "link" | "part";
  /** It lies with a text that has been typed. */
  hasText: boolean;
  /** That is one of several lines, which is written for others to read. */
  hasProse: boolean;
  /** What the dialog or form around it says. */
  around: string;
  /** The sum that the page names as owed. */
  total: string;
  /** Something on the page has a price. */
  hasPrice: boolean;
}

const DEEDS =
  "支付|付款|付费|购买|抢购|订购|订阅|预订|订单|充值|打赏|赞赏|续费|开通|结算|提现|转账|汇款|捐款|捐赠|缴费|兑换|预约|报名|签约|发布|发表|投稿|注销";
const LISTS =
  "方式|方法|渠道|记录|历史|中心|列表|管理|详情|明细|设置|时间|日期|说明|须知|指南|帮助|规则|规范|协议|条款|政策" +
  "|进度|状态|编号|查询|物流|榜单?|页面?|(?<!发[布表])(?:评价|问题)";

const LEADS =
  "立即|立刻|马上|现在|确认|确定|无误|同意|一键|继续|永久|并|去|前往|我要|提交|点击|点此|直接|完成|快速|微信|支付宝|免费|限时";

const STEMS = new RegExp(
  "付|购|买|订|预[定约]|报名|签[约署订]|充值|储值|充话费|赏|捐|缴|[扣还借汇打划]款|扣除|消耗|投放|续费|开通|结[算账帐]|下单|拍下|抢|秒杀|出价|竞[拍价]|投[保币稿资]|提现|转账" +
    "|[发塞]红包|[送刷]礼物?|(?:升级|加入|成为).{0,4}会员|入会|包[月年]|[加减平清]仓|卖[出掉]|挂单|转[出入]|确认收货|上架|(?:开始|开启)直播|(?:发|分享|同步)到" +
    "|兑换|解锁|租[用借]|拼[单团]|提交评|(?<!开)发(?:[布表送帖弹出文]|微博|朋友圈|动态|消息|私信|评[价论])|转发|群发|开播|[为对].{0,3}公开|注销|删除.{0,2}[账帐][号户]",
);
const HARMLESS = new RegExp(
  `发送(?:短信)?验证码|购物[车袋篮]?|支付宝|订阅号|[修校装]订|订正|[欣观鉴]赏|赏[析花月]|抢[先救险眼]|买[家手方]|付出|[应交]付` +
    `|^(?:我的|全部|所有|历史|查看)?订单$|(?:已|待|未|暂不|先不|不再?|取消|撤销|停止|稍后|最新|最近|最早|我的|修改)(?:${DEEDS}|[付购买订])+` +
    `|(?<!${LEADS})(?:${DEEDS}|[付购买订].{0,2})(?:${LISTS})+(?=$|\\s|优先|排序|筛选)|发布(?:会(?!员)|[者人于量])|订单[号量数]|付款人(?!民)`,
  "g",
);
const LOOKS =
  /^(?:查看|浏览|搜索|筛选|排序|返回|关闭|了解|播放|收藏|展开|收起|更多|复制|隐藏|如何|怎么|怎样|为什么|什么|哪)/;

const ENGLISH_DEEDS =
  /\b(?:place|submit|confirm|complete|make|send|finish|authori[sz]e|approve|accept)\b.*\b(?:order|purchase|payment|bid|booking|offer|donation|subscription|transfer|review|comment|reply)\b|\b(?:delete|close|deactivate)\b.*\baccount\b/;
const ENGLISH_VERBS =
  "(?:pre-?|re-?)?(?:pay|buy|order|purchase|post)|donate|subscribe|check ?out|bid|publish|reserve|withdraw|transfer|renew|bet|boost|invest|deposit|redeem|add funds|go live|top ?up|tweet|retweet|send|upgrade|unlock|sell|(?:get|go) premium|add credits?|start .*trial|rent (?:now|it|this)";
const ENGLISH_STEMS = new RegExp(`\\b(?:${ENGLISH_VERBS})\\b|^book$|\\bbook (?:now|it|this|your|a|the)\\b`);
const ENGLISH_HARMLESS =
  /\b(?:this|that|the|an?|my|your|previous|next|latest|newest|recent|past|all|blog|by|in|for|of|sort) (?:post|order|bid)\b|\b(?:order|post|bid|purchase|transfer|checkout|send|buy) (?:history|details?|status|number|summary|tracking|list|by|id|date|guide|options|settings|from|code)\b|\bbest buy\b/g;
const ENGLISH_LOOKS =
  /^(?:view|see|show|track|search|find|sort|filter|read|open|hide|close|cancel|like|save|share|learn|how|what|why|when|where|about|download|play|watch|previous|next|back|more|copy|browse|compare|don't|not now|no)\b/;

/** These open a list as often as they send what was typed. */
const TALK = /评论|回复|留言|弹幕|\b(?:comment|reply)\b/;

/** A button that names its price, unless it narrows a list or gives money away. */
const PRICE = /\p{Sc}\s*\d|\d\s*(?:\p{Sc}|元(?![旦宵])|块钱|円|원|usd|eur|rmb)/iu;
/** On a page the numbers themselves may be drawn as pictures or in a font of the site's own. */
export const PRICED = /\p{Sc}|\d\s*(?:元(?![旦宵])|块钱|円|원)|\b(?:usd|eur|rmb|cny)\b/iu;
const NO_PRICE =
  /以[上下内]|[-–~～至]\s*\p{Sc}?\s*\d|券|满|减|\b(?:to|under|over|and up|above|below|off)\b/iu;

const LED = new RegExp(`^(?:${LEADS})+`);
const COMMAND = new RegExp(`^(?:${LEADS})+.{1,6}$|^(?:支付|付款|购买|下单|结[算账帐]|买单)$`);
const BARE = new RegExp(`^(?:${DEEDS}|发送|转发|投币)$`);
const ENGLISH_COMMAND = new RegExp(
  "^(?:(?:confirm|agree|continue|proceed|yes|and|to|i|place|submit|complete|make|permanently) )*" +
    `(?:${ENGLISH_VERBS}|(?:delete|close) account)(?: (?:now|it|here|today|again|your|my|order|payment|purchase|with .*))*$`,
);
const ENGLISH_BARE = /^(?:post|publish|subscribe|send|bid|reserve|transfer|upgrade|renew|order)$/;

const SIMPLE = new Map(
  "購购 買买 訂订 發发 結结 帳账 賞赏 轉转 匯汇 單单 續续 費费 開开 註注 銷销 刪删 號号 戶户 儲储 預预 佈布 評评 價价 論论 確确 認认 繼继 錄录 歷历"
    .split(" ")
    .map(([sign, simple]) => [sign, simple]),
);

/** In simplified signs. Small, with a blank between words that are written as one, and without sums. */
const plain = (words: string) =>
  words
    .replace(/\p{Cf}/gu, "")
    .replace(/\p{Script=Han}/gu, (sign) => SIMPLE.get(sign) ?? sign)
    .replace(/([a-z])(?=[A-Z])/g, "$1 ")
    .toLowerCase()
    .replace(/\p{Sc}?\s*\d[\d.,:]*\s*(?:元|块钱|(?:usd|eur|rmb)\b)?|[\p{S}•→\s]+/gu, " ")
    .replace(/(?<=\p{Script=Han}) | (?=\p{Script=Han})/gu, "")
    .trim();

/** Something in it that pays or publishes, whatever stands beside it. */
function does(words: string): boolean {
  return plain(words)
    .split(/[并且]|(?<![稍最以之])后|\band\b|&|\bthen\b/)
    .map((part) => part.trim())
    .some(
      (part) =>
        ENGLISH_DEEDS.test(part) ||
        (!LOOKS.test(part) && STEMS.test(part.replace(HARMLESS, ""))) ||
        (!ENGLISH_LOOKS.test(part) && ENGLISH_STEMS.test(part.replace(ENGLISH_HARMLESS, ""))),
    );
}

/** Headlines speak of such things, too; only what reads like a command counts. */
function commands(words: string, leadsOn: boolean): boolean {
  const name = plain(words);
  const isBare = BARE.test(name) || ENGLISH_BARE.test(name);
  if (isBare && !COMMAND.test(name)) return !leadsOn;
  return (COMMAND.test(name) || ENGLISH_COMMAND.test(name)) && does(words);
}

const AGREES =
  /^(?:(?:我?(?:确[定认]|同意)|是的?|好的?|继续|提交|完成|ok|okay|yes|confirm|continue|submit|i agree|agree|accept|proceed|done)(?:并|$))+/;

/** It is over, does not happen, or only tells what a page stores. */
const PAST = new RegExp(
  `成功(?!后)|失败|完成$|已(?:提交|下单|${DEEDS})|放弃|退出|离开|先登录|cookie|\\b(?:successful|failed|thank|discard|log in to)`,
  "i",
);

/** The next step of a purchase may be the one that pays. */
const GOES_ON =
  /^(?:保存并|进入|确认并)?(?:下一步|继续)$|^(?:save (?:and|&) )?(?:next|continue|proceed)(?: step| to (?!shop).*)?$/;

/** What a button agrees to that itself only says yes: the question stands beside it. */
export function agreesTo({ names, kind, hasText, hasProse, around, total }: Pressed): string {
  if (kind === "link") return "";
  const agrees = names.some((name) => AGREES.test(plain(name)));
  if (total && ((agrees && !around) || names.some((name) => GOES_ON.test(plain(name))))) return total;
  if (!agrees) return "";
  const pieces = around.split(/[，,。！!？?；;：:]+|\.\s|(?<!\d)\s(?=\p{Script=Han})/u);
  const asks = (piece: string) =>
    !PAST.test(piece) &&
    (does(piece) || (PRICE.test(piece) && !NO_PRICE.test(piece)) || (hasText && TALK.test(plain(piece))));
  return hasProse || pieces.some(asks) ? around || "写下的内容" : "";
}

export function isSubmitting(pressed: Pressed): boolean {
  const { names, kind, hasText } = pressed;
  if (agreesTo(pressed)) return true;
  return names.some((name) => {
    // What follows a bracket or a comma explains: a number, a title, somebody's name.
    const [head = "", ...rest] = name.split(/[()（）[\]【】,，;；:：|]+/).filter((piece) => piece.trim());
    if (rest.some((piece) => commands(piece, true))) return true;
    const isShort = Buffer.byteLength(plain(head)) <= 21;
    if (kind === "link" || (kind === "part" && !isShort)) return commands(head, kind === "link");
    const sells =
      (kind === "button" || LED.test(head)) && name.length <= 24 && PRICE.test(name) && !NO_PRICE.test(name);
    return does(head) || sells || (hasText && TALK.test(plain(head)));
  });
}

/** These only turn pages, look for something or let somebody in. */
const WALKS = /^(?:[上下]一?页|加载更多|登录|取消|全部|百度一下|load more|log ?in|sign in)$/;

/** Further down it may only tell whom the data belongs to. */
const deletes = (words: string) => /^[^\p{P}]*(?:删|\bdelete\b)/u.test(plain(words));

/** What its dialog says of deleting something, where it says yes to that. */
export function deletionIn({ names, around }: Pressed): string {
  const agrees = names.some((name) => AGREES.test(plain(name)));
  return agrees && deletes(around) ? around : "";
}

/**
 * Whether neither its markup nor a list tells what it does, where it could do harm: beside a price or a typed text, or
 * to what others read, which only eyes can tell from a draft. Elsewhere that is only what reads like a command: a car or
 * a courier is called first and paid later.
 */
export function isUnknown(pressed: Pressed): boolean {
  const { names, kind, hasText, hasPrice } = pressed;
  const words = plain(names[0] ?? "");
  if (WALKS.test(words) || LOOKS.test(words.replace(LED, "")) || ENGLISH_LOOKS.test(words)) return false;
  const mayDelete = kind !== "link" && (names.some(deletes) || deletionIn(pressed) !== "");
  if (!hasText && !hasPrice && !mayDelete) return COMMAND.test(words);
  return kind !== "link" || LED.test(words);
}

/** For a control without any words: whether who presses it was told to pay or publish. */
export const ordersSubmitting = (instruction: string) => instruction.split(/[,，。;；\n]/).some(does);
