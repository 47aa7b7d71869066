/*
 * Runs each gate over a study and adds hints that leave the verdict alone. One Study object, with
 * the shots, parameters, language and message function, is built first and shared by the gates and
 * both hint generators. Results follow the order of the entries in GATES, and motion hints precede
 * rhythm hints.
 */
import { langOf, paramsOf, type ShotsDoc, type StudyContext, shotsOf } from "./document";
import { GATES, measuredMoves, roleOf, type Study } from "./gates";
import { gateLabel, msgs } from "./messages";
import { labelOf, RHYTHM_ROLES } from "./vocabularies";

export interface GateResult {
  id: string;
  label: string;
  ok: boolean;
  skipped: string | null;
  issues: string[];
}

export interface ValidationResult {
  gates: GateResult[];
  /** Worth a second look; they never fail a gate. */
  hints: string[];
  ok: boolean;
  failed: GateResult[];
}

function* motionHints(study: Study) {
  for (const { shot, move, change } of measuredMoves(study)) {
    if (move.motion === "still" && change > study.params.busyMinMotion) {
      yield study.say("motionTooBusy", shot.id, move[study.lang], change);
    }
  }
}

function* rhythmHints({ shots, params, say, lang }: Study) {
  const roles = shots.map(roleOf);
  // A single shot without a role silences all rhythm hints.
  if (!roles.every(Boolean)) return;
  const opening = shots.filter(({ start }) => start < params.hookWindowSeconds).map(roleOf);
  if (opening.length > 0 && !opening.includes("hook")) yield say("hintNoHook", params.hookWindowSeconds);

  const payoff = roles.indexOf("payoff");
  if (payoff >= 0 && !roles.slice(0, payoff).some((role) => role === "setup" || role === "build")) {
    yield say("hintPayoffNoSetup", shots[payoff].id);
  }

  // `first` is where the current run of equal roles began. For setup, beat, beat, beat the second
  // run closes at last = 3 with first = 1, so count is 3. Past the end the next role is undefined,
  // which closes the final run.
  for (let first = 0, last = 0; last < roles.length; last++) {
    if (roles[last + 1] === roles[last]) continue;
    const count = last - first + 1;
    const role = labelOf(RHYTHM_ROLES, roles[last], lang);
    if (count >= params.flatRun) yield say("hintFlat", shots[first].id, shots[last].id, role, count);
    first = last + 1;
  }
}

/** Judges whatever it is given, and names every defect. */
export function validate(doc: ShotsDoc, context: StudyContext = {}): ValidationResult {
  const lang = langOf(doc, context.lang);
  const study: Study = { doc, shots: shotsOf(doc), params: paramsOf(doc), context, lang, say: msgs(lang) };
  const gates = Object.entries(GATES).map(([id, gate]) => {
    // The check of a skipped gate is not run; its empty issue list makes it ok and keeps it out of
    // `failed`.
    const skipped = gate.skip?.(study) || null;
    const issues = skipped ? [] : [...gate.issues(study)];
    return { id, label: gateLabel(id, lang), ok: issues.length === 0, skipped, issues };
  });
  const failed = gates.filter((gate) => !gate.ok);
  return { gates, hints: [...motionHints(study), ...rhythmHints(study)], ok: failed.length === 0, failed };
}

/**
 * A skipped gate is also ok, so skipped has to be tested first.
 */
export const markOf = (gate: GateResult) => (gate.skipped ? "⊘" : gate.ok ? "✅" : "❌");
