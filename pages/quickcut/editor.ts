// The quick-cut editor's page. It stands in a frame over the canvas, and reaches nothing but the canvas.
import { FPS, normalizeTracks, ratioOf } from "../../common/quickcut/clips";
import { type Handlers, hear, type ToEditor } from "../../common/quickcut/messages";
import { TITLE } from "../../common/quickcut/timeline";
import { renderAssets, takeAssets, updateAssetRow } from "./assets";
import { addTextClip, closeGaps, deleteSelected, splitAtPlayhead } from "./commands";
import { doExport, leaveExport, showExportEnd, showExportProgress } from "./export";
import { renderInspector, writtenClip } from "./inspector";
import { enqueueAnalysis, handleAnalyzedMessage, metaOf, onMeta } from "./media";
import { pause, restartAudio, seek, togglePlay } from "./stage/playback";
import { fitStage, learnSourceSize, syncStage } from "./stage/stage";
import { allClips, clipsOn, element, HOST, post, state, toast } from "./state";
import { paintClipVisuals } from "./timeline/clips";
import { renderTimeline, wireTimeline } from "./timeline/timeline";
import { addViews, edit, pushUndo, redo, redraw, undo } from "./views";

const ratioChoice = element<HTMLSelectElement>("ratio");

function renderStage() {
  // Without a ratio this assigns "undefined:undefined", which matches no option, so the value
  // reads back empty and the next line picks "origin".
  ratioChoice.value = `${state.ratio?.w}:${state.ratio?.h}`;
  ratioChoice.value ||= "origin";
  // The film takes its size from the clip that is first now.
  const first = metaOf(clipsOn("v1")[0]?.src);
  // Nothing may be known of the first clip yet; the `onMeta` listener below passes the size on
  // when it arrives.
  if (first) learnSourceSize(first.src, first.width, first.height);
  fitStage();
  syncStage("exact");
  restartAudio();
}

/** The agent's cuts come this way too, into the midst of the user's work. */
function load({ title, ratio, tracks, assets, canAnalyze }: Partial<ToEditor["quickcut:init"]>) {
  // The first load fills an empty editor and is no undo step; a later one can be undone.
  const isSentAgain = state.ready;
  if (isSentAgain) pushUndo();
  // This has to be asked before the tracks are replaced, while the clip being written in is still
  // the selected one in the state.
  const written = writtenClip();
  Object.assign(state, {
    title: title || TITLE,
    ratio: ratioOf(ratio),
    canAnalyze: !!canAnalyze,
    sourceSize: null,
    tracks: normalizeTracks(tracks),
    assets: [],
    ready: true,
  });
  for (const { clips } of state.tracks) {
    const at = clips.findIndex(({ id }) => id === written?.id);
    if (!written || at < 0) continue;
    // Its field goes on with it. The canvas changes only times, and may not have heard the last letter yet.
    const { start, in: from, out } = clips[at];
    // The old object takes the new one's place because the inspector's field holds on to it. With
    // the new object there, further typing would change a clip that is no longer on the timeline.
    clips[at] = Object.assign(written, { start, in: from, out });
  }
  // Clips come before assets so that what is on the timeline gets ahead in the queue. This also
  // reads the pictures in use, which `takeAssets` leaves out.
  for (const clip of allClips()) enqueueAnalysis(clip);
  takeAssets(assets);
  element("title").textContent = state.title;
  // A load can arrive while the export mask is up, and the editor must then stay closed to input.
  element("editor").inert = !element("exportMask").hidden;
  redraw(isSentAgain);
}

const MESSAGES: Handlers<ToEditor> = {
  "quickcut:init": load,
  "quickcut:assets"({ assets, silent }) {
    const added = takeAssets(assets);
    renderAssets();
    if (!silent) toast(added > 0 ? `已同步 ${added} 个新素材` : "画布素材已是最新");
  },
  "quickcut:analyzed": handleAnalyzedMessage,
  "quickcut:export-progress": showExportProgress,
  "quickcut:export-done": showExportEnd,
};

/**
 * These switches are set directly, outside `edit`, so flipping one leaves no undo step.
 */
function toggle(id: string, field: "snapEnabled" | "rippleEnabled") {
  state[field] = !state[field];
  element(id).ariaPressed = String(state[field]);
}

/**
 * The keys are the ids of the page's buttons; the loop further down looks up each one and wires
 * it.
 */
const BUTTONS: Record<string, () => unknown> = {
  close: () => post("close", {}),
  import: () => post("import", {}),
  refresh: () => post("refresh-assets", { silent: false }),
  export: doExport,
  exportClose: leaveExport,
  play: togglePlay,
  undo,
  redo,
  addText: addTextClip,
  closeGaps,
  snap: () => toggle("snap", "snapEnabled"),
  ripple() {
    toggle("ripple", "rippleEnabled");
    toast(state.rippleEnabled ? "已开启波纹删除（删后自动前移补位）" : "已关闭波纹删除");
  },
};

/**
 * Arrows move by one frame, or by a whole second with Shift. Keys are lowercased because Shift
 * turns "z" into "Z", and redo would otherwise not be found. Keys without an action give
 * undefined, and the browser keeps them.
 */
function actionFor({ key, code, ctrlKey, metaKey, shiftKey }: KeyboardEvent): (() => unknown) | undefined {
  if (code === "Space") return togglePlay;
  const step = shiftKey ? 1 : 1 / FPS;
  const keys: Record<string, () => unknown> = {
    ...((ctrlKey || metaKey) && { z: shiftKey ? redo : undo, y: redo }),
    delete: () => deleteSelected(shiftKey),
    backspace: () => deleteSelected(shiftKey),
    s: splitAtPlayhead,
    n: BUTTONS.snap,
    arrowleft: () => seek(state.playhead - step),
    arrowright: () => seek(state.playhead + step),
  };
  return keys[key.toLowerCase()];
}

addEventListener("keydown", (event) => {
  // Inside a field, Space, Delete and the arrows belong to the text or the choice.
  if ((event.target as Element).closest("input, textarea, select")) return;
  // This stands before the check for `inert`, so Escape leaves the page even while the export mask
  // covers the editor.
  if (event.key === "Escape") return void BUTTONS.close();
  const action = !element("editor").inert && actionFor(event);
  if (!action) return;
  event.preventDefault();
  action();
});

for (const [id, press] of Object.entries(BUTTONS)) element(id).onclick = () => void press();
for (const id of ["assetKind", "assetSearch"]) element(id).oninput = renderAssets;
ratioChoice.onchange = () => {
  // "16:9" gives w "16" and h "9"; "origin" has no colon, so h is undefined.
  const [w, h] = ratioChoice.value.split(":");
  edit(() => (state.ratio = ratioOf({ w, h })));
};
wireTimeline();
addViews(renderAssets, renderTimeline, renderInspector, renderStage);
// What is learned of a source is painted into the existing rows and clips. No full redraw happens
// here, so the inspector and its focus stay untouched.
onMeta((meta) => {
  updateAssetRow(meta);
  paintClipVisuals(meta.src);
  learnSourceSize(meta.src, meta.width, meta.height);
  syncStage();
});

const followTheme = () =>
  (document.documentElement.dataset.theme = location.hash === "#dark" ? "dark" : "light");
followTheme();
addEventListener("hashchange", followTheme);
addEventListener("resize", () => {
  renderTimeline();
  fitStage();
  syncStage();
});
// The user has gone to another page of the program.
new IntersectionObserver((changes) => changes.at(-1)!.isIntersecting || pause()).observe(document.body);
addEventListener("message", (event) => hear(event, HOST, MESSAGES));
// This comes last: the answer may be a load, which needs the views registered and the message
// listener in place.
post("ready", {});
