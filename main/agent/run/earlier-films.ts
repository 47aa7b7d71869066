import { latestEntries } from "../../../common/latest-entries";
import type { AgentAttachment, AgentHistoryEntry } from "../../../common/records/agent";
import { makesFilms } from "../../../common/skill-groups";
import { asText, isRecord, listOf, recordsOf } from "../../../common/values";
import type { RequestedCall } from "../types";
import { checkpointOf } from "./checkpoints";
import { earlierMessages, heldIn, isOlderTalk } from "./earlier";
import { addNote, adoptCalls, GO_ON } from "./hosting";
import { findTasks, messageText } from "./messages";
import type { Reading } from "./reading";
import type { Checkpoint, Message, Run, RunFlow, RunState } from "./state";
import { nodesOfCalls } from "./truth";

/** What is known of the films that earlier runs have made: a later message may be about one of them. */

/** What a flow tells of its film in its checkpoint. */
export interface FilmNote {
  /** Empty while there is nothing that could be changed. */
  title: string;
  /** Its pictures and clips, as the user reads them on the canvas. */
  parts: string[];
  isDone: boolean;
}

/** What the run's message is about, as it was read. */
export interface Meant extends Partial<Omit<Reading, "film">> {
  /** The film that is there. */
  film?: Checkpoint;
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

/** The nodes that its runs have made. */
export const nodesOfFilm = ({ filmNodes, toolCalls = [] }: Checkpoint) =>
  Array.isArray(filmNodes) ? filmNodes.map(asText) : nodesOfCalls(toolCalls).map(({ id }) => id);

/** Whether it ended in the midst of a change that its user had asked for: then that comes before any next stage. */
export const owesChange = ({ isRevision, stopReason }: Checkpoint) =>
  isRevision === true && stopReason !== "stage_pause" && stopReason !== "reply";

/**
 * What earlier runs have left of this project, the newest first. Somebody at the window goes on with their own, whatever
 * a schedule has made meanwhile.
 */
export const leftBefore = ({ id, services, context }: Run) => {
  const isOthers = ({ unattended }: Checkpoint) => !context.unattended && unattended === true;
  return (services.runStore?.list() ?? [])
    .filter(({ runId, workspace }) => runId !== id && workspace === context.workspace)
    .reverse()
    .sort((one, other) => Number(isOthers(one)) - Number(isOthers(other)));
};

/** One press makes all clips of a film's group, and a longer storyboard would write over this one. */
export function keepApart({ tool, args }: RequestedCall, isOfFilm: (group: string) => boolean) {
  if (tool === "generate_video" && isOfFilm(asText(args.segment_group))) args.segment_group = undefined;
}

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

/** What came since a film was last worked on. The button of an unread message sends no conversation. */
export function sinceWork(run: Run, left = leftBefore(run)): AgentHistoryEntry[] {
  const { resume, history = [] } = run.input;
  if (resume) return recordsOf(resume.talk);
  const films = left.filter(filmOf);
  const orders = films.flatMap(({ userGoal, message }) => [userGoal, message]);
  const nodes = new Set(films.flatMap(nodesOfFilm));
  const broken = films.filter((film) => !filmOf(film)!.isDone && film.stopReason !== "stage_pause");
  const ends = history.map(({ role, content, nodes: made, skillId, record }, at) => {
    if (role === "assistant") {
      // A film's button leaves no message, and no nodes when it has broken off.
      const isPressed = history.slice(0, at).findLast((entry) => entry.role)?.role === "assistant";
      // The next film's button has the same skill, but another record.
      const isBroken = broken.some((film) => film.skillId === skillId && film.record === asText(record));
      // Every reply has the cards of all that was ever attached.
      const isOfFilm = recordsOf(made).some(({ id, from }) => !from && nodes.has(asText(id)));
      return isOfFilm || (isPressed && isBroken) ? at : -1;
    }
    if (role !== "user" || !orders.includes(asText(content))) return -1;
    // Question cards stand between them.
    const next = history.findIndex((entry, index) => index > at && entry.role);
    if (history[next]?.role !== "assistant") return at;
    // "好的" is said again and again, also to a picture.
    return makesFilms(asText(history[next].skillId)) ? next : -1;
  });
  return history.slice(Math.max(-1, ...ends) + 1);
}

/** What the user has said of other things since then. `left`: what earlier runs have left. */
export function saidBeside(since: readonly AgentHistoryEntry[], left: readonly Checkpoint[]): string[] {
  // What was said of a film, or is a part of the next message.
  const known = left.flatMap(({ isUndecided, userGoal, talk }) =>
    isUndecided === true ? userGoal : recordsOf(talk).map(({ content }) => content),
  );
  return since
    .flatMap(({ role, content }) => (role === "user" ? asText(content) : []))
    .filter((text) => text && !GO_ON.test(text) && !known.includes(text));
}

/** With what was said since: 「那就换吧」 answers that. An unheard message comes with the one that takes it up. */
export async function withLaterTalk(run: Run, film: Checkpoint, unheard?: string): Promise<Checkpoint> {
  const since = sinceWork(run);
  const end = since.findLastIndex(({ role, content }) => role === "user" && content === unheard);
  const history = end < 0 ? since : since.slice(0, end);
  const later = await earlierMessages({ ...run, input: { ...run.input, history } });
  return { ...film, conversation: [...film.conversation, ...later] };
}

/** The pictures that were sent since then, with those of the message. */
export function picturesSinceFilm(run: Run): AgentAttachment[] {
  const entries = [run.input.resume, ...historySinceFilm(run), run.context];
  const sent = entries.flatMap((entry) => recordsOf(entry?.attachments) as unknown as AgentAttachment[]);
  const pictures = sent.filter(({ kind, src, url }) => kind === "image" && (src || url));
  return [...new Map(pictures.map((picture) => [picture.id, picture])).values()];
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
  "这部片子已经在画布上。用户的下一条消息只是对它说的：只照那条消息处理，不要从头再做，也不要另做一部。重画图片时用原标题。";

/** So many films of a project can be spoken of. */
const KNOWN = 12;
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
