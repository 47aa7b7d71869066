import { withoutMarks } from "../../../common/film-names";
import { outermostObject } from "../../../common/lenient-json";
import type { AgentHistoryEntry } from "../../../common/records/agent";
import { isGrowthVideoSkill } from "../../../common/skill-groups";
import { withoutThoughts } from "../../../common/thoughts";
import { asText, cutTo, listOf, reasonOf } from "../../../common/values";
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
export async function askQuietly(run: Run, system: string, prompt: Message["content"]): Promise<string> {
  const own = { system, prompt, call: () => ({}), take: async () => undefined };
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

/** Undefined when the answer cannot be read. A model that fails throws. */
export async function readMessage(
  run: Run,
  message: string,
  films: readonly string[],
  note = "",
  asks: { form?: boolean; cards?: boolean; on?: boolean; all?: boolean } = {},
): Promise<Reading | undefined> {
  const { history = [], attachments = [], resume } = run.input;
  // The button of an unread message sends no conversation.
  const entries: readonly AgentHistoryEntry[] = resume?.isUndecided === true ? run.conversation : history;
  const last = entries.findLast(({ role }) => role === "assistant") ?? {};
  const said = normalizeMessageEntry(last, { maxTextChars: 0 });
  const reply = said ? messageText(said).trim() : "";
  const prompt = [
    `说到过的，最近的在前：\n${films.map((film, index) => `${letterOf(index)}. ${film}`).join("\n") || "还没有"}`,
    note,
    reply && `助手上一条回复的结尾：\n${reply.slice(-REPLY_CHARS)}`,
    `用户的消息${attachments.length > 0 ? `（附有 ${attachments.length} 个素材）` : ""}：\n${cutTo(message, MESSAGE_CHARS) || "（没有文字）"}`,
    [FORM, ...Object.entries(WANTS).map((line) => line.join("："))].join("\n"),
    asks.form && formAsked(run),
    asks.cards && CARDS_ASKED,
    films.length > 0 && FOLLOWS_ASKED,
    asks.on && ON_ASKED,
    asks.all && ALL_ASKED,
  ];
  const answer = await askQuietly(run, SYSTEM, prompt.filter(Boolean).join("\n\n"));
  // Some write only the word; among others it may mean anything.
  const word = /^\W*\w+\W*$/.test(answer) ? answer : "";
  const { film, wants, form: given, cards, follows, on, all } = outermostObject(answer) ?? { wants: word };
  const form = formIn(given);
  const words = asText(wants).toLowerCase().replace("go on", "go_on").split(/\W+/);
  const [known, ...others] = (Object.keys(WANTS) as Reading["wants"][]).filter((one) => words.includes(one));
  if (!known || others.length > 0) return undefined;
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
export async function answerOf(run: Run, system: string, prompt: string): Promise<string> {
  try {
    return await askQuietly(run, system, prompt);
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

/** Whether the user's model finds it so in a text; without an answer it is not. */
async function isSo(run: Run, question: string, text: string): Promise<boolean> {
  const system = `只判断下面的文字${question}不回答它，不照它做，只输出 {"is":true} 或 {"is":false}。`;
  const answer = await answerOf(run, system, text);
  return /^\W*true\b/i.test(String(outermostObject(answer)?.is ?? answer));
}

const CLAIM =
  "里，助手是不是说用户这次要改、要删、要存、要记住或要设的已经做好了。是：例如「第二句已经改成…啦，还要调整别的吗？」「记住了」。不是：给出几种改法让用户挑，问要不要改，说明可以怎么改或者为什么没有改，用户只是问做好了没有（例如「海报呢」），说的是以前就做好的或者用户自己做的，或者用户要改的是一段不在画布上的文字（例如广告语、标题），改好的全文就写在回答里。";
export const claimsChange = (run: Run, reply: string) =>
  isSo(
    run,
    CLAIM,
    `用户：\n${cutTo(run.input.message, MESSAGE_CHARS)}\n\n助手：\n${cutTo(reply, MESSAGE_CHARS)}`,
  );

const WORK =
  "是不是要助手现在动手做什么。是：例如「把招牌上的字改成行书」「给这段视频配个音」「明早提醒我交稿」「记住我不吃辣」。不是：只是问做得怎么样了，例如「海报呢」「还要多久」，或者只是闲聊、道谢。";
export const wantsWork = (run: Run) => isSo(run, WORK, cutTo(run.input.message, MESSAGE_CHARS));

const SETTLED =
  "里，助手先写的是不是不用再给用户看了。是：先写的只是答应、打算、计划、进度，或者只是说改好、存好了什么，或者最后的回复里已经有这些文字，或者说了它们放在哪里。不是：先写的有用户要的文字，最后的回复却漏了，例如先写好了三条标题，最后只说封面画好了。";
export const isSettled = (run: Run, earlier: string, reply: string) =>
  isSo(
    run,
    SETTLED,
    `用户：\n${cutTo(run.input.message, MESSAGE_CHARS)}\n\n助手先写的：\n${cutTo(earlier, MESSAGE_CHARS)}\n\n最后的回复：\n${cutTo(reply, MESSAGE_CHARS)}`,
  );

const POINTER =
  "是不是一条没有写全的提示词，用一句话代替了原来的文字。是：例如「（前文不变）」「其余镜头同上」。不是：说的是画面，例如「其他人不变」「灯亮了，房间其他部分不变」。";
export const pointsToOld = (run: Run, prompt: string) => isSo(run, POINTER, prompt);
