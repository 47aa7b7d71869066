import { isSameFilm, withoutMarks } from "../../../common/film-names";
import { beginsFilm, goOnTo, revisesFilm, updatesFilm } from "../../../common/film-sentences";
import { nodesIn } from "../../../common/records/node-view";
import { beginsWithCards, makesFilms } from "../../../common/skill-groups";
import { asText, cleanText, cutTo, isRecord, recordsOf } from "../../../common/values";
import type { RequestedCall } from "../types";
import { saveCheckpoint } from "./checkpoints";
import { givenWith } from "./earlier";
import {
  type FilmFlow,
  filmOf,
  keepApart,
  leftBefore,
  type Meant,
  nodesOfFilm,
  owesChange,
  saidBeside,
  sinceWork,
  withLaterTalk,
} from "./earlier-films";
import { addNote, FINISH, GO_ON, questionCard } from "./hosting";
import { findTasks } from "./messages";
import { stepFailure } from "./model-errors";
import { askUserQuestion } from "./questions";
import { type Reading, readMessage } from "./reading";
import type { Checkpoint, Message, Run, RunEnd, RunFlow } from "./state";
import { madeAnything, nodesOfCalls } from "./truth";

/**
 * Which film a message means, if any. What the program itself has written decides at once; everything else is read by one
 * short call, which sees all films as they are, and what was said beside them since. A rule about words would take the
 * next sentence wrongly.
 */

/** The message wants nothing of a film. */
interface Aside {
  /** Answered with the skill that was chosen, even if this makes films. */
  isTalk: boolean;
  /** What it orders is made with the chosen skill, even if this makes films. */
  isOrder?: boolean;
  /** The run of the film that waits meanwhile. */
  waiting: string;
}
/** `unled`: how it runs when no skill leads the film that it wants. */
type Understood = Meant & { aside?: Aside; unled?: Aside };

const titleOf = (film: Checkpoint) => withoutMarks(filmOf(film)!.title);
const begunAt = ({ begunAt: begun, createdAt }: Checkpoint) => Number(begun ?? createdAt);
/** By when they were begun: an old one that was changed since then is no newer. */
const numberOf = (film: Checkpoint, films: Checkpoint[]) =>
  `第 ${films.filter((other) => begunAt(other) <= begunAt(film)).length} 部`;
/** What it was ordered with: titles may be the same, and tell of no product. */
const orderOf = ({ userGoal }: Checkpoint) => `照「${cutTo(cleanText(userGoal), 80)}」做的`;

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

const waitingRun = (film?: Checkpoint) => (film && !filmOf(film)!.isDone ? film.runId : "");

/** Thanks for a film that is done still reach it, with what has come late; one that is not done waits as it is. */
function leave(run: Run, isTalk: boolean, film?: Checkpoint, isLatest = true): Understood {
  const waiting = waitingRun(film);
  const isOwn = isTalk && !waiting && isLatest && ["", film?.skillId].includes(run.skillId);
  if (film && isOwn) return { film, isTalk };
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
  if (film) return { film };
  return label !== talk.label && isForFilms ? { isNew: true } : leave(run, label === talk.label, films[0]);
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
  let reading: Reading | undefined;
  try {
    const note = notes.filter(Boolean).join("\n");
    const lines = listed.map((film) => (film ? describe(film, films) : quoted(said)));
    reading = await readMessage(run, message, lines, note, { form, cards });
  } catch (error) {
    return { stopReason: "error", error: stepFailure(error) };
  }
  if (run.state.cancelled) return { stopReason: "cancelled" };
  const { film: index = 0, wants = "unsure", ...more } = reading ?? {};
  const film = listed[index];
  const unled = { isTalk: false, isOrder: true, waiting: waitingRun(last) };
  if (wants === "unsure") return { ...more, unled, ...(await ask(run, films)) };
  const isAnswer = !film && (wants === "change" || wants === "go_on") && answersNext(run, said);
  if (makesFilms(skillId) && (wants === "new" || isAnswer)) return { ...more, unled, isNew: true };
  // Whatever is wanted of something else needs no more than the conversation.
  if (wants === "new" || wants === "beside" || (listed.length > 0 && !film)) return leave(run, false, last);
  if (wants === "other") return { ...more, ...leave(run, true, film, said.length === 0) };
  return { ...more, film, goesOn: wants === "go_on" };
}

const lastWordOf = ({ input }: Run) =>
  asText(input.history?.findLast(({ role }) => role === "user")?.content);

/**
 * The run before this one, when it ended before its message was understood: "继续" then speaks of that message. It may
 * have ended so, too, and is what its button takes up.
 */
function unheardBefore(run: Run): Checkpoint | undefined {
  const { message, resume } = run.input;
  const last = resume ?? leftBefore(run)[0];
  const isNext = resume || last?.message === lastWordOf(run);
  // Who has stopped it may want it no more.
  const isWanted = last?.stopReason !== "cancelled" || GO_ON.test(message) || message === last.userGoal;
  return last?.isUndecided === true && isNext && isWanted ? last : undefined;
}

/** The film that the program's own words speak of. */
function filmBySign(message: string, films: Checkpoint[], isNext: boolean): Meant | undefined {
  const paused = films.find(({ stopReason }) => stopReason === "stage_pause");
  if (paused && revisesFilm(message)) return { film: paused };
  if (paused && message.replace(/[「」]/g, "").trim() === goOnTo(asText(paused.stageLabel)))
    return { film: paused, goesOn: true };
  const changed = films.find((film) => message.startsWith(`《${titleOf(film)}》`));
  if (changed && updatesFilm(message)) return { film: changed };
  const [last] = films;
  const isOpen = last && (!filmOf(last)!.isDone || owesChange(last));
  // Anything else that was said since may be what is to go on.
  return GO_ON.test(message) && isOpen && isNext ? { film: last, goesOn: true } : undefined;
}

const asideIn = ({ aside }: Checkpoint): Understood =>
  isRecord(aside) ? { aside: aside as unknown as Aside } : {};

async function whatIsMeant(run: Run, unheard?: Checkpoint): Promise<Understood | RunEnd> {
  const { input, skillId } = run;
  const { resume, unattended, channelContext } = input;
  if (resume && resume.isUndecided !== true) return asideIn(resume);
  const own = input.message.replace(/^\/[\w-]+\s+/, "");
  if (beginsFilm(own)) return { isNew: true };
  const message = unheard ? `${unheard.userGoal}\n${own}` : own;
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
  const said = films.length > 0 ? saidBeside(since, unheard ? [unheard, ...records] : records) : [];
  return read(run, message, films, { said, saysOn: !unheard && SAYS_ON.test(own) });
}

const NO_FILM = "用户的上一条消息不要你做片子，也不要你接着做没有做完的片子：只处理那条消息。";
/** By its name: clips of something else may be what is to be made, or gone on with. */
const notThis = (film: Checkpoint) =>
  `用户的上一条消息不要你接着做没有做完的片子${titleOf(film) ? `《${titleOf(film)}》` : `（${orderOf(film)}）`}：只处理那条消息。`;

/** A film as it waits. Who speaks of something else after a change that they have stopped wants it no more. */
function leftWaiting({ services: { runStore }, input }: Run, runId: string): Checkpoint | undefined {
  const film = runStore?.load(runId) ?? undefined;
  if (film?.stopReason !== "cancelled" || !owesChange(film)) return film;
  const said: Message = { role: "user", content: input.message };
  const left = {
    ...film,
    conversation: [...film.conversation, said],
    isRevision: false,
    stopReason: "reply",
  };
  runStore?.save(runId, left);
  return left;
}

/** What is wanted beside the films runs like any other message, and a film that is not done goes on waiting. */
function besideFilms(run: Run, aside: Aside, flows: readonly FilmFlow[]): RunFlow {
  const { isTalk, isOrder = false } = aside;
  const isForFilms = makesFilms(run.skillId) && !isOrder;
  // By its text a weak model would begin a film.
  if (isForFilms && !isTalk) run.skillId = run.skillPrompt = "";
  const isSilent = isForFilms && isTalk;
  const { message } = run.input;
  const [left] = leftBefore(run);
  /** What broke off beside the films is sent again, or gone on with. */
  const isAgain = left?.aside && left.message === (GO_ON.test(message) ? lastWordOf(run) : message);
  const waiting = leftWaiting(run, aside.waiting);
  if (isSilent) addNote(run, NO_FILM);
  else if (waiting) addNote(run, notThis(waiting));
  function withSkill(): RunFlow {
    // Some skills that make no films have checks of their own.
    const own = run.skillId && !makesFilms(run.skillId) ? flowOf(run, flows, {}) : undefined;
    const save = () => ({ ...own?.save?.(), aside });
    const isOfFilm = (group: string) =>
      leftBefore(run).some((film) => isSameFilm(asText(filmOf(film)?.title), group));
    function screen(call: RequestedCall): string {
      keepApart(call, isOfFilm);
      return own?.screen?.(call) || "";
    }
    return { isChange: isSilent, leads: () => isSilent, ...own, screen, waiting, save, withSkill };
  }
  run.flow = withSkill();
  // Else 继续 would go on with it when it is done.
  if (isAgain) replaceOld(run, left);
  return run.flow;
}

function followUp(run: Run, flow: RunFlow, { film, isTalk, goesOn }: Meant): RunFlow {
  const from = film ?? run.input.resume;
  const isRevision = (film && !isTalk && !goesOn) || (!!from && owesChange(from));
  const begun = from ? begunAt(from) : run.startedAt;
  const made = () => (isTalk ? [] : nodesOfCalls(run.state.toolCalls).map(({ id }) => id));
  const filmNodes = () => [...new Set([...(from ? nodesOfFilm(from) : []), ...made()])];
  return {
    ...flow,
    save: () => ({ ...flow.save?.(), isRevision, begunAt: begun, filmNodes: filmNodes() }),
    /** No next stage begins by itself before a wanted change has been made. */
    turnsToUser(words) {
      const pause = flow.turnsToUser?.(words);
      return pause && { ...pause, waitsForWord: isRevision && !madeAnything(run) };
    },
  };
}

/** Told only to go on, a weak model would take the next stage for what is wanted. */
function putWishFirst(run: Run, film?: Checkpoint, unheard?: Checkpoint) {
  const { conversation, input } = run;
  const isBare = GO_ON.test(input.message);
  const said = unheard ? findTasks(unheard.conversation, [asText(unheard.userGoal)]) : [];
  if (said.length > 0) conversation.splice(-1, isBare ? 1 : 0, ...said);
  else if (isBare && film && owesChange(film)) {
    conversation.pop();
    addNote(run, FINISH);
  }
}

/** An old checkpoint would go on from a state that is no longer so. */
function replaceOld(run: Run, ...records: (Checkpoint | undefined)[]) {
  const old = records.flatMap((record) => (record && record.runId !== run.id ? record.runId : []));
  if (old.length > 0 && saveCheckpoint(run)) for (const runId of old) run.services.runStore?.drop(runId);
}

const flowOf = (run: Run, flows: readonly FilmFlow[], meant: Meant) =>
  flows.reduce<RunFlow | undefined>((flow, flowFor) => flow ?? flowFor(run, meant), undefined);

/** The flows that make films. Which film is meant may be a question to the user, so it is settled when the run begins. */
export const filmFlows =
  (...flows: FilmFlow[]) =>
  (run: Run): RunFlow => ({
    leads: () => false,
    // What the message means is a small question.
    effort: () => "low",
    save: () => ({ isUndecided: true, talk: sinceWork(run).map(({ attachments, ...said }) => said) }),
    // The message waits for whatever is said next, also when nobody has answered the question.
    isHalfDone: () => true,
    async begin() {
      const { resume, message } = run.input;
      const unread = unheardBefore(run);
      const isAgain = unread?.userGoal === message;
      const unheard = isAgain ? undefined : unread;
      const takesUp = unheard && GO_ON.test(message);
      if (takesUp) run.userGoal = asText(unheard.userGoal);
      // Beside anything else its button stays.
      if (isAgain || takesUp) replaceOld(run, unread);
      const understood = await whatIsMeant(run, unheard);
      if ("stopReason" in understood) return understood;
      const { aside, unled, ...meant } = understood;
      if (meant.film && !meant.goesOn)
        meant.film = await withLaterTalk(run, meant.film, asText(unheard?.userGoal));
      const { film } = meant;
      run.flow = undefined;
      if (aside) {
        if (takesUp) putWishFirst(run, undefined, unheard);
        return besideFilms(run, aside, flows).begin?.();
      }
      const from = film ?? (resume && filmOf(resume) && resume);
      if (from && from.skillId !== run.skillId) {
        run.skillId = asText(from.skillId);
        run.skillPrompt = run.services.skills?.resolve(run.skillId) ?? "";
      }
      const unheardOrder = takesUp ? "" : asText(unheard?.userGoal);
      run.flow = flowOf(run, flows, { ...meant, unheardOrder });
      if (film || takesUp) putWishFirst(run, film, unheard);
      if (run.flow) run.flow = followUp(run, run.flow, meant);
      else if (unled) besideFilms(run, unled, flows);
      if (film && run.flow) replaceOld(run, film, unheard);
      return run.flow?.begin?.();
    },
  });
