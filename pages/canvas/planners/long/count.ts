import { recordedShot } from "../../../../common/planning/long/records";
import { hundredths, sum } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { isLongFilm, isLongGroup, type LongNode, longformFrameRows, spanOf } from "./group";

/* A film's length, its plan and its numbers follow the shots that it has. */

/** Answers whether a shot had left or come back. The others keep their `start`, which is their place in the source's sound. */
export function countShots(canvas: Pick<Canvas, "groupChildren">, group: LongNode): boolean {
  const { longform: record } = group;
  const rows = longformFrameRows(canvas, group);
  const isWhole = rows.length === (record.shotCount ?? rows.length);
  if (isWhole && rows.every(({ index }, at) => index === at)) return false;

  for (const frame of canvas.groupChildren(group.id)) {
    if (!frame.longfilmFrame || rows.some((row) => row.frame === frame)) continue;
    delete frame.longfilmFrame;
    frame.title = "起点帧";
  }
  const { plan } = record;
  const planned = rows.map(({ video, start }, index) => {
    const { end = 0 } = video.longform;
    const known = plan?.shots.find((shot) => shot.start === start);
    const seconds = video.videoSeconds ?? 0;
    return { ...(known ?? recordedShot({ index, start, end, seconds, span: spanOf(video) })), index };
  });
  for (const [index, { video, frame }] of rows.entries()) {
    video.longform.index = index;
    if (frame) frame.longfilmFrame = { ...frame.longfilmFrame, groupId: group.id, index };
    // The clips that an agent has written keep their titles.
    for (const node of plan ? [video, frame] : [])
      if (node) node.title = node.title.replace(/^第 \d+ 段/, `第 ${index + 1} 段`);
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
