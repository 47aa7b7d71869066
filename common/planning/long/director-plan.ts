import { entryOf, namesIn, objectWithList, SPEAKER, secondsIn, textIn } from "../../lenient-json";
import { calledName, isNarrator, personCalled, spokenLine, turnsOf } from "../../prompts/turns";
import { isNoPicture } from "../../refusals";
import { cleanText, type Fields, fieldsOf, isRecord, listOf, recordsOf, trimmedText } from "../../values";

/* The plan of a long film as a language model writes it, and the order in which its segments can be made. */

export type TransitionType = "hard_cut" | "continue";

export interface DirectorShot {
  seconds: number;
  prompt: string;
  firstFramePrompt: string;
  line: string;
  sfx: string;
  sceneId: string;
  characters: string[];
  /** By their labels, the wired pictures of places in which it plays. */
  places?: string[];
  /** Those of things that its viewers may not see yet. */
  notYet?: string[];
  transitionType: TransitionType;
}

export interface DirectorPlan {
  structure: string;
  styleBible: string;
  sharedSoundscape: string;
  characters: { name: string; appearance: string; voiceDesc: string; sampleLine: string }[];
  /** Everybody who says something, also in passing, as the lines call them. */
  speakers?: string[];
  scenes: { id: string; name: string; description: string }[];
  /** Its director says so; one who only leaves the people out does not. */
  hasNobody?: true;
  /** Else it is photographed. */
  isDrawn?: true;
  /** What each wired picture and sound is to the film: one of its people, by name, or "thing", "place", "voice", "music". */
  materials?: Record<string, string>;
  shots: DirectorShot[];
  /** What was written to be said did not fit. */
  isShortened?: true;
}

function normalizeTransitionType(written: unknown, position: number): TransitionType {
  const continues = /^(?:continue|continuous|seamless|tail|one[-_ ]?take)|续写|连续|一镜|无缝/i;
  return position > 0 && continues.test(trimmedText(written)) ? "continue" : "hard_cut";
}

const lineIn = (record: Fields, ...names: string[]) => cleanText(textIn(record, ...names));

/** Of several turns each keeps its speaker, whom the text alone would not tell. */
function withSpeakers(turns: unknown): unknown {
  if (!Array.isArray(turns) || turns.length < 2) return turns;
  return turns.map((turn) => {
    const [speaker, text] = [textIn(fieldsOf(turn), ...SPEAKER), textIn({ turn }, "turn")];
    const isTold = !speaker || !text || turnsOf(text, [speaker]).some((one) => one.speaker);
    return isTold ? turn : `${speaker}：${text}`;
  });
}

const LINE = ["line", "lines", "dialogue", "speech"];
/** What is spoken in a shot that a model wrote. */
export const lineOf = (shot: Fields) => {
  const fields = Object.entries(shot).map(([name, value]) => [name, withSpeakers(value)]);
  return spokenLine(textIn(Object.fromEntries(fields), ...LINE));
};

/** Who says a single line, as a field beside it tells. */
function speakerOf(shot: Fields): string {
  const [turn = { speaker: shot.speaker }, ...more] = LINE.flatMap((name) => shot[name]).filter(isRecord);
  return more.length > 0 ? "" : textIn(turn, ...SPEAKER);
}

/** With the people's names in place of their ids, and before a line that the first of them would say else. */
function withNames(
  shot: DirectorShot,
  speaker: string,
  nameOf: (id: string) => string,
  people: string[],
): DirectorShot {
  const characters = shot.characters.map(nameOf);
  // 1：先烧水 and 8:30 name nobody, whatever the ids are.
  const line = shot.line.replace(/^(?!\d+[:：])[^:：\n]+(?=[:：])/gm, nameOf);
  const name = nameOf(speaker);
  const called = calledName(name);
  // 女主 is nobody whom the film knows, and would be said aloud.
  const isKnown = isNarrator(name) || personCalled(called, people) !== undefined;
  const isTold =
    called === calledName(characters[0] ?? "") || turnsOf(line, people).some((turn) => turn.speaker);
  return { ...shot, characters, line: line && isKnown && !isTold ? `${name}：${line}` : line };
}

/**
 * Some write 图2 for @图2: that would be another picture among those with which the segment is sent. 构图1:1 and 拼图100片
 * are none.
 */
export const withMarks = (text: string, count = 99) =>
  text.replace(/(?<!@)图(\d+)(?!\d|[:：.]\d)/g, (written, slot) =>
    Number(slot) <= count ? `@${written}` : written,
  );

/** What a shot that a model wrote shows. */
export const pictureOf = (shot: Fields) =>
  withMarks(textIn(shot, "prompt", "scene", "description", "visual"));

/**
 * Models also write when a shot plays: such times begin with the film, and "8-10" for each shot does not. Of some only
 * the start or the end is told, and its neighbours tell the rest.
 */
function lengthsOf(shots: Fields[], total: number): number[] {
  const timesIn = (...names: string[]) => shots.map((shot) => secondsIn(textIn(shot, ...names)));
  const written = timesIn("seconds", "duration", "length");
  const [begin = Number.NaN] = written.find(({ length }) => length > 1) ?? [];
  const spans = timesIn("start", "startTime", "from", "timeRange", "timecode", "timestamp");
  const starts = spans.map(([start]) => start);
  const ends = timesIn("end", "endTime", "to").map(([end], at) => end ?? spans[at][1]);
  return written.map(([from = 0, to = 0], at) => {
    if (from > 0 || to > 0) return Math.round(begin <= 1 && to > from ? to - from : from);
    const start = starts[at] ?? (at > 0 ? ends[at - 1] : 0);
    const end = ends[at] ?? (at < shots.length - 1 ? starts[at + 1] : total);
    return Math.round(Math.max(0, end - start)) || 0;
  });
}

/** A name may hold a comma; only a text in place of the list is cut at them. */
const castIn = (value: unknown) =>
  namesIn(Array.isArray(value) ? value.map((one) => (isRecord(one) ? one : { name: one })) : value);

const KIND = /^(?:thing|place|voice|music)\b/i;
/** Some answer with the words by which the question tells the kinds. */
const AS_ASKED = new Map([
  ...["产品", "物品"].map((word) => [word, "thing"] as const),
  ...["地点", "场景"].map((word) => [word, "place"] as const),
  ["人声", "voice"],
  ...["音乐", "歌曲", "环境声"].map((word) => [word, "music"] as const),
]);
const materialIn = (is: string) => AS_ASKED.get(is) ?? KIND.exec(is)?.[0].toLowerCase() ?? is;
/** 图1 of "@图1" and "图1（小雨）"; but a photo may be called 图1.png. */
const labelIn = (label: string) => label.replace(/^@/, "").replace(/^((?:图|音|视频)\d+)[（(].*[）)]$/, "$1");
function placesIn(shot: Fields): { places?: string[] } {
  return shot.places === undefined ? {} : { places: namesIn(shot.places).map(labelIn) };
}
/** By the labels with which the model was told of them. */
export const materialsIn = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(fieldsOf(value)).map(([label, is]) => [labelIn(label), materialIn(cleanText(is))]),
  );

const readShot = (shot: Fields, position: number, seconds: number): DirectorShot => ({
  seconds,
  prompt: pictureOf(shot) || textIn(shot, "firstFramePrompt", "firstFrame"),
  firstFramePrompt: withMarks(lineIn(shot, "firstFramePrompt", "firstFrame")),
  line: lineOf(shot),
  sfx: lineIn(shot, "sfx", "sound"),
  sceneId: lineIn(shot, "sceneId"),
  characters: castIn(shot.characters),
  ...placesIn(shot),
  ...(shot.notYet !== undefined && { notYet: namesIn(shot.notYet).map(labelIn) }),
  transitionType: normalizeTransitionType(textIn(shot, "transitionType", "transition", "handoff"), position),
});

/**
 * Nothing when the answer holds no usable shot. A missing or refused picture costs only that picture, unless the answer
 * shall be `whole`. A line is what the user sees in the table: an actor may well say that they cannot help.
 */
export function parseDirectorPlanJson(
  text: string | undefined,
  { total = 0, whole = false } = {},
): DirectorPlan | undefined {
  const plan = objectWithList(text ?? "", "shots") ?? {};
  const entries = listOf(plan.shots).map((shot) => entryOf(shot, "prompt"));
  const lengths = lengthsOf(entries, total);
  const cast = recordsOf(plan.characters).map(
    (one) => [lineIn(one, "id"), lineIn(one, "name", "role")] as const,
  );
  const ids = new Map(cast.filter(([id, name]) => id && name));
  const nameOf = (written: string) => ids.get(written) ?? written;
  const speakers = castIn(plan.speakers).filter((name) => !isNarrator(name));
  const people = [...castIn(plan.characters), ...speakers];
  const written = entries.map((shot, position) =>
    withNames(readShot(shot, position, lengths[position]), speakerOf(shot), nameOf, people),
  );
  const shots = written
    .filter(({ prompt, line }) => prompt || line)
    .map((shot) => (isNoPicture(shot.prompt) ? { ...shot, prompt: "" } : shot));
  const drawn = shots.filter(({ prompt }) => prompt);
  if (drawn.length < (whole ? shots.length : 1) || shots.length === 0) return undefined;
  const told = listOf(plan.characters)
    .map((one) => (isRecord(one) ? one : { name: one }))
    .slice(0, 3)
    .map((one) => ({
      name: lineIn(one, "name", "role"),
      appearance: lineIn(one, "appearance", "visual", "description"),
      voiceDesc: lineIn(one, "voiceDesc", "voice"),
      sampleLine: lineIn(one, "sampleLine"),
    }))
    .filter(({ name, appearance, voiceDesc }) => name || appearance || voiceDesc);
  // Whoever is only heard has a voice and no looks, and is no lead.
  const [heard, seen] = [true, false].map((isHeard) =>
    told.filter(({ name }) => isNarrator(name) === isHeard),
  );
  const characters = [...seen, ...heard.map((one) => ({ ...one, appearance: "" }))];
  const listed = shots.flatMap((shot) => shot.characters).filter((name) => !isNarrator(name));
  return {
    structure: lineIn(plan, "structure"),
    styleBible: lineIn(plan, "styleBible", "style"),
    sharedSoundscape: lineIn(plan, "sharedSoundscape", "soundscape"),
    characters,
    ...(Array.isArray(plan.characters) && seen.length + listed.length === 0 && { hasNobody: true }),
    ...(textIn(plan, "isDrawn").toLowerCase() === "true" && { isDrawn: true }),
    materials: Object.fromEntries(
      Object.entries(materialsIn(plan.materials)).map(([label, is]) => [label, nameOf(is)]),
    ),
    ...(speakers.length > 0 && { speakers }),
    scenes: recordsOf(plan.scenes)
      .slice(0, 4)
      .map((one, at) => ({
        id: lineIn(one, "id") || `scene_${at + 1}`,
        name: lineIn(one, "name", "title"),
        description: lineIn(one, "description", "desc"),
      }))
      .filter(({ name, description }) => name || description),
    shots,
    ...(textIn(plan, "isShortened").toLowerCase() === "true" && { isShortened: true }),
  };
}

/** Chains of segment indexes. Chains run side by side; within one, each segment continues the one before it. */
export function buildExecutionSchedule(
  segments: { index?: number; transitionType?: string; handoff?: string }[],
  mode = "hybrid",
): number[][] {
  const chains: number[][] = [];
  segments.forEach(({ index, transitionType, handoff }, position) => {
    const isWritten = normalizeTransitionType(transitionType || handoff, position) === "continue";
    const continues = mode === "chain" ? position > 0 : mode !== "anchor" && isWritten;
    if (!continues) chains.push([]);
    chains[chains.length - 1].push(Number.isInteger(index) ? Number(index) : position);
  });
  return chains;
}
