import { findNames, wholeWord } from "../names-in-text";
import { promptMarkers, splitAssetName } from "../prompts/prompt-tokens";
import { DEFAULT_OPTIMIZE_MODEL, OPTIMIZE_MODEL_CHAIN, OPTIMIZE_MODELS } from "./catalogue";
import { type PromptSlot, promptRefSlots, slotMeant } from "./prompt-text";
import { tokenChips } from "./reference-row";
import type { GenerationRecord, Scene } from "./types";

/* Between the labels that models read and write ("@图1") and the tokens that a prompt stores. */

const LABEL = /@((?:图|视频|音)\d+)(?!\d)/g;
const SLOT = /^(?:图|视频|音)\d+/;

/** Turns slot labels into reference tokens; a label without a slot may still name a node by its title. */
export function bindPromptLabels(scene: Scene, node: GenerationRecord, text: string): string {
  if (!text.includes("@")) return text;
  const slots = promptRefSlots(scene, node);
  const titled = (label: string) => {
    const [, kind, number] = /^(\D+)(\d+)$/.exec(label) ?? [];
    const opening = new RegExp(`^@?${kind}0*${number}(?:$|[_ ·：:（(])`);
    return slots.find((slot) => opening.test(String(scene.nodeById(slot.refId)?.title ?? "").trim()));
  };
  return text.replace(LABEL, (found, label: string) => {
    const slot = slots.find((one) => one.label === label) ?? titled(label);
    return slot?.token ?? found;
  });
}

/**
 * A rewritten prompt in its stored form; references that the rewrite forgot follow at its end. `read` are the slots as
 * they were when the labels were given out: a picture that has come in since moves the numbers of the others.
 */
export function restoreReferenceTokens(
  scene: Scene,
  node: GenerationRecord,
  rewrite: string,
  before: string,
  read?: PromptSlot[],
): string {
  const slots = promptRefSlots(scene, node);
  const tokens = new Map((read ?? slots).map((slot) => [slot.label, slot.token]));
  const text = rewrite.replace(LABEL, (found, label: string) => tokens.get(label) ?? found);
  const meant = (refId: string) => slotMeant(scene, node, slots, refId)?.refId ?? refId;
  const namedIn = (prompt: string) => new Set(promptMarkers(prompt).map((marker) => meant(marker.refId)));
  const [kept, named] = [namedIn(text), namedIn(before)];
  // Also those that this model does not take: another one may.
  const lost = [...tokenChips(scene, node).values()]
    .filter((slot) => named.has(slot.refId) && !kept.has(slot.refId))
    .map((slot) => slot.token);
  return [text, ...lost].join(" ").trim();
}

const nameKey = (name: string) => name.toLowerCase().replace(/[\s\p{P}\p{S}]/gu, "");

/** Either name may be a beginning of the other, as long as enough of it agrees. */
function isSameName(key: string, mention: string): boolean {
  const shared = Math.min(6, key.length, mention.length);
  return key === mention || (shared >= 3 && key.slice(0, shared) === mention.slice(0, shared));
}

/** As much of a mention as begins like the name with this key. */
function beginningLike(key: string, mention: string): string {
  let end = 0;
  while (end < mention.length && key.startsWith(nameKey(mention.slice(0, end + 1)))) end += 1;
  return mention.slice(0, end);
}

/**
 * A hand-written @file name would read as a missing attachment: it becomes its slot's label, or plain words. Chinese goes
 * on without a blank, and what follows the name is the user's description.
 */
export function normalizePromptMentions(scene: Scene, node: GenerationRecord, text: string): string {
  if (!text.includes("@")) return text;
  const names = promptRefSlots(scene, node).flatMap(({ label, name }) =>
    [name, splitAssetName(name).stem]
      // A Mac writes the é of a file's name in two signs, and people type one.
      .map((one) => one.normalize())
      .map((written) => ({ label, written, key: nameKey(written) })),
  );
  const written = names.map((name) => name.written);
  // 女主 副本 is another picture than 女主, and 女主 副本2 than both.
  const spaced = names
    .filter((name) => /\s/.test(name.written) && !SLOT.test(name.written))
    .sort((a, b) => b.written.length - a.written.length)
    .reduce(
      (left, { label, written: name }) =>
        left.replace(new RegExp(`@${wholeWord(name)}(?!\\d)`, "gu"), `@${label}`),
      text.normalize(),
    );
  const marks = written.join("");
  /** The slot that fits, if no other does as well. */
  const only = (fits: (name: (typeof names)[number]) => boolean) => {
    const fitting = names.filter(fits);
    return new Set(fitting.map(({ label }) => label)).size === 1 ? fitting[0] : undefined;
  };

  // What follows the @ of a mail address is no name.
  return spaced.replace(
    /(?<![\w.-](?=@[\w-]+\.[a-z]))@([^\s@<>]{1,120})((?:\s+[#＃]\S+)*)/gi,
    (whole, mention: string, tags: string) => {
      if (SLOT.test(mention)) return whole;
      // The dots and lines of a file's name are part of it.
      const ends = [...mention.matchAll(/(?![._-][\p{L}\d])\p{P}/gu)].find(([mark]) => !marks.includes(mark));
      const phrase = mention.slice(0, ends?.index);
      const isShortened = phrase.length > 2 && written.some((one) => one.startsWith(phrase));
      const [first] = isShortened ? [] : findNames(mention, written);
      // 定妆照2 is another picture than 定妆照.
      const isNamed = first?.at === 0 && !/^\d/.test(mention.slice(first.name.length));
      const called = isNamed ? first.name : phrase;
      const key = nameKey(called);
      if (!key) return whole;
      const exact = names.find((one) => one.key === key);
      const shortened = isShortened ? only((one) => one.written.startsWith(phrase)) : undefined;
      const alike = exact ?? shortened ?? only((one) => !!one.key && isSameName(one.key, key));
      const beginning = exact || !alike ? called : beginningLike(alike.key, called);
      const found = /^\d/.test(called.slice(beginning.length)) ? undefined : alike;
      const name = found ? beginning : called;
      const rest = mention.slice(name.length);
      return (found ? `@${found.label}` : `「${name}${rest ? "" : tags}」`) + (rest && rest + tags);
    },
  );
}

/** What the optimiser may look at. */
export const optimizeReferences = (
  scene: Scene,
  node: GenerationRecord,
): Pick<PromptSlot, "label" | "kind" | "src">[] =>
  promptRefSlots(scene, node)
    .slice(0, 12)
    .map(({ label, kind, src }) => ({ label, kind, src }));

/** The node's own choice, else the one made last. */
export const optimizeModelOf = (node: GenerationRecord, chosenLast?: string | null): string =>
  [node.optimizeModel, chosenLast].find((id) => OPTIMIZE_MODELS.some((model) => model.id === id)) ??
  DEFAULT_OPTIMIZE_MODEL;

export const optimizeChainOf = (node: GenerationRecord, chosenLast?: string | null): string[] =>
  [...new Set([optimizeModelOf(node, chosenLast), ...OPTIMIZE_MODEL_CHAIN])].slice(0, 4);
