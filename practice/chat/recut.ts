import type { Turn } from "./asked";
import { stamp } from "./drama/clips";
import { givingUp, progressOf } from "./progress";
import { fieldOf } from "./results";

/** What can be done to the clips of a film that is there, without another picture or line. */

const DIGITS = "零一二三四五六七八九";
export const NUMBER = `[${DIGITS}\\d]`;
export const numeral = (digit = "零") => Number(digit) || Math.max(0, DIGITS.indexOf(digit));

const CLIP = new RegExp(`(?:第\\s*(${NUMBER})\\s*(?:个?片?段|个?镜头))|Clip\\s*0?(\\d)`, "gi");
const clipsNamed = (wish: string) => [...wish.matchAll(CLIP)].map(([, one, other]) => numeral(one ?? other));

/** What the host says that a film is made of: titles and ids. */
export const partsIn = (texts: string[], kind: string) =>
  (texts.findLast((text) => text.startsWith("[system] 这部片子现在用的")) ?? "")
    .split(/[；：。]/)
    .filter((part) => part.startsWith(`${kind} `))
    .flatMap((part) => [...part.slice(kind.length + 1).matchAll(/([^、]+)\(([^()]+)\)/g)])
    .map(([, title, id]) => [title, id]);

/** The ids of the clips, in their order. */
const clipsIn = (texts: string[]) => {
  const parts = partsIn(texts, "分段").map(([, id]) => id);
  const laid = texts.filter((text) => text.startsWith("[tool:generate_video]"));
  return parts.length > 0 ? parts : laid.map((text) => fieldOf(text, "node_id")).filter(Boolean);
};

/** In which order the clips are wanted; undefined when the wish names none. */
function orderIn(wish: string, clips: string[]): string[] | undefined {
  const [one, other] = clipsNamed(wish).map((number) => clips[number - 1]);
  if (!one && clips.length === 2 && /顺序|先后|对调|互换/.test(wish)) return clips.toReversed();
  if (!one || !/放到?|挪到?|移到?|调到?|换到?|对调|互换/.test(wish)) return undefined;
  const rest = clips.filter((id) => id !== one);
  if (/最后|结尾|末尾/.test(wish)) return [...rest, one];
  if (/最前|开头/.test(wish)) return [one, ...rest];
  if (!other || other === one) return undefined;
  if (/对调|互换/.test(wish)) return clips.map((id) => (id === one ? other : id === other ? one : id));
  return rest.toSpliced(rest.indexOf(other) + (/后/.test(wish) ? 1 : 0), 0, one);
}

const lengthOf = (texts: string[], clip: string) =>
  Number(texts.map((text) => text.split(`(${clip}) `)[1]?.match(/^(\d+) 秒/)?.[1]).findLast(Boolean));

/** `turns` begin with the wish; `texts` are all that was said of the film. */
export function recut(wish: string, turns: Turn[], texts: string[]): object | undefined {
  const clips = clipsIn(texts);
  const { results, error } = progressOf(turns);
  const seconds = Number(wish.match(/(\d+)\s*秒/)?.[1]) || undefined;
  const [clip] = clipsNamed(wish).map((number) => clips[number - 1]);
  if (error) return givingUp(error);

  if (/音乐|配乐|BGM/i.test(wish)) {
    const [sounds] = results("canvas_list_nodes");
    if (!sounds) return { tool: "canvas_list_nodes", args: {} };
    const music = [...sounds.matchAll(/"id":"([^"]+)","type":"audio","title":"(?![^"]*音色)/g)].at(-1)?.[1];
    if (!music)
      return {
        reply:
          "画布上还没有音乐。把音乐文件拖到画布上再告诉我，或者在片子的分组框上点「BGM」选一段，再点「缝合」。",
      };
    return results("video_stitch_clips").length > 0
      ? { reply: "配乐换好了，新的成片在画布上。" }
      : { tool: "video_stitch_clips", args: { node_ids: clips, audio_node_id: music } };
  }
  const node_ids = orderIn(wish, clips);
  if (node_ids) {
    return results("video_stitch_clips").length > 0
      ? { reply: "顺序换好了，新的成片在画布上。" }
      : { tool: "video_stitch_clips", args: { node_ids } };
  }
  if (!clip || !(seconds || /(?:重新?|再)(?:生成|做|拍|来)/.test(wish))) return undefined;
  if (results("submit_video_node").length > 0)
    return { reply: "这一段已经重新生成。点分组框上的「缝合」，就会换进成片。" };
  return (
    (seconds && retimed(turns, clip, [lengthOf(texts, clip), seconds])) || {
      tool: "submit_video_node",
      args: { node_id: clip, seconds },
    }
  );
}

/** The shots of a clip must fall within its new length. Nothing when they do. */
function retimed(turns: Turn[], id: string, [before, seconds]: [number, number]): object | undefined {
  const { results } = progressOf(turns);
  if (results("canvas_update_node").length > 0) return undefined;
  const [read] = results("canvas_get_node");
  if (!read) return { tool: "canvas_get_node", args: { id } };
  const prompt = fieldOf(read, "prompt");
  const moved = prompt.replace(
    /At 00:(\d\d\.\d{3})/g,
    (_, at) => `At ${stamp((Number(at) * seconds) / before)}`,
  );
  return before > 0 && moved !== prompt
    ? { tool: "canvas_update_node", args: { id, prompt: moved } }
    : undefined;
}

export const OPEN_WISH = {
  reply: "人物、场景、单张图、台词、每段的时长、顺序和配乐都可以单独改。你想先改哪一处？",
};
