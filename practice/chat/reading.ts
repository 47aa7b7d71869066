import type { Asked } from "./asked";
import { whoIsThere } from "./long-film";
import { photosAnswer } from "./photos";

/** "分镜没问题的话，一键直出" */
const looksFirst = (text: string) => /(?:先|等我)[^。]*(?:看|确认)|的话[，,\s]/.test(text);

/** "剩下的你看着办，别问我" */
const wantsAll = (text: string) => /一键直出|(?:别|不用)再?问我|看着办/.test(text) && !looksFirst(text);

/** What a message says of the form of its film. */
const formIn = (message: string) =>
  [
    message
      .match(/(?<![第前后]\s*)(?:15|30)(?=\s*(?:秒|s\b))|半分钟/)?.[0]
      .replace("半分钟", "30")
      .concat("秒"),
    /竖|[不别]要?横/.test(message) ? "竖屏" : /横|16:9/.test(message) ? "横屏" : "",
    /旁白|别[^，]*静音/.test(message) ? "旁白" : /音乐|静音/.test(message) ? "纯音乐" : "",
  ]
    .filter(Boolean)
    .join("，");

/** By its title, its number or its product, else by a picture; -1 when the message names none. */
function filmNamed(message: string, films: string[]): number {
  const called = films.findIndex((film) => {
    const title = film.match(/^《(.+?)》/)?.[1];
    const number = "一二三四五"[Number(film.match(/第 (\d+) 部/)?.[1]) - 1];
    const product = film.match(/产品：([^」，。]+)/)?.[1] ?? "";
    const names = [title, number && `第${number}部`, product && `${product.slice(-2)}那部`];
    return names.some((name) => name && message.includes(name));
  });
  const [picture = ""] = message.match(/Clip\d+_KF\d+/) ?? [];
  return called < 0 && picture ? films.findIndex((film) => film.includes(picture)) : called;
}

const isFilm = (item = "") => /^(?:《|新片（)/.test(item);

/** Which of what was spoken of a message means; -1 when it does not say, which is the last of it. */
function itemMeant(message: string, listed: string[], reply: string): number {
  const named = filmNamed(message, listed);
  if (named >= 0) return named;
  if (/[女男]主|主角|片[头尾]|短剧/.test(message)) return listed.findIndex(isFilm);
  // Whoever was offered something says yes to that.
  const goesOn =
    /^(?:好的?，?)?(?:继续|接着|往下)/.test(message) && !/吗？\s*$|「继续」，我|没有做完|失败/.test(reply);
  return goesOn ? listed.findIndex((item) => isFilm(item) && item.includes("下一步是")) : -1;
}

/** What a reply leaves undone that calls done what the program's record does not have, or only promises it. */
function leftBy(text: string) {
  const [, record = "", reply = ""] =
    text.match(/这次真正做过的：\n([\s\S]*?)\n\n助手的回复：\n([\s\S]*?)\n\n助手说完/) ?? [];
  const isOpen =
    /没有新增或修改内容|还没有照新分镜更新/.test(record) && /已经改成|[画做改]好了|请稍等/.test(reply);
  return { left: isOpen ? "work" : "none", text: !isOpen };
}

/**
 * What a message after a film means, or a press on a web page does, as the program asks it in a call of its own;
 * undefined for every other request.
 */
export function readingAnswer(asked: Asked): object | undefined {
  const { system, text } = asked;
  if (system.startsWith("你是网页视觉助手，判断按下"))
    return { submits: /呼叫|删除.*(?:帖子|作品)/.test(text) };
  if (system.startsWith("只判断改过的几段视频里有谁")) return whoIsThere(text);
  if (system.startsWith("只判断下面的文字")) return { is: /前文不变/.test(text) };
  if (system.startsWith("只判断助手的回复")) return leftBy(text);
  if (system.startsWith("只判断定时任务要的是什么")) {
    const [order = ""] = text.split("\n\n这次执行");
    return { wants: /节点|自己|我来点|先不/.test(order) ? "cards" : "made" };
  }
  if (system.startsWith("只判断用户要不要换创意")) {
    const [, said = ""] = text.match(/用户说：\n([\s\S]*?)\n\n输出 \{/) ?? [];
    return { wants: /(?:换一套|别的创意)$/.test(said) ? "cards" : "keep", form: formIn(said) };
  }
  if (system.startsWith("只判断用户要不要中途先看")) {
    const [said = ""] = text.split("\n\n输出 {");
    return { wants: looksFirst(said) ? "look" : wantsAll(said) ? "all" : "none" };
  }
  if (system.startsWith("只判断用户要拍的是不是这张分镜表")) {
    const [, said = ""] = text.match(/^用户说：\n([\s\S]*?)\n\n输出 \{/m) ?? [];
    return { wants: /(?:画布|表|附上的).*拍/.test(said) && !/参考|另写/.test(said) ? "given" : "other" };
  }
  if (!system.startsWith("只判断消息指什么")) return photosAnswer(asked);
  const message = text.match(/^用户的消息.*：\n([\s\S]*?)\n\n输出 \{/m)?.[1] ?? "";
  const reply = text.match(/^助手上一条回复的结尾：\n([\s\S]*?)\n\n用户的消息/m)?.[1] ?? "";
  const listed = [...text.matchAll(/^[A-Z]\. (.*)$/gm)].map(([, item]) => item!);
  const named = itemMeant(message, listed, reply);
  const item = Math.max(0, named);
  const isOpen = !isFilm(listed[item]) || listed[item]!.includes("下一步是");
  const isElsewhere =
    (named < 0 && message.startsWith("《")) ||
    (text.includes("指片子以外") && !/段|帧|片|[开结][头尾]|主角|女主|男主|[成用]这[张个]/.test(message));
  const kinds: [string, RegExp][] = [
    ["beside", /^加载技能|^(?:顺便|先)?(?:帮我)?(?:画(?!面)|写|来一只)(?!.*[首尾]帧)/],
    ["new", /再[做来拍]一?[条部个]|另[做拍]|帮我[做拍]|^做一?[条部个]|^送给|^产品[：:][^，]*$/],
    [
      isElsewhere ? "beside" : "change",
      /改|换|重[画绘做]|拼|加|去掉|调|短一?点|长一?点|一点$|补上|抽卡|太[长短快慢亮暗]/,
    ],
    [
      "go_on",
      isOpen
        ? /看着办|^(?:继续|[很挺真]?好|可以|行|嗯|对|没问题|确认|满意|就(?:这[样个]|用原来)|完美|接着|(?:直接)?进入)/
        : /^$/,
    ],
    ["other", /^(?:算了|点错|我先想|介绍一下)|谢|辛苦|完美|好|棒|赞|满意|喜欢|不错|[?？]\s*$/],
  ];
  const isForSkill = text.includes("消息要它做的，写 beside");
  const usual = isForSkill ? "beside" : text.includes("就写 new") ? "new" : "change";
  return {
    film: item + 1,
    wants: kinds.find(([, words]) => words.test(message))?.[0] ?? usual,
    ...(text.includes("再写 form") && { form: formIn(message) }),
    ...(text.includes("再写 on") && { on: /开始[画做]|(?:然后|再)(?:继续|接着|出图)/.test(message) }),
    ...(text.includes("再写 all") && { all: wantsAll(message) }),
    follows: /改过了?，[^，]*更新[^，]*$/.test(message),
    ...(text.includes("再写 cards") && { cards: /^换一批|换个(?:故事|创意|主题)/.test(message) }),
  };
}
