import { isSameFilm } from "../../../common/film-names";
import { makesFilms } from "../../../common/skill-groups";
import { asText } from "../../../common/values";
import { readSkillPrompt } from "../skill-prompt";
import type { RequestedCall } from "../types";
import { saveCheckpoint } from "./checkpoints";
import { inItsCopy } from "./copied-film";
import {
  type FilmFlow,
  filmOf,
  keepApart,
  leftBefore,
  type Meant,
  nodesOfFilm,
  owesChange,
  sinceWork,
  withLaterTalk,
} from "./earlier-films";
import { addNote, FINISH, GO_ON } from "./hosting";
import { findTasks } from "./messages";
import type { Checkpoint, Message, Run, RunFlow } from "./state";
import { madeAnything, nodesOfCalls } from "./truth";
import { type Aside, begunAt, lastWordOf, orderOf, titleOf, unheardBefore, whatIsMeant } from "./which-film";

/** How a message runs once it is known which film it means, if any. */

const NO_FILM = "用户的上一条消息不要你做片子，也不要你接着做没有做完的片子：只处理那条消息。";
/** By its name: clips of something else may be what is to be made, or gone on with. */
const notThis = (film: Checkpoint) =>
  `用户的上一条消息不要你接着做没有做完的片子${titleOf(film) ? `《${titleOf(film)}》` : `（${orderOf(film)}）`}：只处理那条消息。`;

/** A film as it waits. Who speaks of something else after a change that they have stopped wants it no more. */
function leaveWaiting({ services: { runStore }, input }: Run, runId: string): Checkpoint | undefined {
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
  const waiting = leaveWaiting(run, aside.waiting);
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
    const wantsChange = isTalk ? false : undefined;
    return {
      isChange: isSilent,
      leads: () => isSilent,
      ...own,
      wantsChange,
      screen,
      waiting,
      save,
      withSkill,
    };
  }
  run.flow = withSkill();
  // Else 继续 would go on with it when it is done.
  if (isAgain) replaceOld(run, left);
  return run.flow;
}

function followUp(run: Run, flow: RunFlow, { film, wants }: Meant): RunFlow {
  const from = film ?? run.input.resume;
  const wantsChange = film !== undefined && wants === "change";
  const isRevision = wantsChange || (!!from && owesChange(from));
  const begun = from ? begunAt(from) : run.startedAt;
  const made = () => (wants === "other" ? [] : nodesOfCalls(run.state.toolCalls).map(({ id }) => id));
  const filmNodes = () => [...new Set([...(from ? nodesOfFilm(from) : []), ...made()])];
  return {
    ...flow,
    wantsChange,
    save: () => ({ ...flow.save?.(), isRevision, begunAt: begun, filmNodes: filmNodes() }),
    /** No next stage begins by itself before a wanted change has been made. */
    turnsToUser(words) {
      const pause = flow.turnsToUser?.(words);
      return pause && { ...pause, waitsForWord: isRevision && !madeAnything(run) };
    },
  };
}

/** Told only to go on, a weak model would take the next stage for what is wanted. */
function putWishFirst(run: Run, film?: Checkpoint, unheard?: Checkpoint, order = "") {
  const { conversation, input } = run;
  const isBare = GO_ON.test(input.message);
  const said = findTasks(unheard?.conversation ?? [], [order]);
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
      const { resume } = run.input;
      const { last, order, isWanted } = unheardBefore(run) ?? {};
      if (isWanted) run.userGoal = order ?? run.userGoal;
      // Beside anything else its button stays.
      if (isWanted) replaceOld(run, last);
      const understood = await whatIsMeant(run, order);
      if ("stopReason" in understood) return understood;
      const { aside, unled, ...meant } = understood;
      if (meant.film) meant.film = await inItsCopy(run, meant.film);
      if (meant.film && meant.wants !== "go_on") meant.film = await withLaterTalk(run, meant.film, order);
      const { film } = meant;
      run.flow = undefined;
      if (aside) {
        if (isWanted) putWishFirst(run, undefined, last, order);
        return besideFilms(run, aside, flows).begin?.();
      }
      const from = film ?? (resume && filmOf(resume) && resume);
      if (from && from.skillId !== run.skillId) {
        run.skillId = asText(from.skillId);
        run.skillPrompt = readSkillPrompt(run.skillId, run.services.skills);
      }
      run.flow = flowOf(run, flows, { ...meant, unheardOrder: isWanted ? "" : order });
      if (film || isWanted) putWishFirst(run, film, last, order);
      if (run.flow) run.flow = followUp(run, run.flow, meant);
      else if (unled) besideFilms(run, unled, flows);
      if (film && run.flow) replaceOld(run, film, last);
      return run.flow?.begin?.();
    },
  });
