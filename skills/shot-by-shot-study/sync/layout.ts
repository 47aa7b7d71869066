/*
 * Decides how large the film, the table and the finished picture are, and carries that decision
 * from the run that draws the table to the one that composes the video. `plan` turns the film's
 * size and the options into a `LayoutPlan`, which is stored in `layout.json` beside what the
 * browser measured. `readPanels` loads that record and has `layoutFromPanels` check that its sizes
 * still agree before handing it on. Sides are made even before they are added up, so the output is
 * the exact sum of its two parts.
 */
import { join } from "node:path";
import { readJson } from "../../_shared/files";
import type { ShotsDoc } from "../study/document";
import { isNumber } from "../study/numbers";

export const DEFAULT_PARAMS = {
  maxVideoWidth: 1920,
  maxVideoHeight: 1080,
  panelRatioWide: 0.8,
  panelRatioTall: 1.6,
  minPanelPx: 360,
  videoScale: 1,
  fps: 30,
  crf: 20,
};
export type SyncParams = typeof DEFAULT_PARAMS;

/**
 * The study's own values win over the defaults, key by key. A key that is present but undefined
 * would also win, so leave such keys out.
 */
export const paramsOf = (doc: Pick<ShotsDoc, "syncParams">): SyncParams => ({
  ...DEFAULT_PARAMS,
  ...doc.syncParams,
});

export interface Size {
  width: number;
  height: number;
}

export interface LayoutPlan {
  portrait: boolean;
  stack: "hstack" | "vstack";
  video: Size;
  panel: Size;
  output: Size;
  fps: number;
  crf: number;
}

export interface Row {
  id: string;
  top: number;
  height: number;
}

/** What the browser measured of the panel's page. */
export interface PanelMeasure {
  /**
   * The size that the page was laid out for; `layoutFromPanels` compares it with the plan's panel.
   */
  panel: Size;
  /**
   * The window through which the list is seen, in pixels from the panel's top left corner.
   */
  view: Size & { x: number; y: number };
  /**
   * Full height of all the rows, which may be more than the view shows.
   */
  content: number;
  rows: Row[];
}

/** `layout.json` */
export interface PanelsRecord extends PanelMeasure {
  /**
   * Height of the two long images: the content, but never less than the panel.
   */
  tallHeight: number;
  layout: LayoutPlan;
}

/** H.264 takes no odd side. */
const even = (value: number) => 2 * Math.round(value / 2);
const evenSize = (width: number, height: number): Size => ({ width: even(width), height: even(height) });

/** The table stands below a wide film and beside an upright one. */
export function plan(meta: Partial<Size> | undefined, options: Partial<SyncParams> = {}): LayoutPlan {
  const params = { ...DEFAULT_PARAMS, ...options };
  const { fps, crf, minPanelPx } = params;
  const [width, height] = [Number(meta?.width), Number(meta?.height)];
  if (!(width > 0 && height > 0)) throw new Error("plan：原片宽高读不出来");
  // Zero, a negative number or NaN means the film's own size.
  const scale = params.videoScale > 0 ? params.videoScale : 1;

  // A square film fails this test and gets its table below.
  if (height > width) {
    const tall = Math.min(height * scale, params.maxVideoHeight);
    const video = evenSize((width / height) * tall, tall);
    // For 1080×1920 the film becomes 608×1080 (607.5 rounded to even) and the panel 972 wide, from
    // 608 × 1.6 = 972.8. The height is the film's, as hstack needs equal heights.
    const panel = evenSize(Math.max(minPanelPx, video.width * params.panelRatioTall), video.height);
    const output = evenSize(video.width + panel.width, video.height);
    return { portrait: true, stack: "hstack", video, panel, output, fps, crf };
  }
  const wide = Math.min(width * scale, params.maxVideoWidth);
  const video = evenSize(wide, (height / width) * wide);
  // The width is the film's, as vstack needs equal widths. A film of 320×320 would give 256 px of
  // table, so the minimum of 360 applies.
  const panel = evenSize(video.width, Math.max(minPanelPx, video.height * params.panelRatioWide));
  const output = evenSize(video.width, video.height + panel.height);
  return { portrait: false, stack: "vstack", video, panel, output, fps, crf };
}

const OUT_OF_DATE = "layout.json 缺少有效的面板布局计划；请使用本版本重新运行 panels，再合成视频";

export function layoutFromPanels(record: PanelsRecord): LayoutPlan {
  const { stack, video, panel, fps } = record?.layout ?? {};
  // The side on which the two pictures meet; ffmpeg refuses to stack them if it differs.
  const shared = stack === "vstack" ? "width" : "height";
  const isUsable =
    ["hstack", "vstack"].includes(stack) &&
    [video?.width, video?.height, panel?.width, panel?.height, fps].every(
      (value) => isNumber(value) && value > 0,
    ) &&
    panel.width === record.panel?.width &&
    panel.height === record.panel?.height &&
    video[shared] === panel[shared];
  if (!isUsable) throw new Error(OUT_OF_DATE);
  return record.layout;
}

export const panelFiles = (folder: string) => ({
  still: join(folder, "static.png"),
  listDim: join(folder, "list-dim.png"),
  listLit: join(folder, "list-lit.png"),
  record: join(folder, "layout.json"),
});

/** Its sizes become part of ffmpeg's graph, so each must be a number. */
export function readPanels(folder: string): PanelsRecord {
  const record = readJson<PanelsRecord>(panelFiles(folder).record);
  // A record without `crf` passes as 0 for this check only; the returned layout still lacks it,
  // and the encoder then takes 20.
  const { crf = 0 } = layoutFromPanels(record);
  const { view, rows, content = record.tallHeight } = record;
  // Without a list of rows, the null makes the check below fail.
  const sizes = Array.isArray(rows) ? rows.flatMap((row) => [row?.top, row?.height]) : [null];
  if (![crf, content, view?.x, view?.y, view?.width, view?.height, ...sizes].every(isNumber))
    throw new Error(OUT_OF_DATE);
  return { ...record, content };
}
