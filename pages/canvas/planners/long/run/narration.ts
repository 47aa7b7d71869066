import { SEED_AUDIO_MODEL } from "../../../../../common/models/catalogue";
import { linesInPlace } from "../../../../../common/planning/long/changed-text";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { isNarrator, type Turn } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { mayPay } from "../../../generation/access";
import { layNode } from "../../laying";
import { isShotPending, isShotReady } from "../../shot-runs";
import { referenceFilm } from "../film/draft";
import { narrationTitle } from "../frames";
import { addSound } from "../grid";
import {
  filmReader,
  isLongGroup,
  type LongNode,
  type LongWork,
  longfilmNarrationNode,
  longformShots,
  turnsIn,
} from "../group";
import { finishNode } from "./making";

const wordsOf = (turns: Turn[]) => turns.map(({ text }) => text).join("\n");

/** What of a shot's line is read out. */
const narratedIn = (canvas: Canvas, group: LongNode, shot: LongNode) => wordsOf(turnsIn(canvas, group, shot));

export const longfilmNarrationScript = (canvas: Canvas, group: LongNode) =>
  longformShots(canvas, group)
    .map((shot) => narratedIn(canvas, group, shot))
    .filter(Boolean)
    .join("\n");

/**
 * What a narration's text has in the place of each shot's line; nothing where it is another text. A line that the film has
 * got since is as it is there.
 */
export function linesRead(
  canvas: Canvas,
  group: LongNode,
  { longfilmNarration }: Pick<CanvasNode, "longfilmNarration">,
  text = "",
) {
  const lines = longformShots(canvas, group).map((shot) => narratedIn(canvas, group, shot));
  const planned = (longfilmNarration?.lines ?? lines.filter(Boolean).join("\n")).split("\n");
  const now = linesInPlace(planned, text.trim());
  let last = 0;
  return (
    now &&
    lines.map((line) => {
      const own = line.split("\n");
      const at = planned.findIndex(
        (_, from) => from >= last && own.every((one, next) => one === planned[from + next]),
      );
      if (at < 0) return line || undefined;
      last = at + own.length;
      return now.slice(at, last).join("\n");
    })
  );
}

/** It reads the film's lines as they are. A script's pictures were cut to its reading. */
const isLasting = (
  canvas: Canvas,
  group: LongNode,
  { longfilmScriptAudio, longfilmNarration }: CanvasNode,
  lines: string,
) => {
  const { lines: read = lines } = longfilmNarration ?? {};
  // Older ones read out the names, too, and are paid for.
  return (
    longfilmScriptAudio !== undefined || read === lines || wordsOf(filmReader(canvas, group)(read)) === lines
  );
};

/** What is heard on its card, or will be once it is read out. An undo may have brought an earlier reading back. */
export function wordsRead(node: CanvasNode): string | undefined {
  const { read, readIn = node.src } = node.longfilmNarration ?? {};
  return ((isShotReady(node) && readIn === node.src && read) || node.prompt)?.trim();
}

/** Whether its card tells other words by now than are heard; what the user has put there says what it says. */
export function isOldReading(canvas: Canvas, group: LongNode): boolean {
  const known = longfilmNarrationNode(canvas, group);
  if (!known || known.imported || audioSourceOf(group.longform) !== "narration") return false;
  return known.prompt?.trim() !== wordsRead(known);
}

/** What has to be read out, with what its user has changed on the card; nothing while what is heard fits the film. */
function wordsToRead(canvas: Canvas, group: LongNode, known: CanvasNode | undefined): string | undefined {
  const lines = longfilmNarrationScript(canvas, group);
  if (!known) return lines;
  if (isLasting(canvas, group, known, lines)) return undefined;
  const planned = known.longfilmNarration?.lines?.split("\n") ?? [];
  const hasOthers = lines.split("\n").some((line) => !planned.includes(line));
  const ofFilm = (text = "") => {
    const own = linesRead(canvas, group, known, text)?.filter((line) => line !== undefined);
    // Another text is read until the film has other lines.
    return (own?.join("\n") ?? (hasOthers ? "" : text)).trim() || lines;
  };
  const heard = wordsRead(known);
  return ofFilm(heard) === heard ? undefined : ofFilm(known.prompt);
}

/** What a run or a stitch will have read out. */
export function narrationToBuy(canvas: Canvas, group: LongNode) {
  const { longform: record } = group;
  if (audioSourceOf(record) !== "narration" || !record.narration) return [];
  const known = longfilmNarrationNode(canvas, group);
  const prompt = wordsToRead(canvas, group, known);
  if (prompt === undefined) return known && isShotPending(canvas, known) ? [known] : [];
  return prompt ? [{ id: "", type: "audio", modelId: SEED_AUDIO_MODEL, prompt }] : [];
}

/** A film never ends up silent for want of lines. */
function fallBack(canvas: Canvas, { longform: record }: LongNode) {
  const film = referenceFilm(canvas, canvas.nodeById(record.sourceId), record.refSourceId);
  const audioUrl = film?.src ?? "";
  Object.assign(record, { audioUrl, audioSource: audioUrl ? "original" : "segments", narration: false });
}

/** How the film's plan has its narrator sound. */
const plannedVoice = ({ longform }: LongNode) =>
  longform.storyBible?.characters.find(({ name }) => isNarrator(name))?.voiceDesc;

/** The node that reads the film's lines as they are now; none when the film has another sound. */
export function narratorOf(canvas: Canvas, group: LongNode): CanvasNode | undefined {
  const { longform: record } = group;
  const source = audioSourceOf(record);
  if (source !== "narration" || !record.narration) {
    if (source !== "original") record.audioUrl = "";
    return undefined;
  }
  const known = longfilmNarrationNode(canvas, group);
  const prompt = wordsToRead(canvas, group, known);
  if (prompt === undefined) return known;
  if (!prompt) return void fallBack(canvas, group);

  const node =
    known ?? layNode(canvas, "audio", { modelId: SEED_AUDIO_MODEL, audioVoiceDesc: plannedVoice(group) });
  if (!known) addSound(canvas, group, node);
  record.audioUrl = "";
  const longfilmNarration = { groupId: group.id, lines: longfilmNarrationScript(canvas, group) };
  canvas.putMedium(node, {
    title: narrationTitle(record.total),
    prompt,
    status: "empty",
    src: "",
    longfilmNarration,
  });
  return node;
}

type Reading = Pick<CanvasNode, "title" | "prompt" | "audioVoiceId" | "audioVoiceDesc" | "audioRate">;

/** What a film has still to have read out, as its card says it, or will say it. */
export function readingDue(canvas: Canvas, film: LongNode): Reading | undefined {
  const card = longfilmNarrationNode(canvas, film);
  const [toBuy] = narrationToBuy(canvas, film);
  if (toBuy && toBuy !== card)
    return {
      ...(card ?? { audioVoiceDesc: plannedVoice(film) }),
      title: narrationTitle(film.longform.total),
      prompt: toBuy.prompt,
    };
  const isDue = card && !card.imported && (isShotPending(canvas, card) || isOldReading(canvas, film));
  return isDue ? card : undefined;
}

/** How a card reads, as whoever has it read again names it. */
export const voiceOn = ({ audioVoiceId, audioVoiceDesc, audioRate }: Partial<CanvasNode>) => ({
  voiceId: audioVoiceId || undefined,
  voiceDesc: audioVoiceDesc || undefined,
  speed: audioRate === 1 ? undefined : audioRate,
});

/** A planned one is none that somebody has chosen. */
const namesVoice = ({ audioVoiceId, audioVoiceDesc }: Partial<Reading>, planned?: string) =>
  Boolean(audioVoiceId || (audioVoiceDesc && audioVoiceDesc !== planned));

/**
 * The narration that an agent has read out by its title and its words, in a voice that it names. Without one it is the film's
 * only where these words are still to be read and no voice was chosen. Any other reading gets a card of its own.
 */
export function narrationDue(canvas: Canvas, order: Partial<CanvasNode>) {
  function isMeant(film: LongNode): boolean {
    const due = readingDue(canvas, film);
    const card = longfilmNarrationNode(canvas, film);
    const reading = due ?? (card && !card.imported && isShotReady(card) ? card : undefined);
    if (!reading || reading.title !== order.title || reading.prompt?.trim() !== order.prompt) return false;
    return namesVoice(order) || (due !== undefined && !namesVoice(due, plannedVoice(film)));
  }
  const meant = canvas.state.nodes.filter(isLongGroup).filter(isMeant);
  // Of a film and its copy, one that waits for it has it: it would be paid for again and again.
  const film = meant.length > 1 ? meant.find((one) => readingDue(canvas, one)) : meant[0];
  if (!film) return undefined;
  const card = longfilmNarrationNode(canvas, film);
  const [toBuy = card] = narrationToBuy(canvas, film);
  if (toBuy === card) return card;
  canvas.pushHistory();
  return narratorOf(canvas, film);
}

/** What is there of the narration by now is heard in the film. */
export function hearNarration(group: LongNode, node: CanvasNode | undefined) {
  if (node && isShotReady(node)) group.longform.audioUrl = node.src;
}

/** Answers the narration's id. One that fails says so on its node, and the film goes without. */
export async function ensureLongfilmNarration(canvas: Canvas, work: LongWork): Promise<string | undefined> {
  const node = await work.land((group) => narratorOf(canvas, group));
  if (!node) return undefined;
  if (!isShotReady(node) && (!isShotPending(canvas, node) || (await mayPay(canvas, "audio", work.project)))) {
    work.tell("生成旁白…");
    await finishNode(canvas, work, node.id);
  }
  await work.land((group) => hearNarration(group, canvas.nodeById(node.id)));
  return node.id;
}
