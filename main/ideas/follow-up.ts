import { addNote } from "../agent/run/hosting";
import type { Run, RunFlow } from "../agent/run/state";

/** A skill stays chosen when its film is done. What the user then says of that film must not draw cards for another. */

const ABOUT_IT =
  /改|删|去掉|换成|[长短快慢]一?[点些]|第\s*[一二三四五六七八九\d]+\s*[段句个]|台词|首帧|@图|封面|文案|配乐|拼|缝合|合并|导出|下载|谢谢|怎么|为什么/;
const ANOTHER =
  /[来做拍出](?:[一两几]|\d+)?\s*[条部支]|新的?一?[条部支]|再来(?!一?[次遍])|换.{0,3}创意|生成祝福视频/;

export function createFollowUps() {
  const films = new Set<string>();
  const filmOf = ({ context, skillId }: Run) => JSON.stringify([context.workspace, skillId]);

  return {
    isMeant(run: Run): boolean {
      const { resume, message, unattended } = run.input;
      if (resume) return resume.isFollowUp === true;
      return !unattended && films.has(filmOf(run)) && ABOUT_IT.test(message) && !ANOTHER.test(message);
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
