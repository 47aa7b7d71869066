import { isFilmCalled, withoutMarks } from "../../../common/film-names";
import { linesOfCell, normalizeDialogueForMatch } from "../../../common/planning/storyboard-lines";
import {
  extractRowClipNumber,
  filmedRows,
  lengthIn,
  rowsOfClip,
} from "../../../common/planning/storyboard-rows";
import { type NodeView, nodeIn } from "../../../common/records/node-view";
import { asText, fieldsOf } from "../../../common/values";
import { addNote, changeNode } from "../../agent/run/hosting";
import { videosOn } from "../../agent/run/redrawn";
import type { BatchEntry } from "../../agent/run/state";
import { plannedSpan } from "../clips/picture-checks";
import { diffStoryboardTables } from "../guard/edit-notice";
import { clipNumberOf, normaliseRefIds } from "../pictures";
import { isSaidAnew, mayBeNote } from "../storyboard/lines";
import { DIALOGUE_COLUMN, filmTitleOf, type Table, tableOf } from "../storyboard/table";
import { distinct } from "../text";
import { liesBeside } from "./beside";
import { clipsSince, clipsWithoutFrames, isClip, nameOf, plannedClips } from "./film";
import type { Production } from "./production";
import { noteSources } from "./sources";

/** The table keeps what each clip of its film was written from: nobody is to pay for what it no longer says. */
export interface Filmed extends Table {
  film: string;
}

/** Notes that these clips now tell the storyboard as it is. Where one has no number, it may be any. */
export async function noteFilmed(production: Production, written: readonly number[], name = "") {
  const { run, guard } = production;
  const table = guard.state.storyboardTableSnapshot;
  production.filmed ??= await readFilmed(production);
  const film = name || production.filmed?.film;
  if (!table?.node_id || !film) return;
  const { node_id: id, columns } = table;
  const [called, known] = [filmTitleOf(table.title), film].map(withoutMarks);
  // By its name a later message means this film, and not the other one that was there before it.
  if (known && called && known !== called && isFilmCalled(called, known)) {
    table.title = table.title.replace(called, () => known);
    await run.context.canvas.call("canvas_update_node", { id, title: table.title });
  }
  const behind = clipsSince(production).changed.filter((clip) => !written.some((one) => isClip(one, clip)));
  const rows = [0, ...plannedClips(production)].flatMap((clip) =>
    rowsOfClip((behind.includes(clip) ? production.filmed! : table).rows, clip),
  );
  production.filmed = { film, columns, rows };
  await noteOnTable(production, production.filmed);
  for (const { id: clip, segment_index = 0 } of await clipsOf(production)) {
    const own = rowsOfClip(rows, segment_index);
    if (segment_index > 0 && own.length > 0)
      await run.context.canvas.call("canvas_note_node", { id: clip, filmed: { rows: own } });
  }
}

/** The clips say what the pictures now show, whatever has become of the table. */
export async function noteOnTable(production: Production, filmed: Partial<Filmed> = {}) {
  const { run, guard } = production;
  await noteSources(production);
  const { generatedImages: images, replacedImages, storyboardTableSnapshot: table } = guard.state;
  const of = (name: "drawn" | "drawnFrom" | "behind", pictures = images) =>
    Object.fromEntries(pictures.flatMap((image) => (image[name] ? [[image.node_id, image[name]]] : [])));
  // An undo brings keyframes back without a word.
  const behind = of("behind", [...images, ...replacedImages.map(({ old }) => old)]);
  const told = { ...filmed, looks: of("drawn"), sources: of("drawnFrom"), behind };
  if (table?.node_id) await run.context.canvas.call("canvas_note_node", { id: table.node_id, filmed: told });
}

export async function readFilmed(production: Production): Promise<Filmed | undefined> {
  const { run, guard } = production;
  const { node_id: id, rows } = guard.state.storyboardTableSnapshot ?? {};
  if (!id) return undefined;
  const answer = await run.context.canvas.call("canvas_get_node", { id, with_baseline: true });
  const { film, ...noted } = fieldsOf(nodeIn(answer)?.filmed);
  if (!film) return undefined;
  const table = tableOf(noted);
  return {
    ...table,
    film: asText(film),
    rows: filmedRows(table.rows, await clipsOf(production, asText(film)), rows),
  };
}

/** Where no clip has the film's name, its copy goes on in its place, and no other film that only differs by its number. */
export async function presentName(production: Production, isOfOthers: (id: string) => boolean) {
  const film = nameOf(production);
  const clips = await videosOn(production.run);
  if (clips.some(({ segment_group }) => segment_group === film)) return film;
  const copy = clips.find(({ id, segment_group }) => isFilmCalled(film, segment_group) && !isOfOthers(id));
  return copy?.segment_group ?? film;
}

export async function clipsOf(production: Production, film = nameOf(production)) {
  return (await videosOn(production.run)).filter(({ segment_group }) => segment_group === film);
}

/** Whoever writes a clip knows the storyboard as it is now. While it lacks keyframes, only new ones follow it. */
export async function takeWritten(production: Production, entries: readonly BatchEntry[], film?: string) {
  const { run, guard, filmed } = production;
  const isHeld = clipsWithoutFrames(production).length > 0;
  const ids = entries.flatMap(({ toolName, args, result }) => {
    if (!result.ok) return [];
    if (toolName === "generate_video") return normaliseRefIds(result.node_ids ?? result.node_id);
    return toolName === "canvas_update_node" && args.prompt && !isHeld ? asText(args.id) : [];
  });
  if (ids.length === 0) return;
  const clips = await videosOn(run);
  const own = clips.filter(({ segment_group }) => segment_group === (film || nameOf(production)));
  // The only clip of a film may have neither its name nor a number, but says its lines. So may a trailer of others.
  const saysLines = ({ prompt }: NodeView) =>
    guard.state.storyboardDialogues.some(({ norm }) => normalizeDialogueForMatch(prompt).includes(norm));
  const isUnnamed = (clip: NodeView) =>
    !clip.segment_group &&
    (saysLines(clip) || !liesBeside(production, { tool: "generate_video", args: { ...clip } }));
  const written = (own.length > 0 ? own : clips.filter(isUnnamed)).filter(({ id }) => ids.includes(id));
  for (const clip of written) {
    const [before, after] = [filmed, guard.state.storyboardTableSnapshot].map((table) =>
      Math.round(plannedSpan(table, clipNumberOf(clip))?.seconds ?? 0),
    );
    // Its words are for the storyboard's length. Another one than that had is the user's own.
    if (after && after !== before && clip.seconds === before)
      await run.context.canvas.call("canvas_patch_node", { id: clip.id, seconds: after });
  }
  if (written.length > 0) await noteFilmed(production, written.map(clipNumberOf), film);
}

const QUOTE = /"([^"\n]+)"/g;
const quotesOf = (prompt = "") => [...prompt.matchAll(QUOTE)].map(([, words]) => words!);
const linesOf = ({ columns, rows }: Table) =>
  rows.flatMap((row) =>
    row.flatMap((cell, at) =>
      DIALOGUE_COLUMN.some((name) => name.test(columns[at] ?? "")) ? linesOfCell(cell) : [],
    ),
  );
const linesOfClip = (table: Table, clip: number) => linesOf({ ...table, rows: rowsOfClip(table.rows, clip) });

interface NewLine {
  shot: string;
  line: string;
  fresh: string;
}
const isNew = ({ line, fresh }: NewLine) =>
  normalizeDialogueForMatch(line) !== normalizeDialogueForMatch(fresh);

/** A line that was changed in its clip alone is found by its place among the others, and keeps its words elsewhere. */
function withLines(
  prompt: string,
  lines: readonly NewLine[],
  planned: readonly string[],
  now: readonly string[],
  saidAs: (line: string) => string,
): string {
  const said = quotesOf(prompt);
  const [quotes, norms] = [said, planned].map((all) => all.map(normalizeDialogueForMatch)) as [
    string[],
    string[],
  ];
  /** Where the clip says something else than this planned line. */
  const changedAt = (norm: string) =>
    quotes.length === norms.length && !quotes.includes(norm) ? norms.indexOf(norm) : -1;
  const isLine = (norm: string) => (one: NewLine) => normalizeDialogueForMatch(one.line) === norm;
  let at = -1;
  return prompt.replace(QUOTE, (quote) => {
    const norm = quotes[(at += 1)]!;
    // Another shot may have said the same.
    if (quotes.length === norms.length && norm === norms[at] && planned[at] === now[at]) return quote;
    const wasHere = !norms.includes(norm) && changedAt(norms[at] ?? "") === at;
    const line =
      lines.find(isLine(norm)) ?? (wasHere ? lines.filter(isNew).find(isLine(norms[at]!)) : undefined);
    if (!norm || !line) return quote;
    return `"${saidAs(line.fresh)}"`;
  });
}

/** What clips say in place of planned lines. Where such a line goes to another shot as it stands, it is said so there. */
function movedLines(clips: readonly NodeView[], before: Table, now: Table) {
  const known = new Set(before.rows.flat());
  const left = linesOf({
    ...now,
    rows: now.rows.map((row) => row.map((cell) => (known.has(cell) ? cell : ""))),
  });
  const moved = clips.flatMap((clip) => {
    const said = quotesOf(clip.prompt);
    const quotes = said.map(normalizeDialogueForMatch);
    const [planned, next] = [before, now].map((table) => linesOfClip(table, clipNumberOf(clip)));
    return planned!.flatMap((line, at): [string, string][] => {
      const norm = normalizeDialogueForMatch(line);
      const isSaid = quotes.length !== planned!.length || quotes.includes(norm);
      return isSaid || line === next![at] || !left.includes(line) ? [] : [[norm, said[at]!]];
    });
  });
  const own = new Map(moved);
  return (line: string) => own.get(normalizeDialogueForMatch(line)) ?? line;
}

/**
 * A prompt quotes its lines word for word, so a new one can take the old one's place; the model sees to all the rest.
 * `before`: what the storyboard said until now.
 */
export async function passLinesOn(production: Production, before: Table = production.filmed!) {
  const { run, guard, filmed } = production;
  const table = guard.state.storyboardTableSnapshot!;
  const clips = await clipsOf(production);
  // Clips that do not have the film's name are found by the model.
  const areUnnamed = clips.length === 0 && (await videosOn(run)).length > 0;
  const written: number[] = [];
  const [retold, unsure, rest]: string[][] = [[], [], []];
  const saidAs = movedLines(clips, before, table);
  let { rows } = before;
  for (const number of clipsSince(production, before).changed) {
    const own = clips.filter((clip) => isClip(clipNumberOf(clip), number));
    const shotsOf = (one: Table) => ({ ...one, rows: rowsOfClip(one.rows, number) });
    const { changedCells, addedRows, removedRows } = diffStoryboardTables(shotsOf(before), shotsOf(table));
    // Where a shot has come or gone, the rows behind it stand beside other shots.
    const isInStep = addedRows.length + removedRows.length === 0;
    const lines: NewLine[] = [];
    const cells = new Map<string, string>();
    const others = changedCells.filter(({ before, after, column, shot }) => {
      const [said, fresh] = [linesOfCell(before), linesOfCell(after)];
      const isSpoken = /[「“"]/.test(before) || DIALOGUE_COLUMN.some((name) => name.test(column));
      const isLine = isInStep && isSpoken && said.length > 0 && said.length === fresh.length;
      if (!isLine) return column !== table.columns[0] || lengthIn(before) !== lengthIn(after);
      const passed = said.map((line, index) => ({ shot, line, fresh: fresh[index]! }));
      lines.push(...passed);
      cells.set(
        before,
        passed.reduce((cell, one) => cell.replace(one.line, () => one.fresh), before),
      );
      if (mayBeNote(after)) unsure.push(...fresh);
      return isSaidAnew(before, after);
    });
    let told = "";
    for (const { id, title = id, prompt = "", dialogue = "" } of own) {
      // Its marks may have changed on the way into the prompt.
      const said = withLines(prompt, lines, linesOfClip(before, number), linesOfClip(table, number), saidAs);
      told += normalizeDialogueForMatch(prompt);
      if (said === prompt) continue;
      const spoken = dialogue.split("\n").map((one) => lines.find(({ line }) => line === one)?.fresh ?? one);
      await run.context.canvas.call("canvas_patch_node", { id, dialogue: spoken.join("\n") });
      if (!(await changeNode(run, { id, prompt: said }))) continue;
      told += normalizeDialogueForMatch(said);
      retold.push(title);
    }
    // Its clip may have a shorter line than the storyboard had.
    const untold = lines.filter(
      (one) => isNew(one) && !told.includes(normalizeDialogueForMatch(saidAs(one.fresh))),
    );
    if (lines.some(({ fresh }) => saidAs(fresh) !== fresh)) guard.state.changedClips.add(number);
    const behind = [...others, ...addedRows, ...removedRows, ...untold];
    if (behind.length === 0) written.push(number);
    // What else is to be written there must not have them passed on once more.
    else if (told && untold.length === 0)
      rows = rows.map((row) =>
        extractRowClipNumber(row) === number ? row.map((cell) => cells.get(cell) ?? cell) : row,
      );
    if (own.length > 0 || areUnnamed) rest.push(...behind.map(({ shot }) => shot));
  }
  if (before === filmed) {
    production.filmed = { ...filmed!, rows };
    await noteFilmed(production, written);
  }
  if (retold.length + rest.length === 0) return;
  const notes = [
    "分镜已改。",
    retold.length > 0 && `「${retold.join("」「")}」的提示词已换上新台词。`,
    rest.length > 0 &&
      `${distinct(rest).join("、")} 的其他改动还没有写进视频节点：用 canvas_get_node 读出有变化的分段，用 canvas_update_node 只改这些地方。`,
    areUnnamed || clips.some(({ status }) => status !== "empty")
      ? "已经生成的成片不会自己变，要在节点上重新生成：请在回复里告诉用户。"
      : "已经建好的视频节点都还没有出片，不用重新生成。",
    unsure.length > 0 &&
      `「${unsure.join("」「")}」没有写明是谁说的：如果不是谁说的话，而是说明谁沉默、有什么声音、文字或动作，用 canvas_update_node 把它从提示词的台词里去掉。`,
  ];
  addNote(run, notes.filter(Boolean).join(""));
}
