import {
  clipNumbers,
  extractRowClipNumber,
  numbersByRows,
  renumbered,
  renumberedTitle,
} from "../../../common/planning/storyboard-rows";
import { addNote } from "../../agent/run/hosting";
import type { BatchEntry } from "../../agent/run/state";
import { clipNumberOf, extractClipNumFromTitle, normaliseRefIds, ofCategory } from "../pictures";
import type { Table } from "../storyboard/table";
import { distinct } from "../text";
import { clipNames, plannedClips } from "./film";
import { clipsOf, readFilmed } from "./filmed";
import type { Production } from "./production";
import { deletedPictures } from "./redrawn";

/**
 * All that belongs to a clip is known by its number. Where a part has come or gone before it, or two have changed places,
 * it has another one: its card, its keyframes and all notes take that. `before`: the storyboard as it was. What the step
 * that has changed it has made has its new numbers already.
 */
export async function renumber(
  production: Production,
  before: Table | null = null,
  step: readonly BatchEntry[] = [],
) {
  const { run, guard, tableBefore, tableFound, filmed } = production;
  const { state } = guard;
  const { storyboardTableSnapshot: table } = state;
  const planned = plannedClips(production);
  if (!table || planned.length === 0) return;
  const numberOf = clipNumbers(state.numberedRows, table.rows);
  const lost = renumbered(state.numberedRows, numberOf).filter(
    (row) => !planned.includes(extractRowClipNumber(row)),
  );
  const known = state.numberedRows.map(extractRowClipNumber);
  state.numberedRows = [...table.rows, ...lost];
  const pictures = [
    ...state.generatedImages,
    ...state.replacedImages.map(({ old }) => old),
    ...production.knownPictures,
  ];
  const made = step.flatMap(({ toolName, result }) =>
    toolName.startsWith("generate_") ? normaliseRefIds(result.node_ids ?? result.node_id) : [],
  );
  const frames = ofCategory(distinct(pictures), "keyframe").filter(({ node_id }) => !made.includes(node_id));
  const numbers = distinct([...known, ...frames.map(({ title }) => extractClipNumFromTitle(title))]);
  const moved = numbers.filter((clip) => numberOf(clip) !== clip);
  if (moved.length === 0) return;

  const film = (filmed ?? (await readFilmed(production)))?.film;
  const clips = (await clipsOf(production, film)).filter(({ id }) => !made.includes(id));
  for (const earlier of new Set([before, tableBefore, tableFound, filmed]))
    if (earlier && earlier !== table) earlier.rows = renumbered(earlier.rows, numberOf);
  state.changedClips = new Set([...state.changedClips].map(numberOf));
  production.declinedClips = production.declinedClips.map(numberOf);
  production.toldFrames = production.toldFrames.map((title) => renumberedTitle(title, numberOf));
  // One of these may have taken the place of another clip's keyframe.
  const titles = state.generatedImages.flatMap(({ node_id, title }) => (made.includes(node_id) ? title : []));
  const displaced = deletedPictures(production).filter(
    ({ title }) => titles.includes(title) && moved.includes(extractClipNumFromTitle(title)),
  );
  state.generatedImages.push(...displaced);
  // A clip knows its own rows: its card may have its number already, after a break or in a copy.
  const byRows = numbersByRows(clips, table.rows, numberOf);
  const cards = [
    ...frames.map(({ node_id, title }) => [node_id, extractClipNumFromTitle(title), numberOf] as const),
    ...clips.map((clip) => [clip.id, clipNumberOf(clip), byRows] as const),
  ].map(([id, before, of]) => ({ id, before, now: of(before) }));
  for (const frame of frames) frame.title = renumberedTitle(frame.title, numberOf);
  const numbered = cards.map(({ id, now }): [string, number] => [id, now]);
  await run.context.canvas.call("canvas_note_node", { id: table.node_id, numbered });
  const told = cards.filter(({ before, now }) => before !== now && planned.includes(now));
  if (told.length === 0) return;
  const names = distinct(
    told.map(({ before, now }) => `${clipNames([before])} 现在是 ${clipNames([now])}`),
  ).sort();
  addNote(
    run,
    `分镜里的段换了位置：${names.join("，")}。它们的视频节点和关键帧已经跟着改好编号，内容没有变，不用重画，也不用重做。`,
  );
}
