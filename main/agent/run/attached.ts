import { promptMarker } from "../../../common/prompts/prompt-tokens";
import type { AgentAttachment, RunNode } from "../../../common/records/agent";
import { nodeIn } from "../../../common/records/node-view";
import { startWatch } from "../../../common/steady-time";
import { reasonOf, recordsOf } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";
import type { RequestedCall } from "../types";
import { restFor } from "./pause";
import type { AgentRunInput, Run } from "./state";

const MEDIA = ["image", "video", "audio"];
export const isMedium = ({ kind }: AgentAttachment) => MEDIA.includes(kind);
/** The ids of what was no node of a canvas when it was attached. */
const OUTSIDE = /^(?:attachment|file|link|fldfile)-/;
/** Nodes of another canvas, from which a message has begun this one, or that are gone. */
const strays = new WeakSet<AgentAttachment>();
const isOutside = (attachment: AgentAttachment) =>
  OUTSIDE.test(attachment.id ?? "") || strays.has(attachment);

export const copiesOf = (attachments: unknown) =>
  recordsOf(attachments).map((one) => ({ ...one }) as unknown as AgentAttachment);

/** The copy for the model is smaller, and has lost what was transparent. */
const addressOf = ({ original, src, url }: AgentAttachment) => original || src || url || "";

/**
 * A run's own records of what was attached. Those of a scheduled task have no ids, and could not be named; when it goes
 * on with another picture, that one must not pass for the first.
 */
export function ownAttachments({ attachments, history, resume }: AgentRunInput) {
  const before = copiesOf(resume?.attachments);
  const idOf = (one: AgentAttachment, at: number) =>
    before.find((other) => addressOf(other) === addressOf(one))?.id ?? `attachment-${before.length + at + 1}`;
  return {
    attachments: copiesOf(attachments).map((one, at) => Object.assign(one, { id: one.id || idOf(one, at) })),
    history: history?.map((entry) => ({ ...entry, attachments: copiesOf(entry.attachments) })),
  };
}

/** The cards of attachments from elsewhere: their nodes' ids, once they are there. */
const cards = new WeakMap<AgentAttachment, string | Promise<string>>();

const cardOf = (attachment: AgentAttachment) => {
  const card = cards.get(attachment);
  return typeof card === "string" ? card : "";
};

/** Empty for an attachment that is no node of the canvas. */
export const nodeIdOf = (attachment: AgentAttachment) =>
  isOutside(attachment) ? cardOf(attachment) : (attachment.id ?? "");

/** By its id a call can name what was no node when it was attached. */
const isFromOutside = (attachment: AgentAttachment) =>
  isOutside(attachment) && isMedium(attachment) && addressOf(attachment) !== "";

export function outsideNote(attachment: AgentAttachment): string {
  const { id, subjectId } = attachment;
  if (!isFromOutside(attachment)) return "";
  // A copy would go on showing what the subject's card has shown.
  if (subjectId)
    return `（主体 ${subjectId} 里的图；引用时写主体的节点 ${subjectId}，只处理这一张时 node_id 写 ${id}）`;
  return `（不在画布上；要引用或处理它，node_id 写 ${id}）`;
}

/** What came with earlier messages, and with that of a run that goes on. */
const attachedEarlier = ({ input }: Run) =>
  [{ attachments: input.resume?.attachments }, ...(input.history ?? [])].flatMap(
    ({ attachments }) => recordsOf(attachments) as unknown as AgentAttachment[],
  );

const allAttached = (run: Run) => [...run.context.attachments, ...attachedEarlier(run)];
const attachedOutside = (run: Run) => allAttached(run).filter(isFromOutside);

/** Notes which of them lie on the canvas: as nodes of their own, or with the cards that runs have made for them. */
export function findOnCanvas(run: Run, isThere: (nodeId: string) => boolean, nodes: readonly RunNode[]) {
  const known = new Map(nodes.flatMap(({ id, from }) => (from && isThere(id) ? [[from, id]] : [])));
  for (const attachment of allAttached(run)) {
    const { id = "" } = attachment;
    if (id && !isThere(id)) strays.add(attachment);
    const card = known.get(id);
    if (card) cards.set(attachment, card);
  }
}

export const cardsOf = (run: Run): RunNode[] =>
  attachedOutside(run).flatMap((one) => (cardOf(one) ? { id: cardOf(one), from: one.id } : []));

/** What a checkpoint keeps of them: where they lie. */
export const attachedByAddress = (run: Run): AgentAttachment[] =>
  attachedOutside(run).flatMap((one) => {
    const { id, kind, title, name } = one;
    const src = addressOf(one);
    return src.startsWith("data:") ? [] : { id, kind, title, name, src };
  });

export type SaveMedia = (request: {
  data: Uint8Array;
  prefix: string;
  ext: string;
}) => Promise<{ mediaUrl: string }>;

async function place(
  canvas: RunCanvas,
  saveMedia: SaveMedia,
  attachment: AgentAttachment,
  title: string,
): Promise<string> {
  const { kind } = attachment;
  let src = addressOf(attachment);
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
    imported: true,
  });
  if (!ok || !node_id) throw new Error(`「${title}」没能放到画布上：${error}`);
  return node_id;
}

/** Puts what was attached from elsewhere on the canvas, once; answers its node's id. */
export async function placeOnCanvas(...given: Parameters<typeof place>): Promise<string> {
  const [, , attachment] = given;
  const known = cards.get(attachment);
  if (known) return known;
  const placing = place(...given);
  cards.set(attachment, placing);
  try {
    const id = await placing;
    cards.set(attachment, id);
    return id;
  } catch (error) {
    cards.delete(attachment);
    throw error;
  }
}

const MEASURE_MS = 3000;
const LOOK_MS = 50;

/** Until the page has measured it, a card has an empty one's shape, and what is made from it would get that. */
async function whenMeasured({ context, input, state }: Run, id: string) {
  for (const waited = startWatch(); waited() < MEASURE_MS && !state.cancelled; ) {
    const answer = await context.canvas.call("canvas_get_node", { id });
    if (!answer.ok || nodeIn(answer)?.mediaWidth) return;
    await restFor(LOOK_MS, input.signal);
  }
}

/** How calls name a node: as an argument, and with a mark in the words of a prompt. */
const namesOf = (id = "") => [JSON.stringify(id), promptMarker(id)];
/** The mark of a node that is gone names the copy that cards have kept of it. */
const namesIn = ({ id = "" }: AgentAttachment) => namesOf(id).slice(0, OUTSIDE.test(id) ? 2 : 1);

/**
 * Tools work with nodes: what the user has attached from elsewhere becomes one as soon as a call names it. Without it a
 * picture that is to follow a photo would be bought from words alone.
 */
export async function placeAttached(run: Run, calls: RequestedCall[]): Promise<RequestedCall[]> {
  const { saveMedia } = run.services;
  let text = JSON.stringify(calls);
  if (!saveMedia) return calls;
  for (const attachment of attachedOutside(run)) {
    const names = namesIn(attachment);
    if (!names.some((name) => text.includes(name))) continue;
    const title = attachment.title || attachment.name || "附件";
    const isNew = !cardOf(attachment);
    try {
      const id = await placeOnCanvas(run.context.canvas, saveMedia, attachment, title);
      if (isNew && attachment.kind !== "audio") await whenMeasured(run, id);
      for (const [at, name] of names.entries()) text = text.replaceAll(name, namesOf(id)[at]!);
    } catch (error) {
      // The tool will say that it finds no such node, before anything is paid for.
      run.services.log(`[agent] ${reasonOf(error)}`);
    }
  }
  return JSON.parse(text);
}
