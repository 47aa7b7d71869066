// What is drawn once: the statistics, the pace strip, the distributions and the cast.
import { castOf, type ShotRecord, subjectsOf } from "../../study/document";
import { entryOf, esc, filled } from "../../study/markup";
import { fmtTime, median } from "../../study/numbers";
import { icon } from "../icons";
import { keyframe } from "./cards";
import { byId, colorOf, config, doc, label, percentOf, SHOTS, secondsOf, total, words } from "./data";

const count = SHOTS.length;
// Sorting is stable, so of equally long shots the earlier one is named.
const [longest] = [...SHOTS].sort((one, other) => secondsOf(other) - secondsOf(one));
/**
 * Sorting works on copies because sort reorders in place, and the arrow keys in index.ts rely on
 * SHOTS keeping film order. With no shots both names are undefined, which statistics and summary
 * allow for.
 */
const [shortest] = [...SHOTS].sort((one, other) => secondsOf(one) - secondsOf(other));

function statistics(): string {
  // Caption, value and unit are escaped here. The kind goes into the class attribute as it is, so
  // pass only literals.
  const cell = (caption: string, value: string | number, unit = "", kind = "") =>
    `<div class="stat ${kind}"><span class="stat-label">${esc(caption)}</span><b>${esc(value)}</b><small>${esc(unit)}</small></div>`;
  // Twelve shots over 60 seconds give an average of 5.00 s and a rate of 12.0 per minute. The
  // guards on count and total keep 0 / 0 from showing up as NaN.
  return [
    cell(words.shots, count, words.unitShot),
    cell(words.total, fmtTime(total)),
    cell(words.avg, count ? (total / count).toFixed(2) : "0", "s"),
    cell(words.median, median(SHOTS.map(secondsOf)).toFixed(2), "s"),
    cell(words.range, `${shortest?.seconds ?? 0} / ${longest?.seconds ?? 0}`, "s", "range"),
    cell(words.rate, total ? ((count / total) * 60).toFixed(1) : "0", words.unitCut),
  ].join("");
}

/**
 * The data-player-segment attribute ties the button to player.ts: a click on it seeks to the shot,
 * and paint writes --played on it while the shot runs.
 */
function segment(shot: ShotRecord): string {
  const size = label("sizes", shot.size);
  const style = `width:${percentOf(secondsOf(shot))}%;--color:${colorOf(config.colors, shot.size)}`;
  const tip = `${shot.id} · ${fmtTime(shot.start)} · ${shot.seconds}s · ${size}`;
  const name = `${words.seek} ${shot.id}，${size}，${shot.seconds}${words.unitSecond}`;
  return `<button class="segment" style="${esc(style)}" data-player-segment="${esc(shot.id)}" title="${esc(tip)}" aria-label="${esc(name)}"></button>`;
}

/**
 * Maps a shot's field to the name of its label table in config.labels. The const assertion keeps
 * the names literal, so Field and the lookups stay checked when a row is added.
 */
const TABLES = { size: "sizes", category: "cats", camera: "cams", rhythm: "rhythms" } as const;
type Field = keyof typeof TABLES;

/** The values that some shot has, by their share of the film; equal ones keep the order given. */
function shares(field: Field, values: unknown[]) {
  const rows = values.map((value) => {
    // Values are compared strictly, so a shot whose value is not in the list counts in no row and
    // the percentages then add up to less than the whole.
    const shots = SHOTS.filter((shot) => shot[field] === value);
    // Rows rank by screen time, not by number of shots: one shot of 30 seconds comes before three
    // of 5 seconds, which make 15.
    const percent = percentOf(shots.reduce((sum, shot) => sum + secondsOf(shot), 0));
    return { name: label(TABLES[field], value), count: shots.length, percent };
  });
  return rows.filter((row) => row.count > 0).sort((one, other) => other.percent - one.percent);
}

function distribution(field: Field, title: string, caption: string): string {
  // The candidates are the keys of the label table, so a value without a label gets no row here.
  // The count taken apart below belongs to the row and hides the module's own count.
  const rows = shares(field, Object.keys(config.labels[TABLES[field]])).map(
    ({ name, count, percent }) =>
      `<div class="dist-row"><div class="dist-label"><span>${esc(name)}</span><span>${count} ${esc(words.unitShot)} · ${percent.toFixed(1)}%</span></div><div class="bar-bg"><div style="width:${percent}%"></div></div></div>`,
  );
  return `<div class="analysis-card"><h3>${esc(title)}</h3><p>${esc(caption)}</p>${rows.join("")}</div>`;
}

function summary(): string {
  // Without shots there is no first row and no longest shot, and the lines below would fail on
  // undefined.
  if (count === 0) return "";
  // Unlike distribution, this collects the values from the shots themselves, so one missing from
  // the label table can still come first.
  const [size, cat] = (["size", "category"] as const).map(
    (field) => shares(field, [...new Set(SHOTS.map((shot) => shot[field]))])[0],
  );
  const bold = (text: string) => `<b>${esc(text)}</b>`;
  const length = (shot: ShotRecord) => bold(`${shot.id} · ${shot.seconds} ${words.unitSecond}`);
  // The sentence is escaped before it is filled. Escaping it afterwards would show the bold tags
  // as text.
  return filled(esc(words.note), {
    size: bold(size.name),
    sizePct: bold(`${size.percent.toFixed(1)}%`),
    cat: bold(cat.name),
    catPct: bold(`${cat.percent.toFixed(1)}%`),
    longest: length(longest),
    shortest: length(shortest),
  });
}

function castCards(): string {
  const cards = castOf(doc).map(({ id, name, note }) => {
    const portrait = entryOf(config.portraits, id);
    const picture = portrait
      ? keyframe(portrait, "a")
      : `<div class="frame-missing" style="aspect-ratio:7/3">${esc(words.missing)}</div>`;
    // Counts shots, not mentions: a member listed twice in one shot still adds one.
    const n = SHOTS.filter((shot) => subjectsOf(shot).includes(id)).length;
    const caption = n === 1 ? words.castShotsOne : filled(words.castShots, { n });
    // The click listener in index.ts reads data-cast, narrows the library to this member and moves
    // to it.
    return `<div class="cast-card">${picture}<h3>${esc(name)} <small class="mono">${esc(id)}</small></h3><p>${esc(note)}</p><button data-cast="${esc(id)}">${esc(caption)}${icon("right")}</button></div>`;
  });
  return cards.join("");
}

/**
 * Runs once, before the player is created, so the strip's segments are already in the page when
 * the player first collects them.
 */
export function drawFigures(): void {
  byId("stats").innerHTML = statistics();
  byId("timeline").innerHTML = SHOTS.map(segment).join("");
  // The legend follows the order of config.colors and leaves out sizes that no shot has.
  byId("legend").innerHTML = Object.entries(config.colors)
    .filter(([key]) => SHOTS.some((shot) => shot.size === key))
    .map(([key, color]) => `<span><i style="--color:${esc(color)}"></i>${esc(label("sizes", key))}</span>`)
    .join("");
  byId("distributions").innerHTML =
    distribution("size", words.sizeTitle, words.sizeSub) +
    distribution("category", words.catTitle, words.catSub) +
    distribution("camera", words.camTitle, words.camSub) +
    (config.hasRhythm ? distribution("rhythm", words.rhythmTitle, words.rhythmSub) : "");
  byId("analysis-note").innerHTML = summary();
  // The cast grid may be absent from the page, in which case no cards are built.
  const cast = document.getElementById("cast-grid");
  if (cast) cast.innerHTML = castCards();
}
