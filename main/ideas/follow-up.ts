import { asText, isRecord } from "../../common/values";
import { saveCheckpoint } from "../agent/run/checkpoints";
import { addNote, adoptCalls, GO_ON } from "../agent/run/hosting";
import type { Checkpoint, Run, RunFlow } from "../agent/run/state";

/** What the user says of a film must not draw cards for another one, whether it is done or only begun. */

const ABOUT_IT =
  /改|删|去掉|换成|[长短快慢]一?[点些]|第\s*[一二三四五六七八九\d]+\s*[段句个]|台词|首帧|@图|微调|重画|封面|文案|配乐|拼|缝合|合并|导出|下载|谢谢|怎么|为什么/;
const ANOTHER =
  /[来做拍出](?:[一两几]|\d+)?\s*[条部支]|新的?一?[条部支]|再来(?!一?[次遍])|换.{0,3}创意|生成祝福视频|^(?!.*[改换]).*\d\s*秒/;
const YES = /满意|可以|没问题|确认|就这|^(?:好|行|对|嗯|是|ok)/i;
const isAboutIt = (message: string) => ABOUT_IT.test(message) && !ANOTHER.test(message);

/** The film that is half done, when the user's last word was for it and this one is too. */
export function begunFilm({ id, input, services, context, skillId, state }: Run): Checkpoint | undefined {
  const { resume, unattended, message, history = [] } = input;
  const goesOn = GO_ON.test(message);
  const says = isAboutIt(message);
  const agrees = YES.test(message) && !ANOTHER.test(message);
  if (resume || unattended || state.steps > 0 || !(goesOn || says || agrees)) return undefined;
  const film = services.runStore
    ?.list()
    .findLast(({ runId, workspace }) => runId !== id && workspace === context.workspace);
  if (!film || !(isRecord(film.blessingIdea) || isRecord(film.growthPick))) return undefined;
  // A model may ask in plain words, and then its run is over.
  const isAsked = ["reply", "question_timeout"].includes(asText(film.stopReason));
  const isMeant = goesOn || (says && skillId !== "") || ((says || agrees) && isAsked);
  const lastWord = asText(history.findLast(({ role }) => role === "user")?.content);
  return isMeant && lastWord === film.message && [film.skillId, ""].includes(skillId) ? film : undefined;
}

/** Else its pictures would be bought again. */
export const goingOn = (run: Run, flow: RunFlow, film: Checkpoint): RunFlow => ({
  ...flow,
  async begin() {
    run.userGoal = film.userGoal || run.userGoal;
    run.conversation = [...film.conversation, ...run.conversation.slice(-1)];
    adoptCalls(run, film);
    // The old checkpoint would go on from a state that is no longer so.
    if (saveCheckpoint(run)) run.services.runStore?.drop(film.runId);
    return flow.begin?.();
  },
});

/** A skill stays chosen when its film is done. */
export function createFollowUps() {
  const films = new Set<string>();
  const filmOf = ({ context, skillId }: Run) => JSON.stringify([context.workspace, skillId]);

  return {
    isMeant(run: Run): boolean {
      const { resume, message, unattended } = run.input;
      if (resume) return resume.isFollowUp === true;
      return !unattended && films.has(filmOf(run)) && isAboutIt(message);
    },

    /** Notes the film once all of it is planned. */
    watching: (run: Run, flow: RunFlow): RunFlow => ({
      ...flow,
      async afterBatch() {
        if (flow.leads() && !flow.isHalfDone?.()) films.add(filmOf(run));
        return undefined;
      },
    }),

    flow: (run: Run, { screen }: Pick<RunFlow, "screen">): RunFlow => ({
      screen,
      leads: () => true,
      async begin() {
        if (!run.input.resume)
          addNote(run, "这条消息说的是画布上已经做好的片子：只照它处理，不要抽创意，也不要另做一部。");
        return undefined;
      },
      save: () => ({ isFollowUp: true }),
    }),
  };
}
