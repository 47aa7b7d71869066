import { shownNow } from "../../../../common/models/references";
import { findNames } from "../../../../common/names-in-text";
import { titlesOf } from "../../../../common/planning/long/segment-pictures";
import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { isMadeFrom } from "../../generation/made-from";
import { isShotReady } from "../shot-runs";
import { type LongNode, longfilmAnchorNode, type longformFrameRows, shotOf } from "./group";
import { showsOther } from "./run/first-frame";

/* Whether a picture or a clip still shows somebody as they were. */

/** It was made from the lead's card, which had another picture then. One that is not finished will have another. */
export const showsOldLead = (lead: CanvasNode | undefined, { madeFrom = [] }: CanvasNode) =>
  lead !== undefined &&
  madeFrom.includes(lead.id) &&
  !(isShotReady(lead) && madeFrom.includes(lead.src ?? ""));

/** The photo of somebody in it is another than when it was made; of a thing that was kept back then it shows none. */
export const showsOldPhoto = ({ scene }: Canvas, { references, madeFrom }: CanvasNode) =>
  references.some(({ id, of, notWith, ...one }) => {
    const isIn = notWith === undefined || madeFrom?.some((input) => input === id || input === of);
    const { src } = (of && isIn && shownNow(scene, { ...one, id, of })) || {};
    return src && madeFrom && !madeFrom.includes(src);
  });

/**
 * "「IMG_1.jpg」": the photos that its shot has shared with a first frame since that was drawn. What the shot's text speaks of,
 * and that of the frame doesn't, only comes later. A line speaks also of what is seen all along.
 */
export function photosSince(canvas: Canvas, frame: CanvasNode): string {
  const shot = shotOf(canvas, frame);
  const comesLater = ({ id, title, src = "" }: CanvasNode) => {
    const names = [promptMarker(id), ...titlesOf({ id, title, src })];
    const isToldIn = (text = "") => findNames(text, names).length > 0;
    return shot && isToldIn(shot.longform.rawPrompt) && !isToldIn(frame.prompt);
  };
  return canvas.state.edges
    .filter(({ to, hidden }) => hidden && to === frame.id && frame.madeFrom)
    .flatMap(({ from }) => canvas.nodeById(from) ?? [])
    .filter((photo) => !isMadeFrom(frame, photo) && !comesLater(photo))
    .map(({ title }) => `「${title}」`)
    .join("");
}

/** Tells of a clip and its first frame whether one of them shows somebody as they were. */
export function showsOldLook(canvas: Canvas, group: LongNode) {
  const lead = longfilmAnchorNode(canvas, group);
  const src = lead && isShotReady(lead) ? lead.src : undefined;
  const isOld = (node: CanvasNode, showsOther: boolean) =>
    isShotReady(node) && ((src && showsOther) || showsOldPhoto(canvas, node));
  return ({ video, frame }: ReturnType<typeof longformFrameRows>[number]) =>
    isOld(video, (video.longform.leadSrc ?? src) !== src) ||
    // Whoever has others in a shot since is asked when they order it.
    (frame !== undefined && !showsOther(frame) && isOld(frame, showsOldLead(lead, frame)));
}
