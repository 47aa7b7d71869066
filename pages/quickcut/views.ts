// The way from an edit to whatever shows the cut, which the commands need not know.
import { normalizeTracks } from "../../common/quickcut/clips";
import { byStart } from "../../common/quickcut/timeline";
import { clamp } from "../../common/values";
import { endOf } from "./edits";
import { allClips, element, emitChange, state } from "./state";

const UNDO_STEPS = 100;
const views: ((isSentAgain?: boolean) => void)[] = [];
const history: Snapshot[] = [];
const future: Snapshot[] = [];

export const addViews = (...more: typeof views) => void views.push(...more);

/**
 * The order matters: clips are sorted and the duration is measured before the playhead is held
 * within it, and views run last so that they read settled values. It does not call emitChange;
 * afterModelChange adds that.
 */
export function redraw(isSentAgain = false): void {
  for (const track of state.tracks) track.clips.sort(byStart);
  state.duration = endOf(allClips());
  state.playhead = clamp(state.playhead, 0, state.duration);
  for (const view of views) view(isSentAgain);
}

export function afterModelChange(): void {
  redraw();
  emitChange();
}

/** Shares the clips' texts with them: a recording's address is the recording itself, of some megabytes. */
export function captureUndoSnapshot() {
  const { tracks, ratio, selectedId, playhead } = state;
  return { tracks: normalizeTracks(tracks), ratio, selectedId, playhead };
}
export type Snapshot = ReturnType<typeof captureUndoSnapshot>;

function updateHistoryButtons() {
  element<HTMLButtonElement>("undo").disabled = history.length === 0;
  element<HTMLButtonElement>("redo").disabled = future.length === 0;
}

export function pushUndo(snapshot = captureUndoSnapshot()): Snapshot {
  // push returns the new length, so the 101st snapshot drops the oldest one.
  if (history.push(snapshot) > UNDO_STEPS) history.shift();
  // A new edit ends the redo branch. The array is emptied in place because step works on this same
  // array.
  future.length = 0;
  updateHistoryButtons();
  return snapshot;
}

/**
 * Compares by identity, which works because pushUndo returns the very object that it stored.
 */
export const isLastStep = (snapshot: Snapshot) => history.at(-1) === snapshot;

/** One undo step. */
export function edit(change: () => unknown): void {
  // Has to come before the change, since the snapshot is what undo returns to.
  pushUndo();
  change();
  afterModelChange();
}

function step(from: Snapshot[], to: Snapshot[]) {
  const snapshot = from.pop();
  if (!snapshot) return;
  // The present state goes onto the other stack before the assignment overwrites it. Using
  // pushUndo here would empty the redo steps.
  to.push(captureUndoSnapshot());
  Object.assign(state, snapshot);
  afterModelChange();
  updateHistoryButtons();
}

export const undo = () => step(history, future);
export const redo = () => step(future, history);
