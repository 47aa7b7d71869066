/*
 * Finds the storyboard table on the canvas, compares it with the copy the run last took, and
 * returns a notice when rows have changed. The guard's state is shared throughout: findStoryboard
 * reads it to know where to look, and syncCanvasStoryboard then overwrites the snapshot in it. The
 * earlier copy must therefore be picked before the new one is stored.
 */
import { isNodeGone } from "../../../common/records/node-view";
import { asText, at, fieldsOf, recordsOf } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";
import { auditStoryboardDialogue, type DialogueReport } from "../storyboard/audit";
import {
  extractNormalizedDialogueRows,
  isRefRecTableDialogueText,
  STORYBOARD_TITLE,
  tableOf,
} from "../storyboard/table";
import { distinct } from "../text";
import { buildStoryboardEditNotice, diffStoryboardTables, isEdited } from "./edit-notice";
import { rememberLines, tellsShots } from "./records";
import { type Guard, rememberArtifact, rememberAuditedDialogue, voidVideoAudits } from "./state";

export interface Edit {
  notice: string;
  audit: DialogueReport | null;
}

/** The run's own storyboard; when that is gone, the newest of its other ones. */
async function findStoryboard(guard: Guard, canvas: RunCanvas) {
  const { state } = guard;
  const own = state.storyboardTableSnapshot?.node_id ?? "";
  const written = state.canvasArtifacts.filter(({ kind }) => kind === "table").map(({ node_id }) => node_id);
  // The run's own table is tried first, then the written ones from last to first. The filter drops
  // the empty id that stands for "no snapshot yet".
  let ids = distinct([own, ...written.toReversed()]).filter(Boolean);
  // The canvas is asked for its tables just when the state knows none and the film is not new.
  if (ids.length === 0 && !state.isNewFilm) {
    const { data } = await canvas.call("canvas_list_nodes", { type: "table", limit: 20 });
    ids = recordsOf(at(data, "nodes"))
      .map(({ id }) => asText(id))
      .toReversed();
  }
  for (const id of ids) {
    const answer = await canvas.call("canvas_get_node", { id, with_baseline: true, told: true });
    // A node that is gone lets the search go on. Another failure ends it, so that a table which
    // could not be read for the moment is not replaced by an older one.
    if (!answer.ok && !isNodeGone(answer)) return undefined;
    const node = fieldsOf(answer.data);
    const table = {
      node_id: id,
      title: (asText(node.title) || STORYBOARD_TITLE).slice(0, 80),
      ...tableOf(node),
    };
    // An own table needs nothing but rows; another must also pass tellsShots, since a canvas may
    // hold tables that are no storyboard.
    if (node.type === "table" && table.rows.length > 0 && (id === own || tellsShots(guard, node))) {
      return { table, baseline: tableOf(fieldsOf(node.baseline)) };
    }
  }
  return undefined;
}

/** Takes the storyboard as it stands on the canvas, and tells what has changed in it. Each edit is told once. */
export async function syncCanvasStoryboard(guard: Guard, canvas: RunCanvas): Promise<Edit | undefined> {
  const { state } = guard;
  const seen = guard.active || guard.isRefRec ? await findStoryboard(guard, canvas) : undefined;
  if (!seen) return undefined;
  const { table, baseline } = seen;
  // With another node than last time, the old snapshot says nothing about it, so the baseline that
  // came with the node is compared instead.
  const earlier =
    state.storyboardTableSnapshot?.node_id === table.node_id ? state.storyboardTableSnapshot : baseline;
  const isAnother = earlier === baseline;
  Object.assign(state, { wroteStoryboard: true, storyboardTableSnapshot: table });
  state.refRecHadTableDialogue ||= guard.isRefRec && isRefRecTableDialogueText(table.rows);
  rememberLines(state, table);
  rememberArtifact(state, { node_id: table.node_id, kind: "table", title: table.title });
  // An earlier copy without rows counts as no edit: there is nothing to compare with.
  const hasChanged = earlier.rows.length > 0 && isEdited(diffStoryboardTables(earlier, table));
  if (isAnother || hasChanged) voidVideoAudits(state);
  if (!hasChanged) return undefined;

  // Reached just for a real edit, so an unchanged table is never acknowledged here.
  await canvas.call("canvas_get_node", { id: table.node_id, ack_baseline: true });
  const audit = guard.isDuanju
    ? auditStoryboardDialogue(table, { includeStructure: true, said: guard.said })
    : null;
  // An edit that passes is recorded like an audited draft, so the user's own wording need not be
  // audited again.
  if (audit?.passed) {
    state.auditedDialogue = true;
    rememberAuditedDialogue(state, extractNormalizedDialogueRows(table.rows, table.columns));
  }
  return { audit, notice: buildStoryboardEditNotice(table, earlier, audit) };
}
