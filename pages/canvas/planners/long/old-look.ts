import { shownNow } from "../../../../common/models/references";
import { isNarrator } from "../../../../common/prompts/turns";
import { cleanText } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { isMadeFrom } from "../../generation/made-from";
import { isShotReady } from "../shot-runs";
import { type LongNode, longfilmAnchorNode, type longformFrameRows, peopleSeen } from "./group";
import { shownBy } from "./run/own-words";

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

/** Who is on a first frame that was drawn when others were there at first, and who is `missing`. */
export function othersOn(group: LongNode, shot: LongNode, { longfilmFrame }: CanvasNode) {
  // Older projects have noted a narrator, too.
  const shows = longfilmFrame?.shows?.filter((name) => !isNarrator(name));
  const people = longfilmFrame?.told?.people ?? peopleSeen(group, shot);
  const missing = people.filter((name) => !shows?.includes(name));
  return !shows || (missing.length === 0 && shows.length === people.length) ? undefined : { shows, missing };
}

/** A first frame that was drawn when its shot had another first moment. */
export const showsOldStart = (
  { longform }: LongNode,
  { longfilmFrame: { begins } = {} as never }: CanvasNode,
) => begins !== undefined && cleanText(begins) !== cleanText(shownBy(longform));

/** "「IMG_1.jpg」": the photos that its shot has shared with a first frame since that was drawn. */
export const photosSince = ({ state, nodeById }: Canvas, frame: CanvasNode): string =>
  state.edges
    .filter(({ to, hidden }) => hidden && to === frame.id && frame.madeFrom)
    .flatMap(({ from }) => nodeById(from) ?? [])
    .filter((photo) => !isMadeFrom(frame, photo))
    .map(({ title }) => `「${title}」`)
    .join("");

/** Tells of a clip and its first frame whether one of them shows somebody as they were. */
export function showsOldLook(canvas: Canvas, group: LongNode) {
  const lead = longfilmAnchorNode(canvas, group);
  const src = lead && isShotReady(lead) ? lead.src : undefined;
  const isOld = (node: CanvasNode, showsOther: boolean) =>
    isShotReady(node) && ((src && showsOther) || showsOldPhoto(canvas, node));
  return ({ video, frame }: ReturnType<typeof longformFrameRows>[number]) =>
    isOld(video, (video.longform.leadSrc ?? src) !== src) ||
    // Whoever has others in a shot since is asked when they order it.
    (frame !== undefined && !frame.longfilmFrame?.shows && isOld(frame, showsOldLead(lead, frame)));
}
