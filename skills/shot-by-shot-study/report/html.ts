// The report's shell. The page's script fills its empty containers, and finds them by these ids.
import { castOf, langOf, type ShotsDoc, type StudyContext, shotsOf } from "../study/document";
import { readSkillFile } from "../study/files";
import { esc, filled, scriptJson } from "../study/markup";
import { fmtTime, round2 } from "../study/numbers";
import { stats } from "../study/stats";
import { type GateResult, type ValidationResult, validate } from "../study/validate";
import { pageConfig } from "./config";
import { icon, SPRITE } from "./icons";
import { type ReportWords, tOf } from "./words";

/** Read at every render, so that an edited style sheet counts at once. */
export const readAsset = (name: string) => readSkillFile(`vendor/video-shots/scripts/${name}`);

/**
 * Seconds, in ascending order, which findLast in tickTimes relies on to get the largest step that
 * fits.
 */
const TICK_STEPS = [1, 2, 5, 10, 15, 20, 30, 40, 60, 90, 120, 180, 240, 300, 600, 900, 1200, 1800];

/**
 * Gives at most five times, starting at 0. A total of 100 allows steps up to 20 and yields 0, 20,
 * 40, 60, 80; a total of 47 allows 9.4, so the step is 5 and the ticks end at 20. Under 5 seconds
 * no step fits and 1 is used, with times at or past the end dropped. A total of 0 gives none.
 */
function tickTimes(total: number): number[] {
  const step = TICK_STEPS.findLast((one) => one <= total / 5) ?? 1;
  return [0, 1, 2, 3, 4].map((index) => index * step).filter((time) => time < total);
}

/** Beyond it a time would lie under that of the film's end. */
const LAST_TICK = 0.85;

/** Each time stands where it is in the strip above, which is true to scale. */
const tickMarks = (total: number) =>
  tickTimes(total)
    .filter((time) => time / total <= LAST_TICK)
    .map((time) => `<span style="left:${round2((time / total) * 100)}%">${fmtTime(time).slice(0, -3)}</span>`)
    .join("");

/**
 * The name goes into the heading as it comes, so the caller must have escaped it.
 */
function header(doc: ShotsDoc, name: string, { gates, failed, hints }: ValidationResult, t: ReportWords) {
  const skipped = gates.filter((gate) => gate.skipped).length;
  // Ten gates with one failed and two skipped read as 7 passed, which supposes that no gate is
  // both failed and skipped. A zero count is falsy and is filtered out when the line is joined,
  // but the passed count is already a string and shows even at 0.
  const status = [
    `${gates.length - failed.length - skipped} ${t.gatePassed}`,
    failed.length && `${failed.length} ${t.gateFailed}`,
    skipped && `${skipped} ${t.gateSkipped}`,
    hints.length && `${hints.length} ${t.hintCount}`,
  ];
  // The defaults stand in for undefined fields only; a null width would be printed as "null".
  const { width = "?", height = "?", fps = "?", aspect = "", hasAudio = false } = doc.meta ?? {};
  const facts = [
    doc.source,
    `${width} × ${height}`,
    `${fps} fps`,
    `${aspect} · ${hasAudio ? t.sound : t.mute}`,
  ];
  return `<header class="report-header">
  <div><h1>${name} <small>${t.title}</small></h1><div class="meta">${facts.map((fact) => `<span>${esc(fact)}</span>`).join("<i></i>")}</div></div>
  <div class="actions"><span class="report-status">${status.filter(Boolean).join(" · ")}</span><button id="export">${icon("download")}${t.export}</button></div>
</header>`;
}

/**
 * Without a value the whole attribute is left out, since an empty src or poster is not the same as
 * none. The leading space is part of the result, so callers put it directly after the attribute
 * before.
 */
const attribute = (name: string, value?: string) => (value ? ` ${name}="${esc(value)}"` : "");

/**
 * Gives an empty frame with resting values: dashes, a zero clock and a hidden error line. The
 * progress bar runs from 0 to 1, so it takes a fraction and not seconds. With no video the src is
 * absent, and the file input remains as a way to choose one.
 */
const player = (
  t: ReportWords,
  video?: string,
  poster?: string,
) => `<section id="report-player" aria-label="${t.playerTitle}">
  <video id="report-video" controls playsinline preload="metadata" aria-label="${t.playerTitle}"${attribute("src", video)}${attribute("poster", poster)}></video>
  <div class="player-line"><h2>${t.playerTitle}</h2><span id="player-state" role="status">${t.ready}</span><label class="player-file">${t.choose}<input id="player-file" type="file" accept="video/*"></label></div>
  <div class="player-line">${t.shot} <strong id="player-shot">—</strong><output id="player-clock">00:00.00</output></div>
  <div class="player-line mono"><span id="player-range">—</span><span id="player-duration">—</span></div>
  <progress id="player-progress" value="0" max="1" aria-label="${t.progress}"></progress>
  <p id="player-description"></p><p id="player-beat"></p><p id="player-dialogue"></p>
  <p class="player-help">${t.help}</p>
  <p id="player-error" role="status" hidden></p>
</section>`;

/**
 * The total stands as the last label after the tick marks, which is why tickMarks leaves out times
 * in the final 15 percent of the strip.
 */
const paceStrip = (t: ReportWords, total: number) => `<section class="timeline-panel">
  <div class="section-title"><h2>${t.pace} <small>SHOT TIMELINE</small></h2><span>${t.paceHint}</span></div>
  <div id="timeline" aria-label="${t.pace}"></div>
  <div class="timeline-ticks mono">${tickMarks(total)}<span>${fmtTime(total)}</span></div>
  <div id="legend"></div>
</section>`;

/**
 * The list view is the starting state and is written in three places that must agree: the active
 * class, the aria-pressed values and the "cards list" class. The five column heads follow the
 * order of a row in shotCard: pictures, time, tags, description, sound and text.
 */
const library = (t: ReportWords, count: number) => `<section id="library">
  <div class="section-title"><h2>${t.table} <small>${count}</small></h2>
    <div id="library-tools">
      <label class="search">${icon("search")}<input id="search" type="search" placeholder="${t.searchHint}" aria-label="${t.searchHint}"></label>
      <div class="views" role="group" aria-label="${t.viewSwitch}"><button id="grid-view" aria-label="${t.viewCards}" aria-pressed="false">${icon("grid")}</button><button id="list-view" class="active" aria-label="${t.viewList}" aria-pressed="true">${icon("list")}</button></div>
    </div>
  </div>
  <div class="filter-bar"><div id="filters"></div><span id="result-count" aria-live="polite"></span>
    <select id="sort" aria-label="${t.sortLabel}"><option value="timeline">${t.sortTimeline}</option><option value="longest">${t.sortLongest}</option><option value="shortest">${t.sortShortest}</option></select>
  </div>
  <div id="list-head">${[t.headFrames, t.headTime, t.headTags, t.frame, t.say].map((head) => `<span>${head}</span>`).join("")}</div>
  <div id="cards" class="cards list"></div>
  <div id="empty" hidden>${t.noMatch}<br><button id="reset">${t.clearFilter}</button></div>
</section>`;

/**
 * The content is in the markup even while the section is closed. The ids passed in are the same
 * strings as the data-page values of the index buttons in renderHtml, so the two have to change
 * together.
 */
const disclosure = (id: string, summary: string, content: string) =>
  `<details id="${id}" class="report-section"><summary>${summary}</summary>${content}</details>`;
const titled = (title: string, caption: string) =>
  `<div class="section-title"><h2>${title}</h2><span>${caption}</span></div>`;

/**
 * Skipped is tested before ok, so a skipped gate is never shown as passed or failed. Its value is
 * also the reason, which is printed as the note.
 */
function gateItem({ label, ok, skipped, issues }: GateResult, t: ReportWords) {
  const [kind, tag] = skipped ? ["skip", t.skip] : ok ? ["ok", t.pass] : ["bad", t.fail];
  const note = skipped ? `<div class="gate-note">${esc(skipped)}</div>` : "";
  const list =
    issues.length > 0 ? `<ul>${issues.map((issue) => `<li>${esc(issue)}</li>`).join("")}</ul>` : "";
  return `<li class="${kind}"><b>${esc(label)}</b><span class="tag">${tag}</span>${note}${list}</li>`;
}

/**
 * "S12: too long" becomes a button for S12 followed by "too long". Either the ASCII or the
 * full-width colon will do, and the s flag lets the text run over line breaks. Without such a
 * prefix the whole hint is plain text. The id needs no escaping, as the pattern admits only S and
 * digits.
 */
function hintLine(hint: string) {
  const [, id, rest] = hint.match(/^(S\d+)[：:] *(.*)$/s) ?? [];
  return id ? `<p><button data-shot="${id}">${id} ↗</button> ${esc(rest)}</p>` : `<p>${esc(hint)}</p>`;
}

/**
 * One hint has a title of its own because the counted wording would not suit the singular. The
 * hint box is left out when there are none, but the list of gates is shown whatever the verdict.
 */
function quality({ gates, failed, hints, ok }: ValidationResult, t: ReportWords) {
  const verdict = ok ? filled(t.qualityOk, { n: gates.length }) : filled(t.qualityBad, { n: failed.length });
  const hintTitle = hints.length === 1 ? t.hintTitleOne : filled(t.hintTitle, { n: hints.length });
  return `<div class="quality-banner${ok ? "" : " bad"}"><span>${ok ? "✓" : "!"}</span><div><h2>${verdict}</h2>${t.qualityNote}</div></div>
<ul class="gates">${gates.map((gate) => gateItem(gate, t)).join("")}</ul>
${hints.length > 0 ? `<div class="hint"><b>${hintTitle}</b>${hints.map(hintLine).join("")}</div>` : ""}`;
}

/**
 * Builds the whole page as one string, with styles, script and data inside it, while video and
 * keyframes stay outside and are reached by path. Called without a context it still renders, with
 * no keyframes known.
 */
export function renderHtml(doc: ShotsDoc, context: StudyContext = {}): string {
  const lang = langOf(doc, context.lang);
  const config = pageConfig(doc, context, lang);
  // The words are escaped once here, so the fragments can insert them as they are. The copy in
  // config stays unescaped, because the page's own code escapes words when it inserts them.
  const t = Object.fromEntries(
    Object.entries(tOf(lang)).map(([key, text]) => [key, esc(text)]),
  ) as ReportWords;
  const result = validate(doc, context);
  const { count, totalSeconds } = stats(doc);
  // The fallback stands outside esc because t.title has been escaped already.
  const name = esc(doc.title || doc.source) || t.title;
  const people = castOf(doc).length;
  // With no shots this is undefined, the lookup for a poster then finds nothing, and the empty
  // string makes the attribute disappear.
  const first = shotsOf(doc)[0]?.id;
  const poster = context.frameExists?.[`${first}a`] ? `${config.frameDir}/${first}a.jpg` : "";
  // Each value holds one letter per keyframe, so the joined length is their number: "ab", "a" and
  // "" give 3.
  const keyframes = Object.values(config.frames).join("").length;
  // Tests for undefined and not for truth, so a count of 0 is still shown.
  const page = (id: string, caption: string, number?: number) =>
    `<button data-page="${id}">${caption}${number === undefined ? "" : ` <span>${number}</span>`}</button>`;

  // The cast button and the cast section hang on the same count, so neither appears without the
  // other. The date in the footer is the UTC day, which can differ from the reader's own near
  // midnight.
  return `<!doctype html>
<html lang="${lang === "en" ? "en" : "zh-CN"}">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<meta name="theme-color" content="#f6f7f3">
<title>${name} · ${t.title}</title>
<style>
${readAsset("report.css")}</style>
</head>
<body>
${SPRITE}
${header(doc, name, result, t)}
<nav class="report-index" aria-label="${t.indexLabel}"><span>${t.indexLabel}</span>${page("overview", t.pageShots, count)}${page("analysis", t.pageAnalysis)}${people ? page("cast", t.pageCast, people) : ""}${page("quality", t.pageQuality, result.gates.length)}</nav>
<div id="stats"></div>
<main id="overview" class="page">
${player(t, context.video || doc.source, poster)}
${paceStrip(t, totalSeconds)}
${library(t, count)}
</main>
${disclosure("analysis", t.pageAnalysis, `${titled(t.distTitle, t.distCaption)}<p id="analysis-note"></p><div id="distributions"></div>`)}
${people ? disclosure("cast", t.pageCast, `${titled(t.castTitle, filled(t.castCaption, { n: people }))}<div id="cast-grid"></div>`) : ""}
${disclosure("quality", t.pageQuality, quality(result, t))}
<footer class="footer"><span>video-shots · ${t.title}</span><span>${count} ${t.unitShot} · ${keyframes} ${t.keyframes} · ${new Date().toISOString().slice(0, 10)}</span></footer>
<dialog id="lightbox" aria-label="${t.keyframes}"><div class="lightbox-head"><span id="lightbox-title"></span><button id="close-lightbox" aria-label="${t.close}">✕</button></div><img id="lightbox-img" alt=""><p>${t.lightboxHint}</p></dialog>
<div id="toast" role="status" hidden></div>
<noscript>${t.noscript}</noscript>
<script>
const DOC = ${scriptJson(doc)};
const CFG = ${scriptJson(config)};
${readAsset("report.js")}</script>
</body>
</html>`;
}
