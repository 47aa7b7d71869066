import { isFilmCalled, withoutMarks } from "../../../common/film-names";
import { type NodeView, nodeIn } from "../../../common/records/node-view";
import { asText, fieldsOf } from "../../../common/values";
import { linesOfCell } from "../../agent/generation/storyboard-lines";
import { addNote, changeNode } from "../../agent/run/hosting";
import { videosOn } from "../../agent/run/redrawn";
import { groupTitleOf } from "../clips/compiler";
import { plannedSpan } from "../clips/picture-checks";
import { diffStoryboardTables, isEdited } from "../guard/edit-notice";
import { mayBeNote, normalizeDialogueForMatch } from "../storyboard/lines";
import { DIALOGUE_COLUMN, filmTitleOf, type Table, tableOf } from "../storyboard/table";
import { distinct } from "../text";
import type { Production } from "./production";

/** The table keeps what the clips of its film were written from: nobody is to pay for what it no longer says. */
export interface Filmed extends Table {
  film: string;
}

/** Without a film it is the one that the table knows. */
export async function noteFilmed(production: Production, film = production.filmed?.film ?? "") {
  const { run, guard } = production;
  const table = guard.state.storyboardTableSnapshot;
  if (!table?.node_id) return;
  const { node_id: id, columns, rows } = table;
  const [called, name] = [filmTitleOf(table.title), film].map(withoutMarks);
  // By its name a later message means this film, and not the other one that was there before it.
  if (name && called && name !== called && isFilmCalled(called, name)) {
    table.title = table.title.replace(called, () => name);
    await run.context.canvas.call("canvas_update_node", { id, title: table.title });
  }
  if (film) production.filmed = { film, columns, rows };
  await noteOnTable(production, { ...(film && { film }), columns, rows });
}

const looksOf = ({ state }: Production["guard"]) =>
  Object.fromEntries(
    state.generatedImages.flatMap(({ node_id, drawn }) => (drawn ? [[node_id, drawn]] : [])),
  );

/** The clips say what the pictures now show, whatever has become of the table. */
export async function noteOnTable({ run, guard }: Production, filmed: Partial<Filmed> = {}) {
  const { node_id: id } = guard.state.storyboardTableSnapshot ?? {};
  const looks = looksOf(guard);
  if (id) await run.context.canvas.call("canvas_get_node", { id, filmed: { ...filmed, looks } });
}

export async function readFilmed({ run, guard }: Production): Promise<Filmed | undefined> {
  const { node_id: id } = guard.state.storyboardTableSnapshot ?? {};
  if (!id) return undefined;
  const answer = await run.context.canvas.call("canvas_get_node", { id, with_baseline: true });
  const { film, ...table } = fieldsOf(fieldsOf(nodeIn(answer)).filmed);
  return film ? { film: asText(film), ...tableOf(table) } : undefined;
}

export const isChanged = ({ guard }: Production, before: Table | null | undefined) => {
  const table = guard.state.storyboardTableSnapshot;
  return !!table && !!before && isEdited(diffStoryboardTables(before, table));
};

/** The film's name, whatever its storyboard is called by now. */
export const nameOf = ({ guard, filmed }: Production) =>
  filmed?.film || groupTitleOf(guard.state.storyboardTableSnapshot?.title);

export async function clipsOf(production: Production) {
  const film = nameOf(production);
  return (await videosOn(production.run)).filter(({ segment_group }) => segment_group === film);
}

/**
 * A prompt quotes its lines word for word, so a new one can take the old one's place; the model sees to all the rest.
 * Answers whether the clips now tell all of the storyboard. `before`: what it said until now.
 */
export async function passLinesOn(
  production: Production,
  before: Table | null | undefined = production.filmed,
): Promise<boolean> {
  const { run, guard, filmed } = production;
  const table = guard.state.storyboardTableSnapshot!;
  const lines: [old: string, fresh: string, shot: string][] = [];
  const unsure: string[] = [];
  const { changedCells, addedRows, removedRows } = diffStoryboardTables(before ?? table, table);
  // Where a shot has come or gone, the rows behind it stand beside those of other shots.
  const isInStep = addedRows.length + removedRows.length === 0;
  const others = changedCells.filter(({ before, after, column, shot }) => {
    const [old, fresh] = [linesOfCell(before), linesOfCell(after)];
    const isSpoken = /[「“"]/.test(before) || DIALOGUE_COLUMN.some((name) => name.test(column));
    const isLine = isInStep && isSpoken && old.length > 0 && old.length === fresh.length;
    if (isLine) {
      lines.push(...old.map((line, index): [string, string, string] => [line, fresh[index]!, shot]));
      if (mayBeNote(after)) unsure.push(...fresh);
    }
    return !isLine;
  });
  const retold: string[] = [];
  const told: string[] = [];
  for (const clip of await clipsOf(production)) {
    const { id, title = id, prompt = "", dialogue = "" } = clip;
    // Its marks may have changed on the way into the prompt.
    const said = prompt.replace(/"([^"\n]+)"/g, (quote, line: string) => {
      const norm = normalizeDialogueForMatch(line);
      const fresh = norm && lines.find(([old]) => normalizeDialogueForMatch(old) === norm)?.[1];
      return fresh ? `"${fresh}"` : quote;
    });
    told.push(normalizeDialogueForMatch(prompt));
    if (said === prompt) continue;
    const spoken = dialogue.split("\n").map((line) => lines.find(([old]) => old === line)?.[1] ?? line);
    await run.context.canvas.call("canvas_patch_node", { id, dialogue: spoken.join("\n") });
    if (!(await changeNode(run, { id, prompt: said }))) continue;
    told.push(normalizeDialogueForMatch(said));
    retold.push(title);
  }
  // Its clip may have a shorter line than the storyboard had.
  const untold = lines.filter(
    ([, fresh]) => !told.some((text) => text.includes(normalizeDialogueForMatch(fresh))),
  );
  const rest = distinct([
    ...[...others, ...addedRows, ...removedRows].map(({ shot }) => shot),
    ...untold.map(([, , shot]) => shot),
  ]);
  const isTold = rest.length === 0 && before === filmed;
  if (filmed && isTold) await noteFilmed(production);
  const notes = [
    "分镜已改。",
    retold.length > 0 && `「${retold.join("」「")}」的提示词已换上新台词。`,
    (rest.length > 0 || !filmed) &&
      `${rest.length > 0 ? `${rest.join("、")} 的其他` : "这些"}改动还没有写进视频节点：用 canvas_get_node 读出有变化的分段，用 canvas_update_node 只改这些地方。`,
    "已经生成的成片不会自己变，要在节点上重新生成：请在回复里告诉用户。",
    unsure.length > 0 &&
      `「${unsure.join("」「")}」没有写明是谁说的：如果不是谁说的话，而是说明谁沉默、有什么声音、文字或动作，用 canvas_update_node 把它从提示词的台词里去掉。`,
  ];
  addNote(run, notes.filter(Boolean).join(""));
  return isTold;
}

/** The words of a clip are for its length: it gets the storyboard's with those that the model has written for it. */
export async function retime({ run, guard, filmed }: Production, clip: NodeView) {
  const { id, seconds, segment_index = 0 } = clip;
  const [before, after] = [filmed, guard.state.storyboardTableSnapshot].map((table) =>
    Math.round(plannedSpan(table, segment_index)?.seconds ?? 0),
  );
  // Another one than the storyboard had is the user's own.
  if (after && after !== before && seconds === before)
    await run.context.canvas.call("canvas_patch_node", { id, seconds: after });
}
