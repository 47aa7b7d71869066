/*
 * Prepares the references of a generation node for display, as a row of chips and as a map from
 * prompt tokens to chips. `referenceRow` joins connected texts, media and unused inputs, and
 * leaves out media and unused inputs that the prompt already names. Media come from `videoSlots`
 * for a video node with a known model and from `plainMedia` otherwise. `tokenChips` gathers
 * candidates from several sources, where the first entry for a token stays. Both take the reasons
 * for what is not sent from the same module, so row and prompt explain it alike.
 */
import { promptMarker, promptMarkers } from "../prompts/prompt-tokens";
import { longestReference } from "../prompts/reference-text";
import { audioChipBadge, audioChipTitle, type ChipBadge } from "./audio-roles";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "./catalogue";
import { videoCapsOf } from "./catalogue-rules";
import { connectedTextContext } from "./inputs";
import { audioNarration } from "./narration";
import { ownTextOf, type PromptSlot, promptRefSlots, slotMeant } from "./prompt-text";
import {
  connectedAudioReferences,
  connectedImageReferences,
  goesAlong,
  offeredVideos,
  ownReferences,
  videoAudioReferences,
  videoImageReferences,
} from "./references";
import type { GenerationRecord, ReferenceRecord, Scene } from "./types";
import { type UnusedInput, unsentReason, unusedUpstream } from "./unused-inputs";

/** One chip of the card's reference row, ready to be drawn. */
export type ReferenceChip =
  | { chip: "text"; id: string; type: "text" | "table"; text: string; title: string }
  | {
      chip: "media";
      /**
       * The reference as it was resolved for the node, which may carry a newer address than the
       * node's own list.
       */
      reference: ReferenceRecord;
      /** Its place in the node's own list; −1 when it only comes through a connection. */
      manualIndex: number;
      /**
       * A video chip can be connected and still have a `manualIndex` of 0 or more, when the same
       * address is also in the node's own list.
       */
      connected: boolean;
      /** Empty where the usual title applies. */
      title: string;
      badge: ChipBadge | null;
    }
  | ({ chip: "unused" } & UnusedInput);

/** What feeds the generation. A reference that stands in the prompt has its chip there. */
export function referenceRow(scene: Scene, node: GenerationRecord): ReferenceChip[] {
  // Marker ids are strings, hence the `String(...)` around reference ids in the comparison below.
  const inPrompt = new Set(promptMarkers(node.prompt).map((marker) => marker.refId));
  const unused = unusedUpstream(scene, node);
  const idle = new Set(unused.map((input) => input.id));
  const media =
    node.type === "video" && videoCapsOf(node.modelId) ? videoSlots(scene, node) : plainMedia(scene, node);
  // A connected reference that is unused is dropped here because it returns below as an "unused"
  // chip; without this it would appear twice. One of the node's own stays, with its idle badge.
  const isShown = ({ reference, connected }: MediaChip) =>
    !inPrompt.has(String(reference.id)) && !(connected && idle.has(String(reference.id)));
  return [
    ...textChips(scene, node),
    ...media.filter(isShown),
    ...unused
      .filter((input) => !inPrompt.has(input.id))
      .map((input) => ({ chip: "unused" as const, ...input })),
  ];
}

/** A reference in the prompt. One that does not go along says why. */
export interface TokenChip extends Omit<PromptSlot, "label"> {
  idle: string;
}

/** By their tokens; what is not among them is gone. */
export function tokenChips(scene: Scene, node: GenerationRecord): Map<string, TokenChip> {
  const isFilm = node.type === "video";
  const chips = new Map<string, TokenChip>();
  // The first chip for a token wins, so the order of the steps below decides which name and reason
  // are kept. Later sources only fill gaps.
  const add = (chip: Omit<TokenChip, "token" | "removable">) => {
    const token = promptMarker(chip.refId);
    if (!chips.has(token)) chips.set(token, { ...chip, token, removable: true });
  };
  for (const { refId, kind, name, src, poster } of promptRefSlots(scene, node)) {
    // An empty reason means that the reference is sent. The question is put only for films; other
    // nodes get their reasons from the unused inputs below.
    const idle = isFilm ? unsentReason(scene, node, { id: refId, kind }) : "";
    add({ refId, kind, name, src, poster, idle });
  }
  const unused = unusedUpstream(scene, node).map(({ id, title, reason }) => {
    const { type, src = "", poster = "" } = scene.nodeById(id) ?? {};
    // Anything that is neither audio nor video is drawn as an image, also when the node can no
    // longer be found.
    const kind = type === "audio" || type === "video" ? type : "image";
    return { refId: id, kind, name: title || "素材", src, poster, idle: reason } as const;
  });
  unused.forEach(add);
  for (const { id, name = "素材", src, poster = "" } of isFilm ? offeredVideos(scene, node) : []) {
    add({
      refId: id,
      kind: "video",
      name,
      src,
      poster,
      idle: unsentReason(scene, node, { id, kind: "video" }),
    });
  }
  // Last, since it needs the chips gathered so far: a marker whose id differs from that of the
  // chip it stands for gets a copy under its own token. A marker that already has a chip is left
  // as it is.
  for (const { refId } of promptMarkers(node.prompt)) {
    const meant = slotMeant(scene, node, [...chips.values()], refId);
    if (meant) add({ ...meant, refId });
  }
  return chips;
}

function textChips(scene: Scene, node: GenerationRecord): ReferenceChip[] {
  const speaks = node.type === "audio";
  const context = connectedTextContext(scene, node);
  // A speech card lists the blocks that will be spoken, other cards the sources that go along as
  // reference text.
  const sources = speaks ? audioNarration(scene, node).blocks : context.sources;
  const longest = longestReference(context.sections, ownTextOf(scene, node));
  return sources.map(({ id, type, title, chars, rows }, place) => {
    // `place` pairs a source with its section in the context. If a section has 1200 characters and
    // 1000 fit, 200 are missing, and a source of 1150 characters is announced as sent up to 950.
    // Only the title for reference text shows this; the one for speech ignores it.
    const missing = Math.max(0, (context.sections[place]?.length ?? 0) - longest);
    const sent = missing > 0 ? `，放不下，只送出前 ${Math.max(0, chars - missing)} 字` : "";
    const detail = type === "table" && rows ? `${rows} 行 · ${chars} 字` : `${chars} 字`;
    return {
      chip: "text",
      id,
      type,
      text: `${title || (type === "table" ? "表格" : "文本")} · ${detail}`,
      title: speaks
        ? `由连线自动转成口播稿，直接念出来（${detail}）· 删除会断开画布连线`
        : `由连线自动引用为参考文本（${chars} 字${sent}）· 删除会断开画布连线`,
    };
  });
}

type MediaChip = Extract<ReferenceChip, { chip: "media" }>;

function videoSlots(scene: Scene, node: GenerationRecord): MediaChip[] {
  const isTransfer = node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL;
  const own = ownReferences(scene, node);
  const chip = (reference: ReferenceRecord, usual: string, slot: ChipBadge): MediaChip => {
    // Own entries are found by address, not by id, so a connected picture that was also added by
    // hand gets the index of that entry. The index has to refer to the node's own list, not to the
    // order of sending.
    const manualIndex = own.findIndex((manual) => manual.src === reference.src);
    const connected = reference.origin === "edge" || manualIndex < 0;
    const unsent = unsentReason(scene, node, reference);
    // A reference that is not sent loses its number or voice label, and its reason replaces the
    // usual title.
    const badge: ChipBadge = unsent ? { label: "未生效", tone: "idle" } : slot;
    return { chip: "media", reference, manualIndex, connected, title: unsent || usual, badge };
  };
  const imageTitle = (slot: number) => {
    if (isTransfer) return `图${slot} · 替换角色`;
    return slot === 9 ? "第 9 张按约定当场景参考" : `第 ${slot} 张，按出场顺序送进接口`;
  };
  const videoTitle = isTransfer ? "参考视频 · 保留原声与表演" : "参考视频：只作运镜与动作参考，2–15 秒";
  // Numbers are given before `referenceRow` filters, so they stay the places in the order of
  // sending. If the first picture stands in the prompt, the row begins with number 2.
  return [
    ...videoImageReferences(scene, node).map((reference, place) =>
      chip(reference, imageTitle(place + 1), { label: String(place + 1), tone: "slot" }),
    ),
    ...videoAudioReferences(scene, node).map((reference, place) =>
      chip(reference, `角色 ${place + 1} 的音频：顺序必须和参考图人物顺序一致`, {
        label: `音 ${place + 1}`,
        tone: "voice",
      }),
    ),
    ...offeredVideos(scene, node).map((reference) =>
      chip(reference, videoTitle, { label: "视频", tone: "video" }),
    ),
  ];
}

function plainMedia(scene: Scene, node: GenerationRecord): MediaChip[] {
  const wired =
    node.type === "audio" ? connectedAudioReferences(scene, node) : connectedImageReferences(scene, node);
  const chip = (reference: ReferenceRecord, manualIndex: number): MediaChip => ({
    chip: "media",
    reference,
    manualIndex,
    connected: manualIndex < 0,
    title: audioChipTitle(scene, node, reference, manualIndex < 0),
    badge: audioChipBadge(scene, node, reference),
  });
  const isWired = ({ reference }: MediaChip) => wired.some(({ id }) => id === reference.id);
  // Mapping comes before filtering so that `manualIndex` stays the place in the node's own list;
  // filtered first, later entries would move up and point at the wrong one. An own entry with the
  // id of a wired one is dropped, as the wired one is already shown.
  const manual = ownReferences(scene, node)
    .map(chip)
    .filter((one) => !isWired(one) && goesAlong(one.reference));
  return [...wired.map((reference) => chip(reference, -1)), ...manual];
}
