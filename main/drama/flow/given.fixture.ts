import { COLUMNS, storyboardOf } from "../../../practice/chat/drama/story";
import type { Studio } from "../../../tests/support/studio";

/** A storyboard that the user has brought, and the step with which the model reads it. */
export async function bringStoryboard({ canvas }: Studio, title = "《旧账本》") {
  const table = { title, columns: COLUMNS, rows: storyboardOf(30, "吸水巾") };
  const { node_id: id } = await canvas.call("canvas_write_table", table);
  return { card: { id, kind: "table", title }, reading: { tool: "canvas_get_node", args: { id } } };
}
