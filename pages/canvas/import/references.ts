/*
 * Chosen files become references of a node's generation here. The chooser is opened with an accept
 * list drawn from the node's limits; then each file is judged, imported, judged again and only
 * then added to the node. The node is looked up by its id after each wait, because it may have
 * changed or gone. A refusal skips one file, while a failed import ends the whole run.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { ADDED, videoAudioLimit, videoRefLimit, videoVideoLimit } from "../../../common/models/references";
import { HEIC_REFUSED, isHeic } from "../../../common/records/media";
import { type Canvas, extend } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode, Reference } from "../core/types";
import { onAction } from "../generation/card/controls";
import { dropKindOf } from "./files";
import { inner } from "./inner";

/** References travel inside the request. */
const MAX_BYTES = 20 * 1024 ** 2;
const DEFAULT_IMAGES = 3;
const VIDEOS = "video/mp4,video/webm";
const KINDS = ["image", "audio", "video"] as const;

const newId = () => `${ADDED}${timeMark()}-${Math.random().toString(36).slice(2, 5)}`;

export function installReferencePicker(canvas: Canvas) {
  const transfers = (node: CanvasNode) => node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL;

  /** How many of each kind the node's model takes. */
  function limits(node: CanvasNode): Record<Reference["kind"], number> {
    if (node.type === "audio") return { image: 0, audio: node.modelId === "indextts2-v1" ? 2 : 3, video: 0 };
    if (node.type === "video") {
      return { image: videoRefLimit(node), audio: videoAudioLimit(node), video: videoVideoLimit(node) };
    }
    return { image: canvas.currentModel(node)?.maxRefImages || DEFAULT_IMAGES, audio: 0, video: 0 };
  }

  // The chosen function is called on this small table, not on the canvas, so these three must not
  // rely on `this`.
  const present = (node: CanvasNode, kind: Reference["kind"]) =>
    ({
      image: canvas.referenceImagesFor,
      audio: canvas.referenceAudiosFor,
      video: canvas.videoVideoReferences,
    })[kind](node).length;

  /** What the file would be to the node, or why it cannot be: an empty reason needs no words. */
  function judge(node: CanvasNode, file: File): { kind: Reference["kind"] } | { refusal: string } {
    // This test goes by the file's name and comes first, so for such a node even a HEIC picture or
    // a sound gets this wording.
    if (transfers(node) && !/\.(?:jpe?g|png|webp|mp4|webm)$/i.test(file.name)) {
      return { refusal: `${file.name} 未添加。参考图支持 JPG、PNG、WebP，参考视频支持 MP4、WebM。` };
    }
    if (isHeic(file)) return { refusal: HEIC_REFUSED };
    const found = dropKindOf(file);
    const kind = KINDS.find((one) => one === found);
    const limit = kind ? limits(node)[kind] : 0;
    // A kind the node does not take is passed over in silence, except audio: with a limit of 0 it
    // goes on to the next check, where 0 present >= 0 holds, and the user is told that limit.
    if (!kind || (limit === 0 && kind !== "audio")) return { refusal: "" };
    if (present(node, kind) >= limit) {
      const refusals = {
        image: `最多添加 ${limit} 张参考图`,
        audio: `这个节点最多 ${limit} 段参考音频`,
        video: transfers(node) ? "角色迁移最多使用一段参考视频" : `这个版本最多使用 ${limit} 段参考视频`,
      };
      return { refusal: refusals[kind] };
    }
    // The bound is 20,971,520 bytes, and a file of exactly that size still passes. Videos are
    // exempt.
    const isTooLarge = kind !== "video" && file.size > MAX_BYTES;
    return isTooLarge ? { refusal: `${file.name} 超过 20 MB，未添加` } : { kind };
  }

  async function addReference(nodeId: string, file: File, owner: string) {
    const node = canvas.nodeById(nodeId);
    const judged = node && judge(node, file);
    if (judged && "refusal" in judged) {
      if (judged.refusal) canvas.toast(judged.refusal, "alert");
      return;
    }
    const result = await canvas.importSingleFile(file);
    // Unlike a refusal, this leaves the loop in addReferences: the files after it are not tried
    // and learnFilmLengths is not reached, but the card is still redrawn.
    if (!result.ok) throw new Error(`${file.name}：${result.error}`);
    const size = result.kind === "video" ? await canvas.probeMediaSize(result.src, true) : undefined;
    await canvas.landIn(owner, "references", () => {
      const target = canvas.nodeById(nodeId);
      // Others may have added references while this one came.
      if (!target || "refusal" in judge(target, file) || result.kind === "document") return;
      canvas.ensureGeneration(target);
      const { kind, src, title: name } = result;
      // For pictures and sounds this is false, and `measured` may be undefined. Spreading either
      // adds no fields, so the reference simply lacks them.
      const mime = kind === "video" && { mime: /\.webm$/i.test(file.name) ? "video/webm" : "video/mp4" };
      const measured = size && { mediaWidth: size.width, mediaHeight: size.height };
      target.references.push({ id: newId(), name, src, kind, ...mime, ...measured });
      // Other cards say what of it would be cropped, and leave the shape to the user.
      if (transfers(target)) canvas.matchPortrait({ type: kind, src, ...measured }, target);
      // The first sound names the voice, and a name already there stays. Only the last extension
      // goes: "voice.take2.wav" gives "voice.take2".
      if (target.type === "audio") target.audioVoiceName ||= name.replace(/\.[^.]+$/, "");
    });
  }

  function acceptedBy(node: CanvasNode) {
    if (transfers(node)) return ".jpg,.jpeg,.png,.webp,.mp4,.webm";
    const taken = KINDS.filter((kind) => limits(node)[kind] > 0);
    return taken.map((kind) => (kind === "video" ? VIDEOS : `${kind}/*`)).join();
  }

  async function addReferences({ id }: CanvasNode, files: File[]) {
    const owner = canvas.projectMark();
    const redraw = () => canvas.redrawCard(canvas.nodeById(id));
    try {
      // One after another, so that each file is judged with those before it counted: with a limit
      // of 3 and 2 present, the first of two pictures goes in and the second is refused.
      for (const file of files) await addReference(id, file, owner);
    } finally {
      redraw();
    }
    await canvas.learnFilmLengths(id, owner);
  }

  function pickReferences(node: CanvasNode, accept = acceptedBy(node)) {
    canvas.chooseFiles({ accept, multiple: true, use: (files) => addReferences(node, files) });
  }

  canvas.cardControls.push(
    onAction("reference", (node) => pickReferences(node)),
    onAction("add-refvideo", (node) => pickReferences(node, VIDEOS)),
  );
  extend(inner(canvas), { pickReferences, addReferences });
}
