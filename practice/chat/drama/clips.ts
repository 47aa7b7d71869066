/*
 * Turns storyboard rows, or the text of a compile request, into prompts for a video model. Both
 * ways first reduce their source to shots with times counted from the clip's start, then share one
 * prompt builder that writes six labelled fields. Subject numbers are positions: <Subject 2> is
 * the second picture, and reference_node_ids keeps the same order, so the two must not be
 * reordered apart. Nothing is kept between calls.
 */
import { LEAD } from "./story";

/** Prompts of clips in their six fields. */

export interface Shot {
  /** Seconds from the clip's start. */
  at: number;
  keyframe?: string;
  speaker: string;
  line?: string;
}

/**
 * 4.5 gives 00:04.500. The minutes are fixed at 00, so the time has to stay below 60 seconds.
 */
export const stamp = (seconds: number) => `00:${seconds.toFixed(3).padStart(6, "0")}`;
const lineIn = (cell: string) => cell.match(/[「“]([^」”]+)[」”]/)?.[1];

export function sixFields(
  subjects: string[],
  summary: string,
  detail: string[],
  sound: string,
  music = "N/A",
): string {
  // The keys are printed as headings, in the order written here.
  const fields = {
    subject_definitions: subjects.join("\n"),
    summary,
    retention_analysis: "Every subject keeps the look of its reference.",
    detailed_description: detail.join("\n"),
    overall_soundscape: sound,
    non_diegetic_music: music,
  };
  return Object.entries(fields)
    .map(([name, text]) => `${name}:\n${text}`)
    .join("\n\n");
}

const toneOf = (speaker: string) =>
  speaker === "<Subject 1>" ? "clear younger voice" : "hoarse older voice";

function clipPrompt(subjects: string[], shots: Shot[]): string {
  const product = subjects.find((line) => line.includes("Featured product"))?.split(":")[0];
  const detail = shots.map(({ at, keyframe, speaker, line }, index) =>
    [
      `[Shot ${index + 1}]`,
      index > 0 && `At ${stamp(at)},`,
      keyframe && `Referencing ${keyframe},`,
      index > 0 && index === shots.length - 1 && line
        ? "50mm snap push-in:"
        : `tight close-up over ${product ?? "the ledger"}, brows knotted, a sleeve rustles.`,
      line &&
        `${speaker}, ${toneOf(speaker)}, speaks in Chinese with brisk 1.3x rapid short-drama cadence without mid-sentence pause: "${line}"`,
    ]
      .filter(Boolean)
      .join(" "),
  );
  const opening =
    "Raw unedited live-action vertical drama camera footage with an optically clean full-bleed natural lens frame.";
  return sixFields(
    subjects,
    "Two adults face each other across a table.",
    [opening, ...detail],
    "Quiet room tone and close, dry voices.",
  );
}

/** Copies the subject lines, times and quoted lines of a request to compile a clip. */
export function compileClip(request: string): object {
  const previous = request.split("\nPrevious prompt:\n")[1];
  if (previous) return { prompt: previous };
  const roles = [...request.matchAll(/"([^"]+)" => (<Subject \d>)/g)];
  const [, open = ""] = request.match(/^Typed without a speaker: (.*)$/m) ?? [];
  // Shots whose quote ends in a word for sound, silence or a sneer lose their spoken line below
  // and are reported as silent_shots.
  const silent = [...open.matchAll(/\[Shot (\d+)\] "[^"]*(?:响|声|静|沉默|冷笑)"/g)].map(([, shot]) =>
    Number(shot),
  );
  // A head without a time leaves at on 0, and a speaker that no role matches becomes <Subject 1>.
  const shots = [
    ...request.matchAll(/^\[Shot \d+\] (?:At 00:([\d.]+))?(.*)\n.*\n {2}Dialogue \(.*?\): (.*)$/gm),
  ].map(([, at = 0, head, cell], index) => ({
    at: Number(at),
    keyframe: head.match(/<Subject \d>/)?.[0],
    speaker: roles.find(([, role]) => role.includes(cell.split(/[【：]/)[0]))?.[2] ?? "<Subject 1>",
    line: silent.includes(index + 1) ? undefined : lineIn(cell),
  }));
  const prompt = clipPrompt(request.match(/^<Subject \d>: .*$/gm) ?? [], shots);
  return silent.length > 0 ? { prompt, silent_shots: silent } : { prompt };
}

export interface Picture {
  id: string;
  title: string;
}

function subjectOf({ title }: Picture, index: number): string {
  const kinds: [RegExp, string][] = [
    [/KF/, "Single-frame keyframe reference"],
    [/角色/, "Character"],
    [/场景/, "Empty scene plate"],
  ];
  // The first matching kind wins, so a keyframe title that also names a character stays a
  // keyframe.
  const kind = kinds.find(([mark]) => mark.test(title))?.[1] ?? "Featured product";
  return `<Subject ${index + 1}>: ${kind} from @图${index + 1}${index === 0 ? ", in a fitted tailored wardrobe" : ""}.`;
}

/** The clips of a storyboard, where the model writes them itself. */
export function clipsOf(rows: string[][], picturesFor: (clip: number, showsProduct: boolean) => Picture[]) {
  // A row without a number in its second cell counts as clip 0.
  const clipOf = (row: string[]) => Number(row[1].match(/\d+/));
  const spanOf = (row: string[]) => (row[0].match(/([\d.]+)–([\d.]+)s/) ?? []).slice(1).map(Number);
  return [...new Set(rows.map(clipOf))].map((clip) => {
    const own = rows.filter((row) => clipOf(row) === clip);
    // Row times run through the whole film. In a clip that begins at 10, a row of 12.5–15s
    // therefore gets at 2.5.
    const [start] = spanOf(own[0]);
    const pictures = picturesFor(clip, own[0][1].includes("含产品"));
    const keyframes = pictures.flatMap(({ title }, index) =>
      title.includes("KF") ? `<Subject ${index + 1}>` : [],
    );
    // Keyframes are dealt out in turn: with two of them, the third shot gets the first again.
    // Without any, the index is NaN and the shot has no keyframe.
    const shots = own.map((row, index) => ({
      at: spanOf(row)[0] - start,
      keyframe: keyframes[index % keyframes.length],
      speaker: row[3].startsWith(LEAD) ? "<Subject 1>" : "<Subject 2>",
      line: lineIn(row[3]),
    }));
    return {
      title: `Clip0${clip}`,
      segment_index: clip,
      prompt: clipPrompt(pictures.map(subjectOf), shots),
      seconds: spanOf(own.at(-1)!)[1] - start,
      ratio: "9:16",
      reference_node_ids: pictures.map(({ id }) => id),
      dialogue_lines: shots.flatMap(({ line }) => line ?? []),
    };
  });
}
