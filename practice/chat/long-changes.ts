/*
 * Works out the next single step for a wish to change a film on the canvas: a tool call, a group
 * of calls or a reply. No state is kept between calls. Each time, the tool results found in the
 * turns tell how far the work has come, so steps run in a fixed order: list the nodes, read a card
 * or clip, write the change, then answer. The wish is sorted on the way into narration, recutting,
 * a new look, or one clip's line or ending.
 */
import type { Turn } from "./asked";
import { LOOK } from "./drama/film";
import { calling, givingUp, progressOf } from "./progress";
import { clipsNamed, nodesIn, OPEN_WISH, recut, upstreamOf } from "./recut";
import { fieldOf } from "./results";
import { workbenchChange } from "./workbench-changes";

/* What the user wants changed in a long film that lies on the canvas. */

const CHANGES =
  /改|换|调|加|删|[去剪拿]掉|不要|重[新画绘做拍]|交换|[缩延变][短长]|\d+\s*秒|再(?:生成|做|拍|来)一?遍/;

/** Undefined when the wish is not for a film that a planner has laid. */
export function plannedFilmChange(system: string, wish: string, turns: Turn[]): object | undefined {
  // A change word alone is not enough. 「生成一张海报，加标题」 has 加 but opens with an order for something
  // new, and a wish that ends with a question mark is left to others as well.
  if (
    !CHANGES.test(wish) ||
    /[?？]\s*$|^(?:请|帮我)?(?:生成|画|写|做)|(?:生成|[画写做拍来])一[条部个张幅支]|照片|海报|封面/.test(wish)
  )
    return undefined;
  if (/group「(?:长(?:片|视频) · |《)|「分镜剧本 · 《/.test(system)) return longFilmChange(wish, turns);
  return system.includes("group「视频复刻 · ") ? workbenchChange(wish, turns) : undefined;
}

interface Look {
  words: RegExp;
  /** The card that shows it, in films that have one. */
  title: string;
  /** Its picture in a short drama, which is drawn anew by its name. */
  inDrama: RegExp;
  onCard(prompt: string, look: string): string;
  /** In a shot. */
  told(look: string): string;
}

/**
 * Order counts, as the first entry whose words match is taken: a wish that names both 背景 and 裙
 * changes the place.
 */
const LOOKS: Look[] = [
  {
    words: /场景|地点|背景|环境/,
    title: "场景空镜",
    inDrama: /^场景_/,
    // Only the first labelled line changes, and its label stays: 「海边：沙滩，黄昏」 with 雪山 becomes
    // 「海边：雪山」.
    onCard: (prompt, look) => prompt.replace(/^(?!场景空镜)([^：\n]+：).*$/m, (_, name) => name + look),
    told: (look) => `地点在${look}。`,
  },
  {
    words: /产品|商品/,
    title: "",
    inDrama: /^产品_/,
    onCard: (prompt) => prompt,
    told: (look) => `产品是${look}。`,
  },
  {
    words: /[衣衫裙裤装服袍帽鞋]|发型|主角|[男女]主|定妆/,
    title: "定妆参考",
    inDrama: /^角色_1/,
    onCard: (prompt, look) => {
      // What follows the last comma of a labelled line gives way: 「小林：短发，米色毛衣」 with 红裙 becomes
      // 「小林：短发，红裙」. Where no line has that form, the look is added to the end of the first line.
      const dressed = prompt.replace(/^([^：，\n]+：.*)，.*$/m, (_, others) => `${others}，${look}`);
      return dressed === prompt ? prompt.replace(/$/m, () => `，穿${look}`) : dressed;
    },
    told: (look) => `主角穿${look}。`,
  },
];

/** `turns` begin with the wish. */
function longFilmChange(wish: string, turns: Turn[]): object {
  const { results, error } = progressOf(turns);
  const [listed] = results("canvas_list_nodes");
  // Must come before the check for a listing. A failed listing is not among the results, so it
  // would otherwise be asked for again.
  if (error) return givingUp(error);
  if (!listed) return { tool: "canvas_list_nodes", args: {} };
  const nodes = nodesIn(listed);
  const clips = nodes.filter(({ type, title }) => type === "video" && /^(?:第 \d+ 段|Clip\d+)/.test(title));
  const ids = clips.map(({ id }) => id);
  const narration = nodes.find(({ type, title }) => type === "audio" && title.startsWith("旁白"));
  if (narration && /台词|旁白|声音|嗓音|音色|「/.test(wish) && !/音乐|配乐/.test(wish))
    return {
      reply: `这部片子由「${narration.title}」统一念。在那张卡上改文字或换音色，点「生成」，再点分组框上的「缝合」就换好了，各段画面不用重做。`,
    };
  const recutting = recut(wish, turns, ids);
  if (recutting) return recutting;

  const look = wish.match(LOOK)?.[1];
  const meant = look && !wish.includes("「") ? LOOKS.find(({ words }) => words.test(wish)) : undefined;
  if (look && meant) {
    const ofDrama = nodes.find(({ title }) => meant.inDrama.test(title));
    if (ofDrama) return { reply: `要重画哪张图，请写出它的名字，例如：重绘 ${ofDrama.title}，换成${look}。` };
    const card = nodes.find(({ title }) => title === meant.title);
    return card
      ? redrawn(turns, card, (prompt) => meant.onCard(prompt, look))
      : toldEverywhere(turns, ids, meant.told(look));
  }
  const isEnding = /最后|结尾|结局/.test(wish);
  // Without a number this is the first clip, with several the highest. A number beyond the last
  // clip finds nothing and ends in OPEN_WISH.
  const clip = isEnding ? ids.at(-1) : ids[Math.max(1, ...clipsNamed(wish)) - 1];
  const line = wish.match(/「(.+)」/)?.[1];
  const action = isEnding && wish.match(/[，,：:](.{2,})$/)?.[1];
  if (!clip || !(line || action)) return OPEN_WISH;
  // Only the last quoted line of the prompt is replaced. The replacement is a function, so a $ in
  // the user's words stays a plain character.
  return retold(turns, clip, (prompt) =>
    line ? prompt.replace(/「[^」]*」(?!.*「)/s, () => `「${line}」`) : withAction(prompt, `${action}。`),
  );
}

/** A card of the film, and then the first frames that were drawn from it. */
function redrawn(
  turns: Turn[],
  card: { id: string; title: string },
  change: (prompt: string) => string,
): object {
  // The counts of results are the step: one reading is the card, later ones are frames, and one
  // drawing means that only the card is new. The card must come first, as its frames are drawn
  // from it.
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

/**
 * A prompt without this mark comes back unchanged, which `retold` takes as a wish it can't carry
 * out.
 */
const withAction = (prompt: string, action: string) => prompt.replace("[Shot 1] ", (shot) => shot + action);

function toldEverywhere(turns: Turn[], ids: string[], action: string): object {
  const { results } = progressOf(turns);
  const read = results("canvas_get_node");
  if (read.length === 0) return calling(ids.map((id) => ({ tool: "canvas_get_node", args: { id } })));
  if (results("canvas_update_node").length === 0)
    return calling(
      read.map((clip) => ({
        tool: "canvas_update_node",
        args: { id: fieldOf(clip, "id"), prompt: withAction(fieldOf(clip, "prompt"), action) },
      })),
    );
  return { reply: "各段的提示词都改好了。在它们上面点「生成」就能看到，最后点分组框上的「缝合」。" };
}

/**
 * Read, update, submit, reply, one step a call. The new prompt is compared with the old before the
 * update, so nothing is generated anew for a change that found no place.
 */
function retold(turns: Turn[], id: string, change: (prompt: string) => string): object {
  const { results } = progressOf(turns);
  const [read] = results("canvas_get_node");
  if (!read) return { tool: "canvas_get_node", args: { id } };
  if (results("canvas_update_node").length === 0) {
    const before = fieldOf(read, "prompt");
    const prompt = change(before);
    return prompt === before ? OPEN_WISH : { tool: "canvas_update_node", args: { id, prompt } };
  }
  return results("submit_video_node").length === 0
    ? { tool: "submit_video_node", args: { node_id: id } }
    : { reply: "这一段已经照新的内容重新生成。点分组框上的「缝合」，就会换进成片。" };
}
