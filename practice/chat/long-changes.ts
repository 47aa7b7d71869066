import type { Turn } from "./asked";
import { LOOK } from "./drama/film";
import { calling, givingUp, progressOf } from "./progress";
import { clipsNamed, nodesIn, OPEN_WISH, recut, upstreamOf } from "./recut";
import { fieldOf } from "./results";

/* What the user wants changed in a long film on the canvas. */

const CHANGES =
  /改|换|调|加|删|[去剪拿]掉|不要|重[新画绘做拍]|交换|[缩延变][短长]|\d+\s*秒|再(?:生成|做|拍|来)一?遍/;

export const changesLongFilm = (system: string, wish: string) =>
  system.includes("group「长片 · ") &&
  CHANGES.test(wish) &&
  !/[?？]\s*$|^(?:请|帮我)?(?:生成|画|写|做)/.test(wish);

const CARDS: [words: RegExp, title: string, change: (prompt: string, look: string) => string][] = [
  [
    /场景|地点|背景|环境/,
    "场景空镜",
    (prompt, look) => prompt.replace(/^(?!场景空镜)([^：\n]+：).*$/m, (_, name) => name + look),
  ],
  [
    /[衣衫裙裤装服袍帽鞋]|发型|主角|[男女]主|定妆/,
    "定妆参考",
    (prompt, look) => prompt.replace(/^([^：\n]+：.*)，.*$/m, (_, others) => `${others}，${look}`),
  ],
];

/** `turns` begin with the wish. */
export function longFilmChange(wish: string, turns: Turn[]): object {
  const { results, error } = progressOf(turns);
  const [listed] = results("canvas_list_nodes");
  if (error) return givingUp(error);
  if (!listed) return { tool: "canvas_list_nodes", args: {} };
  const nodes = nodesIn(listed);
  const clips = nodes.filter(({ type, title }) => type === "video" && /^第 \d+ 段/.test(title));
  const ids = clips.map(({ id }) => id);
  const recutting = recut(wish, turns, ids);
  if (recutting) return recutting;

  const look = wish.match(LOOK)?.[1];
  const [, title, change] = CARDS.find(([words]) => words.test(wish)) ?? [];
  const card = nodes.find((node) => node.title === title);
  if (card && change && look) return redrawn(turns, card, (prompt) => change(prompt, look));
  const isEnding = /最后|结尾|结局/.test(wish);
  const clip = isEnding ? ids.at(-1) : ids[Math.max(1, ...clipsNamed(wish)) - 1];
  const line = wish.match(/「(.+)」/)?.[1];
  const action = isEnding && wish.match(/[，,：:](.{2,})$/)?.[1];
  if (!clip || !(line || action)) return OPEN_WISH;
  return retold(turns, clip, (prompt) =>
    line
      ? prompt.replace(/「[^」]*」(?!.*「)/s, `「${line}」`)
      : prompt.replace("[Shot 1] ", (shot) => `${shot}${action}。`),
  );
}

/** A card of the film, and then the first frames that were drawn from it. */
function redrawn(
  turns: Turn[],
  card: { id: string; title: string },
  change: (prompt: string) => string,
): object {
  const { results } = progressOf(turns);
  const read = results("canvas_get_node");
  const drawn = results("generate_image");
  const order = (node: string, prompt = fieldOf(node, "prompt")) => ({
    tool: "generate_image",
    args: {
      title: fieldOf(node, "title"),
      prompt,
      ratio: fieldOf(node, "ratio") || "16:9",
      reference_node_ids: upstreamOf(node),
    },
  });
  if (read.length === 0) return { tool: "canvas_get_node", args: { id: card.id } };
  if (drawn.length === 0) return order(read[0], change(fieldOf(read[0], "prompt")));
  const frames = nodesIn(results("canvas_list_nodes")[0]).filter(({ title }) =>
    /^第 \d+ 段起点帧/.test(title),
  );
  if (read.length === 1 && frames.length > 0)
    return calling(frames.map(({ id }) => ({ tool: "canvas_get_node", args: { id } })));
  // The end of the shot before it has no words.
  const due = read.slice(1).filter((frame) => fieldOf(frame, "prompt"));
  if (drawn.length === 1 && due.length > 0) return calling(due.map((frame) => order(frame)));
  return {
    reply: `「${card.title}」${due.length > 0 ? "和各段的起点帧" : ""}换好了。已经出片的各段还是原来的样子：告诉我重新生成哪一段，或在它们上面点「生成」，最后点分组框上的「缝合」。`,
  };
}

function retold(turns: Turn[], id: string, change: (prompt: string) => string): object {
  const { results } = progressOf(turns);
  const [read] = results("canvas_get_node");
  if (!read) return { tool: "canvas_get_node", args: { id } };
  if (results("canvas_update_node").length === 0)
    return { tool: "canvas_update_node", args: { id, prompt: change(fieldOf(read, "prompt")) } };
  return results("submit_video_node").length === 0
    ? { tool: "submit_video_node", args: { node_id: id } }
    : { reply: "这一段已经照新的内容重新生成。点分组框上的「缝合」，就会换进成片。" };
}
