// The second composer: one expression scrolls the whole film, and each shot has a bar of its own. For short tables.
import { resolve } from "node:path";
import { baseChain, type Composition, ffmpegArgs, SOUND, stackChain, videoChain } from "./encode";
import { anchorOf, EASE_SECONDS, easeOf, type MotionOrder, round4, type TimedShot } from "./motion";

/**
 * Builds the scroll offset as a sum in t: the first target stands as a constant, and each later
 * shot adds its change from the target before it. A finished step stays at 1, so once an ease is
 * over the sum is the current shot's target. Without shots the list stays at 0.
 */
export function scrollExpression(shots: TimedShot[], targets: number[], easeSeconds = EASE_SECONDS): string {
  if (shots.length === 0) return "0";
  const terms = shots.flatMap((shot, index) => {
    const change = round4((targets[index] ?? 0) - (targets[index - 1] ?? 0));
    if (index === 0) return [String(change)];
    const start = round4(shot.start);
    // Change 110, start 8 and ease 0.45 give half a step at t=8.225, which adds 55. The last shot
    // has no ease and jumps.
    const step =
      index === shots.length - 1
        ? `gte(t,${start})`
        : `clip((t-${start})/${round4(easeOf(shot, easeSeconds))},0,1)`;
    // A shot that keeps the offset of the one before needs no term; the first shot's constant
    // keeps the sum from being empty.
    return change ? [`${change}*${step}`] : [];
  });
  return terms.join("+");
}

export function buildExpressionCompose(order: Composition & MotionOrder & { hasAudio?: boolean }) {
  const { shots, rows, view, content, easeSeconds, anchorRow = 1 } = order;
  if (!shots?.length || !rows?.length) throw new Error("shots 和 layout.rows 不能为空");
  // Taken in the order of the shots, so that `own`, `targets` and the lit and hi labels share one
  // index.
  const own = shots.map(({ id }) => {
    const row = rows.find((one) => one.id === id);
    if (!row) throw new Error(`layout.rows 缺少镜头 ${id}`);
    return row;
  });
  const layout = { ...order.layout, fps: order.layout.fps || 30 };
  const { anchor } = anchorOf(rows, anchorRow);
  // Rows at 0, 117 and 234 with an anchor of 117 give 0, 0 and 117. There is no upper limit here,
  // so the padding has to cover the last target.
  const targets = own.map((row) => Math.max(0, row.top - anchor));
  const scroll = scrollExpression(shots, targets, easeSeconds);
  // The list's image is never lower than the panel, and ffmpeg pads nothing to less than it is.
  const bottoms = [
    content,
    layout.panel.height,
    targets.at(-1)! + view.height,
    ...rows.map((row) => row.top + row.height),
  ];
  // With a last target of 234, a view of 331 and content of 531, the image grows to 565, or the
  // last crop would reach past its end.
  const paddedHeight = Math.ceil(Math.max(...bottoms));

  const crop = (height: number, y: string | number) => `crop=w=${view.width}:h=${height}:x=${view.x}:y=${y}`;
  const graph = [
    videoChain(layout),
    `${baseChain(layout)}[base]`,
    `[2:v]fps=${layout.fps},format=rgba,pad=${layout.panel.width}:${paddedHeight}:0:0:color=black@0,${crop(view.height, `'${scroll}'`)}[win]`,
    `[3:v]fps=${layout.fps},format=rgba,split=${own.length}${own.map((_, index) => `[lit${index}]`).join("")}`,
    ...own.map((row, index) => `[lit${index}]${crop(row.height, row.top)}[hi${index}]`),
    `[base][win]overlay=x=${view.x}:y=${view.y}[p0]`,
    ...shots.map(({ start, end }, index) => {
      const shown = `enable='between(t,${round4(start)},${round4(end)})'`;
      // Each bar is laid on the picture of the bar before it. Subtracting the same scroll keeps it
      // on its row while the list moves.
      return `[p${index}][hi${index}]overlay=x=${view.x}:y='${view.y}+${own[index].top}-(${scroll})':eval=frame:${shown}[p${index + 1}]`;
    }),
    stackChain(layout, own.length),
  ];
  const [video, still, listDim, listLit, out] = [
    order.video,
    order.still,
    order.listDim,
    order.listLit,
    order.out,
  ].map((path) => resolve(path));
  // False takes no sound and true demands it. If unknown, the "?" lets ffmpeg go on when the film
  // has none.
  const args = ffmpegArgs(
    { video, still, listDim, listLit, out, layout },
    graph,
    order.hasAudio === false ? undefined : order.hasAudio ? SOUND : `${SOUND}?`,
  );
  return { args, scroll, paddedHeight, anchor, targets };
}
