// The script of panel.html. The address's fragment is its mode, or the shot to preview.
import { entryOf, esc } from "../study/markup";
import type { LayoutPlan, PanelMeasure } from "./layout";
import type { PanelData } from "./panel-data";

/**
 * Both must be globals before this script starts, since its top level reads them at once.
 */
declare const DATA: PanelData;
declare const LAYOUT: LayoutPlan;
type Shot = PanelData["shots"][number];

/**
 * The names and the ids are matched by position, so change both lists together.
 */
const [panel, head, list, rows, strip] = ["panel", "listhead", "list", "rows", "strip"].map(
  (id) => document.getElementById(id)!,
);
const childrenOf = (parent: HTMLElement) => [...parent.children] as HTMLElement[];
const sizeColor = (shot: Shot) => esc(entryOf(DATA.colors, shot.sizeKey) ?? "#c4cfaa");

function row(shot: Shot): string {
  const roleColor = esc(entryOf(DATA.rhythmColors, shot.rhythmKey) ?? "#9fb488");
  // An empty rhythm makes this an empty string, and the cell stays blank even if there is a note.
  const beat =
    shot.rhythm &&
    `<span class="beat-tag" style="color:${roleColor}">[${esc(shot.rhythm)}]</span>${esc(shot.rhythmNote)}`;
  return `<div class="row" data-id="${esc(shot.id)}">
  <div class="rno mono">${esc(shot.id)}</div>
  <div class="rinfo"><div class="rtime mono">${esc(shot.startText)}<i>${esc(shot.seconds)}s</i></div><div class="rtags"><span class="dot" style="background:${sizeColor(shot)}"></span>${esc(shot.size)} · ${esc(shot.camera)}</div></div>
  ${shot.thumb ? `<img class="thumb" src="file://${esc(shot.thumb)}" alt="">` : '<div class="thumb blank"></div>'}
  <div class="rdesc">${esc(shot.frame)}</div>
  <div class="rbeat">${beat}</div>
</div>`;
}

function segment(shot: Shot): string {
  // A shot of 4 s in a film of 16 s takes 25.000% of the strip. Without a total every segment has
  // no width, which avoids dividing by zero.
  const share = DATA.total ? (shot.seconds / DATA.total) * 100 : 0;
  return `<div class="seg" data-id="${esc(shot.id)}" style="width:${share.toFixed(3)}%;background:${sizeColor(shot)}"></div>`;
}

/**
 * Leaves the measurements in the page as JSON, where the caller finds them in the dumped DOM by
 * the id `measure`. They hold only for the present font size and row heights, so this runs after
 * both are set.
 */
function report() {
  const box = list.getBoundingClientRect();
  const [x, y, width, height] = [box.left, box.top, box.width, box.height].map(Math.round);
  const measure: PanelMeasure = {
    panel: LAYOUT.panel,
    view: { x, y, width, height },
    content: rows.scrollHeight,
    rows: childrenOf(rows).map((one) => ({
      id: one.dataset.id!,
      top: one.offsetTop,
      height: one.offsetHeight,
    })),
  };
  document.body.append(
    Object.assign(document.createElement("pre"), { id: "measure", textContent: JSON.stringify(measure) }),
  );
}

function preview() {
  // Ids are compared in encoded form, as the address holds them. An unknown or empty fragment
  // gives -1, which becomes the first shot.
  const current = Math.max(
    0,
    DATA.shots.findIndex(({ id }) => encodeURIComponent(id) === location.hash.slice(1)),
  );
  for (const parent of [rows, strip]) {
    for (const [index, element] of childrenOf(parent).entries()) {
      element.classList.toggle("on", index === current);
      element.classList.toggle("done", index < current);
    }
  }
  // Puts the current row 28% down the list. For a row at 351, a list of 331 and content of 531
  // this is 258.32, which the next line cuts to 200 so that no gap opens below the last row.
  const wanted = (childrenOf(rows)[current]?.offsetTop ?? 0) - 0.28 * list.clientHeight;
  const shift = Math.max(0, Math.min(rows.scrollHeight - list.clientHeight, wanted));
  rows.style.transform = `translateY(${-shift}px)`;
  document.title = DATA.shots[current]?.id ?? document.title;
}

const fragment = location.hash.slice(1);
/**
 * Any other fragment is taken for a shot's id and shown live.
 */
const mode = ["tall", "tall-lit", "static", "measure"].includes(fragment) ? fragment : "live";
const { width, height } = LAYOUT.panel;
// "tall-lit" becomes the two classes `tall` and `lit`, so it shares the rules of `tall`.
panel.classList.add(LAYOUT.portrait ? "portrait" : "landscape", ...mode.split("-"));
// A panel of 972×1080 gives 972 / 38 = 25.58 px; one of 1920×864 reaches the limit of 26. This has
// to come before the rows are measured, as sizes in rem follow it.
document.documentElement.style.fontSize = `${Math.max(12, Math.min(26, width / 38, height / 26))}px`;
document.body.style.width = `${width}px`;
// The tall modes keep a free height so that the whole list can be photographed.
if (!mode.startsWith("tall")) document.body.style.height = `${height}px`;
const { headShot, headFrame, headDesc, rhythm } = DATA.words;
head.innerHTML = [headShot, headFrame, headDesc, rhythm].map((word) => `<div>${esc(word)}</div>`).join("");
rows.innerHTML = DATA.shots.map(row).join("");
strip.innerHTML = DATA.shots.map(segment).join("");
// Whole, even heights: the film's colours are stored in pairs of lines, and a bar is cut and laid back on such a pair.
for (const one of [head, ...childrenOf(rows)])
  one.style.height = `${2 * Math.ceil(one.getBoundingClientRect().height / 2)}px`;

// The still base serves the whole film, so it marks no shot.
if (mode === "measure") report();
if (mode === "live") {
  preview();
  addEventListener("hashchange", preview);
}
