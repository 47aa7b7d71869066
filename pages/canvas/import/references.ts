import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { videoAudioLimit, videoRefLimit } from "../../../common/models/references";
import { type Canvas, extend } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode, Reference } from "../core/types";
import { onAction } from "../generation/card/controls";

declare module "../core/canvas" {
  interface Canvas {
    /** Lets the user add files to what a node's generation refers to. */
    pickReferences(node: CanvasNode): void;
  }
}

/** References travel inside the request. */
const MAX_BYTES = 20 * 1024 ** 2;
const DEFAULT_IMAGES = 3;

const newId = () => `reference-${timeMark()}-${Math.random().toString(36).slice(2, 5)}`;

export function installReferencePicker(canvas: Canvas) {
  const transfers = (node: CanvasNode) => node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL;

  function limits(node: CanvasNode) {
    if (node.type === "audio") return { image: 0, audio: node.modelId === "indextts2-v1" ? 2 : 3 };
    if (node.type === "video") return { image: videoRefLimit(node), audio: videoAudioLimit(node) };
    return { image: canvas.currentModel(node)?.maxRefImages || DEFAULT_IMAGES, audio: 0 };
  }

  /** What the file would be to the node, or why it cannot be: an empty reason needs no words. */
  function judge(node: CanvasNode, file: File): { kind: Reference["kind"] } | { refusal: string } {
    const extension = file.name.split(".").at(-1)?.toLowerCase() ?? "";
    if (transfers(node)) {
      if (["mp4", "webm"].includes(extension)) {
        const isTaken = canvas.videoVideoReferences(node).length > 0;
        return isTaken ? { refusal: "角色迁移最多使用一段参考视频" } : { kind: "video" };
      }
      if (!["jpg", "jpeg", "png", "webp"].includes(extension)) {
        return {
          refusal: `${file.name} 未添加。参考图支持 JPG、PNG、WebP，参考视频支持 MP4、WebM。`,
        };
      }
    }
    const kind = file.type.startsWith("audio/") ? "audio" : "image";
    const isImage = transfers(node) || file.type.startsWith("image/");
    if (kind === "image" && (!isImage || node.type === "audio")) return { refusal: "" };
    const limit = limits(node)[kind];
    const present = kind === "audio" ? canvas.referenceAudiosFor(node) : canvas.referenceImagesFor(node);
    if (present.length >= limit) {
      const refusal = kind === "audio" ? `这个节点最多 ${limit} 段参考音频` : `最多添加 ${limit} 张参考图`;
      return { refusal };
    }
    return file.size > MAX_BYTES ? { refusal: `${file.name} 超过 20 MB，未添加` } : { kind };
  }

  async function addReference(nodeId: string, file: File, owner: string) {
    const node = canvas.nodeById(nodeId);
    const judged = node && judge(node, file);
    if (judged && "refusal" in judged) {
      if (judged.refusal) canvas.toast(judged.refusal, "alert");
      return;
    }
    const result = await canvas.importSingleFile(file);
    if (!result.ok) throw new Error(`${file.name}：${result.error}`);
    await canvas.landIn(owner, "references", () => {
      const target = canvas.nodeById(nodeId);
      // Others may have added references while this one came.
      if (!target || "refusal" in judge(target, file) || result.kind === "document") return;
      canvas.ensureGeneration(target);
      const { kind, src } = result;
      const mime = kind === "video" && { mime: /\.webm$/i.test(file.name) ? "video/webm" : "video/mp4" };
      target.references.push({ id: newId(), name: file.name, src, kind, ...mime });
      if (target.type === "audio") target.audioVoiceName ||= file.name.replace(/\.[^.]+$/, "");
    });
  }

  async function measureVideo(nodeId: string, owner: string) {
    const reference = canvas.nodeById(nodeId)?.references.find((one) => one.kind === "video");
    if (!reference || reference.durationSec) return;
    const seconds = await canvas.probeMediaDuration(reference.src);
    if (!(seconds > 0)) return;
    await canvas.landIn(owner, "references", () => {
      const present = canvas.nodeById(nodeId)?.references.find((one) => one.id === reference.id);
      if (present) present.durationSec = seconds;
    });
  }

  function acceptedBy({ type, modelId }: CanvasNode) {
    if (type === "audio") return "audio/*";
    if (modelId === CHARACTER_TRANSFER_VIDEO_MODEL) return ".jpg,.jpeg,.png,.webp,.mp4,.webm";
    return type === "video" ? "image/*,audio/*" : "image/*";
  }

  function pickReferences(node: CanvasNode) {
    const { id } = node;
    const owner = canvas.ownerProject();
    const redraw = () => canvas.redrawCard(canvas.nodeById(id));
    canvas.chooseFiles({
      accept: acceptedBy(node),
      multiple: true,
      async use(files) {
        try {
          for (const file of files) await addReference(id, file, owner);
        } finally {
          redraw();
        }
        await measureVideo(id, owner);
        redraw();
      },
    });
  }

  canvas.cardControls.push(onAction("reference", pickReferences));
  extend(canvas, { pickReferences });
}
