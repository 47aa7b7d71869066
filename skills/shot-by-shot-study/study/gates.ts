/*
 * Holds a study against a table of gates, each of which yields a finished message for every fault
 * it finds and nothing when it passes. The gates read one shared Study and change nothing in it. A
 * gate's skip has to be asked before its issues: boundary spreads seedCuts and frames joins
 * frameDir without checking them again. Faults are divided between the gates, so that one bad
 * value is mostly reported in one place, such as an unknown category, which the evidence gate
 * passes over.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  castOf,
  isBlank,
  type Lang,
  listOf,
  type Params,
  SAME_TIME,
  type ShotRecord,
  type ShotsDoc,
  type StudyContext,
  shotNo,
  subjectsOf,
  textOf,
  totalOf,
} from "./document";
import { entryOf } from "./markup";
import { medianMotion } from "./measure";
import { type GateId, gateLabel, type Say } from "./messages";
import { isNumber, round2 } from "./numbers";
import {
  CAMERA_MOVES,
  labelOf,
  RHYTHM_ROLES,
  SHOT_CATEGORIES,
  SHOT_SIZES,
  type Term,
  TRANSITIONS,
} from "./vocabularies";
import { measure, opensWithFiller, vagueWordsIn } from "./wording";

/**
 * lang and say must stand for the same language: gates choose separators and labels by lang, and
 * say sets them into its own text.
 */
export interface Study {
  doc: ShotsDoc;
  shots: ShotRecord[];
  params: Params;
  context: StudyContext;
  lang: Lang;
  say: Say;
}

/**
 * skip returns the reason as text, or false when the gate can be judged.
 */
interface Gate {
  /** Why it cannot be judged. */
  skip?(study: Study): string | false;
  issues(study: Study): Iterable<string>;
}

const keysOf = (table: Record<string, Term>) => Object.keys(table).join(" / ");
const isEmpty = (value: unknown) => textOf(value) === "";

/**
 * An untagged shot gives "", which is falsy, so this also serves as a filter.
 */
export const roleOf = (shot: ShotRecord) => textOf(shot.rhythm).trim();

/** The shots whose camera move can be held against the measured curve. */
export function* measuredMoves({ shots, context, params }: Study) {
  for (const shot of shots) {
    const move = entryOf(CAMERA_MOVES, shot.camera);
    const change = medianMotion(context.track, shot.start, shot.end);
    // Passes over unknown camera words, spans without samples and shots under the minimum, 1 s by
    // default, so a caller gets no verdict on those shots.
    if (move && change !== null && shot.seconds >= params.motionGateMinSeconds) yield { shot, move, change };
  }
}

const vocabularyGate = (field: "size" | "category" | "camera", table: Record<string, Term>): Gate => ({
  *issues({ shots, say, lang }) {
    for (const { id, [field]: value } of shots) {
      // Blanks are not trimmed here, so a value of spaces is reported as a bad word, not as a
      // missing one.
      if (isEmpty(value)) yield say("enumEmpty", id, gateLabel(field, lang));
      else if (!entryOf(table, value)) yield say("enumBad", id, value, keysOf(table));
    }
  },
});

function* wordingIssues(
  { say, lang }: Study,
  kind: "frame" | "rhythmNote",
  id: string,
  text: string,
  least: { characters: number; words: number },
) {
  const length = measure(text);
  // The text's own unit picks the minimum. With the defaults a frame description counted in words
  // needs 8, one counted in characters 12.
  if (length.count < least[length.unit]) yield say(`${kind}Short`, id, length, least[length.unit]);
  const vague = vagueWordsIn(text);
  // The message puts quotation marks round the whole, so the separator closes one pair and opens
  // the next.
  if (vague.length > 0) yield say(`${kind}Vague`, id, vague.join(lang === "en" ? '", "' : "」「"));
}

/** In the order in which they are reported. */
export const GATES: Record<GateId, Gate> = {
  timeline: {
    *issues({ doc, shots, params, say }) {
      const total = totalOf(doc);
      if (shots.length === 0) yield say("noShots");
      for (const [index, { id, start, end }] of shots.entries()) {
        if (!isNumber(start) || !isNumber(end)) {
          yield say("notNumber", id);
          // Without two numbers nothing below can be compared. The next shot is spared as well,
          // because its check needs this shot's end to be a number.
          continue;
        }
        if (end <= start) yield say("endBeforeStart", id, end, start);
        const before = index === 0 ? 0 : shots[index - 1].end;
        const gap = start - before;
        // At the default tolerance of 0.05, a shot from 4.2 after one that ends at 4 is a gap of
        // 0.2, and one from 3.9 is an overlap of 0.1. The first shot is held against 0.
        if (isNumber(before) && Math.abs(gap) > params.boundaryTolerance) {
          if (index === 0) yield say("notFromZero", id, start);
          else yield say(gap > 0 ? "gap" : "overlap", id, round2(Math.abs(gap)), before, start);
        }
        const rest = Math.abs(end - total);
        // A total of 0 means that the document gives no length, so the tail cannot be judged.
        if (index === shots.length - 1 && total && rest > params.endTolerance) {
          yield say("tail", id, end, total, round2(rest));
        }
      }
    },
  },
  duration: {
    *issues({ shots, params, say }) {
      for (const { id, start, end, seconds, note } of shots) {
        if (!isNumber(start) || !isNumber(end)) continue;
        const want = round2(end - start);
        // seconds is stored beside start and end, so it can drift when they are edited. The
        // tolerance allows for values that were rounded apart.
        if (!isNumber(seconds) || Math.abs(seconds - want) > SAME_TIME) {
          yield say("secondsMismatch", id, seconds ?? "—", want);
        }
        // Reversed and empty spans are left to the timeline gate. A short shot passes once its
        // note says anything.
        if (want > 0 && want < params.minShotSeconds && isBlank(note)) {
          yield say("tooShort", id, want, params.minShotSeconds);
        }
      }
    },
  },
  numbering: {
    *issues({ shots, say, lang }) {
      for (const [index, { id }] of shots.entries()) {
        const got = textOf(id) || (lang === "en" ? "(empty)" : "(空)");
        // The number comes from the position, and the comparison is exact: "S1" in first place is
        // wrong, "S01" is right.
        if (id !== shotNo(index)) yield say("wrongId", index + 1, got, shotNo(index));
      }
    },
  },
  size: vocabularyGate("size", SHOT_SIZES),
  category: vocabularyGate("category", SHOT_CATEGORIES),
  camera: vocabularyGate("camera", CAMERA_MOVES),
  transition: {
    // Unlike size, category and camera, a transition may be left empty.
    issues: ({ shots, say }) =>
      shots
        .filter(({ transitionIn }) => !isEmpty(transitionIn) && !entryOf(TRANSITIONS, transitionIn))
        .map(({ id, transitionIn }) => say("transitionBad", id, transitionIn)),
  },
  "frame-text": {
    *issues(study) {
      const { shots, params, say } = study;
      const least = { characters: params.minFrameChars, words: params.minFrameWords };
      for (const { id, frame } of shots) {
        const text = textOf(frame).trim();
        if (!text) yield say("frameEmpty", id);
        else yield* wordingIssues(study, "frame", id, text, least);
        if (opensWithFiller(text)) yield say("frameFiller", id);
      }
    },
  },
  dedup: {
    *issues({ shots, say }) {
      const firsts = new Map<string, string>();
      for (const { id, frame } of shots) {
        const text = textOf(frame).trim();
        // Later copies are all held against the first: if S01, S02 and S03 share a text, S02 and
        // S03 are reported, both naming S01. Empty texts are not stored, so they do not count as
        // copies.
        if (firsts.has(text)) yield say("dedup", id, firsts.get(text));
        else if (text) firsts.set(text, id);
      }
    },
  },
  subjects: {
    skip: ({ doc, say }) => castOf(doc).length === 0 && say("skipNoCast"),
    *issues({ doc, shots, say }) {
      const known = new Set(castOf(doc).map(({ id }) => id));
      for (const shot of shots) {
        for (const one of subjectsOf(shot)) if (!known.has(one)) yield say("subjectUnknown", shot.id, one);
      }
    },
  },
  "category-evidence": {
    *issues({ shots, say, lang }) {
      for (const shot of shots) {
        // What a category must be backed by is set in the vocabulary; a category without an entry
        // there asks for nothing.
        const evidence = entryOf(SHOT_CATEGORIES, shot.category)?.evidence;
        const who = subjectsOf(shot);
        if (evidence === "audio" && isBlank(shot.audio)) yield say("needAudio", shot.id);
        if (evidence === "onscreenText" && isBlank(shot.onscreenText)) yield say("needText", shot.id);
        if (evidence === "subjects" && who.length === 0) yield say("needSubject", shot.id);
        if (evidence === "no-subjects" && who.length > 0) {
          yield say("needEmpty", shot.id, who.join(lang === "en" ? ", " : "、"));
        }
      }
    },
  },
  motion: {
    skip: ({ context, say }) => !context.track && say("skipNoTrack"),
    *issues(study) {
      const { params, say, lang } = study;
      for (const { shot, move, change } of measuredMoves(study)) {
        // Judged in one direction: a strong move on a still picture is a fault, while much change
        // under a static camera is not reported here. A change equal to the limit passes.
        if (move.motion === "strong" && change < params.staticMaxMotion) {
          yield say("motionTooStill", shot.id, move[lang], change, params.staticMaxMotion);
        }
      }
    },
  },
  boundary: {
    skip: ({ doc, say }) => listOf(doc.seedCuts).length === 0 && say("skipNoSeed"),
    *issues({ doc, shots, params, say }) {
      const allowed = [0, totalOf(doc), ...doc.seedCuts, ...listOf(doc.manualCuts)].filter(isNumber);
      // The first shot's start belongs to the timeline gate. With a seed cut at 4 and a tolerance
      // of 0.1, a start at 4.08 passes, while one at 4.2 must be near a manual cut.
      for (const { id, start } of shots.slice(1)) {
        const isDeclared = allowed.some((cut) => Math.abs(cut - start) <= params.cutTolerance);
        if (!isDeclared) yield say("boundaryUndeclared", id, start);
      }
    },
  },
  frames: {
    skip: ({ context: { frameDir }, say }) =>
      !(frameDir && existsSync(frameDir)) && say("skipNoFrameDir", frameDir),
    // Asks for the "a" picture of each shot; a missing "b" is not reported.
    issues: ({ shots, context, say }) =>
      shots
        .filter(({ id }) => !existsSync(join(context.frameDir!, `${id}a.jpg`)))
        .map(({ id }) => say("frameMissing", id)),
  },
  rhythm: {
    *issues(study) {
      const { shots, params, say, lang } = study;
      const least = { characters: params.minRhythmChars, words: params.minRhythmWords };
      const tagged = shots.filter(roleOf);
      // No tags at all is a pass, since rhythm is optional as a whole.
      if (tagged.length > 0 && tagged.length < shots.length)
        yield say("rhythmHalfDone", tagged.length, shots.length);
      for (const shot of tagged) {
        const role = roleOf(shot);
        const note = textOf(shot.rhythmNote).trim();
        // The checks build on each other, so a shot with an unknown role is not also blamed for
        // its note.
        if (!entryOf(RHYTHM_ROLES, role)) yield say("rhythmBadRole", shot.id, role, keysOf(RHYTHM_ROLES));
        else if (!note) yield say("rhythmNoteEmpty", shot.id, labelOf(RHYTHM_ROLES, role, lang));
        else yield* wordingIssues(study, "rhythmNote", shot.id, note, least);
      }
    },
  },
};
