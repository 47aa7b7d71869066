import { recordedShot } from "../../../../common/planning/long/records";
import { hundredths, sum } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { isLongFilm, isLongGroup, type LongNode, longformFrameRows, spanOf } from "./group";

/* A film's length, its plan and its numbers follow the shots that it has. */

const renamed = (title: string, name: string) => title.replace(/^(?:第 \d+ 段|摘出的分段)/, name);
const numbered = (title: string, index: number) => renamed(title, `第 ${index + 1} 段`);

export const titleOutside = (title: string) => renamed(title, "摘出的分段");

/** Answers whether a shot had left or come back. The others keep their `start`, which is their place in the source's sound. */
export function countShots(canvas: Pick<Canvas, "groupChildren">, group: LongNode): boolean {
  const { longform: record } = group;
  const rows = longformFrameRows(canvas, group);
  // The clips that an agent has written keep their titles. An undo leaves a finished shot the title that it had last.
  const { plan } = record;
  const isNamed = (title: string, index: number) => !plan || title === numbered(title, index);
  const isRight = rows.every(({ index, video }, at) => index === at && isNamed(video.title, at));
  if (isRight && rows.length === (record.shotCount ?? rows.length)) return false;

  for (const frame of canvas.groupChildren(group.id)) {
    if (!frame.longfilmFrame || rows.some((row) => row.frame === frame)) continue;
    delete frame.longfilmFrame;
    frame.title = "起点帧";
  }
  const planned = rows.map(({ video, start }, index) => {
    const { end = 0 } = video.longform;
    const known = plan?.shots.find((shot) => shot.start === start);
    const seconds = video.videoSeconds ?? 0;
    return { ...(known ?? recordedShot({ index, start, end, seconds, span: spanOf(video) })), index };
  });
  for (const [index, { video, frame }] of rows.entries()) {
    video.longform.index = index;
    if (frame) frame.longfilmFrame = { ...frame.longfilmFrame, groupId: group.id, index };
    for (const node of plan ? [video, frame] : []) if (node) node.title = numbered(node.title, index);
  }
  const total = hundredths(sum(rows.map(({ video }) => spanOf(video))));
  Object.assign(record, { total, shotCount: rows.length }, isLongFilm(group) && { targetSeconds: total });
  delete record.stitchedAt;
  if (plan) record.plan = { ...plan, total, shots: planned };
  return true;
}

/** Any change may have taken a shot away. */
export function installCount(canvas: Canvas) {
  canvas.hooks.changed.add(({ nodes }) => {
    const changed = nodes.filter((node) => isLongGroup(node) && countShots(canvas, node));
    if (changed.length > 0) canvas.renderAll();
  });
}
