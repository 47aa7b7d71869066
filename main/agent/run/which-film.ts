import { withoutMarks } from "../../../common/film-names";
import { beginsFilm, goOnTo, revisesFilm, updatesFilm } from "../../../common/film-sentences";
import { nodesIn } from "../../../common/records/node-view";
import { beginsWithCards, makesFilms } from "../../../common/skill-groups";
import { asText, cleanText, cutTo, isRecord, recordsOf } from "../../../common/values";
import { givenWith } from "./earlier";
import {
  filmOf,
  leftBefore,
  type Meant,
  nodesOfFilm,
  owesChange,
  saidBeside,
  sinceWork,
} from "./earlier-films";
import { GO_ON, questionCard } from "./hosting";
import { stepFailure } from "./model-errors";
import { askUserQuestion } from "./questions";
import { type Reading, readMessage } from "./reading";
import type { Checkpoint, Run, RunEnd } from "./state";

/**
 * Which film a message means, if any. What the program itself has written decides at once; everything else is read by one
 * short call, which sees all films as they are, and what was said beside them since. A rule about words would take the
 * next sentence wrongly.
 */

/** The message wants nothing of a film. */
export interface Aside {
  /** Answered with the skill that was chosen, even if this makes films. */
  isTalk: boolean;
  /** What it orders is made with the chosen skill, even if this makes films. */
  isOrder?: boolean;
  /** The run of the film that waits meanwhile. */
  waiting: string;
}
/** `unled`: how it runs when no skill leads the film that it wants. */
type Understood = Meant & { aside?: Aside; unled?: Aside };

export const titleOf = (film: Checkpoint) => withoutMarks(filmOf(film)!.title);
export const begunAt = ({ begunAt: begun, createdAt }: Checkpoint) => Number(begun ?? createdAt);
/** By when they were begun: an old one that was changed since then is no newer. */
const numberOf = (film: Checkpoint, films: Checkpoint[]) =>
  `第 ${films.filter((other) => begunAt(other) <= begunAt(film)).length} 部`;
/** What it was ordered with: titles may be the same, and tell of no product. */
export const orderOf = ({ userGoal }: Checkpoint) => `照「${cutTo(cleanText(userGoal), 80)}」做的`;

const PARTS_CHARS = 300;
function describe(film: Checkpoint, films: Checkpoint[]): string {
  const { stopReason, stageDoneLabel, stageLabel } = film;
  const { isDone, parts } = filmOf(film)!;
  const name = titleOf(film) ? `《${titleOf(film)}》` : "新片";
  const state = isDone
    ? "已经在画布上，没有下一步"
    : stopReason === "stage_pause"
      ? `${stageDoneLabel}，等用户确认。下一步是「${stageLabel}」`
      : titleOf(film)
        ? "做到一半停下了，下一步是接着做完"
        : "还没有选创意，下一步是选一个";
  const names = parts.length > 0 ? `。里面有：${cutTo([...new Set(parts)].join("、"), PARTS_CHARS)}` : "";
  return `${name}（${numberOf(film, films)}，${orderOf(film)}）：${state}${names}`;
}

/** The film in which one of these nodes lies. A frame that is pressed stands for what lies in it. */
async function filmWith(run: Run, given: string[], films: Checkpoint[]): Promise<Checkpoint | undefined> {
  const holding = (ids: string[]) => films.find((film) => nodesOfFilm(film).some((id) => ids.includes(id)));
  const film = holding(given);
  if (film || !given.some(Boolean)) return film;
  const nodes = nodesIn(await run.context.canvas.call("canvas_list_nodes", { detail: true }));
  return holding(nodes.flatMap(({ id, parentId }) => (parentId && given.includes(parentId) ? id : [])));
}

const GIVEN_NOTE =
  "「这张」「它」和没有说是什么的，指片子以外的一个素材：只改它，写 beside。要把它用进片子，例如「女主换成这张照片里的人」，写 change 和那部片子的字母。";
/** Beside any other message it would point to the film. */
const ON_NOTE =
  "「继续」和「往下做」指有下一步的那部片子，除非助手上一条回复提议了什么，或者有什么还没有做完。";
const SAYS_ON = /继续|接着|往下/;

const SAID = 3;
const SAID_CHARS = 80;
const quoted = (said: string[]) =>
  [...new Set(said)]
    .slice(-SAID)
    .map((text) => `「${cutTo(cleanText(text), SAID_CHARS)}」`)
    .join("");

/** A skill that was chosen for something else than the film that was spoken of last. */
function skillNote({ skillId, services }: Run, film?: Checkpoint): string {
  if (skillId === "" || film?.skillId === skillId) return "";
  const name = services.skills?.list().find(({ id }) => id === skillId)?.name ?? skillId;
  return makesFilms(skillId)
    ? `用户现在选的是做片子的技能「${name}」：消息说出新片的产品、题材、对象、时长，只说开始、写剧本，或者回答助手问的新片的事，就写 new。`
    : `用户现在选的技能「${name}」不做片子：消息要它做的，写 beside。`;
}

/** Its films stop between their stages, and ask. */
const hasStages = (skillId: string) => makesFilms(skillId) && !beginsWithCards(skillId);

const waitingRun = (film?: Checkpoint) => (film && !filmOf(film)!.isDone ? film.runId : "");

/** Thanks for a film that is done still reach it, with what has come late; one that is not done waits as it is. */
function leave(run: Run, isTalk: boolean, film?: Checkpoint, isLatest = true): Understood {
  const waiting = waitingRun(film);
  const isOwn = isTalk && !waiting && isLatest && ["", film?.skillId].includes(run.skillId);
  if (film && isOwn) return { film, wants: "other" };
  if (film && isTalk) {
    // Else it would count as something else that was said last.
    const talk = [...recordsOf(film.talk), { role: "user", content: run.userGoal }];
    run.services.runStore?.save(film.runId, { ...film, talk });
  }
  return { aside: { isTalk, waiting } };
}

async function ask(run: Run, films: Checkpoint[]): Promise<Understood | RunEnd> {
  const { message, askQuestion } = run.input;
  const listed = films.filter((film) => titleOf(film));
  if (!askQuestion || listed.length === 0) return {};
  const options = listed.map((film) => ({
    label: `${listed.length > 1 ? numberOf(film, films) : ""}《${titleOf(film)}》`,
    description: `${orderOf(film)}。只照这条消息处理它，已经做好的都留着`,
  }));
  const isForFilms = makesFilms(run.skillId);
  const other = { label: isForFilms ? "都不是，另做一部新片" : "都不是，是别的事" };
  const talk = { label: "都不是，只是聊聊" };
  const question = message ? `「${cutTo(message, 60)}」说的是哪一部？` : "发来的素材是给哪一部的？";
  const card = questionCard("改现有的片子，还是另做一部", question, [...options, other, talk]);
  // The question is no part of the production, and nobody may answer it in the user's place.
  const answer = await askUserQuestion({ ...run, skillId: "" }, card, { silent: true });
  run.state.questions.pop();
  if (run.state.cancelled) return { stopReason: "cancelled" };
  if (answer === null) return { stopReason: "question_timeout" };
  const [label] = [answer].flat();
  const film = listed[options.findIndex((option) => option.label === label)];
  if (film) return { film, wants: "change" };
  return label !== talk.label && isForFilms ? { wants: "new" } : leave(run, label === talk.label, films[0]);
}

/** What was said last is to be a film: the skill that makes films has asked back, and this message answers. */
function answersNext(run: Run, said: string[]): boolean {
  const { history = [] } = run.input;
  // A button leaves a further reply.
  const reply = history
    .slice(history.findLastIndex(({ role }) => role === "user"))
    .find(({ role }) => role === "assistant");
  return reply?.skillId === run.skillId && said.includes(lastWordOf(run));
}

/** `said`: beside these films, since one was last worked on. `saysOn`: the message wants something to go on. */
async function read(
  run: Run,
  message: string,
  known: Checkpoint[],
  { said = [] as string[], saysOn = false } = {},
): Promise<Understood | RunEnd> {
  const { skillId, context, input } = run;
  const given = givenWith(input);
  const shown = await filmWith(run, given, known);
  const films = shown ? [shown, ...known.filter((film) => film !== shown)] : known;
  const [last] = films;
  /** Undefined stands for what was said beside them. */
  const listed: (Checkpoint | undefined)[] = [...films];
  if (said.length > 0) listed.splice(shown ? 1 : 0, 0, undefined);
  const notes = [
    last && given.length > 0 && !shown && GIVEN_NOTE,
    saysOn && films.some(waitingRun) && ON_NOTE,
    skillNote(run, last),
  ];
  const isAfterCards = beginsWithCards(asText(last?.skillId));
  const form = isAfterCards || beginsWithCards(skillId);
  // A wrong guess costs a look at them, but where nobody can choose one it would be a film.
  const cards = !context.unattended && isAfterCards;
  const on = films.some(({ stopReason }) => stopReason === "stage_pause");
  const all = on || hasStages(skillId);
  let reading: Reading | undefined;
  try {
    const note = notes.filter(Boolean).join("\n");
    const lines = listed.map((film) => (film ? describe(film, films) : quoted(said)));
    reading = await readMessage(run, message, lines, note, { form, cards, on, all });
  } catch (error) {
    return { stopReason: "error", error: stepFailure(error) };
  }
  if (run.state.cancelled) return { stopReason: "cancelled" };
  const { film: index = 0, wants = "unsure", ...more } = reading ?? {};
  const film = listed[index];
  const unled = { isTalk: false, isOrder: true, waiting: waitingRun(last) };
  const isBeside = listed.length > 0 && !film;
  // Whatever is wanted of something else needs no more than the conversation.
  const beside = () => leave(run, false, last);
  const another = (): Understood => (makesFilms(skillId) ? { ...more, unled, wants: "new" } : beside());
  switch (wants) {
    case "unsure":
      return { ...more, unled, ...(await ask(run, films)) };
    case "new":
      return another();
    case "beside":
      return beside();
    case "other":
      return isBeside ? beside() : { ...more, ...leave(run, true, film, said.length === 0) };
    case "change":
    case "go_on":
      if (!isBeside) return { ...more, film, wants };
      return answersNext(run, said) ? another() : beside();
  }
}

export const lastWordOf = ({ input }: Run) =>
  asText(input.history?.findLast(({ role }) => role === "user")?.content);

/**
 * The run before this one, when it ended before its message was understood: "继续" then speaks of that message. It may
 * have ended so, too, and is what its button takes up. `order`: its words, unless this message says them again.
 * `isWanted`: this one wants nothing else.
 */
export function unheardBefore(run: Run) {
  const { message, resume } = run.input;
  const last = resume ?? leftBefore(run)[0];
  const isNext = resume || last?.message === lastWordOf(run);
  if (last?.isUndecided !== true || !isNext) return undefined;
  const order = message === last.userGoal ? undefined : asText(last.userGoal);
  const isWanted = order === undefined || GO_ON.test(message);
  // Who has stopped it may want it no more.
  return isWanted || last.stopReason !== "cancelled" ? { last, order, isWanted } : undefined;
}

/** The film that the program's own words speak of. */
function filmBySign(message: string, films: Checkpoint[], isNext: boolean): Meant | undefined {
  const paused = films.find(({ stopReason }) => stopReason === "stage_pause");
  if (paused && revisesFilm(message)) return { film: paused, wants: "change" };
  if (paused && message.replace(/[「」]/g, "").trim() === goOnTo(asText(paused.stageLabel)))
    return { film: paused, wants: "go_on" };
  const changed = films.find((film) => updatesFilm(message, titleOf(film)));
  if (changed) return { film: changed, wants: "change" };
  const [last] = films;
  const isOpen = last && (!filmOf(last)!.isDone || owesChange(last));
  // Anything else that was said since may be what is to go on.
  return GO_ON.test(message) && isOpen && isNext ? { film: last, wants: "go_on" } : undefined;
}

const asideIn = ({ aside }: Checkpoint): Understood =>
  isRecord(aside) ? { aside: aside as unknown as Aside } : {};

export async function whatIsMeant(run: Run, unheard?: string): Promise<Understood | RunEnd> {
  const { input, skillId } = run;
  const { resume, unattended, channelContext } = input;
  if (resume && resume.isUndecided !== true) return asideIn(resume);
  const own = input.message.replace(/^\/[\w-]+\s+/, "");
  if (beginsFilm(own)) return { wants: "new" };
  const message = unheard === undefined ? own : `${unheard}\n${own}`;
  // A scheduled task orders the same each time; somebody in a chat speaks of what was made there.
  if (unattended && !channelContext) {
    const meant = beginsWithCards(skillId) ? await read(run, message, []) : {};
    if (!input.skillId || run.state.cancelled) return meant;
    // Whose skill was chosen surely wants its film. Unread, the words of its order tell the form.
    return "stopReason" in meant ? {} : { form: meant.form };
  }
  const records = leftBefore(run);
  const [latest] = records;
  // What was broken off beside the films is to go on, and none of them.
  if (latest?.aside && GO_ON.test(message) && latest.message === lastWordOf(run)) return asideIn(latest);
  const left = records.filter(filmOf);
  const since = sinceWork(run, records);
  const meant = filmBySign(message, left, !resume && since.every(({ role }) => role !== "user"));
  if (meant) return meant;
  // Of one that has hardly begun, nothing can be said but which idea is wanted.
  const isAtCards = (film: Checkpoint) => film === left[0] && beginsWithCards(asText(film.skillId));
  const films = left.filter((film) => titleOf(film) || isAtCards(film));
  // "继续" also answers a question that had timed out before there was a film.
  const isPlain = films.length === 0 && (!makesFilms(skillId) || GO_ON.test(message));
  if (isPlain) return {};
  const said = films.length > 0 ? saidBeside(since, records).filter((text) => text !== unheard) : [];
  return read(run, message, films, { said, saysOn: unheard === undefined && SAYS_ON.test(own) });
}
