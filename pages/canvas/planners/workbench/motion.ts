/*
 * Switches a workbench between following the source's movement and acting freely from keyframes
 * and prompts. Turning it on first cuts a clip for each segment that has none, while the group is
 * held, and then turnOn writes the route, clips and models in one edit. Turning it off changes
 * only the route.
 */
import { videoCapsOf } from "../../../../common/models/catalogue-rules";
import { dataOf } from "../../../answer";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import { holdGroup, refusesAsBusy } from "../group-work";
import { videoToolsOf } from "../plan/source";
import { isShotPending } from "../shot-runs";
import { editWorkbench } from "./compile";
import { plevikShots, stretchOf, type Workbench } from "./records";

/* A segment may follow its own stretch of the source, without sound. */

/** The given model if it can follow a video, else one that can. */
export const motionModelFor = (modelId: string | undefined) =>
  modelId && videoCapsOf(modelId)?.maxRefVideos ? modelId : "video-fast";

/** One address a stretch, or a failure. */
export async function sliceMotionClips(
  canvas: Canvas,
  url: string,
  stretches: { start: number; end: number }[],
) {
  const segments = stretches.map(({ start, end }) => ({ start, end }));
  const { clips } = await dataOf(
    videoToolsOf(canvas).slice({ url, segments, label: "plevik-act" }),
    "裁切动作参考片段失败",
  );
  // Callers match addresses to stretches by position, so a partial answer is of no use: four clips
  // for five stretches throw before anything is written to the group.
  if (clips.length !== segments.length)
    throw new Error(`只切出 ${clips.length}/${segments.length} 段动作参考`);
  return clips.map(({ mediaUrl }) => mediaUrl);
}

function turnOn(canvas: Canvas, group: Workbench, clips = new Map<string, string>()) {
  editWorkbench(canvas, group, ({ plevik }) => {
    plevik.route = "motion";
    for (const segment of plevikShots(canvas, group)) {
      // A clip that is already there wins. When nothing had to be cut the map is empty, and this
      // line changes nothing.
      segment.plevikShot.actionClipUrl ||= clips.get(segment.id);
      // A model that can follow a video is kept. Otherwise the segment changes model only while
      // isShotPending holds, and the model field is emptied so that it does not go on describing
      // the former one.
      const modelId = motionModelFor(segment.modelId);
      if (modelId !== segment.modelId && isShotPending(canvas, segment))
        setFields(segment, { modelId, model: "" });
    }
  });
  canvas.toast("已开启原片动作参考（各段挂载静音 @视频1 跟随运镜与动作节奏）");
}

/** Clips that were cut stay for the next time. It stays off when they cannot be cut. */
export async function togglePlevikMotionMode(canvas: Canvas, group: Workbench) {
  const { route, sourceId, sourceUrl } = group.plevik;
  // Checked ahead of both directions, so a busy group cannot be turned off either.
  if (refusesAsBusy(canvas, group)) return;
  if (route === "motion") {
    editWorkbench(canvas, group, ({ plevik }) => void (plevik.route = "replace"));
    return canvas.toast("已关闭原片动作参考（仅按关键帧与提示词自由演绎）");
  }
  const bare = plevikShots(canvas, group).filter(({ plevikShot }) => !plevikShot.actionClipUrl);
  if (bare.length === 0) return turnOn(canvas, group);

  const source = canvas.nodeById(sourceId);
  await holdGroup(canvas, group, { kind: "slicing", label: "裁切动作参考片段…", sourceId }, async (work) => {
    const url = sourceUrl || (source ? await canvas.videoLocalUrl(source) : "");
    const clips = await sliceMotionClips(canvas, url, bare.map(stretchOf));
    // Cutting takes time, so the edit goes to the group as it is on landing. Clips are keyed by
    // segment id, which keeps them with their segments even if the order has changed meanwhile.
    await work.land((now) => turnOn(canvas, now, new Map(bare.map(({ id }, at) => [id, clips[at]]))));
  });
}
