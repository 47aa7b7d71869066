/*
 * Turns a wish about a finished film into the next step: a tool call, a batch of calls or a
 * closing reply. Nothing is kept between calls; `recut` looks at the results that `progressOf`
 * finds in the turns and picks the first step that has none yet. Music is tested first, then
 * voices, then a new order, then new generation, so a wish with words of several kinds goes to the
 * earliest branch. Voices and new lengths walk through step sequences of their own. Undefined
 * means that no branch fits and the caller has to answer.
 */
import type { Turn } from "./asked";
import { stamp } from "./drama/clips";
import { calling, givingUp, progressOf } from "./progress";
import { fieldOf } from "./results";

/** What can be done to the clips of a film that is there, without another picture or line. */

const DIGITS = "零一二三四五六七八九";
export const NUMBER = `[${DIGITS}\\d]`;
/**
 * An Arabic digit goes through `Number`, a Chinese one through its place in `DIGITS`, so "3" and
 * "三" both give 3. A character that is in neither, such as "两", ends as 0, which is no clip's
 * number.
 */
export const numeral = (digit = "零") => Number(digit) || Math.max(0, DIGITS.indexOf(digit));

const CLIP = new RegExp(`(?:第\\s*(${NUMBER})\\s*(?:个?片?段|个?镜头))|Clip\\s*0?(\\d)`, "gi");
/**
 * Numbers count from 1 and keep the order of the wish: "第二段和第四段" gives [2, 4]. `matchAll` works on
 * a copy of the global `CLIP`, so no `lastIndex` is carried into the next wish.
 */
export const clipsNamed = (wish: string) =>
  [...wish.matchAll(CLIP)].map(([, one, other]) => numeral(one ?? other));

/** What the host says that a film is made of: titles and ids. */
export const partsIn = (texts: string[], kind: string) =>
  (texts.findLast((text) => text.startsWith("[system] 这部片子现在用的")) ?? "")
    .split(/[；：。]/)
    .filter((part) => part.startsWith(`${kind} `))
    .flatMap((part) => [...part.slice(kind.length + 1).matchAll(/([^、]+)\(([^()]+)\)/g)])
    .map(([, title, id]) => [title, id]);

/** The ids of a film's clips, in their order, by all that was said of it. */
export const clipsIn = (texts: string[]) => {
  const parts = partsIn(texts, "分段").map(([, id]) => id);
  // Without such a list the generated videos stand in, in the order of their results; a result
  // without a `node_id` is dropped.
  const laid = texts.filter((text) => text.startsWith("[tool:generate_video]"));
  return parts.length > 0 ? parts : laid.map((text) => fieldOf(text, "node_id")).filter(Boolean);
};

/** Which clips are wanted in which order; undefined when the wish says nothing of it. */
function orderIn(wish: string, clips: string[]): string[] | undefined {
  // A number beyond the film, or 0, finds no id and counts as not named.
  const [one, other] = clipsNamed(wish).map((number) => clips[number - 1]);
  // Two clips have just one other order, so the wish need not name either of them.
  if (!one && clips.length === 2 && /顺序|先后|对调|互换/.test(wish)) return clips.toReversed();
  const rest = clips.filter((id) => id !== one);
  // `rest.length > 0` keeps a film's only clip from being removed, which would leave nothing to
  // stitch.
  if (
    one &&
    rest.length > 0 &&
    /(?:段|镜头|Clip\s*\d+)(?:整段|都|就)?(?:不要|[去删剪拿]掉|删)|(?:[去剪拿]掉|删掉?)(?:第|Clip)/i.test(
      wish,
    )
  )
    return rest;
  if (!one || !/放到?|挪到?|移到?|调到?|换到?|对调|互换|交换/.test(wish)) return undefined;
  if (/最后|结尾|末尾/.test(wish)) return [...rest, one];
  if (/最前|开头/.test(wish)) return [one, ...rest];
  if (!other || other === one) return undefined;
  if (/对调|互换|交换/.test(wish)) return clips.map((id) => (id === one ? other : id === other ? one : id));
  // The place is looked up after the moved clip was taken out. With clips a, b, c, d,
  // "把第一段放到第三段后面" leaves b, c, d; c stands at 1, 后 adds 1, and the result is b, c, a, d.
  return rest.toSpliced(rest.indexOf(other) + (/后/.test(wish) ? 1 : 0), 0, one);
}

/**
 * `ANEW` uses this twice, before and after the verb, so the count lands in its first or its second
 * group.
 */
const PARTS = `(?:[这那]?([两${DIGITS.slice(1)}\\d])个?片?段|[这那]几段|各段)?(?:视频)?`;
const ANEW = new RegExp(
  `^(?:请|把|全部|都|[，,\\s])*${PARTS}(?:全部|都)?重新生成(?:一[遍次下])?${PARTS}[吧。！!\\s]*$`,
);

/**
 * "重新生成这两段": the whole film as it is. Whoever says more, counts other clips, or counts none and points at a card
 * wants something else.
 */
function isWhole(wish: string, clips: string[], [{ points }]: Turn[]): boolean {
  const said = wish.match(ANEW);
  const count = said?.[1] ?? said?.[2];
  // For "重新生成这两段" the second group holds 两, which `numeral` knows only as 二; the 2 then has to
  // equal the number of clips.
  return !!said && (count ? numeral(count.replace("两", "二")) === clips.length : !points);
}

const shapeIn = (wish: string) =>
  wish.match(/\d+:\d+/)?.[0] ?? (/横[屏版]/.test(wish) ? "16:9" : /竖[屏版]/.test(wish) ? "9:16" : undefined);

/** `turns` begin with the wish. */
export function recut(wish: string, turns: Turn[], clips: string[]): object | undefined {
  const { results, error } = progressOf(turns);
  const seconds = Number(wish.match(/(\d+)\s*秒/)?.[1]) || undefined;
  const [clip] = clipsNamed(wish).map((number) => clips[number - 1]);
  if (error) return givingUp(error);

  if (/音乐|配乐|BGM/i.test(wish)) {
    const [sounds] = results("canvas_list_nodes");
    if (!sounds) return { tool: "canvas_list_nodes", args: {} };
    // Voice samples are audio nodes, too, and must not become the music; of the others the last
    // one listed counts.
    const music = nodesIn(sounds).findLast(({ type, title }) => type === "audio" && !/音色|旁白/.test(title));
    if (!music)
      return {
        reply:
          "画布上还没有音乐。把音乐文件拖到画布上再告诉我，或者在片子的分组框上点「BGM」选一段，再点「缝合」。",
      };
    return results("video_stitch_clips").length > 0
      ? { reply: "配乐换好了，新的成片在画布上。" }
      : { tool: "video_stitch_clips", args: { node_ids: clips, audio_node_id: music.id } };
  }
  if (/声音|嗓音|音色/.test(wish)) return revoiced(wish, turns, clips);
  const node_ids = orderIn(wish, clips);
  if (node_ids) {
    return results("video_stitch_clips").length > 0
      ? { reply: "新的成片在画布上，各段都还在原处。" }
      : { tool: "video_stitch_clips", args: { node_ids } };
  }
  const ratio = shapeIn(wish);
  const isAgain = seconds || /(?:重新?|再)(?:生成|做|拍|来)/.test(wish);
  // "第二段改成8秒" names a clip and a length, so only that clip is due; "改成竖屏" names no clip but gives
  // 9:16, so all are.
  const due = clip && isAgain ? [clip] : ratio || isWhole(wish, clips, turns) ? clips : [];
  if (due.length === 0) return undefined;
  if (results("submit_video_node").length > 0)
    return {
      reply: `${due.length > 1 ? "各段都" : "这一段"}已经重新生成。点分组框上的「缝合」，就会换进成片。`,
    };
  // The shot times have to fit before a clip is submitted with a new length. `retimed` hands out
  // the read, then the update, and gives undefined once nothing is left, which lets the submission
  // through.
  return (
    (seconds && retimed(turns, clip, seconds)) ||
    calling(due.map((node_id) => ({ tool: "submit_video_node", args: { node_id, seconds, ratio } })))
  );
}

/** The nodes of a list, as far as it has arrived. */
export const nodesIn = (listed: string) =>
  [...listed.matchAll(/"id":"([^"]+)","type":"(\w+)","title":"((?:[^"\\]|\\.)*)"/g)].map(
    ([, id, type, title]) => ({ id, type, title }),
  );

/** What feeds a node that was read, in its order. */
export const upstreamOf = (read: string) =>
  [...(read.match(/"upstream":\[(.*?)\]/)?.[1] ?? "").matchAll(/"id":"([^"]+)"/g)].map(([, id]) => id);

/** The clip from which a voice was cut has it from nowhere, and needs the new one, too. */
function firstHeardIn(read: string[], old: string, fresh: string) {
  const prompts = read.map((clip) => fieldOf(clip, "prompt"));
  const locked = new RegExp(`^(<Subject \\d>):.*locked voice reference: @<ref:${old}>`, "m");
  // The label found here, such as "<Subject 1>", is looked for in the other prompts as well and
  // taken for the same person there.
  const subject = prompts.map((prompt) => prompt.match(locked)?.[1]).find(Boolean);
  return read.flatMap((clip, index) => {
    const prompt = prompts[index];
    if (!subject || prompt.includes(old) || !new RegExp(`${subject}[^<]* speaks`).test(prompt)) return [];
    // With the new voice n9, "<Subject 1>: a young woman." becomes "<Subject 1>: a young woman;
    // locked voice reference: @<ref:n9>". The final full stop goes, so that the addition stays in
    // the same line.
    const voiced = prompt.replace(
      new RegExp(`^(${subject}:.*?)\\.?$`, "m"),
      (_, line) => `${line}; locked voice reference: @<ref:${fresh}>`,
    );
    const args = { id: fieldOf(clip, "id"), prompt: voiced, append_reference_node_ids: [fresh] };
    return [{ tool: "canvas_update_node", args }];
  });
}

/** Another voice for a person takes the old one's place in every clip that has it. */
function revoiced(wish: string, turns: Turn[], clips: string[]): object {
  const { results } = progressOf(turns);
  const [listed] = results("canvas_list_nodes");
  if (!listed) return { tool: "canvas_list_nodes", args: {} };
  const voices = nodesIn(listed).filter(({ title }) => title.startsWith("角色音色"));
  const nameOf = ({ title }: { title: string }) => title.replace(/^角色音色 · (?:主角)?/, "");
  const isLead = /[男女]主|主角/.test(wish);
  const named = voices.filter((voice) => wish.includes(nameOf(voice)));
  // A name in the wish beats a role. Without either the list stays empty, and the user is asked
  // whose voice is meant unless `isOnlyOne` settles it.
  const meant =
    named.length > 0 || !(isLead || /婆婆|对手|配角/.test(wish))
      ? named
      : voices.filter(({ title }) => title.includes("主角") === isLead);
  const isOnlyOne = voices.length === 1 && /^(?:把|将)?(?:旁白|声音|嗓音|音色)/.test(wish);
  const [old] = isOnlyOne ? voices : meant;
  const names = voices.map(nameOf).join("、");
  if (!old)
    return {
      reply: names
        ? `这部片子里有${names}的声音。想换谁的？`
        : "各段还没有共用的音色。出片以后再告诉我换谁的声音。",
    };
  const [made] = results("generate_audio");
  // "声音换成一个低沉的男声" yields "低沉的男声": the text after the verb up to the next ，, 。 or ！, at least two
  // characters long.
  const voiceDesc = wish.match(/(?:[换改变]成|再|更)(?:一?个)?([^，。！]{2,})/)?.[1] ?? "换一种音色";
  if (!made) {
    const args = { title: old.title, prompt: "今天想带你看一样东西，你听我慢慢说。", voiceDesc };
    return { tool: "generate_audio", args };
  }
  const read = results("canvas_get_node");
  if (read.length === 0) return calling(clips.map((id) => ({ tool: "canvas_get_node", args: { id } })));
  const speaking = read.filter((clip) => upstreamOf(clip).includes(old.id));
  const fresh = fieldOf(made, "node_id");
  // Swaps and additions go out in one batch, because any update result closes this step for good
  // on the next call.
  if (speaking.length > 0 && results("canvas_update_node").length === 0)
    return calling([
      ...speaking.map((clip) => {
        // The whole list is sent with the new voice in the old one's place, so the other
        // references stay and keep their order.
        const reference_node_ids = upstreamOf(clip).map((id) => (id === old.id ? fresh : id));
        return { tool: "canvas_update_node", args: { id: fieldOf(clip, "id"), reference_node_ids } };
      }),
      ...firstHeardIn(read, old.id, fresh),
    ]);
  const changed = results("canvas_update_node").map((result) => fieldOf(result, "node_id"));
  const titles = read
    .filter((clip) => changed.includes(fieldOf(clip, "id")))
    .map((clip) => fieldOf(clip, "title"))
    .join("」「");
  return {
    reply: `${nameOf(old)}的新音色在画布上${titles && `，「${titles}」已经换用它，重新生成后就能听到`}。`,
  };
}

/** The shots of a clip must fall within its new length. Nothing when they do. */
function retimed(turns: Turn[], id: string, seconds: number): object | undefined {
  const { results } = progressOf(turns);
  if (results("canvas_update_node").length > 0) return undefined;
  const [read] = results("canvas_get_node");
  if (!read) return { tool: "canvas_get_node", args: { id } };
  const prompt = fieldOf(read, "prompt");
  // A clip whose length cannot be read gives `NaN`, which fails `before > 0` below, and its prompt
  // stays as it is.
  const before = Number(read.match(/"seconds":([\d.]+)/)?.[1]);
  // Times are scaled in proportion: going from 12 to 8 seconds, a shot at 00:06.000 moves to 6 * 8
  // / 12 = 4 seconds.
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
