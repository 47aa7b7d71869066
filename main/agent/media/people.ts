/*
 * Lets the agent list the character gallery, put one of its pictures on the canvas, and turn a
 * canvas picture into a custom person. The exported operation picks one of three actions by name:
 * `list` gives out the ids that `send_to_canvas` takes, and `import_node` goes the other way, from
 * canvas to gallery. Refusals are returned before anything is placed or imported.
 */
import { clamp, trimmedText } from "../../../common/values";
import { refusal } from "../../base/tools/answers";
import type { ToolResult } from "../../base/tools/record";
import type { CharacterGallery } from "../../gallery";
import { searchTextOf, summaryOf } from "../../gallery/stock";
import { type Hand, titled, withHand } from "../hand";
import { readPicture } from "../source";
import type { BuiltInArgs } from "../tools/declared";
import type { AgentContext } from "../types";

const LISTED = 15;
const MOST = 40;

type People = Pick<
  CharacterGallery,
  "readCustomPortraits" | "copyCustomPortrait" | "importCustomPortrait" | "stock"
>;

/** The gallery for the agent. A model learns names alone; a picture leaves with the request that uses it. */
export function createGalleryOp(people: People) {
  const actions: Record<
    string,
    (args: BuiltInArgs<"character_gallery_op">, hand: Hand, context: AgentContext) => Promise<ToolResult>
  > = {
    async list({ kind = "portraits", query, limit }) {
      const word = trimmedText(query).toLowerCase();
      // A limit that is missing, zero or no number becomes 15, the rest is held between 1 and 40:
      // "7.9" gives 7, -3 gives 1, 100 gives 40.
      const most = clamp(Math.trunc(Number(limit)) || LISTED, 1, MOST);
      if (kind === "custom") {
        // The word is sought in the whole record as JSON, so an id matches as well as a title.
        const own = people
          .readCustomPortraits()
          .filter((one) => JSON.stringify(one).toLowerCase().includes(word));
        const items = own.slice(0, most);
        return { ok: true, data: { kind, count: items.length, items } };
      }
      // Custom people come first, so they are the last to fall to the limit. `total` counts this
      // pool before the query narrows it.
      const pool = [
        ...(kind === "portraits" ? people.readCustomPortraits() : []),
        ...people.stock.list(kind),
      ];
      const items = pool
        .filter((item) => searchTextOf(item).includes(word))
        .slice(0, most)
        .map(summaryOf);
      return { ok: true, data: { kind, total: pool.length, shown: items.length, items } };
    },
    async send_to_canvas({ kind = "portraits", item_id, title }, hand) {
      const id = trimmedText(item_id);
      if (!id) return refusal("请传入要上画布的 item_id（来自 list）");
      // An id among the custom people wins whatever `kind` says; others are looked up in the stock
      // under `kind`.
      const isOwn = people.readCustomPortraits().some((one) => String(one.id) === id);
      const copy = isOwn ? await people.copyCustomPortrait({ id }) : await people.stock.copy(kind, id);
      if (!copy) return refusal(`人物库中找不到条目 ${id}`);
      const fields = { title: titled(title, copy.title), src: copy.mediaUrl };
      const node_id = await hand.place({ kind: "image", ...fields, status: "ready", imported: true });
      return { ok: true, node_id, data: { node_id, ...fields } };
    },
    async import_node({ node_id, name, section }, hand, { mediaDir }) {
      if (!trimmedText(node_id)) return refusal("导入自定义人物需要提供画布图片节点 node_id");
      const { node, imageUrl: src } = await readPicture(hand, node_id, mediaDir);
      const title = trimmedText(name) || trimmedText(node.title) || "自定义角色";
      const { id, 标题, 分区 } = await people.importCustomPortrait({ src, title, section });
      return { ok: true, data: { id, title: 标题, category: 分区 } };
    },
  };

  return {
    characterGalleryOp: withHand("character_gallery_op", "人物库操作失败", async (args, hand, context) => {
      const action = trimmedText(args.action) || "list";
      // `actions` inherits names such as `toString`; asking for own keys refuses them like an
      // unknown action.
      if (!Object.hasOwn(actions, action)) return refusal(`不支持的人物库操作：${action}`);
      return actions[action](args, hand, context);
    }),
  };
}
