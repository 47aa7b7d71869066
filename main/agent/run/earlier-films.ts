import { beginsFilm, revisesFilm } from "../../../common/film-sentences";
import { asText, cutTo, isRecord, listOf } from "../../../common/values";
import { checkpointOf, saveCheckpoint } from "./checkpoints";
import { addNote, adoptCalls, GO_ON, questionCard } from "./hosting";
import { findTasks } from "./messages";
import { askUserQuestion } from "./questions";
import type { Checkpoint, Run, RunEnd, RunFlow } from "./state";

/**
 * A skill stays chosen when its film is done, and its user may then want a change or another film. Every wrong guess
 * costs them: a change would be answered with a new film, a new wish with a change. So only signs decide that cannot be
 * misread; where there is none, the user is asked.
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
  /** Surely another one. */
  isNew?: boolean;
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
export function lacksClips({ state }: Pick<Run, "state">, clips = 1): boolean {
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

/** Nothing but consent or thanks. */
const CONSENT =
  /^(?:(?:非常|很|太)?(?:好|棒|满意|喜欢|不错)[的了]?|谢谢你?|多谢|感谢|辛苦了?|可以|行|嗯|对|是的?|ok|没问题|确认|就这样|生成视频|吧|啊|[\s，,。.！!～~])+$/i;
/** A message that begins with a place in a film means one that is there. */
const PLACE = /^(?:请|麻烦)?(?:帮我)?[把将]?第\s*[一二三四五六七八九十\d]+\s*[镜段句幕张]/;

async function ask(run: Run, films: Checkpoint[]): Promise<Meant | RunEnd> {
  const { message, askQuestion } = run.input;
  if (!askQuestion) return {};
  const named = films.map((film, index) => {
    const title = filmOf(film)!.title.replace(/^《(.*)》$/, "$1");
    return { film, label: `${index > 0 ? "更早的" : ""}《${title}》` };
  });
  const options = named.map(({ label }) => ({ label, description: "只照这条消息处理它，已经做好的都留着" }));
  const other = { label: run.skillId ? "都不是，另做一部新片" : "都不是，是别的事" };
  const question = `「${cutTo(message, 60)}」说的是哪一部？`;
  const card = questionCard("改现有的片子，还是另做一部", question, [...options, other]);
  // The question is no part of the production, and nobody may answer it in the user's place.
  const answer = await askUserQuestion({ ...run, skillId: "" }, card, { silent: true });
  run.state.questions.pop();
  if (run.state.cancelled) return { stopReason: "cancelled" };
  if (answer === null) return { stopReason: "question_timeout" };
  const film = named.find(({ label }) => label === [answer].flat()[0])?.film;
  return film ? { film } : { isNew: true };
}

async function whatIsMeant(run: Run): Promise<Meant | RunEnd> {
  const { id, input, services, context, skillId } = run;
  const { resume, unattended, history = [] } = input;
  const message = input.message.replace(/^\/[\w-]+\s+/, "");
  if (unattended || (resume && resume.isUndecided !== true)) return {};
  if (beginsFilm(message)) return { isNew: true };

  const earlier = (services.runStore?.list() ?? [])
    .filter(
      ({ runId, workspace, isUndecided }) =>
        runId !== id && workspace === context.workspace && isUndecided !== true,
    )
    .reverse();
  const films = earlier.filter((record) => {
    const film = filmOf(record);
    // Without the skill, a film that is done is changed like anything else on the canvas.
    return film && (skillId ? record.skillId === skillId : !film.isDone);
  });
  const lastWord = asText(history.findLast(({ role }) => role === "user")?.content);
  const isLast = (film: Checkpoint) => lastWord === "" || lastWord === film.message;
  if (GO_ON.test(message)) {
    const isMeant = skillId || (films[0] === earlier[0] && films[0] && isLast(films[0]));
    return isMeant ? { film: films[0] } : {};
  }

  const begun = films.filter((film) => filmOf(film)!.title);
  const fits = begun.map((film) => namedIn(message, filmOf(film)!));
  const best = Math.max(0, ...fits);
  if (best > 0) return { film: begun[fits.indexOf(best)] };
  const [newest] = begun;
  if (!newest) return {};
  if (revisesFilm(message))
    return { film: begun.find(({ stopReason }) => stopReason === "stage_pause") ?? newest };
  const awaitsWord = ["stage_pause", "reply", "question_timeout"].includes(asText(newest.stopReason));
  if (!skillId && !(awaitsWord && isLast(newest))) return {};
  if (CONSENT.test(message) || PLACE.test(message)) return { film: newest };
  return ask(run, begun.slice(0, 2));
}

/** The run works on in the film's own conversation. With a note it only changes it; else the work goes on. */
export function joinFilm(run: Run, film: Checkpoint, note = "") {
  const request = findTasks(run.conversation, [run.input.message])[0] ?? run.conversation.at(-1)!;
  run.userGoal = film.userGoal || run.userGoal;
  run.conversation = [...film.conversation];
  adoptCalls(run, film);
  if (note) {
    addNote(run, note);
    // What was done before is no answer to this wish.
    run.state.toolCalls = [];
  }
  run.conversation.push(request);
}

export const CHANGE_NOTE =
  "这部片子已经做好，就在画布上。用户的下一条消息只是对它说的：只照那条消息处理，不要从头再做，也不要另做一部。重画图片时用原标题。";

/** The flows that make films. Which film is meant may be a question to the user, so it is settled when the run begins. */
export const filmFlows =
  (...flows: FilmFlow[]) =>
  (run: Run): RunFlow => ({
    leads: () => false,
    save: () => ({ isUndecided: true }),
    async begin() {
      const meant = await whatIsMeant(run);
      if ("stopReason" in meant) return meant;
      const { film } = meant;
      const { skills, runStore } = run.services;
      if (film && !run.skillId) {
        run.skillId = asText(film.skillId);
        run.skillPrompt = skills?.resolve(run.skillId) ?? "";
      }
      run.flow = undefined;
      for (const flowFor of flows) run.flow ??= flowFor(run, meant);
      // The old checkpoint would go on from a state that is no longer so.
      if (film && run.flow && saveCheckpoint(run)) runStore?.drop(film.runId);
      return run.flow?.begin?.();
    },
  });

const MOST_DONE = 2;

/** A film outlives its run, so that later messages can be about it. */
export function rememberFilm(run: Run) {
  const { runStore } = run.services;
  const record = checkpointOf(run, { stopReason: "reply" });
  if (!runStore || run.context.unattended || !filmOf(record)?.title) return;
  runStore.save(`film-${run.id}`, record);
  const kept = runStore
    .list()
    .filter(({ runId, workspace }) => runId.startsWith("film-") && workspace === record.workspace);
  for (const { runId } of kept.slice(0, -MOST_DONE)) runStore.drop(runId);
}
