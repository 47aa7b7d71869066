import type { LongfilmPlanShot } from "../../../../../common/planning/long/records";
import { renameMarkers } from "../../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { layEdge } from "../../laying";
import { dressShot, withPicturedLead } from "../film/cast";
import { materialsOf, type PlannedFilm } from "../film/draft";
import { copyId } from "../frames";
import { type LongNode, longfilmAnchorNode, longformShots } from "../group";

const rowOf = ({ longform }: LongNode) =>
  ({ ...longform, prompt: longform.rawPrompt, line: longform.dialogue }) as unknown as LongfilmPlanShot;

/**
 * Gives a shot and its first frame the pictures of those who are in it by now, as the layout would. Answers what the frame
 * is to be told of them.
 */
export function recast(canvas: Canvas, group: LongNode, shot: LongNode, frame?: CanvasNode) {
  const { source = "idea", storyBible, sourceId, place } = group.longform;
  const node = canvas.nodeById(sourceId);
  if (!storyBible || !node || source === "ref") return undefined;
  const film = withPicturedLead({
    ...materialsOf(canvas, node, source),
    storyBible,
    shots: longformShots(canvas, group).map(rowOf),
  } as PlannedFilm);
  const anchor = longfilmAnchorNode(canvas, group);
  const { people, looks, told, charRefs, useAnchor } = dressShot(film, rowOf(shot), anchor, place);
  // The shot's text speaks of them by their ids.
  const known = (id: string) => {
    const { of = "" } = charRefs.find((one) => one.id === id) ?? {};
    return shot.references.find((one) => of && one.of === of)?.id ?? id;
  };
  const isPortrait = ({ id, name = "" }: { id: string; name?: string }) =>
    id.startsWith("lf-char-") && name.split("、").every((one) => people.includes(one));
  for (const target of frame ? [shot, frame] : [shot]) {
    const others = target.references.filter(
      (one) => !isPortrait(one) && one.id !== (anchor && copyId(anchor)),
    );
    target.references = [
      ...charRefs.filter(isPortrait).map((one) => ({ ...one, id: known(one.id) })),
      ...others,
    ];
    canvas.state.edges = canvas.state.edges.filter(({ from, to }) => from !== anchor?.id || to !== target.id);
    if (anchor && useAnchor) layEdge(canvas, anchor, target);
  }
  Object.assign(shot.longform, { usesAnchor: useAnchor, looks });
  return renameMarkers(told, known);
}
