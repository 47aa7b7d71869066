/*
 * Handles a wish to change a re-creation on the canvas, one step per call, chosen by the results
 * already in the turns. The list of nodes comes first, because the cards are found by type and
 * title in it. A quoted line changes a script card, and a described look replaces the picture of a
 * subject card. Wishes about length, shape or renewal get directions only, and the rest goes to
 * `recut`.
 */
import type { Turn } from "./asked";
import { LOOK } from "./drama/film";
import { givingUp, progressOf } from "./progress";
import { clipsNamed, nodesIn, OPEN_WISH, recut } from "./recut";
import { fieldOf } from "./results";

/* What the user wants changed in a re-creation on the canvas. */

const SLOTS: [words: RegExp, title: RegExp, picture: (look: string) => string][] = [
  [/场景|地点|背景|环境/, /^场景/, (look) => `${look}，空无一人，完整交代空间与光线。`],
  [/产品|商品/, /商品/, (look) => `一件${look}，纯白背景，正面。`],
  [
    /[衣衫裙裤装服袍帽鞋]|发型|主角|[男女]主|主讲/,
    /^主角/,
    (look) => `穿${look}的年轻人，正面全身，纯色背景。`,
  ],
];
const GO_ON =
  "变了的关键帧和分段标着「上游已变更」：照分组顶栏的步骤更新，在那几段上点「重跑本段」，最后点「缝合」。";

/** `turns` begin with the wish. */
export function workbenchChange(wish: string, turns: Turn[]): object {
  const { results, error } = progressOf(turns);
  const [listed] = results("canvas_list_nodes");
  if (error) return givingUp(error);
  if (!listed) return { tool: "canvas_list_nodes", args: {} };
  const nodes = nodesIn(listed);

  const line = wish.match(/「(.+)」/)?.[1];
  if (line) {
    // Without a named clip the first one is meant; with several, the highest number wins.
    const number = Math.max(1, ...clipsNamed(wish));
    const card = nodes.find(({ title }) => title === `段 ${number} 台词`);
    if (!card) return OPEN_WISH;
    return results("canvas_update_node").length > 0
      ? { reply: `第 ${number} 段的台词改好了。${GO_ON}` }
      : { tool: "canvas_update_node", args: { id: card.id, content: line } };
  }
  const look = wish.match(LOOK)?.[1];
  const [, name, picture] = SLOTS.find(([words]) => words.test(wish)) ?? [];
  const slot = nodes.find(({ type, title }) => type === "subject" && name?.test(title));
  if (look && slot && picture) return replaced(turns, slot, { title: look, prompt: picture(look) });
  // This has to come before `recut`, which would submit clips itself for such a wish.
  if (/\d+\s*秒|\d+:\d+|[横竖][屏版]|重新?(?:生成|做|拍)/.test(wish))
    return { reply: "时长和画幅在各段的卡片上改，改好后点「重跑本段」：提示词复核过才会出片。" };
  const clips = nodes.filter(({ type, title }) => type === "video" && /^段 \d+/.test(title));
  return (
    recut(
      wish,
      turns,
      clips.map(({ id }) => id),
    ) ?? OPEN_WISH
  );
}

/** Only the first picture of a card counts. */
function replaced(turns: Turn[], { id, title }: { id: string; title: string }, picture: object): object {
  const { results } = progressOf(turns);
  const [drawn] = results("generate_image");
  const done = results("canvas_subject_op");
  const subject = (args: object) => ({ tool: "canvas_subject_op", args: { node_id: id, ...args } });
  if (!drawn) return { tool: "generate_image", args: picture };
  if (done.length === 0) return subject({ action: "list_members" });
  // The results of `canvas_subject_op` serve as the step counter. With an old picture there are
  // three: list, remove, add; an empty card needs only list and add. Hence the limit of 3 or 2
  // below. The new picture is drawn before any of them, so the card keeps its old one until then.
  const old = done[0].match(/"members":\[\{"id":"([^"]+)"/)?.[1];
  if (old && done.length === 1) return subject({ action: "remove_member", member_id: old });
  return done.length < (old ? 3 : 2)
    ? subject({ action: "add_members", member_node_ids: [fieldOf(drawn, "node_id")] })
    : { reply: `「${title}」换好了。${GO_ON}` };
}
