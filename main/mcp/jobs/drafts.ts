/*
 * Ensures that a video is submitted as the user saw it when asked. snapshotDraft reads and checks
 * the draft and its references before the question, assertUnchanged reads them again afterwards
 * and refuses any relevant difference, and snapshotCanvas then answers the submission's reads from
 * the snapshot. All three need the same draft.
 */
import { NODE_MISSING, type NodeView } from "../../../common/records/node-view";
import { at, listOf } from "../../../common/values";
import { filmOf } from "../../agent/generation/video-request";
import type { CanvasAnswer } from "../../base/tools/record";
import type { VideoRequest } from "../types";
import { type ProjectCanvas, readNode } from "./access";
import { localMediaPath } from "./media-address";
import { Refusal } from "./records";
import { MEDIA_TYPES, sourceOf } from "./references";

/** A draft with its references, as they were when the user was asked about them. */
export interface DraftSnapshot {
  /**
   * The node serves the comparison; the raw answer is what snapshotCanvas gives back.
   */
  draft: { answer: CanvasAnswer; node: NodeView };
  references: Map<string, { answer: CanvasAnswer; node: NodeView }>;
}

const UNSUBMITTED = ["empty", "awaiting_user", "idle", "error"];
/**
 * Only these fields are compared, so a new field that gets sent must be added here, or its change
 * goes unnoticed.
 */
const WHAT_IS_SENT: (keyof NodeView)[] = [
  "title",
  "prompt",
  "modelId",
  "seconds",
  "ratio",
  "resolution",
  "upstream",
  "refVideos",
  "videoInput",
  "videoSubjectToReplace",
];
const SOURCES: (keyof NodeView)[] = ["src", "resolvedMediaUrl"];

/**
 * Compares by content, since each read may build new objects; order counts, so upstream [a, b]
 * differs from [b, a].
 */
const isSame = (fields: (keyof NodeView)[], a: NodeView, b: NodeView) =>
  fields.every((field) => JSON.stringify(a[field]) === JSON.stringify(b[field]));

async function readDraft(canvas: ProjectCanvas, args: VideoRequest) {
  const read = await readNode(canvas, args.node_id, filmOf({ ...args }));
  // A failed draft that still has a remoteTaskId or src is refused, although its status is listed.
  const { type, status, remoteTaskId, src } = read.node;
  if (type !== "video" || !UNSUBMITTED.includes(status) || remoteTaskId || src) {
    throw new Refusal("请选择当前未提交且没有成片的视频草稿");
  }
  if (read.node.whyHeld) throw new Refusal(read.node.whyHeld);
  return read;
}

async function readReference(canvas: ProjectCanvas, id: string, mediaDir: string) {
  const read = await readNode(canvas, id);
  // The path is dropped; the call serves only as a check that may throw.
  localMediaPath(sourceOf(read.node), mediaDir);
  return read;
}

/** Everything that the submission will send, each medium from the library. */
export async function snapshotDraft(
  canvas: ProjectCanvas,
  args: VideoRequest,
  mediaDir: string,
): Promise<DraftSnapshot> {
  const draft = await readDraft(canvas, args);
  const { refVideos, videoInput: input, upstream } = draft.node;
  const attached = [refVideos, input?.refVideos, input?.refImages, input?.refAudios].flatMap(listOf);
  // An entry may be an object with src or the address itself.
  for (const one of attached) localMediaPath(at(one, "src") ?? one, mediaDir);
  const references: DraftSnapshot["references"] = new Map();
  for (const { id, type } of upstream ?? []) {
    // Other upstream nodes are skipped, so snapshotCanvas reports them as missing.
    if (MEDIA_TYPES.includes(type) || type === "link") {
      references.set(id, await readReference(canvas, id, mediaDir));
    }
  }
  return { draft, references };
}

/** The user agreed to what the snapshot shows, and to nothing else. */
export async function assertUnchanged(
  canvas: ProjectCanvas,
  args: VideoRequest,
  snapshot: DraftSnapshot,
  dir: string,
) {
  const { node } = await readDraft(canvas, args);
  if (!isSame(WHAT_IS_SENT, node, snapshot.draft.node)) {
    throw new Refusal("视频草稿在确认期间已修改，请重新发起提交");
  }
  // Added or removed references already show up in upstream above; this loop finds replaced media.
  for (const [reference, before] of snapshot.references) {
    const now = await readReference(canvas, reference, dir);
    if (!isSame(SOURCES, now.node, before.node)) {
      throw new Refusal("视频参考素材在确认期间已修改，请重新发起提交");
    }
  }
}

/** Reads come from the snapshot, so that what is sent is what was checked; changes reach the canvas. */
export const snapshotCanvas = (
  canvas: ProjectCanvas,
  draftId: string,
  { draft, references }: DraftSnapshot,
): ProjectCanvas => ({
  async call(tool, args = {}) {
    if (tool !== "canvas_get_node") return canvas.call(tool, args);
    const known = args.id === draftId ? draft : references.get(String(args.id));
    return known?.answer ?? { ok: false, error: `${NODE_MISSING} ${args.id}` };
  },
});
