import { renumberedTitle } from "../../../common/planning/storyboard-rows";
import { stripGroupKey } from "../../../common/planning/strips";
import type { NodeQuestion } from "../../../common/records/node-view";
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";

/** Cards of a film's clips are called by their numbers, and so are the strips in which their pictures stand. */
export function takeNumbers({ state }: Canvas, { cards, numbers }: NonNullable<NodeQuestion["numbered"]>) {
  const now = new Map(numbers);
  const numberOf = (clip: number) => now.get(clip) ?? clip;
  const strips = new Map<string, string>();
  for (const node of state.nodes.filter(({ id }) => cards.includes(id))) {
    const { title: before, segment_index } = node;
    node.title = renumberedTitle(before, numberOf);
    if (segment_index) node.segment_index = numberOf(segment_index);
    if (node.type === "image") strips.set(stripGroupKey(before), stripGroupKey(node.title));
  }
  for (const node of state.nodes) {
    const key = strips.get(node.stripKey ?? "");
    if (key) setFields(node, { stripKey: key, ...(node.type === "label" && { title: key }) });
  }
}
