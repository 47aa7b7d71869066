// The selected clip's values.
import type { Clip } from "../../common/quickcut/clips";
import { clipLength, MIN_LEN } from "../../common/quickcut/timeline";
import { clamp, tenths } from "../../common/values";
import { deleteSelected, splitAtPlayhead } from "./commands";
import { LONGEST, putOnTop, snap } from "./edits";
import { followVolume } from "./stage/playback";
import { renderTexts } from "./stage/texts";
import { element, emitChange, KIND_WORDS, make, selected, trackOf } from "./state";
import { outLimit, placeClip } from "./timeline/clips";
import { edit, isLastStep, pushUndo, type Snapshot } from "./views";

/**
 * Pieces alternate within a line: those at even places are set in bold, those at odd places are
 * plain.
 */
const HELP = [
  ["按住标尺或播放头", "：60fps 丝滑擦洗预览"],
  ["拖动片段 / 两端", "：自动磁吸对齐、裁剪"],
  ["Ctrl + 滚轮", "：以指针为中心缩放时间轴"],
  ["Space", " 播放 · ", "S", " 分割 · ", "Ctrl+Z", " 撤销 · ", "N", " 磁吸"],
];

const help = () => [
  make("p", { className: "hint" }, "选中时间线上的片段来调参数。"),
  ...HELP.map((line) =>
    make("p", { className: "hint" }, ...line.map((text, at) => (at % 2 ? text : make("b", {}, text)))),
  ),
];

const groupTitle = (title: string) => make("h3", {}, title);
/**
 * Only an input is wrapped in a label, so a click on the words reaches it. Around a group of
 * chips, a label would pass such a click to the first button.
 */
const row = (label: string, control: HTMLElement) =>
  make(
    control instanceof HTMLInputElement ? "label" : "div",
    { className: "row" },
    make("span", {}, label),
    control,
  );
const readonlyRow = (label: string, value: string, id = "") =>
  row(label, make("output", { id, title: value }, value));

/**
 * The field shows tenths while the clip may hold milliseconds: 1.234 appears as 1.2 and stays
 * 1.234 until somebody types. `commit` gets a number from 0 to `LONGEST`, and any narrower bound
 * is its own task.
 */
function numberRow(label: string, value: number, commit: (value: number) => unknown) {
  const field = make("input", {
    className: "input",
    type: "number",
    min: "0",
    max: String(LONGEST),
    step: "0.1",
    value: String(tenths(value)),
  });
  field.onchange = () => {
    // An empty or unreadable field gives NaN, and the old value is then put back.
    const typed = field.valueAsNumber;
    // After the browser has moved the focus: the edit rebuilds this field.
    if (Number.isFinite(typed)) setTimeout(() => edit(() => commit(snap(clamp(typed, 0, LONGEST)))));
    else field.value = String(tenths(value));
  };
  return row(label, field);
}

/** Applies each input at once; all inputs since `restart` are one undo step, if nothing else came between. */
function followInput(control: HTMLElement, restart: string, clip: Clip, apply: () => unknown) {
  // The snapshot that began the current run of inputs, or undefined when the next input has to
  // begin a new one.
  let before: Snapshot | undefined;
  control.addEventListener(restart, () => (before = undefined));
  control.oninput = () => {
    // The snapshot is taken before `apply`, so undo returns to the value before the run. An undo
    // or another edit in between makes `isLastStep` fail, and a new step starts.
    if (!before || !isLastStep(before)) before = pushUndo();
    apply();
    // The affected parts are refreshed one by one. A whole edit would rebuild the panel and take
    // the slider or text box away from under the user.
    placeClip(clip);
    followVolume();
    renderTexts();
    emitChange();
  };
}

function rangeRow(label: string, clip: Clip, field: "volume" | "fontSize", ...bounds: number[]) {
  const [min, max, step] = bounds.map(String);
  const slider = make("input", { type: "range", min, max, step, value: String(clip[field]) });
  // Each press on the slider starts a new undo step, and one drag stays a single step.
  followInput(slider, "pointerdown", clip, () => (clip[field] = slider.valueAsNumber));
  return row(label, slider);
}

function chipsRow<Value>(
  label: string,
  choices: [Value, string][],
  current: Value,
  pick: (value: Value) => unknown,
) {
  const chips = choices.map(([value, caption]) =>
    make(
      "button",
      { className: "choice", ariaPressed: String(value === current), onclick: () => edit(() => pick(value)) },
      caption,
    ),
  );
  return row(label, make("div", { className: "chips" }, ...chips));
}

/**
 * Each end is held at least `MIN_LEN` from the other: with an out point of 4 and a least length of
 * 0.2, a typed in point of 5 becomes 3.8. The start is left alone, so trimming here moves the
 * clip's end on the timeline.
 */
const trimRows = (clip: Clip) => [
  numberRow("入点", clip.in, (value) => (clip.in = Math.max(0, Math.min(value, snap(clip.out - MIN_LEN))))),
  numberRow(
    "出点",
    clip.out,
    (value) => (clip.out = Math.max(clip.in + MIN_LEN, Math.min(value, outLimit(clip)))),
  ),
];

/**
 * The mute chip is a single choice of true, so it looks pressed when the clip is muted. Its action
 * ignores the value and flips the field, which lets the same chip switch back.
 */
const soundRows = (clip: Clip) => [
  groupTitle("声音"),
  rangeRow("音量", clip, "volume", 0, 2, 0.05),
  chipsRow("", [[true, clip.muted ? "已静音" : "静音"]], clip.muted, () => (clip.muted = !clip.muted)),
];

function textRows(clip: Clip) {
  const box = make("textarea", {
    id: "captionText",
    className: "input",
    placeholder: "输入文字…",
    ariaLabel: "文字",
    value: clip.text,
  });
  // One stay in the box is one undo step, because the run restarts on focus.
  followInput(box, "focus", clip, () => {
    // The clip is named after the first 20 characters of its text, with a fixed word when the box
    // is empty.
    Object.assign(clip, { text: box.value, name: box.value.slice(0, 20) || "文字" });
    // The panel is not rebuilt during typing, so the name shown above has to be written by hand.
    const name = element<HTMLOutputElement>("clipName");
    name.value = name.title = clip.name;
  });
  const color = make("input", {
    type: "color",
    value: clip.color,
    // This waits for the final choice, since an edit for every shade passed over would add a step
    // each time and replace the picker.
    onchange: () => edit(() => (clip.color = color.value)),
  });
  const places: [Clip["align"], string][] = [
    ["top", "顶部"],
    ["center", "居中"],
    ["bottom", "底部"],
  ];
  return [
    groupTitle("文字"),
    box,
    rangeRow("字号", clip, "fontSize", 12, 140, 1),
    row("颜色", color),
    chipsRow("位置", places, clip.align, (align) => (clip.align = align)),
    chipsRow(
      "底色",
      [
        [false, "无"],
        [true, "半透明黑"],
      ],
      clip.bg,
      (bg) => (clip.bg = bg),
    ),
  ];
}

const rowsOf = (clip: Clip) => [
  groupTitle("片段"),
  readonlyRow("名称", clip.name, "clipName"),
  numberRow("开始", clip.start, (value) => {
    // The start has to change first; the clip then goes to the end of the list, so it is seen over
    // another with the same start.
    clip.start = value;
    putOnTop(trackOf(clip), clip);
  }),
  ...(clip.kind === "text" ? [] : trimRows(clip)),
  readonlyRow("时长", `${clipLength(clip).toFixed(1)}s`),
  ...(clip.kind === "text" ? textRows(clip) : clip.kind === "image" ? [] : soundRows(clip)),
  make(
    "div",
    { className: "chips" },
    make("button", { className: "button small", onclick: splitAtPlayhead }, "在播放头分割"),
    make("button", { className: "button small", onclick: () => deleteSelected() }, "删除片段"),
  ),
];

const panel = element("inspector");

/** The clip in whose field somebody is writing. */
export const writtenClip = () =>
  panel.contains(document.activeElement?.closest("input, textarea") ?? null) ? selected() : undefined;

/**
 * Rebuilds the whole panel from the selection, or shows the help when nothing is selected. When
 * the timeline is sent again while somebody is writing, the panel is left as it is, since `load`
 * keeps the written clip's object alive.
 */
export function renderInspector(isSentAgain = false): void {
  const clip = selected();
  if (isSentAgain && writtenClip()) return;
  // A function, because the list is needed twice: once for the old controls and once for those
  // that replace them.
  const controls = () => [...panel.querySelectorAll<HTMLElement>("input, button, textarea")];
  // The keyboard keeps its place among the same clip's controls.
  const focused =
    panel.dataset.clip === clip?.id ? controls().indexOf(document.activeElement as HTMLElement) : -1;
  // Noted after the comparison above, which needs the clip of the previous rendering.
  panel.dataset.clip = clip?.id;
  element("selectedKind").textContent = clip ? KIND_WORDS[clip.kind] : "";
  panel.replaceChildren(...(clip ? rowsOf(clip) : help()));
  // With no earlier focus the index is -1, which finds nothing, and the focus stays where it is.
  controls()[focused]?.focus();
}
