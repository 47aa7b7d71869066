/*
 * Turns a pasted link into nodes on the canvas. `resolveLinkNode` probes and downloads first,
 * measures the result, and then changes the document in one go through `landIn`, so the card may
 * have moved to the background or vanished in between. Pictures and films land differently, but
 * both are placed right of the card, below earlier results and clear of other nodes. `linkWork` is
 * the shared record of what is running: it is set at each stage and emptied on landing and again
 * at the end.
 */
import type { DownloadedLink, ResolvedLink } from "../../../common/records/media";
import { longformClock } from "../../../common/seconds";
import { cutTo } from "../../../common/values";
import { dataOf, type Refused } from "../../answer";
import { overlaps, unionBox } from "../core/boxes";
import { type Canvas, extend } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { MediaSize } from "../core/media-size";
import { freePlace } from "../core/room";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";
import { ensureLinkNode, type LinkNode } from "./link-node";

export interface LinkWork {
  kind: "resolve" | "audio" | "trim";
  /** What is being done, in words. */
  stage?: string;
}

declare module "../core/canvas" {
  interface Canvas {
    /** Places a node that was made from another: to its right, below those that were made before, and on top of none. */
    placeDerivedNode(source: CanvasNode, created: CanvasNode): void;
  }
}

interface Clip {
  durationSec: number;
  poster: string;
  size?: MediaSize | null;
}

/**
 * A missing or empty list falls back on the single medium, so the result has at least one entry
 * and a first picture can be relied on.
 */
const picturesOf = ({ images, mediaUrl }: DownloadedLink) =>
  images?.length ? images.map((image) => image.mediaUrl) : [mediaUrl];

const GAP = { right: 60, top: 40, between: 40, pictures: 30 };
const ERROR_TITLES: Record<string, string> = {
  NEED_YTDLP: "需要额外的解析通道",
  RISK_CONTROL: "平台限流",
};

export function installLinkResolution(canvas: Canvas) {
  const { state } = canvas;
  const linkWork = new Map<string, LinkWork>();

  /** What was made from a node before, from top to bottom. */
  function madeFrom({ id }: CanvasNode): CanvasNode[] {
    // The set keeps a node that is joined by several edges from being counted twice. Edges whose
    // target is gone add nothing.
    const reached = new Set(state.edges.filter((edge) => edge.from === id).map((edge) => edge.to));
    return [...reached].flatMap((one) => canvas.nodeById(one) ?? []).sort((a, b) => a.y - b.y);
  }

  function moveBelow(created: CanvasNode, before: CanvasNode[], gap: number) {
    // One pass is enough because `before` runs from top to bottom: a node pushed below one may hit
    // the next, which is checked after it. The order from `madeFrom` must therefore be kept.
    for (const one of before) if (overlaps(one, created)) created.y = Math.round(one.y + one.height + gap);
  }

  /** What was made covers nothing of others: it moves as a whole to the nearest free place. */
  function keepClear({ parentId }: CanvasNode, made: CanvasNode[]) {
    // The node that holds the card as its parent lies around all of it and is no obstacle. The
    // card itself does count.
    const others = canvas.visibleNodes().filter((node) => !made.includes(node) && node.id !== parentId);
    if (!others.some((other) => made.some((node) => overlaps(other, node)))) return;
    const { left: x, top: y, right, bottom } = unionBox(made);
    const free = freePlace({ x, y, width: right - x, height: bottom - y }, others);
    // All move by the same distance, so the gaps between them stay as they were laid out.
    for (const node of made) {
      node.x += Math.round(free.x - x);
      node.y += Math.round(free.y - y);
    }
  }

  function placeDerivedNode(source: CanvasNode, created: CanvasNode) {
    // `created` is left out in case its edge exists already; it would otherwise count itself and
    // slip one place down.
    const before = madeFrom(source).filter((node) => node !== created);
    created.x = Math.round(source.x + source.width + GAP.right);
    // Assumes that the earlier ones are as tall as this one. For a card at y 0 and films of height
    // h, the first lands at 40 and the second at 40 + h + 40.
    created.y = Math.round(source.y + GAP.top + before.length * (created.height + GAP.between));
    // A sound is lower than the film above it, which it must not cover.
    moveBelow(created, before, GAP.between);
    keepClear(source, [created]);
    canvas.revealNode(created);
  }

  // `mark` keeps the ids apart when several edges are made in one loop and the time may not have
  // moved on.
  const join = (link: CanvasNode, created: CanvasNode, mark = "") =>
    state.edges.push({ id: `edge-${timeMark()}${mark}`, from: link.id, to: created.id });

  /** A medium whose size is known before it lands overlaps nobody. */
  function addMedium(
    type: "image" | "video",
    size: MediaSize | null | undefined,
    fields: Partial<CanvasNode>,
  ) {
    // The fields come after the defaults, so pictures bring their own place, while a film starts
    // at 0,0 and is placed afterwards.
    const node = canvas.addNode(type, { status: "ready", x: 0, y: 0, ...fields, within: true }) as CanvasNode;
    // An unknown size leaves the node with the one it was created with.
    if (size) canvas.setMediaNodeDisplaySize(node, size.width, size.height);
    return node;
  }

  function landPictures(link: LinkNode, download: DownloadedLink, sizes: (MediaSize | null | undefined)[]) {
    const { title, bytes } = download;
    const pictures = picturesOf(download);
    // Taken before the loop, so the new pictures are not in it; they are kept apart by the running
    // `y` instead.
    const before = madeFrom(link);
    let { y } = link;
    const nodes = pictures.map((picture, index) => {
      const number = pictures.length > 1 ? ` ${index + 1}` : "";
      const node = addMedium("image", sizes[index], {
        title: `${cutTo(title || "图文", 20)}${number}`,
        src: picture,
        x: Math.round(link.x + link.width + GAP.right),
        y: Math.round(y),
      });
      // Has to come before `y` moves on, so that the next picture starts below where this one
      // really ended up.
      moveBelow(node, before, GAP.pictures);
      y = node.y + node.height + GAP.pictures;
      join(link, node, `-${index}`);
      return node;
    });
    keepClear(link, nodes);
    // The card itself holds the first picture and gets a `linkTitle` with the count, such as "周末 ·
    // 2 张".
    canvas.putMedium(link, {
      src: pictures[0],
      bytes,
      durationSec: 0,
      linkTitle: `${title || "小红书图文"} · ${pictures.length} 张`,
      isImageNote: true,
    });
    canvas.revealNode(nodes[0]);
    canvas.toast(`已下载 ${pictures.length} 张图片并放到画布上`);
  }

  function landFilm(link: LinkNode, { title, mediaUrl, bytes, platform }: DownloadedLink, clip: Clip) {
    const { durationSec, poster, size } = clip;
    const film = addMedium("video", size, {
      title: cutTo(title || link.linkTitle || link.title || "视频", 40),
      src: mediaUrl,
      mediaKind: "video",
      durationSec,
      ...(poster && { poster }),
    });
    placeDerivedNode(link, film);
    join(link, film);
    // The trim is reset to the whole of the new film, since the old part belonged to another
    // length. An empty title or platform is left out, which keeps what the probe gave.
    canvas.putMedium(link, {
      src: mediaUrl,
      bytes,
      durationSec,
      isImageNote: false,
      trim: { open: false, start: 0, end: durationSec },
      ...(title && { linkTitle: title }),
      ...(platform && { platform }),
    });
    const length = durationSec > 0 ? ` ${longformClock(durationSec)}` : "";
    canvas.toast(`已下载${length}，视频节点放到右侧了`);
  }

  /** Without a poster a film that has only loaded its metadata is black. */
  async function measure({ mediaUrl, durationSec }: DownloadedLink): Promise<Clip> {
    // A length of zero or none at all is replaced by one read from the file.
    const length = Number(durationSec) > 0 ? Number(durationSec) : await canvas.probeMediaDuration(mediaUrl);
    const data = await canvas.grabPoster(mediaUrl);
    // No frame, no bridge or a refused save each end in an empty poster, and the film lands
    // without one.
    const saved = data && (await canvas.bridge?.media.save({ data, prefix: "poster", ext: ".jpg" }));
    const poster = saved && saved.ok ? saved.data.mediaUrl : "";
    return { durationSec: length, poster, size: await canvas.probeMediaSize(mediaUrl, true) };
  }

  // Does all the slow work and returns a `land` function that has nothing left to wait for, so the
  // document changes in a single step.
  async function fetchWork(url: string, say: (stage: string) => void) {
    const media = canvas.bridge?.media as NonNullable<Canvas["bridge"]>["media"];
    say("解析链接…");
    const info: ResolvedLink = await dataOf(media.probe({ url }), "解析失败");
    // A note that names no pictures is handled as a film.
    const isNote = !!info.isImage && !!info.images?.length;
    say(isNote ? "下载图片…" : "下载中…");
    const download = await dataOf(media.download({ url, info }), "下载失败");
    if (!isNote) {
      const clip = await measure(download);
      return { info, land: (link: LinkNode) => landFilm(link, download, clip) };
    }
    // The sizes keep the order of the pictures, as `landPictures` matches the two by index.
    const sizes = await Promise.all(
      picturesOf(download).map((picture) => canvas.probeMediaSize(picture, false)),
    );
    return { info, land: (link: LinkNode) => landPictures(link, download, sizes) };
  }

  // Failures end on the card or in a toast and are not thrown to the caller.
  async function resolveLinkNode(node: CanvasNode) {
    const { id } = node;
    const url = ensureLinkNode(node).url.trim();
    if (!url) {
      canvas.toast("先粘贴作品链接，或整段分享文案", "alert");
      return;
    }
    if (!canvas.bridge) {
      canvas.toast("链接解析需要在桌面版里使用", "alert");
      return;
    }
    // Audio or trim work on the same card blocks a resolve too. Nothing is awaited between this
    // check and the first `say`, so two quick presses cannot both get through.
    if (linkWork.has(id)) return;
    // Taken before the first await, while the card's project is still the open one.
    const owner = canvas.projectMark();
    const say = (stage: string) => {
      linkWork.set(id, { kind: "resolve", stage });
      canvas.renderAll();
    };
    /** Finds the card again: meanwhile it may stand in another project, or be gone. */
    const land = (work: (link: LinkNode) => void) =>
      canvas.landIn(owner, "link", () => {
        // Goes first, so that the card is no longer at work when the landing draws it.
        linkWork.delete(id);
        const link = canvas.nodeById(id);
        if (link) work(ensureLinkNode(link));
      });
    try {
      const found = await fetchWork(url, say);
      await land((link) => {
        // Comes before the first change, so one undo takes back the new nodes and the card's new
        // fields together.
        canvas.pushHistory();
        const { platform, via: linkVia, title: linkTitle } = found.info;
        setFields(link, { platform, linkVia, linkTitle, linkStatus: "ready", status: "ready" });
        for (const field of ["error", "errorCode", "errorHint", "errorTitle"] as const) delete link[field];
        if (linkTitle) link.title = cutTo(linkTitle, 40);
        // Follows the fields from the probe, because a title or platform from the download is
        // meant to replace them.
        found.land(link);
        // Has to follow the landing, which is what gives the card its new `src`.
        link.resolvedMediaUrl = link.src;
        // The card of a selected node would open over the link.
        state.selected = new Set();
      });
    } catch (error) {
      // An ordinary exception has no code or hint; it gets empty ones and the general title.
      const { code = "", message, hint = "" } = error as Refused;
      // If the failure cannot be written on the card either, a toast is what remains to tell of
      // it.
      await land((link) => {
        setFields(link, {
          linkStatus: "error",
          status: undefined,
          error: message || "解析失败",
          errorCode: code,
          errorHint: hint,
          errorTitle: ERROR_TITLES[code] ?? "解析失败",
        });
      }).catch(() => canvas.toast(message || "解析失败", "alert"));
    } finally {
      // Needed for the cases in which the landing did not get as far as its own delete; a leftover
      // entry would block the card for good.
      linkWork.delete(id);
      canvas.renderAll();
    }
  }

  extend(canvas, { placeDerivedNode });
  extend(inner(canvas), { linkWork, resolveLinkNode });
}
