import { withoutMarks } from "../../../common/film-names";
import { asksForCards, beginsFilm, goOnTo, revisesFilm, updatesFilm } from "../../../common/film-sentences";
import { latestEntries } from "../../../common/latest-entries";
import type { AgentAttachment } from "../../../common/records/agent";
import { nodesIn } from "../../../common/records/node-view";
import { beginsWithCards, isGrowthVideoSkill, isGuidedSkill } from "../../../common/skill-groups";
import { asText, cleanText, cutTo, isRecord, listOf, recordsOf } from "../../../common/values";
import { checkpointOf, saveCheckpoint } from "./checkpoints";
import { heldIn, isOlderTalk, MEDIA, newestHeld } from "./earlier";
import { addNote, adoptCalls, FINISH, GO_ON, questionCard } from "./hosting";
import { findTasks, messageText } from "./messages";
import { stepFailure } from "./model-errors";
import { askUserQuestion } from "./questions";
import { type Reading, readMessage } from "./reading";
import type { Checkpoint, Message, Run, RunEnd, RunFlow, RunState } from "./state";
import { madeAnything, nodesOfCalls } from "./truth";
import { asksForWork } from "./vocabulary";

/**
 * A skill stays chosen when its film is done, and its user may then want a change or another film. Every wrong guess
 * costs them: a change would be answered with a new film, a new wish with a change.
 */

/** What a flow tells of its film in its checkpoint. */
export interface FilmNote {
  /** Empty while there is nothing that could be changed. */
  title: string;
  /** Its pictures and clips, as the user reads them on the canvas. */
  parts: string[];
  isDone: boolean;
}

/** What the run's message is about. */
export interface Meant {
  /** The film that is there. */
  film?: Checkpoint;
  /** The user agrees to its next step, as if they had pressed the button. */
  goesOn?: boolean;
  /** They only say something, and want nothing of it. */
  isTalk?: boolean;
  /** Something that lies on the canvas and is no film's. */
  isBeside?: boolean;
  /** Surely another one. */
  isNew?: boolean;
  /** How it shall be made, as the model has read it; undefined when it was not asked or did not tell. */
  form?: string;
  /** Another idea than the film's is wanted. */
  wantsCards?: boolean;
  /** The message before this one, when its run ended too early to understand it. */
  unheardOrder?: string;
}

/** Answers nothing for a run that it does not lead. */
export type FilmFlow = (run: Run, meant: Meant) => RunFlow | undefined;

export function filmOf({ film }: Checkpoint): FilmNote | undefined {
  if (!isRecord(film)) return undefined;
  return {
    title: asText(film.title),
    parts: listOf(film.parts).map(asText),
    isDone: film.isDone === true,
  };
}

/** Whether the run has placed fewer clips than that. */
export function lacksClips({ state }: { state: Pick<RunState, "toolCalls"> }, clips = 1): boolean {
  const nodes = state.toolCalls.flatMap(({ ok, tool, node_id, node_ids }) =>
    ok && tool === "generate_video" ? (node_ids ?? node_id ?? []) : [],
  );
  return new Set(nodes).size < clips;
}

const compact = (text: string) =>
  text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[\s_·-]/g, "")
    .replace(/(?<!\d)0+(?=\d)/g, "");

/** How much of the message is the name of a picture or clip; a word without a number may mean anything. */
function namedIn(message: string, { parts }: FilmNote): number {
  const text = compact(message);
  const isNamed = (name: string) =>
    /\d/.test(name) &&
    text
      .split(name)
      .slice(1)
      .some((rest) => !/^\d/.test(rest));
  return Math.max(
    0,
    ...parts
      .map(compact)
      .filter(isNamed)
      .map(({ length }) => length),
  );
}

/** The nodes that its runs have made. */
const nodesOfFilm = ({ filmNodes, toolCalls = [] }: Checkpoint) =>
  Array.isArray(filmNodes) ? filmNodes.map(asText) : nodesOfCalls(toolCalls).map(({ id }) => id);
/** Whether the user points at one of them. */
const isPointedAt = ({ context }: Run, film: Checkpoint) =>
  nodesOfFilm(film).some((id) => context.selected.includes(id));

const titleOf = (film: Checkpoint) => withoutMarks(filmOf(film)!.title);

const TITLE = /《.+?》/;

/** The films that the message names, by a title in 《》 or else by a picture or clip. */
function filmsNamed(message: string, films: Checkpoint[]): Checkpoint[] {
  const text = compact(message);
  const titled = films.filter((film) => text.includes(compact(`《${titleOf(film)}》`)));
  // A title never means another film, whose pictures may have the same names.
  if (titled.length > 0 || TITLE.test(message)) return titled;
  const fits = films.map((film) => namedIn(message, filmOf(film)!));
  const best = Math.max(0, ...fits);
  const named = best > 0 ? films.filter((_, index) => fits[index] === best) : [];
  // Each has such a part: then a title counts without its marks, too.
  const called = named.map((film) => (text.includes(compact(titleOf(film))) ? titleOf(film).length : 0));
  return named.filter((_, index) => called[index] === Math.max(...called));
}

const AGES = ["最新的", "更早的", "再早一部的"];
/** So many films of a project can be spoken of. */
const KNOWN = 12;
const begunAt = ({ begunAt: begun, createdAt }: Checkpoint) => Number(begun ?? createdAt);
const newerThan = (film: Checkpoint, films: Checkpoint[]) =>
  films.filter((other) => begunAt(other) > begunAt(film)).length;
/** By when they were begun: an old one that was changed since then is no newer. */
const ageOf = (film: Checkpoint, films: Checkpoint[]) =>
  AGES[newerThan(film, films)] ?? `倒数第 ${newerThan(film, films) + 1} 部的`;
/** What it was ordered with: titles may be the same, and tell of no product. */
const orderOf = ({ userGoal }: Checkpoint) => `照「${cutTo(cleanText(userGoal), 80)}」做的`;

async function ask(run: Run, films: Checkpoint[]): Promise<Meant | RunEnd> {
  const { message, askQuestion } = run.input;
  if (!askQuestion) return {};
  const listed = films.filter((film) => titleOf(film));
  if (listed.length === 0) return {};
  const named = listed.map((film) => {
    const age = ageOf(film, listed);
    return { film, label: `${age === AGES[0] ? "" : age}《${titleOf(film)}》` };
  });
  const options = named.map(({ film, label }) => ({
    label,
    description: `${orderOf(film)}。只照这条消息处理它，已经做好的都留着`,
  }));
  const other = { label: run.skillId ? "都不是，另做一部新片" : "都不是，是别的事" };
  const talk = { label: "都不是，只是聊聊" };
  const question = message ? `「${cutTo(message, 60)}」说的是哪一部？` : "发来的素材是给哪一部的？";
  const card = questionCard("改现有的片子，还是另做一部", question, [...options, other, talk]);
  // The question is no part of the production, and nobody may answer it in the user's place.
  const answer = await askUserQuestion({ ...run, skillId: "" }, card, { silent: true });
  run.state.questions.pop();
  if (run.state.cancelled) return { stopReason: "cancelled" };
  if (answer === null) return { stopReason: "question_timeout" };
  const [label] = [answer].flat();
  if (label === talk.label) return { film: films[0], isTalk: true };
  const film = named.find((one) => one.label === label)?.film;
  return film ? { film } : { isNew: true };
}

function describe(film: Checkpoint, _: number, films: Checkpoint[]): string {
  const { stopReason, stageDoneLabel, stageLabel } = film;
  const state = filmOf(film)!.isDone
    ? "已经做好"
    : stopReason === "stage_pause"
      ? `${stageDoneLabel}，等用户确认。下一步是「${stageLabel}」`
      : "做到一半停下了，下一步是接着做完";
  const place = films.length - newerThan(film, films);
  const age = films.length > 1 ? `第 ${place} 部，${ageOf(film, films)}，` : "";
  if (!titleOf(film)) return `新片（${age}${orderOf(film)}）：还没有选创意，下一步是选一张创意卡`;
  return `《${titleOf(film)}》（${age}${orderOf(film)}）：${state}`;
}

/** Another skill is chosen by now than the one that makes the film. */
const isOfOtherSkill = ({ skillId }: Run, film?: Checkpoint) =>
  film !== undefined && skillId !== "" && film.skillId !== skillId;

const OTHER_SKILL =
  "用户现在选的技能不是做这些片子的那个，它会另做一部：消息只说开始，或者说出新片的产品、题材、对象、时长时，写 new，不写 other。";

const LOADED_SKILL =
  "助手为这条消息打开了做视频的技能：消息要的是视频时写 new；要的是文案、图片、建议这类别的东西时写 other。";
const NO_FILM = "用户选了做片子的技能，还没有开始做：消息说了要做什么，或者只说开始，都写 new。";

/** The model has taken the skill, which may be for its advice alone. */
const isLoaded = ({ input, skillId }: Run) => !input.skillId && beginsWithCards(skillId);

/** What the message may be about that is surely none of the films'; empty without such a sign. */
async function besideThem(run: Run, message: string, films: Checkpoint[]): Promise<string> {
  const nodes = nodesIn(await run.context.canvas.call("canvas_list_nodes", {}));
  const media = nodes.flatMap(({ id, type }) => (MEDIA.has(type) ? id : []));
  const own = films.flatMap(nodesOfFilm);
  // Also what was made of it: 再亮一点 comes after 把这张的背景换成海边.
  const last = newestHeld(run.input).find((id) => ["", ...own, ...media].includes(id));
  const isOthers = last !== undefined && !own.includes(last);
  return TITLE.exec(message)?.[0] ?? (isOthers ? "用户指着的或刚才处理的那个素材" : "");
}

async function read(run: Run, message: string, films: Checkpoint[], beside = ""): Promise<Meant | RunEnd> {
  let reading: Reading | undefined;
  const hasLeft = isOfOtherSkill(run, films[0]);
  const start = isLoaded(run) ? LOADED_SKILL : NO_FILM;
  const note = hasLeft ? OTHER_SKILL : films.length === 0 ? start : "";
  // At the window a blessing's length is a question of its own.
  const form = isGrowthVideoSkill(run.skillId) || (run.context.unattended && beginsWithCards(run.skillId));
  // A wrong guess costs a look at them, but where nobody can choose one it would be a film.
  const cards = !hasLeft && !run.context.unattended && beginsWithCards(asText(films[0]?.skillId));
  try {
    reading = await readMessage(run, message, films.map(describe), note, { form, cards, beside });
  } catch (error) {
    return { stopReason: "error", error: stepFailure(error) };
  }
  if (run.state.cancelled) return { stopReason: "cancelled" };
  if (!reading || reading.wants === "unsure")
    return { ...(films.length > 0 && (await ask(run, films))), form: reading?.form };
  const { film: index, wants, ...said } = reading;
  if (wants === "new") return { isNew: true, ...said };
  const film = films[index];
  const isBeside = wants === "beside";
  if (isBeside && (!film || filmOf(film)!.isDone)) return { isBeside };
  const isTalk = isBeside || wants === "other";
  const meant = { film, goesOn: wants === "go_on", isTalk, isBeside, ...said };
  if (!hasLeft || isTalk || filmsNamed(message, films)[0] || isPointedAt(run, film)) return meant;
  // Who has chosen another skill mostly wants another film, and a first wish taken for a change would spoil two.
  const answer = await ask(run, films);
  return "film" in answer && !answer.isTalk ? { ...meant, ...answer } : { ...answer, form: said.form };
}

/** A task whose skill was chosen surely wants its film. Unread, the words of its order tell the form. */
async function formOfOrder(run: Run, message: string): Promise<Meant | RunEnd> {
  if (!beginsWithCards(run.skillId) || beginsFilm(message)) return {};
  const meant = await read(run, message, []);
  if (!("stopReason" in meant)) return { form: meant.form };
  return run.state.cancelled ? meant : {};
}

/**
 * What earlier runs have left of this project, the newest first. Somebody at the window goes on with their own, whatever
 * a schedule has made meanwhile.
 */
const leftBefore = ({ id, services, context }: Run) => {
  const isOthers = ({ unattended }: Checkpoint) => !context.unattended && unattended === true;
  return (services.runStore?.list() ?? [])
    .filter(({ runId, workspace }) => runId !== id && workspace === context.workspace)
    .reverse()
    .sort((one, other) => Number(isOthers(one)) - Number(isOthers(other)));
};

export const hasFilms = (run: Run) => leftBefore(run).some((film) => filmOf(film)?.title);

/** What came after the order of the last film that is done, or after the change that was asked of it last. */
function sinceFilm<Item>(run: Run, said: readonly Item[], textOf: (item: Item) => string): Item[] {
  const ends = leftBefore(run).map((film) => {
    const { userGoal, message, isRevision } = film;
    const order = filmOf(film)?.isDone ? said.findLastIndex((item) => textOf(item) === userGoal) : -1;
    if (order < 0 || isRevision !== true) return order;
    return Math.max(
      order,
      said.findIndex((item, index) => index > order && textOf(item) === message),
    );
  });
  return said.slice(Math.max(-1, ...ends) + 1);
}

/** What was said since the last film that is done: a command before it is carried out. */
export const saidSinceFilm = (run: Run): Message[] =>
  sinceFilm(
    run,
    run.conversation.filter((message) => !isOlderTalk(message)),
    messageText,
  );

export const historySinceFilm = (run: Run) =>
  sinceFilm(run, latestEntries(run.input.history ?? [], run.settings.historyLimit), ({ content }) =>
    asText(content),
  );

/** The pictures that were sent since then, with those of the message. */
export function picturesSinceFilm(run: Run): AgentAttachment[] {
  const entries = [run.input.resume, ...historySinceFilm(run), run.context];
  const sent = entries.flatMap((entry) => recordsOf(entry?.attachments) as unknown as AgentAttachment[]);
  const pictures = sent.filter(({ kind, src, url }) => kind === "image" && (src || url));
  return [...new Map(pictures.map((picture) => [picture.id, picture])).values()];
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
  const isNext = (resume || last?.message === lastWordOf(run)) && last?.userGoal !== message;
  // Who has stopped it may want it no more.
  const isWanted = last?.stopReason !== "cancelled" || GO_ON.test(message);
  return last?.isUndecided === true && isNext && isWanted ? last : undefined;
}

/** Of a picture or clip; whoever praises one, leaves it as it is or wants another film like it may say the same words. */
const CHANGES = /^(?!.*(?:[再另][做来拍]|[不别])).*(?:重[画绘做拍新]|[换改])/s;
const ANOTHER = /[再另][做来拍]/;
/** Costs a short call when it is wrong, and nothing else. */
const MAY_BE_TALK = /[?？]|[吗呢嘛哪咋啥]|怎么|什么|多[少长久]|[你您]好|在不|^(?:hi|hello)\b/i;

/** Exact signs decide at once; for everything else the model reads the message, and only when it is unsure the user is asked. */
async function whatIsMeant(run: Run, unheard?: Checkpoint): Promise<Meant | RunEnd> {
  const { input, skillId } = run;
  const { resume, unattended, channelContext } = input;
  const own = input.message.replace(/^\/[\w-]+\s+/, "");
  const message = unheard ? `${unheard.userGoal}\n${own}` : own;
  // A scheduled task orders the same each time; somebody in a chat speaks of what was made there.
  const isOrder = unattended && !channelContext;
  if (resume && resume.isUndecided !== true) return {};
  if (isOrder) return isLoaded(run) ? read(run, message, []) : formOfOrder(run, message);
  if (beginsFilm(own)) return { isNew: true };

  const earlier = leftBefore(run).filter(({ isUndecided }) => isUndecided !== true);
  // A skill that begins films by itself would take a word about another's film for a wish for one.
  const begins = isGuidedSkill(skillId);
  const isOwn = (film: Checkpoint) => skillId !== "" && film.skillId === skillId;
  // What the program writes speaks of its film, whatever skill is chosen by now.
  const mayBeOthers = !skillId || begins || updatesFilm(message) || revisesFilm(message);
  const all = earlier.filter((film) => filmOf(film) && (mayBeOthers || isOwn(film)));
  const films = [...all.filter(isOwn), ...all.filter((film) => !isOwn(film))];
  const hasOwn = films.some(isOwn);
  // Without the skill, a film that is done is changed like anything else on the canvas, unless the message names it.
  const open = films.filter((film) => (hasOwn ? isOwn(film) : !filmOf(film)!.isDone || owesChange(film)));
  const begun = open.filter((film) => filmOf(film)!.title);
  const there = films.filter((film) => filmOf(film)!.title);
  const paused = there.find(({ stopReason }) => stopReason === "stage_pause");
  const lastWord = lastWordOf(run);
  const isLast = (film: Checkpoint) => lastWord === "" || lastWord === film.message;

  const revised = paused ?? begun[0];
  if (revised && revisesFilm(message)) return { film: revised };
  if (GO_ON.test(message)) {
    const [film] = begins && !hasOwn ? films : open;
    const isMeant = hasOwn || (film && film === earlier[0] && isLast(film));
    return isMeant ? { film, goesOn: true } : {};
  }
  if (paused && compact(message.replace(/[「」]/g, "")) === compact(goOnTo(asText(paused.stageLabel))))
    return { film: paused, goesOn: true };

  const isMeant = (film: Checkpoint) => isPointedAt(run, film);
  const fitting = filmsNamed(message, there);
  const wanted = [isMeant, isOwn].find((fits) => fitting.some(fits));
  const named = wanted ? fitting.filter(wanted) : fitting;
  if (named[0]) {
    // Of several the one that was meant last, or that waits for a word; a film begun since then leaves it open.
    const isClear = named[0] === there[0] && (named[0].wasMeant === true || named[0] === paused);
    const isOpen = named.length > 1 && !isClear;
    // A title only tells which film is spoken of. What another skill is told of 产品 1 may be its own, and 第 1 段, as
    // the clips of a blessing may be called, stands in many a wish for another one.
    const mayNamePart = !isOfOtherSkill(run, named[0]) && !beginsWithCards(asText(named[0].skillId));
    const namesPart = mayNamePart && namedIn(message, filmOf(named[0])!) > 0;
    const isChange = updatesFilm(message) || (namesPart && CHANGES.test(message));
    if (isChange) return isOpen ? ask(run, named) : { film: named[0] };
    const meant = await read(run, message, isOpen ? named : [named[0]]);
    // The first is also the answer when the words do not say which.
    const isGuess = isOpen && "film" in meant && meant.film === named[0] && !meant.isTalk;
    return isGuess ? ask(run, named) : meant;
  }
  const known = begins ? there : begun;
  const spoken = [...known.filter(isMeant), ...known.filter((film) => !isMeant(film))];
  const [newest] = spoken;
  const mayBeTalk = MAY_BE_TALK.test(run.userGoal);
  const [last] = hasOwn && beginsWithCards(skillId) ? open : [];
  if (last && asksForCards(message) && !mayBeTalk && !ANOTHER.test(message)) return { film: last };
  // One that was stopped at its cards has no title yet, and may be what is spoken of.
  const atCards = last && last.growthHostFallback !== true ? [last] : [];
  const beside = skillId ? await besideThem(run, message, there) : "";
  // A skill begins its film with the first message. Where that is a choice of ideas, no model has read it before.
  if (!newest) {
    const isUnread =
      begins && (!hasOwn || last) && (mayBeTalk || beginsWithCards(skillId) || TITLE.test(message));
    const mayBeOther = isUnread || isLoaded(run);
    const meant = mayBeOther ? await read(run, message, atCards, beside) : {};
    return "isTalk" in meant && meant.isTalk ? { ...meant, film: undefined } : meant;
  }
  if (last && !spoken.includes(last)) spoken.unshift(...atCards);
  const awaitsWord = ["stage_pause", "reply", "question_timeout"].includes(asText(newest.stopReason));
  return skillId || (awaitsWord && isLast(newest)) ? read(run, message, spoken, beside) : {};
}

/** The run works on in the film's own conversation. With a note it only changes it; else the work goes on. */
export function joinFilm(run: Run, film: Checkpoint, note = "") {
  const request = findTasks(run.conversation, [run.input.message])[0] ?? run.conversation.at(-1)!;
  run.userGoal = film.userGoal || run.userGoal;
  const told = heldIn(run.conversation);
  run.conversation = film.conversation.filter((message) => !heldIn([message]));
  adoptCalls(run, film);
  const own = nodesOfFilm(film);
  run.others = run.others.filter((id) => !own.includes(id));
  if (note) {
    addNote(run, note);
    // What was done before is no answer to this wish.
    run.state.toolCalls = [];
  }
  if (told) addNote(run, told);
  run.conversation.push(request);
}

export const CHANGE_NOTE =
  "这部片子已经做好，就在画布上。用户的下一条消息只是对它说的：只照那条消息处理，不要从头再做，也不要另做一部。重画图片时用原标题。";

const TALK_NOTE =
  "这部片子还没有做完，但用户的上一条消息不是让你接着做：只处理那条消息，不要往下做，等用户说继续。";

/** A film that was left half way is not taken up again by thanks for it, nor lost. */
function onlyAnswering(flow: RunFlow): RunFlow {
  const { leads, screen, refuse, refuseQuestion, refuseDelegation, called, compact } = flow;
  const rules = { leads, screen, refuse, refuseQuestion, refuseDelegation, called, compact };
  return { ...rules, isHalfDone: () => true };
}

/** After "明天再说" no next stage begins by itself, nor before a wanted change has been made. */
function stayingPaused(run: Run, flow: RunFlow, isTalk = false): RunFlow {
  function turnsToUser(words: string) {
    const pause = flow.turnsToUser?.(words);
    return pause && { ...pause, waitsForWord: isTalk || !madeAnything(run) };
  }
  return { ...flow, turnsToUser };
}

/** The film's order does not hold for a picture that is none of its own, nor does the film take it in. */
function besideFilm({ refuse, called, afterBatch, ...flow }: RunFlow): RunFlow {
  return flow;
}

/** Whether it ended in the midst of a change that its user had asked for: then that comes before any next stage. */
export const owesChange = ({ isRevision, stopReason }: Checkpoint) =>
  isRevision === true && stopReason !== "stage_pause" && stopReason !== "reply";

function followUp(run: Run, flow: RunFlow, { film, isTalk, isBeside, goesOn }: Meant): RunFlow {
  // A question before there is any film begins none.
  if (!film && isTalk) return { ...flow, begin: undefined, stage: undefined, isChange: true };
  const from = film ?? run.input.resume;
  const wasMeant = (film && !isTalk) || from?.wasMeant === true;
  const isRevision = (film && !isTalk && !goesOn) || (!!from && owesChange(from));
  const begun = from ? begunAt(from) : run.startedAt;
  const made = () => (isTalk ? [] : nodesOfCalls(run.state.toolCalls).map(({ id }) => id));
  const filmNodes = () => [...new Set([...(from ? nodesOfFilm(from) : []), ...made()])];
  const save = () => ({ ...flow.save?.(), wasMeant, isRevision, begunAt: begun, filmNodes: filmNodes() });
  const mayPause = isTalk || isRevision ? stayingPaused(run, flow, isTalk) : flow;
  if (!film || !isTalk || filmOf(film)!.isDone) return { ...mayPause, save };
  addNote(run, TALK_NOTE);
  const talk = film.stopReason === "stage_pause" ? mayPause : onlyAnswering(flow);
  return { ...(isBeside || asksForWork(run.input.message) ? besideFilm(talk) : talk), save };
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

/** The flows that make films. Which film is meant may be a question to the user, so it is settled when the run begins. */
export const filmFlows =
  (...flows: FilmFlow[]) =>
  (run: Run): RunFlow => ({
    leads: () => false,
    // What the message means is a small question.
    effort: () => "low",
    save: () => ({ isUndecided: true }),
    // The message waits for whatever is said next, also when nobody has answered the question.
    isHalfDone: () => true,
    async begin() {
      const { resume } = run.input;
      const unheard = unheardBefore(run);
      const takesUp = unheard && GO_ON.test(run.input.message);
      if (takesUp) {
        run.userGoal = asText(unheard.userGoal);
        replaceOld(run, unheard);
      }
      const meant = await whatIsMeant(run, unheard);
      if ("stopReason" in meant) return meant;
      // Talk is answered with the skill that was chosen.
      if (meant.isTalk && isOfOtherSkill(run, meant.film)) meant.film = undefined;
      const { film } = meant;
      if (meant.isBeside && !film) {
        // Changed like anything else, it needs nothing of the skill that makes films.
        run.skillId = run.skillPrompt = "";
        run.flow = undefined;
        return undefined;
      }
      const from = film ?? (resume && filmOf(resume) && resume);
      if (from && from.skillId !== run.skillId) {
        run.skillId = asText(from.skillId);
        run.skillPrompt = run.services.skills?.resolve(run.skillId) ?? "";
      }
      run.flow = undefined;
      const unheardOrder = takesUp ? "" : asText(unheard?.userGoal);
      for (const flowFor of flows) run.flow ??= flowFor(run, { ...meant, unheardOrder });
      if (film || takesUp) putWishFirst(run, film, unheard);
      if (run.flow) run.flow = followUp(run, run.flow, meant);
      if (film && run.flow) replaceOld(run, film, unheard);
      return run.flow?.begin?.();
    },
  });

/** A film outlives its run, so that later messages can be about it. */
export function rememberFilm(run: Run) {
  const { runStore } = run.services;
  const record = checkpointOf(run, { stopReason: "reply" });
  if (!runStore || !filmOf(record)?.title) return;
  runStore.save(`film-${run.id}`, record);
  const isAlike = ({ runId, workspace, unattended }: Checkpoint) =>
    runId.startsWith("film-") && workspace === record.workspace && unattended === record.unattended;
  const kept = runStore.list().filter(isAlike);
  for (const { runId } of kept.slice(0, -KNOWN)) runStore.drop(runId);
}
