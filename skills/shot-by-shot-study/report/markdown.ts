/*
 * Renders a study as one Markdown string: key figures, distributions, a table with one row per
 * shot, then the gates and hints. The numbers come from stats and the verdicts from validate,
 * while the language chosen at the start decides words, labels and brackets throughout. Table
 * values stay raw until the final assembly, where cell makes them fit for a row. Nothing is
 * written to disk here.
 */
import { langOf, type ShotsDoc, type StudyContext, shotsOf, subjectsOf, textOf } from "../study/document";
import { fmtTime } from "../study/numbers";
import { stats, type TallyRow } from "../study/stats";
import { markOf, validate } from "../study/validate";
import {
  CAMERA_MOVES,
  labelOf,
  labelsOf,
  RHYTHM_ROLES,
  SHOT_CATEGORIES,
  SHOT_SIZES,
  type Term,
} from "../study/vocabularies";
import { tOf } from "./words";

const row = (cells: unknown[]) => `| ${cells.join(" | ")} |`;
/**
 * A bare pipe would open a new column and a line break would end the row. A pipe thus gets a
 * backslash and a break becomes a space; "\r\n" comes first in the pattern so that the pair gives
 * one space, not two.
 */
const cell = (value: unknown) =>
  textOf(value)
    .replaceAll("|", "\\|")
    .replace(/\r\n|[\r\n]/g, " ");

export function renderMd(doc: ShotsDoc, context: StudyContext = {}): string {
  const lang = langOf(doc, context.lang);
  const t = tOf(lang);
  const figures = stats(doc);
  const { gates, hints } = validate(doc, context);
  // Full-width brackets bring their own spacing, so only the English form starts with a space.
  const aside = (text: unknown) => (lang === "en" ? ` (${text})` : `（${text}）`);
  const facts = (...pairs: [string, unknown][]) =>
    `- ${pairs.map(([name, value]) => name + t.colon + value).join(t.sep)}`;
  const seconds = (value: unknown) => `${value} ${t.sec}`;

  // The number counts shots but the percentage is a share of time: three shots lasting 12 of 48
  // seconds show 3 and 25%. A total of 0 gives 0% instead of NaN. Shares are rounded one by one
  // and need not add up to 100.
  function distribution(name: string, rows: TallyRow[], table: Record<string, Term>) {
    const shares = rows.map(({ key, count, seconds }) => {
      const percent = figures.totalSeconds && Math.round((seconds / figures.totalSeconds) * 100);
      return `${labelOf(table, key, lang)} ${count}${t.shotsUnit} · ${percent}%`;
    });
    return `**${name}**${aside(t.counts)}${t.colon}${shares.join(t.sep)}`;
  }

  // The order must match the arrays built in shots below, because heads and values are paired by
  // position alone.
  const head = [
    "#",
    t.span,
    t.sec,
    t.size,
    t.category,
    t.camera,
    t.frame,
    t.rhythm,
    t.subjects,
    t.text,
    t.audio,
  ];
  const shots = shotsOf(doc).map((shot) => {
    const labels = labelsOf(shot, lang);
    return [
      shot.id,
      `${fmtTime(shot.start)}—${fmtTime(shot.end)}`,
      shot.seconds,
      labels.size,
      labels.category,
      labels.camera,
      shot.frame,
      shot.rhythm ? labels.rhythm + t.colon + textOf(shot.rhythmNote) : "",
      subjectsOf(shot).join(t.listSep),
      shot.onscreenText,
      shot.audio,
    ];
  });
  const { meta } = doc;

  // The headings carry their own line breaks, which together with the join leave the blank lines
  // Markdown needs around them. The row of dashes is what makes the lines after it a table.
  return [
    `# ${doc.title || doc.source || t.title} · ${t.title}`,
    "",
    facts(
      [t.total, seconds(figures.totalSeconds)],
      [t.shots, figures.count],
      [t.rate, figures.cutsPerMinute],
    ),
    facts(
      [t.avg, seconds(figures.avgSeconds)],
      [t.median, seconds(figures.medianSeconds)],
      [t.range, seconds(`${figures.minSeconds} / ${figures.maxSeconds}`)],
    ),
    ...(meta
      ? [
          `- ${meta.width}×${meta.height}${aside(meta.aspect)} · ${meta.fps} fps · ${meta.hasAudio ? t.sound : t.mute}`,
        ]
      : []),
    "",
    distribution(t.size, figures.sizes, SHOT_SIZES),
    distribution(t.category, figures.categories, SHOT_CATEGORIES),
    distribution(t.camera, figures.cameras, CAMERA_MOVES),
    ...(figures.rhythms.length > 0 ? [distribution(t.rhythm, figures.rhythms, RHYTHM_ROLES)] : []),
    `\n## ${t.table}\n`,
    row(head),
    row(head.map(() => "---")),
    ...shots.map((cells) => row(cells.map(cell))),
    `\n## ${t.gates}\n`,
    ...gates.flatMap((gate) => [
      `- ${markOf(gate)} **${gate.label}**${gate.skipped ? aside(gate.skipped) : ""}`,
      ...gate.issues.map((issue) => `  - ${issue}`),
    ]),
    ...(hints.length > 0 ? [`\n## ${t.hints}\n`, ...hints.map((hint) => `- ${hint}`)] : []),
  ].join("\n");
}
