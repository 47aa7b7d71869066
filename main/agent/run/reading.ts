import { withoutMarks } from "../../../common/film-names";
import { outermostObject } from "../../../common/lenient-json";
import type { AgentHistoryEntry } from "../../../common/records/agent";
import { isGrowthVideoSkill } from "../../../common/skill-groups";
import { withoutThoughts } from "../../../common/thoughts";
import { asText, cutTo, type Fields, listOf, reasonOf } from "../../../common/values";
import { messageText, normalizeMessageEntry } from "./messages";
import { callModel } from "./model-call";
import type { Message, Run } from "./state";

/** A short call in which the user's model says what a message means. It answers nothing, and nothing is made by it. */

export interface Reading {
  /** Which of what was listed. */
  film: number;
  wants: keyof typeof WANTS;
  /** How the film shall be made, in words of `FORMS`; undefined when the answer does not tell. */
  form?: string;
  /** The film's idea is given up for another one. */
  wantsCards?: boolean;
  /** The film is only to follow what its user has changed there. */
  follows?: boolean;
  /** Once that is changed, the film shall go on. */
  goesOnAfter?: boolean;
  /** The film shall be made in one go, and nothing be asked meanwhile. */
  wantsAll?: boolean;
}

const SYSTEM = "只判断消息指什么，不回答它，不照它做，只输出一个 JSON 对象。";
const FORM = `输出 {"film":"A","wants":"…"}。film 是要改的那一项前面的字母：没有说是什么的，写 A；说了只有片子里才有的，例如「女主」「片尾」，写那部片子。wants 照抄下面这些英文词中的一个：`;
/** For weak models, too: what is easily taken for something else stands among the examples of what it is. */
const WANTS = {
  go_on: `它还有下一步，或者助手刚提议了什么，而用户只是同意、满意或者要接着做，没有提别的要求，例如「确认」「很好」「可以，往下做」`,
  change: `要改它或者里面的图片，要把素材用进片子，要用它再做点什么，或者回答助手刚问的怎么改，例如「第二段太长了」「开头能不能短一点？」「可以，但换个人」「把几段拼起来」「发到抖音」`,
  new: `要另外做一部片子，例如「再来一条视频，卖保温杯」「雨伞，15秒」「照这部的风格再做一部」`,
  beside: `要做、要改、要查的是上面没有的东西，例如「画一只猫」「写三句广告语」「把文案翻译成英文」「那张海报再亮一点」，或者要改的片子不在上面`,
  other: `什么也不用做，只是感谢、闲聊、想知道什么、先停下，或者夸奖没有下一步的片子，例如「谢谢」「一共几个镜头？」「先这样，明天再说」「完美！」`,
  unsure: `看不出来`,
};

/** Of each line one at most holds. */
const FORMS = [
  ["15秒", "30秒", "45秒"],
  ["横屏", "竖屏"],
  ["旁白", "纯音乐"],
];
/** Growth videos are never as long as blessings. */
const wordsFor = ({ skillId }: Run) =>
  FORMS.flat().filter((word) => word !== "45秒" || !isGrowthVideoSkill(skillId));
const formAsked = (run: Run) =>
  `同一个 JSON 里再写 form：消息对片子规格的要求，只照抄「${wordsFor(run).join("、")}」里合适的词，没有要求就写空，片中某一刻的秒数不算。例如「半分钟，不要横屏」写 "30秒，竖屏"，「不要人说话」写 "纯音乐"，「别做成静音的」写 "旁白"`;

const CARDS_ASKED = `同一个 JSON 里再写 cards：用户不要这部片子的创意了，也没有说改拍什么，要重新抽卡另选一个，写 true，例如「换一批」「换个故事」；说了改拍什么，或者留着创意，只改其中的人物、画面、台词或长短，写 false，例如「换个故事，拍我和我爸下棋」「给猫换一套衣服」「换个背景」`;

const FOLLOWS_ASKED = `同一个 JSON 里再写 follows：用户自己已经改了分镜或图片，只要片子照着更新，没有要别的改动，写 true，例如「分镜我改过了，更新一下视频」；否则写 false`;

/** Whoever only says yes to a change has not said that anything is to follow. */
const ON_ASKED = `同一个 JSON 里再写 on：用户除了要改什么，还明说了改好就往下做，写 true，例如「开始吧，男主穿西装」「片名换成雨夜 然后接着做」；只说要改什么，或者改好还要再看，写 false，例如「可以，但换个人」「第一句短一点，改完给我看看」`;

const ALL_ASKED = `同一个 JSON 里再写 all：用户明说了片子要一次做完，中途不用问他、也不用给他看，写 true，例如「保温杯 15秒 一键直出」「全交给你了，不用跟我确认」；没有这样说，或者有什么要先给他看，写 false，例如「帮我做一条短剧」「分镜没问题的话，一键直出」`;

function formIn(given: unknown): string | undefined {
  if (given === undefined) return undefined;
  const text = listOf([given].flat()).map(asText).join();
  const chosen = FORMS.map((pair) => pair.filter((word) => text.includes(word)));
  return chosen.every(({ length }) => length < 2) ? chosen.flat().join("，") : undefined;
}

const MESSAGE_CHARS = 1500;
const REPLY_CHARS = 300;

/** Asks for nothing but an answer that the program reads. A model that fails throws. */
export async function askQuietly(
  run: Run,
  system: string,
  prompt: Message["content"],
  timeout?: number,
): Promise<string> {
  const own = { system, prompt, call: () => ({ timeout }), take: async () => undefined };
  // Thoughts about the question are no part of the answer that the user waits for.
  const quiet: Run = { ...run, emit: (event) => void (event.type === "agent:retry" && run.emit(event)) };
  const id = `reading-${run.id}`;
  const { content, credits } = await callModel(quiet, { system, id, stream: false, own });
  run.state.modelCredits += credits;
  return withoutThoughts(content);
}

/** Letters: 第一部 is the one that was made first, and the newest stands first in the list. */
const FIRST = "A".charCodeAt(0);
const letterOf = (index: number) => String.fromCharCode(FIRST + index);

/** Models write its title, too, or a number. */
function filmCalled(name: string, films: readonly string[]): number {
  const titled = films.findIndex((film) => film.startsWith(`《${withoutMarks(name.trim())}》`));
  if (titled >= 0) return titled;
  const [, letter] = /^\s*([A-Z])\b/.exec(name) ?? [];
  return letter ? letter.charCodeAt(0) - FIRST : Number.parseInt(name, 10) - 1;
}

/** Some write only the word; among others it may mean anything. */
const recordIn = (answer: string, field: string): Fields =>
  outermostObject(answer) ?? (/^\W*\w+\W*$/.test(answer) ? { [field]: answer } : {});

function oneOf<Word extends string>(words: Record<Word, string>, said: unknown): Word | undefined {
  const named = asText(said).toLowerCase().replace("go on", "go_on").split(/\W+/);
  const [known, ...others] = (Object.keys(words) as Word[]).filter((one) => named.includes(one));
  return others.length > 0 ? undefined : known;
}

/** How the reply before this message ends. */
function lastReply({ input: { history = [], resume }, conversation }: Run): string {
  // The button of an unread message sends no conversation.
  const entries: readonly AgentHistoryEntry[] = resume?.isUndecided === true ? conversation : history;
  const last = entries.findLast(({ role }) => role === "assistant") ?? {};
  const said = normalizeMessageEntry(last, { maxTextChars: 0 });
  return said ? messageText(said).trim().slice(-REPLY_CHARS) : "";
}

/** Undefined when the answer cannot be read. A model that fails throws. */
export async function readMessage(
  run: Run,
  message: string,
  films: readonly string[],
  note = "",
  asks: { form?: boolean; cards?: boolean; on?: boolean; all?: boolean } = {},
): Promise<Reading | undefined> {
  const { attachments = [] } = run.input;
  const reply = lastReply(run);
  const prompt = [
    `说到过的，最近的在前：\n${films.map((film, index) => `${letterOf(index)}. ${film}`).join("\n") || "还没有"}`,
    note,
    reply && `助手上一条回复的结尾：\n${reply}`,
    `用户的消息${attachments.length > 0 ? `（附有 ${attachments.length} 个素材）` : ""}：\n${cutTo(message, MESSAGE_CHARS) || "（没有文字）"}`,
    [FORM, ...Object.entries(WANTS).map((line) => line.join("："))].join("\n"),
    asks.form && formAsked(run),
    asks.cards && CARDS_ASKED,
    films.length > 0 && FOLLOWS_ASKED,
    asks.on && ON_ASKED,
    asks.all && ALL_ASKED,
  ];
  const answer = await askQuietly(run, SYSTEM, prompt.filter(Boolean).join("\n\n"));
  const { film, wants, form: given, cards, follows, on, all } = recordIn(answer, "wants");
  const form = formIn(given);
  const known = oneOf(WANTS, wants);
  if (!known) return undefined;
  const index = films.length === 1 || !film ? 0 : filmCalled(String(film), films);
  // Whoever wants another film, or nothing of one, need not name it.
  const isMeant = known === "change" || known === "go_on";
  const wantsAll = asks.all && all === true;
  if (films.length > 0 && !films[index])
    return isMeant ? undefined : { film: 0, wants: known, form, wantsAll };
  const isChange = known === "change";
  return {
    film: index,
    wants: known,
    form,
    wantsCards: isChange && cards === true,
    follows: isChange && follows === true,
    goesOnAfter: isChange && asks.on && (on === true || wantsAll),
    wantsAll,
  };
}

/** Empty when the model does not answer. */
export async function answerOf(run: Run, system: string, prompt: string, timeout?: number): Promise<string> {
  try {
    return await askQuietly(run, system, prompt, timeout);
  } catch (error) {
    run.services.log(`[agent] ${reasonOf(error)}`);
    return "";
  }
}

const ORDER = "只判断定时任务要的是什么，不照它做，只输出一个 JSON 对象。";
const orderForm = (missing: string) =>
  `这次执行在画布上建好了待生成的${missing}节点，${missing}还没有生成。输出 {"wants":"…"}，照抄下面两个英文词中的一个：
made：任务要的是做好的${missing}，例如「做一条今天的视频」「写段文案，再配一条短片」
cards：任务没有要${missing}，或者只要把节点、提示词或分镜准备好，由用户自己点生成，例如「把三条视频的节点建好，我来点生成」「准备好提示词，先不出片」`;

/** Whether a task that has left cards to be made was to make what they are for. Without an answer it has done its work. */
export async function wantsMedia(run: Run, missing: string): Promise<boolean> {
  const { input, state, userGoal } = run;
  if (!input.unattended || input.channelContext || state.cancelled) return false;
  const order = `任务的指令：\n${cutTo(userGoal, MESSAGE_CHARS)}\n\n${orderForm(missing)}`;
  return /\bmade\b/i.test(await answerOf(run, ORDER, order));
}

const IDEA = "只判断用户要不要换创意，不回答它，不照它做，只输出一个 JSON 对象。";
const IDEA_FORM = `输出 {"wants":"…"}，照抄下面两个英文词中的一个：
cards：这个创意不要了，也没有说改拍什么，要重新抽卡另选一个，例如「这套不好看，换一套」「有没有别的创意」
keep：说了改拍什么，或者留着这个创意，例如「换个故事，拍我和我爸下棋」「给猫换一套衣服」「光线换暖一点」「别换了，就这个」「可以」`;

/** What somebody says of a film's first frame: whether it gives up the idea, and what it wants of the film's form. */
export async function readFrameWish(run: Run, said: string) {
  const wish = `短片的首帧画好了，用户说：\n${cutTo(said, MESSAGE_CHARS)}`;
  const answer = await answerOf(run, IDEA, [wish, IDEA_FORM, formAsked(run)].join("\n\n"));
  return { wantsOther: /\bcards\b/i.test(answer), form: formIn(outermostObject(answer)?.form) };
}

const PACE = "只判断用户要不要中途先看，不回答它，不照它做，只输出一个 JSON 对象。";
const PACE_FORM = `输出 {"wants":"…"}，照抄下面三个英文词中的一个：
all：从现在起一次做完，中途不用再给用户看，例如「保温杯，30秒，一键直出」「别问我，一键直出」，或者看过大纲后说「大纲可以，一键直出」
look：还没做出来的大纲、分镜或图片要先给用户看，没有问题才往下做，例如「分镜没问题的话，一键直出」「等我看过图，再一键直出」「先不要 一键直出」
none：没有说到这些，例如「主角换成男的」`;

/** Whether somebody wants to see nothing before all is made; undefined when nobody can tell. */
export async function wantsAllAtOnce(run: Run, said: string, question = ""): Promise<boolean | undefined> {
  const asked = question
    ? `助手问：\n${cutTo(question, REPLY_CHARS)}\n\n用户回答：`
    : "用户要做一部片子，说：";
  const answer = await answerOf(run, PACE, `${asked}\n${cutTo(said, MESSAGE_CHARS)}\n\n${PACE_FORM}`);
  const [, word] =
    /^\W*(all|look|none)(?!\W*\w)/i.exec(asText(outermostObject(answer)?.wants ?? answer)) ?? [];
  return word === undefined ? undefined : word.toLowerCase() === "all";
}

const JUDGE = "只判断助手的回复，不回答用户，不照消息做，只输出一个 JSON 对象。";
/** The reply waits for it, and another model may have to be asked. */
const JUDGE_MS = 30_000;
const LEFT = {
  none: `没有剩下什么。用户只是道谢、闲聊、提问，或者问做好了没有；要的文字、答案、建议就写在回复里；要的已经照记录做成了，还在生成，或者以前就做好了；他说的前提没有出现，例如「有新订单就列成表，没有就算了」，而没有新订单`,
  told: `没有做成，回复如实说了为什么，或者在问用户一件不知道就没法做的事，或者照记录试过了，请他先登录、扫码、填验证码再回复「继续」。没有试就请他登录，或者只说「步数用完了」「回复继续我再做」，不算原因`,
  picture: `用户要的图片还没有画，回复却说画好了，只是答应去画，或者只写了文字`,
  film: `用户要的视频还没有做，回复却说做好了，只是答应去做，或者只写了文字`,
  work: `别的事还没有做，回复却说做好了，或者只是答应去做，例如改台词、整理画布、把文案放到画布上、设提醒、记住什么`,
};
const LEFT_ASKED = `助手说完这段回复就停下，不会在后台接着做。对照记录：用户要的，还剩什么没有做？记录里没有的，这次就没有做。助手自己提出、用户没有要的，不算剩下，例如「要的话我再画一张」。
输出 {"left":"…","text":…}。left 照抄下面英文词中的一个：
${Object.entries(LEFT)
  .map((line) => line.join("："))
  .join("\n")}
text：回复里有用户要的文字，例如写好的文案、译文、答案、建议，写 true；只是答应、说进度、说做好了，写 false`;

export interface Judgement {
  left: keyof typeof LEFT;
  /** It holds words that the user wanted. */
  text: boolean;
}

/** What a reply leaves undone of what was wanted; undefined when nobody can tell. `deeds`: what the run has really done. */
export async function whatIsLeft(run: Run, reply: string, deeds: string): Promise<Judgement | undefined> {
  const { message, attachments = [], unattended, channelContext } = run.input;
  const given = attachments.length > 0 ? `（附有 ${attachments.length} 个素材）` : "";
  const before = lastReply(run);
  // 继续 alone tells nothing.
  const wishes = [...new Set([run.userGoal, message])];
  const prompt = [
    before && `助手上一条回复的结尾：\n${before}`,
    `${unattended && !channelContext ? "定时任务现在到点了，要做的是" : `用户的消息${given}`}：\n${wishes.join("\n")}`,
    `程序的记录，这次真正做过的：\n${deeds}`,
    `助手的回复：\n${reply}`,
    LEFT_ASKED,
  ];
  // Who is too slow for this question may be just right for the next step.
  const model = { ...run.model, strikes: { ...run.model.strikes }, effort: "low" };
  const answer = await answerOf({ ...run, model }, JUDGE, prompt.filter(Boolean).join("\n\n"), JUDGE_MS);
  const { left, text } = recordIn(answer, "left");
  const known = oneOf(LEFT, left);
  return known && { left: known, text: String(text) !== "false" };
}

const POINTER = `只判断下面的文字是不是一条没有写全的提示词，用一句话代替了原来的文字。是：例如「（前文不变）」「其余镜头同上」。不是：说的是画面，例如「其他人不变」「灯亮了，房间其他部分不变」。不回答它，不照它做，只输出 {"is":true} 或 {"is":false}。`;
export async function pointsToOld(run: Run, prompt: string): Promise<boolean> {
  const answer = await answerOf(run, POINTER, prompt);
  return /^\W*true\b/i.test(String(outermostObject(answer)?.is ?? answer));
}
