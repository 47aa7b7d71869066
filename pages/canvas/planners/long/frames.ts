/*
 * Keeps the cards of a long film in step with their pictures. When a result lands, its node gets
 * the title its role asks for, a narration notes the text and the address it was read into, and
 * the copies in shots' references take the new address. First frames go through
 * syncLongfilmFrameRefs, which also runs for each group among the nodes of an opening project, so
 * stale copies are repaired there too.
 */
import { shortHash } from "../../../../common/planning/replicate/hashes";
import { spokenLength } from "../../../../common/prompts/structured-prompt";
import { longformClock } from "../../../../common/seconds";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { isShotReady } from "../shot-runs";
import { frameTitle, isLongFilm, isLongGroup, isLongShot, longformFrameRows } from "./group";

/* A shot may hold copies of its pictures' addresses. After a redraw it must not send the old picture with the new. */

export const ANCHOR_TITLE = "定妆参考";
export const SCENE_TITLE = "场景空镜";
/**
 * Ties a node to its copies among the shots' references: node "a1" is looked up as "lf-ref-a1", so
 * the form must stay the same wherever such a reference is made.
 */
export const copyId = ({ id }: Pick<CanvasNode, "id">) => `lf-ref-${id}`;
export const voiceTitle = (speaker: string) => `角色音色 · ${speaker}`;
export const narrationTitle = (total = 0) => `旁白 · ${longformClock(total)}`;
export const scriptAudioTitle = (script = "") => `旁白母带 · ${spokenLength(script)} 字`;

/** The second is that of older projects. */
export const frameNames = (index: number) => [frameTitle(index), `第 ${index + 1} 段首帧`];

/** Answers how many references it changed. */
export function syncLongfilmFrameRefs(canvas: Pick<Canvas, "groupChildren">, group: CanvasNode): number {
  let changed = 0;
  // A frame without a finished picture is passed over, and its shot keeps the reference it has. A
  // copy that already holds the frame's address is not counted, so a second pass answers 0; a
  // frame that merely got its title back is not counted either.
  for (const { index, frame, video } of longformFrameRows(canvas, group)) {
    if (!frame?.src || !isShotReady(frame)) continue;
    const names = frameNames(index);
    // Another title, such as a file's name, moves to fileName unless one is there. For index 0 the
    // title becomes "第 1 段起点帧".
    if (frame.title && !names.some((name) => frame.title.startsWith(name))) {
      frame.fileName ||= frame.title;
      frame.title = names[0];
    }
    const copy = video.references?.find(
      ({ kind, id, name }) => kind === "image" && (id.startsWith("lf-frame-") || names.includes(name)),
    );
    if (!copy || copy.src === frame.src) continue;
    Object.assign(copy, { src: frame.src, name: names[0] });
    changed += 1;
  }
  return changed;
}

/** Prompts name a reference by its title, and a file's name says nothing. */
function ownTitle(node: CanvasNode, group: CanvasNode | undefined): string | undefined {
  // This has to be asked before longfilmNarration, since one node can carry both marks and would
  // otherwise get the narration's title.
  if (node.longfilmScriptAudio) return scriptAudioTitle(node.prompt);
  if (node.longfilmVoiceAnchor) return voiceTitle(node.longfilmVoiceAnchor.speaker);
  if (!isLongGroup(group) || !isLongFilm(group)) return undefined;
  if (node.longfilmNarration) return narrationTitle(group.longform.total);
  return node.longfilmAnchor ? ANCHOR_TITLE : node.longfilmSceneAnchor && SCENE_TITLE;
}

export function installFrames(canvas: Canvas) {
  canvas.hooks.resultLanded.add((node) => {
    node.title = ownTitle(node, canvas.nodeById(node.parentId)) ?? node.title;
    if (node.longfilmNarration)
      node.longfilmNarration = { ...node.longfilmNarration, read: node.prompt, readIn: node.src };
    const copies = canvas.state.nodes.filter(isLongShot).flatMap(({ references }) => references ?? []);
    for (const copy of copies) if (copy.id === copyId(node) && node.src) copy.src = node.src;
    const { longfilmFrame, parentId } = node;
    // The group named by the mark goes first; the parent serves where that group is gone.
    const group = longfilmFrame && (canvas.nodeById(longfilmFrame.groupId) ?? canvas.nodeById(parentId));
    if (isLongGroup(group)) syncLongfilmFrameRefs(canvas, group);
  });
  // A script's film is cut to the reading that is there when it is laid.
  canvas.hooks.mediumLeaves.add((node) => {
    const { longfilmScriptAudio, longfilmNarration } = node;
    if (longfilmScriptAudio && longfilmNarration)
      node.longfilmNarration = { ...longfilmNarration, isAnother: true };
  });
  canvas.hooks.opening.add((nodes) => {
    for (const { longform, prompt = "" } of nodes.filter(isLongShot)) {
      // A matching hash proves that the present prompt is what the program wrote, so the text
      // itself can be kept for isUsersPrompt to compare. The hash is then dropped, which makes
      // this happen once.
      if (longform.writtenHash) longform.written ??= shortHash(prompt) === longform.writtenHash ? prompt : "";
      delete longform.writtenHash;
    }
    // Children are sought among the nodes being opened, not in the canvas's state.
    const family = { groupChildren: (id: string) => nodes.filter(({ parentId }) => parentId === id) };
    for (const group of nodes.filter(isLongGroup)) {
      const changed = syncLongfilmFrameRefs(family, group);
      if (changed > 0) canvas.traceResume("frames:sync", `${group.id} fixed=${changed}`);
    }
  });
}
