/*
 * Keeps the keyframes of dropped clips and hands them back when the same clip returns. setAside
 * stores each frame in the guard's spareFrames with a hash of its clip's storyboard rows; takeBack
 * compares that hash with the current storyboard and moves matching frames back among the
 * generated images. It has to run before new keyframes are drawn, as a clip that has one gets none
 * back.
 */
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { nodesIn } from "../../../common/records/node-view";
import { addNote } from "../../agent/run/hosting";
import { type DramaImageRecord, extractClipNumFromTitle, ofCategory, titleAndId } from "../pictures";
import { hashPromptText } from "../text";
import type { Filmed } from "./filmed";
import type { Production } from "./production";
import { isUpToDate } from "./redrawn";

/** The keyframes of clips that a shorter storyboard has lost: its user may want the longer film back. */

const shotsOf = (rows: string[][] = [], clip: number) => {
  // The hash covers all rows of the clip, so one changed cell makes its old keyframes unfit. A
  // clip without rows gets no hash, and setAside drops its frames.
  const own = rows.filter((row) => extractRowClipNumber(row) === clip);
  return own.length > 0 ? hashPromptText(JSON.stringify(own)) : "";
};

export function setAside({ guard }: Production, frames: DramaImageRecord[], filmed: Filmed | undefined) {
  const spare = frames.flatMap((frame) => {
    const shots = shotsOf(filmed?.rows, extractClipNumFromTitle(frame.title));
    return shots ? { ...frame, shots } : [];
  });
  // A frame set aside later replaces an older one of the same title, so a title is not kept from
  // two different times.
  guard.state.spareFrames = [
    ...guard.state.spareFrames.filter((old) => spare.every(({ title }) => title !== old.title)),
    ...spare,
  ];
}

/** Those whose clip is there again as it was are not drawn, and paid for, a second time. */
export async function takeBack(production: Production) {
  const { run, guard } = production;
  const { state } = guard;
  const rows = state.storyboardTableSnapshot?.rows;
  const drawn = ofCategory(state.generatedImages, "keyframe").map(({ title }) =>
    extractClipNumFromTitle(title),
  );
  const fits = state.spareFrames.filter((frame) => {
    const clip = extractClipNumFromTitle(frame.title);
    return !drawn.includes(clip) && frame.shots === shotsOf(rows, clip) && isUpToDate(guard, frame);
  });
  if (fits.length === 0) return;
  const nodes = nodesIn(await run.context.canvas.call("canvas_list_nodes", { type: "image" }));
  // The user may have deleted the node, or it may hold no picture. The hash is taken off, since it
  // belongs only to the spare list.
  const back = fits
    .filter(({ node_id }) => nodes.some(({ id, hasSrc }) => id === node_id && hasSrc))
    .map(({ shots: _, ...frame }): DramaImageRecord => frame);
  // Every fitting frame leaves the list, even one whose node is gone, so it is not tried again.
  state.spareFrames = state.spareFrames.filter((frame) => !fits.includes(frame));
  state.generatedImages.push(...back);
  production.knownPictures.push(...back);
  if (back.length > 0)
    addNote(run, `关键帧 ${back.map(titleAndId).join("、")} 还在，和新分镜对得上：直接引用，不要重画。`);
}
