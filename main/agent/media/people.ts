import { trimmedText } from "../../../common/values";
import type { ToolResult } from "../../base/tools/record";
import type { CharacterGallery } from "../../gallery";
import { readPicture } from "../images/source";
import type { BuiltInArgs } from "../tools/declared";
import type { AgentContext } from "../types";
import { answering, type Hand, titled } from "./hand";

const LISTED = 15;
const MOST = 40;

const refuse = (error: string): ToolResult => ({ ok: false, error });

type People = Pick<CharacterGallery, "readCustomPortraits" | "copyCustomPortrait" | "importCustomPortrait">;

/** The user's own people, for the agent. A model learns their names alone; a picture leaves with the request that uses it. */
export function createGalleryOp(people: People) {
  const actions: Record<
    string,
    (args: BuiltInArgs<"character_gallery_op">, hand: Hand, context: AgentContext) => Promise<ToolResult>
  > = {
    async list({ query, limit }) {
      const word = trimmedText(query).toLowerCase();
      const all = people.readCustomPortraits();
      const items = all
        .filter(({ 标题 }) => 标题.toLowerCase().includes(word))
        .slice(0, Math.min(MOST, Math.max(1, Math.trunc(Number(limit)) || LISTED)))
        .map(({ id, 标题, 分区 }) => ({ id, title: 标题, category: 分区 }));
      return { ok: true, data: { total: all.length, shown: items.length, items } };
    },
    async send_to_canvas({ item_id, title }, hand) {
      const id = trimmedText(item_id);
      if (!id) return refuse("请传入要上画布的 item_id（来自 list）");
      const copy = await people.copyCustomPortrait({ id });
      const fields = { title: titled(title, copy.title), src: copy.mediaUrl };
      const node_id = await hand.place({ kind: "image", ...fields, status: "ready" });
      return { ok: true, node_id, data: { node_id, ...fields } };
    },
    async import_node({ node_id, name, section }, hand, { mediaDir }) {
      if (!trimmedText(node_id)) return refuse("导入自定义人物需要提供画布图片节点 node_id");
      const { node, imageUrl: src } = await readPicture(hand, node_id, mediaDir);
      const title = trimmedText(name) || trimmedText(node.title) || "自定义角色";
      const { id, 标题, 分区 } = await people.importCustomPortrait({ src, title, section });
      return { ok: true, data: { id, title: 标题, category: 分区 } };
    },
  };

  return {
    characterGalleryOp: answering("character_gallery_op", "人物库操作失败", async (args, hand, context) => {
      const action = trimmedText(args.action) || "list";
      if (!Object.hasOwn(actions, action)) return refuse(`不支持的人物库操作：${action}`);
      return actions[action](args, hand, context);
    }),
  };
}
