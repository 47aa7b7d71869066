// ---- Captions, corner labels and titles ----
import { C, FIGURE, faded, fillBox, NOTE, SANS, SERIF, text, ui, withStops } from "./layers";
import { eio, gone, lerp, ss, win } from "./maths";
import { data, storyboard } from "./project";

/**
 * In pixels of the 1920-wide frame, which leaves at least 180 free on either side.
 */
const WIDEST_CAPTION = 1560;

/**
 * Fills each {name} from the facts. Checking own properties makes an inherited name such as
 * {toString} fail too. Captions are filled while the module loads, so an unknown name there stops
 * the film at once.
 */
export const withFacts = (words: string) =>
  words.replace(/\{(\w+)\}/g, (_, key) => {
    if (!Object.hasOwn(data.facts, key)) throw new Error(`missing fact ${key}`);
    return data.facts[key];
  });

// What stands between [[ and ]] is highlighted.
const CAPTIONS = storyboard.captions.map((caption) => ({
  ...caption,
  segs: withFacts(caption.text)
    .split(/\[\[|\]\]/)
    .map((s, i) => ({ s, hi: i % 2 === 1 })),
}));

/**
 * Measures in the weight in which the captions are drawn, and leaves the font of the shared
 * context changed.
 */
function widthOf(segs: { s: string }[], size: number): number {
  ui.font = `600 ${size}px ${SANS}`;
  return segs.reduce((sum, { s }) => sum + ui.measureText(s).width, 0);
}

/**
 * The width is taken at the full size of 44, before any shrinking, so a value above WIDEST_CAPTION
 * tells that drawCaptions will set that line smaller.
 */
export const captionReport = () =>
  CAPTIONS.map(({ t0, segs }) => ({
    t0,
    text: segs.map(({ s }) => s).join(""),
    width: Math.round(widthOf(segs, 44)),
  }));

export function drawCaptions(t: number): void {
  for (const { t0, t1, segs } of CAPTIONS) {
    const a = win(t, t0, t1, 0.28, 0.28);
    faded(a, () => {
      let size = 44;
      // A caption about 1700 wide at 44 still has about 1623 at 42 and fits at 40 with about 1545.
      while (widthOf(segs, size) > WIDEST_CAPTION) size -= 2;
      // The segments are drawn one after another from the left, so the start is worked out from
      // the width of the whole line to centre it.
      let x = 960 - widthOf(segs, size) / 2;
      Object.assign(ui, { shadowColor: "rgba(0,0,0,0.9)", shadowBlur: 14 });
      for (const seg of segs) {
        // The line rises by 6 pixels as it fades in and sinks again as it fades out.
        text(seg.s, x, 990 + 6 * (1 - a), { size, weight: 600, color: seg.hi ? C.bright : C.ivory });
        x += widthOf([seg], size);
      }
    });
  }
}

export function drawMeta(t: number): void {
  for (const { t0, t1, tl, tl2 = "", tr, tr2 = "" } of storyboard.meta) {
    faded(win(t, t0, t1, 0.6, 0.5), () => {
      // The gold bar is 64 high beside two lines on the left, and 34 beside one.
      fillBox(ui, C.gold, 96, 74, 3, tl2 ? 64 : 34);
      text(tl, 116, 100, FIGURE);
      text(tl2, 116, 134, NOTE);
      for (const [i, line] of [tr, tr2].entries())
        text(line, 1824, 100 + 32 * i, { font: SERIF, size: 24, color: C.gold, align: "right" });
    });
  }
}

function drawTitle(a: number, y = 470, scale = 1): void {
  faded(a, () => {
    // Moving the origin before scaling makes the title grow about its own baseline point. The
    // coordinates below, those of the gradients included, are relative to it.
    ui.translate(960, y);
    ui.scale(scale, scale);
    text(storyboard.title_latin, 0, -128, {
      font: SERIF,
      size: 24,
      color: C.gold,
      align: "center",
      spacing: 10,
      alpha: 0.85,
    });
    const gilt = withStops(
      ui.createLinearGradient(0, -90, 0, 30),
      [0, "#FBE7B0"],
      [0.55, C.gold],
      [1, "#A87E3A"],
    );
    const glow = { shadowColor: "rgba(242,211,140,0.35)", shadowBlur: 30 };
    // Letter spacing also follows the last character, which pushes centred text left by half of
    // it. The x of 9 makes up for the spacing of 18.
    faded(
      a,
      () =>
        text(storyboard.title, 9, 0, {
          font: SERIF,
          size: 132,
          weight: 900,
          color: gilt,
          align: "center",
          spacing: 18,
        }),
      glow,
    );
    const clear = "rgba(217,180,106,0)";
    const rule = withStops(
      ui.createLinearGradient(-330, 0, 330, 0),
      [0, clear],
      [0.5, "rgba(217,180,106,0.9)"],
      [1, clear],
    );
    fillBox(ui, rule, -330, 48, 660, 1.5);
    text(storyboard.subtitle, 0, 102, { size: 34, align: "center", spacing: 4, alpha: 0.9 });
  });
}

/**
 * From 17.05 s the title rises from 500 to 380 during the same 0.7 s in which it fades.
 */
export const drawOpeningTitle = (t: number) =>
  drawTitle(
    ss(10.9, 12.4, t) * gone(17.05, 17.75, t),
    lerp(500, 380, eio((t - 17.05) / 0.7)),
    lerp(0.97, 1, ss(10.9, 14, t)),
  );

/**
 * The sources wait until 127 s, when the title has fully appeared.
 */
export function drawEndTitle(t: number): void {
  drawTitle(ss(125.6, 127, t), 300, 0.8);
  for (const [i, line] of storyboard.sources.entries()) {
    text(line, 960, 938 + 30 * i, {
      size: 19,
      color: "rgba(237,230,214,0.5)",
      align: "center",
      alpha: ss(127, 127.8, t),
    });
  }
}
