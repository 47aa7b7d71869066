import type { AgentAttachment } from "../../../common/records/agent";
import { reasonOf, recordsOf } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";
import type { RequestedCall } from "../types";
import type { Run } from "./state";

const MEDIA = ["image", "video", "audio"];
/** The ids of what is no node of the canvas. */
const OUTSIDE = /^(?:attachment|file|link|fldfile)-/;

/** Those of a scheduled task have none, and could not be named. */
export const withIds = (attachments: AgentAttachment[] = []) =>
  attachments.map((one, at) => (one.id ? one : { ...one, id: `attachment-${at + 1}` }));

/** Empty for an attachment that is no node of the canvas. */
export const nodeIdOf = ({ id = "" }: AgentAttachment) => (OUTSIDE.test(id) ? "" : id);

/** The id by which a call can name what is no node yet. */
const outsideIdOf = (attachment: AgentAttachment) =>
  attachment.id && !nodeIdOf(attachment) && MEDIA.includes(attachment.kind) ? attachment.id : "";

export function outsideNote(attachment: AgentAttachment): string {
  const id = outsideIdOf(attachment);
  return id && `（不在画布上；要引用或处理它，node_id 写 ${id}）`;
}

/** WeChat sends a picture and what is wanted of it one after the other. */
export const attachedEarlier = ({ input }: Run) =>
  (input.history ?? [])
    .flatMap(({ attachments }) => recordsOf(attachments) as unknown as AgentAttachment[])
    .filter(outsideIdOf);

export type SaveMedia = (request: {
  data: Uint8Array;
  prefix: string;
  ext: string;
}) => Promise<{ mediaUrl: string }>;

async function place(
  canvas: RunCanvas,
  saveMedia: SaveMedia,
  { kind, src: given, url }: AgentAttachment,
  title: string,
): Promise<string> {
  let src = given || url || "";
  const inline = /^data:image\/(\w+)[^,]*;base64,/.exec(src);
  if (inline) {
    const data = Buffer.from(src.slice(inline[0].length), "base64");
    src = (await saveMedia({ data, prefix: "attached", ext: `.${inline[1]}` })).mediaUrl;
  }
  const { ok, node_id, error } = await canvas.call("canvas_write_node", {
    kind,
    title,
    src,
    status: "ready",
  });
  if (!ok || !node_id) throw new Error(`「${title}」没能放到画布上：${error}`);
  return node_id;
}

const placed = new WeakMap<AgentAttachment, Promise<string>>();

/** Puts what was attached from elsewhere on the canvas, once; answers its node's id. */
export function placeOnCanvas(...given: Parameters<typeof place>): Promise<string> {
  const [, , attachment] = given;
  const known = placed.get(attachment);
  if (known) return known;
  const placing = place(...given);
  placed.set(attachment, placing);
  placing.catch(() => placed.delete(attachment));
  return placing;
}

/**
 * Tools work with nodes: what the user has attached from elsewhere becomes one as soon as a call names it. Without it a
 * picture that is to follow a photo would be bought from words alone.
 */
export async function placeAttached(run: Run, calls: RequestedCall[]): Promise<RequestedCall[]> {
  const { saveMedia } = run.services;
  let text = JSON.stringify(calls);
  const given = [...run.context.attachments, ...attachedEarlier(run)];
  const named = given.filter((one) => outsideIdOf(one) && text.includes(`"${one.id}"`));
  if (named.length === 0 || !saveMedia) return calls;
  for (const attachment of named) {
    const title = attachment.title || attachment.name || "附件";
    try {
      const id = await placeOnCanvas(run.context.canvas, saveMedia, attachment, title);
      text = text.replaceAll(`"${attachment.id}"`, JSON.stringify(id));
    } catch (error) {
      // The tool will say that it finds no such node, before anything is paid for.
      run.services.log(`[agent] ${reasonOf(error)}`);
    }
  }
  return JSON.parse(text);
}
