/*
 * Keeps a shot's pictures, clips and voices in line with its prompt. A refresh goes through the
 * pending shots of a long film; for each it takes over the user's prompt, describes what goes
 * along, trims that to the shot's limits and compiles the text from what is left. The steps pass
 * their results on through the shot itself, whose references, picture order and longform record
 * are changed in place, so their order matters. Attaching a picture changes only references and
 * order; the text follows at the next compile.
 */
import {
  videoAudioLimit,
  videoRefKey,
  videoRefLimit,
  videoVideoLimit,
} from "../../../../../common/models/references";
import { promptHardLimitOf } from "../../../../../common/models/submit-rules";
import type { ReferenceRecord } from "../../../../../common/models/types";
import { isComposed, retold } from "../../../../../common/planning/long/composed-card";
import { ownerOf, toldAs } from "../../../../../common/planning/long/people";
import { shownOn } from "../../../../../common/planning/long/segment-pictures";
import { compileLongfilmH3Prompt } from "../../../../../common/planning/long/segment-prompt";
import { trimRefsToH3Budget } from "../../../../../common/planning/long/segment-references";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { hasField } from "../../../../../common/prompts/structured-prompt";
import { roleByTitle } from "../../../../../common/prompts/subject-words";
import { calledName } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode, Reference } from "../../../core/types";
import { isShotPending } from "../../shot-runs";
import { ANCHOR_TITLE, copyId, SCENE_TITLE } from "../frames";
import {
  indexOf,
  isCompiledFromPlan,
  isLongFilm,
  type LongNode,
  longfilmFrameNode,
  longformShots,
  namesOf,
  namesTold,
  turnsIn,
  writePrompt,
} from "../group";
import { adoptUsersPrompt } from "./changed-card";
import { photosNamed } from "./recast";

/* What goes along with a shot, and the prompt that tells the model what each of these is. */

export const inFront = (order: string[] | undefined, key: string, ...gone: string[]) => [
  key,
  ...(order ?? []).filter((other) => other !== key && !gone.includes(other)),
];

/** Makes a picture the shot's first, whether it comes over an edge or not. It is there once. */
export function attachLongfilmReference(canvas: Canvas, shot: CanvasNode, { id, src, title }: CanvasNode) {
  // A node without a picture yet leaves the shot as it was.
  if (!src) return;
  const copy: Reference = { id: copyId({ id }), kind: "image", name: title || "参考图", src };
  // The same image under another node's id counts as wired too, hence the comparison by src.
  const wired = canvas.connectedImageReferences(shot).find((one) => one.id === id || one.src === src);
  const others = shot.references.filter((one) => one.id !== copy.id && one.src !== src);
  // A wired picture needs no copy, so an earlier one goes; otherwise the copy replaces any with
  // its id or src, and repeated calls do not pile up.
  shot.references = wired ? others : [copy, ...others];
  const keys = [videoRefKey({ id }), videoRefKey(copy)];
  // The node's key and the copy's key both leave the old order first, or a picture that went from
  // copy to wire would stand there twice. With a wired n, the order [b, copy of n, c] becomes [n,
  // b, c].
  shot.videoRefOrder = inFront(shot.videoRefOrder, videoRefKey(wired ?? copy), ...keys);
}

/** What a shot is spoken with. */
export const voicesOn = (canvas: Canvas, { longform }: LongNode, shot: LongNode) =>
  canvas.videoAudioReferences(shot).filter(({ id }) => longform.storyBible?.materials?.[id] !== "music");

function longfilmShotRefsMeta(canvas: Canvas, group: LongNode, shot: LongNode) {
  const children = canvas.groupChildren(group.id);
  const [planned, called] = [namesOf(group), group.longform.storyBible?.called];
  const people = [...new Set([...planned, ...(shot.longform.characters ?? [])].map(calledName))];
  // Tries the id itself, then the id without its prefix (lf-frame-n7 finds n7), then a card of the
  // group with the same src. It may find nothing; the reference's own name then has to do.
  const linked = ({ id, src }: ReferenceRecord) =>
    canvas.nodeById(id) ??
    canvas.nodeById(id.replace(/^lf-(?:ref|frame|scene)-/, "")) ??
    children.find((node) => node.src === src);
  const described = (reference: ReferenceRecord) => {
    // Its own role counts, also where the lead's card has the same picture.
    const node = reference.role ? undefined : linked(reference);
    const label = node?.longfilmAnchor?.person || reference.name || reference.title || node?.title || "";
    const subject = reference.subjectId ?? node?.longfilmAnchor?.photo?.subjectId;
    return {
      id: reference.id,
      marker: promptMarker(reference.id),
      label,
      node,
      role: reference.role,
      subject,
    };
  };

  // The first match wins: an own role, then frame, scene and lead, and only then a guess from the
  // title.
  function roleOf({ id, label, node, role: own }: ReturnType<typeof described>): string {
    if (own) return own;
    if (node?.longfilmFrame || id.startsWith("lf-frame-")) {
      // A frame's copy whose node is not found is judged by the frame that belongs to this shot's
      // place.
      const frame = node?.longfilmFrame ?? longfilmFrameNode(canvas, group, indexOf(shot))?.longfilmFrame;
      return frame?.isTailBridge || shot.longform.isContinuation ? "tail_frame" : "keyframe";
    }
    if (node?.longfilmSceneAnchor || label.includes(SCENE_TITLE)) return "scene";
    if (node?.longfilmAnchor || label.includes(ANCHOR_TITLE)) return "anchor";
    const role = roleByTitle(label, people);
    if (role !== "character") return role;
    if (group.longform.storyBible?.hasNobody) return "product";
    // Beside people who are known, 香水.png would lend one of them its face.
    return planned.length > 0 && shownOn({ id, name: label, src: "" }, people).people.length === 0
      ? "unknown"
      : role;
  }

  /** Things that are no subject have no names: their photos are taken for those of one. */
  function shownBy({ id, label, subject }: ReturnType<typeof described>, role: string): string {
    const isPortrait = role === "character" || role === "anchor";
    const [person] = isPortrait ? shownOn({ id, name: label, src: "" }, people).people : [];
    // Pictures with the same answer count as showing the same one: two portraits of one person
    // share the name, two products share "product", and an unknown picture without a subject
    // stands alone under its id.
    return person ?? subject ?? (role === "product" || role === "scene" ? role : id);
  }

  // The label is reworded last, because role and person are both read from the label as it was.
  return {
    images: canvas
      .videoImageReferences(shot)
      .map(described)
      .map((image) => ({ ...image, role: roleOf(image) }))
      .map((image) => ({ ...image, shows: shownBy(image, image.role) }))
      .map((image) => ({ ...image, label: toldAs(image.label, shot.longform.rawPrompt ?? "", called) })),
    videos: canvas
      .videoVideoReferences(shot)
      .map(described)
      .map((video) => ({ ...video, role: video.id.startsWith("lf-tail-clip-") ? "tail_clip" : "ref_clip" })),
    audios: voicesOn(canvas, group, shot)
      .map(described)
      .map((audio, at) => {
        // A label "角色音色·小雨" that neither a voice card nor a planned name settles gives 小雨.
        const named =
          audio.node?.longfilmVoiceAnchor?.speaker ||
          ownerOf(audio.label, planned) ||
          audio.label.replace(/^角色音色[\s·_:-]*/, "");
        // The number is the place among all voices, counted from one: a nameless voice in second
        // place is 角色2, even if the first has a name.
        return { ...audio, speaker: named || `角色${at + 1}` };
      }),
  };
}

/** The request would cut the list at its end without a word; here the least needed go. */
function trimToModel(canvas: Canvas, group: LongNode, shot: LongNode) {
  const all = longfilmShotRefsMeta(canvas, group, shot);
  const kept = trimRefsToH3Budget<
    ReturnType<typeof longfilmShotRefsMeta>["images" | "videos" | "audios"][number]
  >({
    ...all,
    maxImages: videoRefLimit(shot),
    maxVideos: videoVideoLimit(shot),
    maxAudios: videoAudioLimit(shot),
  });
  // Images are compared as objects, so the trimming has to hand back the same ones and not copies.
  const dropped = all.images.filter((image) => !kept.images.includes(image)).map(({ id }) => id);
  if (dropped.length > 0) {
    shot.references = shot.references.filter(({ id }) => !dropped.includes(id));
    // Wires stay; what they bring then stands behind all that is sent.
    shot.videoRefOrder = kept.images.map(videoRefKey);
  }
  return kept;
}

/**
 * A shot that says nothing about it uses the lead; only an explicit false does without.
 */
export const usesLead = ({ longform: { usesAnchor } }: LongNode) => usesAnchor !== false;

/** Answers whether the prompt was replaced. */
export function compileLongfilmShotNodePrompt(canvas: Canvas, group: LongNode, shot: LongNode): boolean {
  // Has to come before the prompt and the record are read below, so that both are seen as it
  // leaves them.
  adoptUsersPrompt(canvas, group, shot);
  const rawStructured = !isCompiledFromPlan(shot);
  const { longform: record, prompt = "" } = shot;
  const { audioSource = "segments", storyBible } = group.longform;
  const { isContinuation, dialogue: line } = record;
  const multiSegment = longformShots(canvas, group).length > 1;
  if (!rawStructured) {
    // Set once only: a later compile would otherwise take the compiled text for the shot's own
    // words.
    record.rawPrompt ??= prompt;
    const named = photosNamed(record);
    // With [a, b] named last time and [a] now, b is lost. On the first compile there is no earlier
    // list, so nothing is taken off.
    const lost = record.named?.filter((id) => !named.includes(id));
    record.named = named;
    // What the program itself says of a photo does not keep it. It alone names those that were connected to a copied shot.
    const isLost = ({ id, kind, viaPrompt }: Reference) =>
      viaPrompt && kind === "image" && lost?.includes(id);
    shot.references = shot.references.filter((one) => !isLost(one));
  }
  // Runs after the lost photos are gone, so that they take no place from others.
  const refs = trimToModel(canvas, group, shot);
  const mayPlayMusic = multiSegment && audioSource === "segments" && !hasField(prompt, "non_diegetic_music");
  // Such a prompt stays as it is, though its references have been trimmed by now.
  if (rawStructured && !isContinuation && !mayPlayMusic) return false;

  const turns = turnsIn(canvas, group, shot);
  const compiled = compileLongfilmH3Prompt({
    shot: rawStructured ? { prompt } : { ...record, line },
    storyBible,
    turns,
    refs,
    isContinuation,
    audioSource,
    multiSegment,
    rawStructured,
  });
  const names = [...namesTold(canvas, group), ...turns.flatMap(({ speaker }) => speaker ?? [])];
  const { written = "" } = record;
  // What its user has changed there stays.
  const isChanged = !rawStructured && prompt !== written && isComposed(prompt, written);
  const card = isChanged ? retold(prompt, written, compiled, names) : { written: compiled, prompt: compiled };
  // An empty or overlong result is not written: the old prompt stays, and the shot does not count
  // as replaced. A text of exactly the limit still passes.
  if (!card.prompt || card.prompt.length > promptHardLimitOf(shot)) return false;
  writePrompt(shot, card.written, card.prompt);
  // Compared with the text read at the start, since the shot already holds the new one.
  return card.prompt !== prompt;
}

/** A shot that is finished or under way keeps the prompt that it was made from. */
export function refreshLongfilmGroupPrompts(canvas: Canvas, group: LongNode): number {
  const open = isLongFilm(group)
    ? longformShots(canvas, group).filter((shot) => isShotPending(canvas, shot))
    : [];
  // The filter does the compiling as it counts, so each open shot is compiled once, whether its
  // prompt changes or not.
  return open.filter((shot) => compileLongfilmShotNodePrompt(canvas, group, shot)).length;
}
