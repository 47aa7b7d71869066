/*
 * Gives the cards of a film's clips the numbers handed in and moves strips along with them. The
 * first pass retitles cards and collects old and new strip keys from pictures; the second needs
 * that finished map to rekey strips and their labels.
 */
import { renumberedTitle } from "../../../common/planning/storyboard-rows";
import { stripGroupKey } from "../../../common/planning/strips";
import type { NodeNote } from "../../../common/records/node-view";
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";

/** Cards of a film's clips are called by their numbers, and so are the strips in which their pictures stand. */
export function takeNumbers({ state }: Canvas, numbered: NonNullable<NodeNote["numbered"]>) {
  const numbers = new Map(numbered);
  const strips = new Map<string, string>();
  for (const node of state.nodes) {
    const clip = numbers.get(node.id);
    if (!clip) continue;
    const { title: before } = node;
    node.title = renumberedTitle(before, () => clip);
    if (node.segment_index) node.segment_index = clip;
    if (node.type === "image") strips.set(stripGroupKey(before), stripGroupKey(node.title));
  }
  // Each node is looked up once by its old key, so strips that swap numbers do not chain.
  for (const node of state.nodes) {
    const key = strips.get(node.stripKey ?? "");
    if (key) setFields(node, { stripKey: key, ...(node.type === "label" && { title: key }) });
  }
}
