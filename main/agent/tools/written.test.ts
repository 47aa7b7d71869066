// @vitest-environment happy-dom

import { expect, test } from "vitest";
import type { Fields } from "../../../common/values";
import { openPageStudio } from "../../../tests/support/page-studio";
import { nodeTools } from "./canvas-tools";

/**
 * `id` only says which node to change, so it is left out and the remaining arguments are the ones
 * tested.
 */
const { id: _, ...declared } = nodeTools.find(({ name }) => name === "canvas_update_node")!.args;

test.each(Object.entries(declared))(
  "the canvas writes what agents may change of a node: %s",
  async (name, { type, items }) => {
    const { canvas } = await openPageStudio();
    const write = async (tool: string, args: Fields) => (await canvas.applyTool(tool, args)).node_id;
    const source = await write("canvas_write_node", { kind: "image" });
    const film = await write("canvas_write_node", { kind: "video" });
    const text = await write("canvas_write_node", { kind: "text" });
    const table = await write("canvas_write_table", { columns: ["镜号"], rows: [["1"]] });
    // An argument whose items are table rows gets `[[source]]`, any other list gets `[source]`.
    const list = [items === "tableRow" ? [source] : source];
    // Types that the map lacks, such as a string, fall back to the image's id, which also serves
    // as plain text.
    const value = { array: list, number: 7, boolean: true }[type as string] ?? source;
    const stored = () => JSON.stringify([canvas.state.nodes, canvas.state.edges]);
    const before = stored();
    // An argument may suit only one kind of node, so a change in any of the three is enough.
    for (const id of [film, text, table]) await canvas.applyTool("canvas_update_node", { id, [name]: value });
    expect(stored()).not.toBe(before);
  },
);
