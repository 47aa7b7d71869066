import { servedAddress } from "../../../common/addresses";
import { type Canvas, extend } from "./canvas";
import { MEDIA_MAX_SIDE, NODE_HEADING } from "./constants";
import { setFields } from "./set-fields";
import type { CanvasNode } from "./types";

declare module "./canvas" {
  interface Canvas {
    /** Notes the media's natural size, and fits the box to it unless a layout has; answers whether the box changed. */
    setMediaNodeDisplaySize(
      node: CanvasNode,
      sourceWidth: number,
      sourceHeight: number,
      maxSide?: number,
    ): boolean;
    /** Measures a node's media once, in the background. */
    syncMediaNodeDimensions(node: CanvasNode, src?: string): void;
    /** Whether a node's media is a clip; an image node may hold one. */
    isVideoSource(node: CanvasNode): boolean;
    /** A stored address as an element of this page can load it. */
    mediaAddress(address: string | undefined): string;
  }
}

/** Layouts of their own fix the box of these. */
export const isLaidOut = (node: Partial<CanvasNode>) =>
  Boolean(
    node.longform ||
      node.longfilmFrame ||
      node.longfilmAnchor ||
      node.longfilmSceneAnchor ||
      node.plevikSourceFrame ||
      node.plevikKeyframe ||
      node.plevikShot ||
      node.splitFrame ||
      node.splitRepaint ||
      node.split ||
      node.replicate,
  );

const VIDEO_FILE = /\.(mp4|mov|m4v|webm|mkv)(?:[?#]|$)/i;
const round3 = (value: number) => Math.round(value * 1000) / 1000;

/** Media of this size as the canvas shows them, with their heading. */
export function displaySizeOf(sourceWidth: number, sourceHeight: number, maxSide = MEDIA_MAX_SIDE) {
  const scale = Math.min(1, maxSide / Math.max(sourceWidth, sourceHeight));
  return {
    width: Math.max(120, Math.round(sourceWidth * scale)),
    height: Math.max(90, Math.round(sourceHeight * scale)) + NODE_HEADING,
  };
}

export interface MediaSize {
  width: number;
  height: number;
  /** Of a film, as far as it says it. */
  durationSec?: number;
}

export function measureMedia(address: string, video: boolean): Promise<MediaSize> {
  return new Promise((resolve, reject) => {
    if (!video) {
      const image = new Image();
      image.onload = () =>
        resolve({ width: image.naturalWidth || image.width, height: image.naturalHeight || image.height });
      image.onerror = reject;
      image.src = address;
      return;
    }
    const clip = document.createElement("video");
    const release = () => {
      clip.removeAttribute("src");
      clip.load();
    };
    clip.muted = true;
    clip.preload = "metadata";
    clip.onloadedmetadata = () => {
      const durationSec = Number.isFinite(clip.duration) ? clip.duration : 0;
      const size = { width: clip.videoWidth, height: clip.videoHeight, durationSec };
      release();
      resolve(size);
    };
    clip.onerror = (error) => {
      release();
      reject(error);
    };
    clip.src = address;
  });
}

export function installMediaSize(canvas: Canvas) {
  const { state, page } = canvas;
  /** What is being measured for which node; not part of the document. */
  const measuring = new WeakMap<CanvasNode, string>();

  const isVideoSource = (node: CanvasNode) =>
    node.type === "video" ||
    (node.type === "image" && (node.mediaKind === "video" || VIDEO_FILE.test(node.src ?? "")));

  function setMediaNodeDisplaySize(
    node: CanvasNode,
    sourceWidth: number,
    sourceHeight: number,
    maxSide?: number,
  ) {
    if (!(sourceWidth > 0 && sourceHeight > 0 && Number.isFinite(sourceWidth + sourceHeight))) return false;
    const { width, height } = displaySizeOf(sourceWidth, sourceHeight, maxSide);
    const isOther = Math.abs(node.width - width) > 1 || Math.abs(node.height - height) > 1;
    const changed = isOther && !isLaidOut(node);
    if (changed) {
      setFields(node, { width, height });
      canvas.syncGroupBounds(canvas.nodeById(node.parentId));
    }
    node.mediaWidth = Math.round(sourceWidth);
    node.mediaHeight = Math.round(sourceHeight);
    node.mediaRatio = `${round3(sourceWidth)}:${round3(sourceHeight)}`;
    delete node.mediaRatioLabel;
    return changed;
  }

  const filmSizes = new Map<string, Promise<MediaSize | undefined>>();

  async function readFilm(url: string) {
    const answer = await canvas.bridge?.videoTools.probe({ url });
    return answer?.ok ? answer.data : undefined;
  }

  /** Phones write films that not every browser shows; the program can read them. */
  async function sizeOf(src: string, isFilm: boolean) {
    const measured = measureMedia(canvas.mediaAddress(src), isFilm);
    const seen = await (isFilm ? measured.catch(() => undefined) : measured);
    if (seen?.width || !isFilm) return seen;
    const size = filmSizes.get(src) ?? readFilm(src);
    filmSizes.set(src, size);
    return size;
  }

  async function measure(node: CanvasNode, src: string, owner: string) {
    /** On the node as it is now, which an undo may have replaced. */
    function reshape({ width, height, durationSec }: MediaSize) {
      const present = canvas.nodeById(node.id);
      if (present?.src !== src) return false;
      return canvas.aboutMedium(present, () => {
        if (present.type === "video") present.durationSec ||= durationSec;
        return setMediaNodeDisplaySize(present, width, height);
      });
    }
    try {
      const size = await sizeOf(src, isVideoSource(node));
      if (!size) return;
      const project = canvas.projectOfNode(owner, node.id);
      if (project === state.projectName) {
        if (reshape(size)) canvas.renderAll();
      } else if (await canvas.workIn(project, () => reshape(size)))
        void canvas.flushProjectSaveFor(project, "media-dimensions");
    } catch {
      // Unreadable now; the next redraw tries again.
    } finally {
      if (measuring.get(node) === src) measuring.delete(node);
    }
  }

  extend(canvas, {
    isVideoSource,
    setMediaNodeDisplaySize,
    syncMediaNodeDimensions(node, src = node.src) {
      if (!src || (node.type !== "image" && node.type !== "video")) return;
      if ((node.mediaWidth && node.mediaHeight) || measuring.get(node) === src) return;
      measuring.set(node, src);
      void measure(node, src, page.backgroundToolContext?.projectName ?? state.projectName);
    },
    mediaAddress: (address) => servedAddress(address ?? "", location.port),
  });
}
