/*
 * Adds, splits and deletes clips and closes gaps, on request of the buttons, the keys and the
 * asset list. Each command that can be refused checks this first and answers with a toast, before
 * anything has changed. The change itself runs inside the callback handed to `edit`. New clips go
 * through `place`, which also selects them, so the next command applies to the piece just made.
 */
import { type Clip, normalizeClip, trackFor } from "../../common/quickcut/clips";
import type { QuickCutAsset } from "../../common/quickcut/timeline";
import { tenths } from "../../common/values";
import { activeAt, endOf, isSplittable, remove, snap, split, withoutGaps } from "./edits";
import { enqueueAnalysis, metaOf } from "./media";
import { clipsOn, element, selected, state, toast, trackOf } from "./state";
import { edit } from "./views";

const REFUSALS: Record<string, string> = {
  v1: "音频请拖到 A1",
  a1: "A1 只放音频，视频和图片请拖到 V1",
  t1: "T1 为文字轨，请点「＋ 文字」添加字幕",
};

/**
 * The clip goes to the end of its track's list, so among clips with the same start it is the one
 * seen.
 */
function place(trackId: string, clip: Clip) {
  clipsOn(trackId).push(clip);
  state.selectedId = clip.id;
}

export function addAsset(
  asset: QuickCutAsset,
  trackId: string = trackFor(asset.kind),
  time = endOf(clipsOn(trackId)),
) {
  const { src, name, kind } = asset;
  if (trackId !== trackFor(kind)) return toast(REFUSALS[trackId]);
  // The asset's own length comes first, then what the analysis found. If the result is 0 in
  // tenths, a picture gets 3 s and anything else 5 s.
  const duration = tenths(asset.duration || metaOf(src)?.duration || 0) || (kind === "image" ? 3 : 5);
  // A picture may be read here for the first time; a film or sound still waiting moves to the head
  // of the queue.
  enqueueAnalysis(asset, true);
  edit(() => place(trackId, normalizeClip({ src, name, kind, start: snap(time), duration })));
}

export function addTextClip(): void {
  edit(() =>
    place(
      "t1",
      normalizeClip({
        kind: "text",
        text: "输入文字",
        start: snap(state.playhead),
        duration: 3,
        fontSize: 52,
      }),
    ),
  );
  // This field belongs to the inspector of the new clip, so it can be looked up only once the edit
  // has selected the clip and redrawn the panel.
  const box = element<HTMLTextAreaElement>("captionText");
  box.focus();
  box.select();
}

export function splitAtPlayhead() {
  const chosen = selected();
  // The selected clip wins if the playhead can cut it, otherwise the V1 clip under the playhead.
  // Falling back to the selection at the end lets the second message below appear instead of the
  // first.
  const clip =
    chosen && isSplittable(chosen, state.playhead)
      ? chosen
      : (activeAt(clipsOn("v1"), state.playhead) ?? chosen);
  if (!clip) return toast("先选中片段或把播放头放到片段中间");
  if (!isSplittable(clip, state.playhead)) return toast("把播放头放到片段中间再分割");
  edit(() => place(trackOf(clip).id, split(clip, state.playhead)));
  toast("已在播放头处分割");
}

export function deleteSelected(forceRipple = false) {
  const clip = selected();
  if (!clip) return toast("先选中一个片段");
  const ripple = forceRipple || state.rippleEnabled;
  edit(() => {
    remove(trackOf(clip), clip, ripple);
    state.selectedId = "";
  });
  toast(`已删除「${clip.name}」${ripple ? "（已波纹补位）" : ""}`);
}

export function closeGaps() {
  const clips = clipsOn("v1");
  if (clips.length === 0) return toast("V1 轨道还没有片段");
  const closed = withoutGaps(clips);
  if (!closed) return toast("V1 片段已经紧贴，没有黑缝");
  // The track keeps its array and gets copies with the same ids, so a selection by id still finds
  // its clip.
  edit(() => clips.splice(0, clips.length, ...closed));
  toast("已消除 V1 黑缝并首尾相接");
}
