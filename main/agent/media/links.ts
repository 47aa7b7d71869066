/*
 * Turns a share link into canvas nodes: it opens or reuses a link node, probes the URL, downloads
 * what it leads to, and lands that as pictures or as a film, cut first if a trim was asked for.
 * The link node's status goes from parsing to ready, empty or error. With save_to_canvas false the
 * same path runs on an empty linkId, which turns off patching and landing while the download still
 * takes place.
 */
import type { DownloadedLink, ResolvedLink } from "../../../common/records/media";
import { failureOf, trimmedText } from "../../../common/values";
import type { ToolResult } from "../../base/tools/record";
import type { MediaTools } from "../../media";
import type { VideoTools } from "../../video";
import { failure, type Hand, titled, withHand } from "../hand";
import type { BuiltInArgs } from "../tools/declared";
import { land } from "./films";

const MAX_IMAGES = 20;
/** Where no end is known. */
const USUAL_TRIM_SECONDS = 10;

type Args = BuiltInArgs<"resolve_video_link">;

interface Film {
  mediaUrl: string;
  name: string;
  bytes: number;
  durationSec: number;
  width?: number;
  height?: number;
  hasAudio?: boolean;
}

const factsOf = ({ platform, title, author, via }: ResolvedLink) => ({ platform, title, author, via });

/** Share links: what they lead to becomes nodes, and the link's own node always says how far it is. */
export function createLinkOp(media: Pick<MediaTools, "probe" | "download">, films: VideoTools) {
  async function openLink(args: Args, hand: Hand) {
    const given = trimmedText(args.url);
    const existing = trimmedText(args.link_node_id);
    // A URL in the arguments wins; the node is read only when none was given.
    const url = given || (existing && trimmedText((await hand.read(existing)).url));
    if (!url) throw new Error("请提供要解析的视频/图文分享链接、分享口令或作品 ID");
    // The empty id is what later steps test for: it stops patches and landing alike, even when
    // link_node_id was given.
    if (args.save_to_canvas === false) return { url, linkId: "" };
    const fields = { url, status: "parsing" };
    if (!existing) {
      const title = trimmedText(args.title) || "视频链接";
      return { url, linkId: await hand.place({ kind: "link", title, ...fields }) };
    }
    const { ok, error } = await hand.call("canvas_patch_node", { id: existing, ...fields });
    if (!ok) throw new Error(error || `更新链接节点 ${existing} 失败`);
    return { url, linkId: existing };
  }

  /** Only what was asked for, when it was; a film that cannot be cut stays whole. */
  async function trim(film: Film, { trim_start, trim_end }: Args, label: string, hand: Hand) {
    if (trim_start === undefined && trim_end === undefined) return { film, trimmed: false };
    // Missing, negative and unreadable starts all become 0.
    const start = Math.max(0, Number(trim_start) || 0);
    // A 30 second film with trim_start 5 is cut from 5 to 30; with an unknown length of 0 the end
    // becomes 15.
    const usual = film.durationSec > start ? film.durationSec : start + USUAL_TRIM_SECONDS;
    const end = trim_end === undefined ? usual : Number(trim_end);
    try {
      // Thrown inside the try on purpose of the catch below: a span too short ends as a note
      // beside the whole film, not as a failed tool.
      if (end - start <= 0.1) throw new Error("终点要在起点之后");
      const request = { url: film.mediaUrl, segments: [{ start, end }], label, keepAudio: true };
      const { clips } = await films.sliceSegments(request, hand.work("正在裁剪视频"));
      // The clip's fields overlay those of the film, so address, size and length all describe the
      // cut from here on.
      return { film: { ...film, ...clips[0] }, trimmed: true };
    } catch (error) {
      const { code, message } = failureOf(error);
      // A stopped run must not go on to land the whole film as if only the cut had failed.
      if (code === "CANCELLED") throw error;
      return { film, trimmed: false, note: `没有裁剪，保留了整段视频：${message}` };
    }
  }

  async function landNote(
    saved: DownloadedLink,
    info: ResolvedLink,
    title: string,
    hand: Hand,
    linkId: string,
  ) {
    // A download without a list of pictures counts as one picture itself, so the list is not empty
    // and the next line finds a first one.
    const images = (saved.images?.length ? saved.images : [saved]).slice(0, MAX_IMAGES);
    const [{ mediaUrl }] = images;
    const node_ids: string[] = [];
    // Without a link node the loop runs over nothing; the caller still gets the first address and
    // the number of pictures.
    for (const [index, image] of linkId ? images.entries() : []) {
      const name = images.length > 1 ? `${title} (${index + 1})` : title;
      const landed = await land(hand, "image", name, image, linkId).catch((error) => {
        // If the first picture finds no place the whole link fails. A later failure yields
        // undefined and is skipped, so count tells only what landed.
        if (index === 0) throw error;
      });
      if (landed) node_ids.push(landed.node_id);
    }
    const fields = { resolvedMediaUrl: mediaUrl, coverUrl: info.coverUrl || mediaUrl, isImage: true };
    const data = { kind: "image_note", count: linkId ? node_ids.length : images.length, node_ids, mediaUrl };
    return { fields, node_id: node_ids[0], data };
  }

  async function landFilm(
    saved: DownloadedLink,
    info: ResolvedLink,
    title: string,
    args: Args,
    hand: Hand,
    linkId: string,
  ) {
    const { mediaUrl, name, bytes } = saved;
    const facts = await films.probe({ url: mediaUrl }).catch((error) => {
      // Sites also answer with pages and pictures; without ffmpeg nobody can tell.
      if (error.code === "BAD_MEDIA") throw error;
      return undefined;
    });
    // With || a length of 0 falls through to the next source; a final 0 means unknown, which trim
    // handles.
    const durationSec = facts?.durationSec || saved.durationSec || info.durationSec || 0;
    // What is left in cut, the trimmed flag and perhaps a note, goes into the answer, so the model
    // learns when the film stayed whole.
    const { film, ...cut } = await trim({ ...facts, mediaUrl, name, bytes, durationSec }, args, title, hand);
    const node_id = linkId ? (await land(hand, "video", title, film, linkId)).node_id : "";
    const fields = {
      resolvedMediaUrl: film.mediaUrl,
      durationSec: film.durationSec,
      coverUrl: info.coverUrl ?? "",
      isImage: false,
    };
    const { width, height } = film;
    const seen = { durationSec: film.durationSec, width, height, hasAudio: facts?.hasAudio };
    const data = { kind: "video", video_node_id: node_id, mediaUrl: film.mediaUrl, ...seen, ...cut };
    return { fields, node_id, data };
  }

  return withHand("resolve_video_link", "链接解析失败", async (args, hand, { signal }) => {
    // Stands before the try: when no link node could be opened there is none to mark as failed.
    const { url, linkId } = await openLink(args, hand);
    // The answer of the patch is not looked at, so a refusal by the canvas does not undo a
    // finished download.
    const patch = (fields: object) =>
      linkId ? hand.call("canvas_patch_node", { id: linkId, ...fields }) : undefined;
    try {
      hand.tell("正在探测分享链接与平台信息…");
      const info = await media.probe({ url });
      const link = { link_node_id: linkId };
      const { durationSec, isImage = false, images = [], coverUrl = "", directUrl } = info;
      // Ends before the download. The title is patched only if the probe found one, so that a node
      // keeps the title it has.
      if (args.probe_only === true) {
        const seen = { durationSec: durationSec ?? 0, isImage, coverUrl };
        const { title, ...facts } = factsOf(info);
        await patch({ status: "empty", ...(title && { title }), ...facts, ...seen, directUrl });
        const data = { probe_only: true, ...link, ...factsOf(info), ...seen, imageCount: images.length };
        return { ok: true, ...(linkId && { node_id: linkId }), data } satisfies ToolResult;
      }
      hand.tell(`已识别为「${info.platform || "视频"}」作品，正在下载到本地媒体库…`);
      const saved = await media.download({ url, info }, { signal });
      const title = titled(args.title, saved.title || info.title || "解析视频");
      const isNote = saved.kind === "image" || !!saved.images?.length;
      const { fields, node_id, data } = isNote
        ? await landNote(saved, info, title, hand, linkId)
        : await landFilm(saved, info, title, args, hand, linkId);
      // What the download reports goes before what the probe said.
      const facts = {
        title,
        via: info.via,
        platform: saved.platform || info.platform,
        author: saved.author || info.author,
      };
      await patch({ status: "ready", ...facts, ...fields });
      const shown = node_id || linkId;
      return { ok: true, ...(shown && { node_id: shown }), data: { ...link, ...facts, ...data } };
    } catch (error) {
      const { message, hint } = failureOf(error);
      // The hint is written even when empty, which clears one left by an earlier try.
      await patch({ status: "error", error: message || "链接解析失败", errorHint: hint ?? "" });
      const result = failure(error, "链接解析失败", linkId ? { link_node_id: linkId } : undefined);
      return { ...result, ...(linkId && { node_id: linkId }) };
    }
  });
}
