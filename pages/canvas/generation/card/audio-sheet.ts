/*
 * Draws the settings sheet for speech and sound nodes and writes what is entered back to the node.
 * The model decides which sheet is drawn; data attributes and ids in its markup tie each control
 * to a handler below. While the user types or drags, only the value shown and the card's meta are
 * brought up to date; a settled change goes through `showCardEdit`. That function and `cardSheets`
 * are read during installation, so whatever provides them must be installed first.
 */
import { EMOTION_FROM_AUDIO, EMOTION_FROM_VOICE } from "../../../../common/models/audio-roles";
import { CLONE_AUDIO_MODEL, DEFAULT_AUDIO_MODEL } from "../../../../common/models/catalogue";
import { isMinimaxAudioModel } from "../../../../common/models/catalogue-rules";
import type { GenerationSettings } from "../../../../common/models/settings";
import { escapeHtml } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { inner } from "../inner";
import { cardOf } from "./inner";
import { section } from "./sheet";

/**
 * This text is the option's label and also the value stored in the node. With other words here,
 * nodes saved with the old ones would no longer show their sliders.
 */
const EMOTION_FROM_VECTOR = "使用情感向量控制";
/**
 * The first of each pair is the key in the node's emotion vector, the second is what the user
 * reads.
 */
const EMOTIONS = [
  ["happy", "开心"],
  ["angry", "生气"],
  ["sad", "悲伤"],
  ["afraid", "害怕"],
  ["disgusted", "厌恶"],
  ["melancholic", "忧郁"],
  ["surprised", "惊讶"],
  ["calm", "平静"],
];

type Setting = keyof GenerationSettings;

/**
 * Inputs and lists hand over text; only the settings named here are turned into numbers. A new
 * numeric setting that is missing from this set would be stored as a string.
 */
const NUMBERS = new Set([
  "audioSampleRate",
  "audioChannels",
  "audioVolume",
  "audioRate",
  "audioPitch",
  "audioBitRate",
  "audioQuality",
  "audioSeed",
  "audioMinimaxVol",
  "audioMinimaxBitrate",
]);

/**
 * Label and control go in as they are, so a caller escapes whatever comes from a node.
 */
const field = (label: string, control: string) =>
  `<label class="field"><span>${label}</span>${control}</label>`;

/** [value, label] pairs as a list. */
const select = (attributes: string, current: unknown, list: (string | number)[][]) =>
  `<select class="input" ${attributes}>${list
    .map(
      ([value, label]) =>
        `<option value="${escapeHtml(value)}"${String(value) === String(current ?? "") ? " selected" : ""}>${escapeHtml(label ?? value)}</option>`,
    )
    .join("")}</select>`;

/**
 * A missing setting is shown at the minimum without being written to the node. The `output` inside
 * the label is what `takeParam` finds and updates during a drag.
 */
function slider(node: CanvasNode, name: Setting, label: string, [min, max, step]: number[]) {
  const value = escapeHtml(node[name] ?? min);
  return `<label class="field"><span>${label}<output>${value}</output></span><input type="range" aria-label="${label}" data-audio-param="${name}" min="${min}" max="${max}" step="${step}" value="${value}" /></label>`;
}

const check = (node: CanvasNode, name: Setting, label: string) =>
  `<label class="generation-check"><input type="checkbox" data-audio-param="${name}"${node[name] ? " checked" : ""} />${label}</label>`;

/**
 * The mark by which the shared handlers recognise a control; the name is the node's field.
 */
const param = (name: string) => `data-audio-param="${name}"`;
/**
 * The value stays in hertz and only the label is shortened: 24000 becomes "24 kHz".
 */
const kilohertz = (rates: number[]) => rates.map((rate) => [rate, `${rate / 1000} kHz`]);

/** What can be chosen for speech and sounds; each model family knows other words. */
export function installAudioSheet(canvas: Canvas) {
  // Shared by every sheet but that for cloned voices. The handler for the description finds the
  // field by this id.
  const description = (node: CanvasNode) =>
    section(
      "音色描述",
      "选填",
      `<textarea class="input" id="audioVoiceDesc" rows="2" aria-label="音色描述" placeholder="例如：低沉温和的中年男声，语速偏慢">${escapeHtml(node.audioVoiceDesc)}</textarea>`,
    );

  function qwenSheet(node: CanvasNode) {
    // Bit rate, quality and constant bit rate are offered for mp3 alone. Their values stay on the
    // node when another format is chosen.
    const isCompressed = node.audioFormat === "mp3";
    // Bit rates are stored in bits per second, so the choice "128 kbps" has the value 128000.
    const output = [
      field("格式", select(param("audioFormat"), node.audioFormat, [["wav"], ["mp3"], ["pcm"]])),
      field(
        "采样率",
        select(param("audioSampleRate"), node.audioSampleRate, kilohertz([16000, 24000, 48000])),
      ),
      field(
        "声道",
        select(param("audioChannels"), node.audioChannels, [
          [1, "单声道"],
          [2, "立体声"],
        ]),
      ),
      slider(node, "audioRate", "语速", [0.5, 2, 0.1]),
      slider(node, "audioVolume", "音量", [0, 100, 1]),
      field(
        "随机种子",
        `<input class="input" type="number" min="0" step="1" ${param("audioSeed")} placeholder="留空每次随机" value="${escapeHtml(node.audioSeed)}" />`,
      ),
      ...(isCompressed
        ? [
            field(
              "码率",
              select(
                param("audioBitRate"),
                node.audioBitRate,
                [64, 128, 192, 320].map((rate) => [rate * 1000, `${rate} kbps`]),
              ),
            ),
            slider(node, "audioQuality", "压缩质量", [0, 9, 1]),
          ]
        : []),
    ];
    const checks = [
      isCompressed ? check(node, "audioEnableCbr", "固定码率") : "",
      check(node, "audioEnableAigcTag", "标记为 AI 生成"),
    ];
    return `${description(node)}${section("输出", "", `<div class="generation-fields">${output.join("")}</div><div class="generation-row">${checks.join("")}</div>`)}`;
  }

  // Also what a model gets that none of the other sheets is meant for. Of the payload's fields,
  // `pitch` is sent only for the seed model.
  function seedSheet(node: CanvasNode) {
    const format = select(param("audioFormat"), node.audioFormat, [["wav"], ["mp3"]]);
    const rate = select(param("audioSampleRate"), node.audioSampleRate, kilohertz([24000, 48000]));
    const output = [
      field("格式", format),
      field("采样率", rate),
      slider(node, "audioPitch", "音高", [-12, 12, 1]),
    ];
    return description(node) + section("输出", "", `<div class="generation-fields">${output.join("")}</div>`);
  }

  function cloneSheet(node: CanvasNode) {
    const { audioVoices } = inner(canvas);
    const voices = audioVoices.list.map(({ id, name }) => [id, name]);
    // Whoever believes that there is none pays for another.
    const none = audioVoices.loaded ? "还没有克隆过音色" : "还没有读到音色列表";
    // A node can name a voice that the list lacks, for instance while the list has not been
    // loaded. It gets an option of its own, since otherwise the browser would show the empty first
    // entry as if nothing were chosen.
    const isListed = voices.some(([id]) => id === node.audioVoiceId);
    const own =
      node.audioVoiceId && !isListed ? [[node.audioVoiceId, node.audioVoiceName || "已选音色"]] : [];
    const list = select('id="audioVoiceSelect" aria-label="音色"', node.audioVoiceId, [
      ["", voices.length > 0 ? "选一个音色" : none],
      ...own,
      ...voices,
    ]);
    const modes = [EMOTION_FROM_VOICE, EMOTION_FROM_AUDIO, EMOTION_FROM_VECTOR];
    // A stored mode that is unknown here is kept as a further option, so that opening the sheet
    // does not make it look like another one.
    if (node.audioEmotionMode && !modes.includes(node.audioEmotionMode)) modes.push(node.audioEmotionMode);
    // Each entry has one element, so the mode is value and label at once. A node without a mode
    // has no selected option and the browser shows the first, which is also what `voiceOf` falls
    // back to.
    const mode = select(
      'id="audioEmotionMode" aria-label="情感"',
      node.audioEmotionMode,
      modes.map((one) => [one]),
    );
    const vector = EMOTIONS.map(([name, label]) => {
      // An emotion that is missing or no number stands at 0, so a node without any vector still
      // gets all its sliders.
      const value = Number(node.audioEmotionVector?.[name]) || 0;
      return `<label class="field"><span>${label}<output>${value.toFixed(1)}</output></span><input type="range" aria-label="${label}" data-audio-vector="${name}" min="0" max="1" step="0.1" value="${value}" /></label>`;
    });
    // Hidden sliders lose nothing: the vector stays on the node and is back when this mode is
    // chosen again.
    const sliders =
      node.audioEmotionMode === EMOTION_FROM_VECTOR
        ? `<div class="generation-fields">${vector.join("")}</div>`
        : "";
    return [
      section("音色", "", list),
      cardOf(canvas).voiceCloningMarkup(node),
      section("情感", "", mode + sliders),
    ].join("");
  }

  /** Its nodes are spoken by another model from now on, which knows nothing but the description. */
  const minimaxSheet = (node: CanvasNode) =>
    `${description(node)}<p class="field-hint" data-voice-status>${escapeHtml(canvas.minimaxVoiceStatusText(node))}</p><p class="field-hint">这个模型已停用：生成时改由 Qwen TTS 念出，音色描述继续有效。</p>`;

  // The exact models are asked for first and the family after them; whatever remains gets the seed
  // sheet.
  cardOf(canvas).cardSheets.audio = (node) => {
    if (node.modelId === DEFAULT_AUDIO_MODEL) return qwenSheet(node);
    if (node.modelId === CLONE_AUDIO_MODEL) return cloneSheet(node);
    return isMinimaxAudioModel(node.modelId) ? minimaxSheet(node) : seedSheet(node);
  };

  // A checkbox answers with a boolean, everything else with text, even a number field or a slider.
  const entered = (element: HTMLElement) => {
    const input = element as HTMLInputElement;
    return input.type === "checkbox" ? input.checked : input.value;
  };

  function takeParam(node: CanvasNode, element: HTMLElement) {
    const name = element.dataset.audioParam ?? "";
    const value = entered(element);
    // An emptied number field stays an empty string, because `Number("")` is 0. For the seed that
    // matters: empty means a random one and is left out of the order, while 0 would be sent.
    setFields(node, { [name]: NUMBERS.has(name) && value !== "" ? Number(value) : value });
    // Only sliders carry an `output`; for lists, checkboxes and the seed field there is nothing to
    // update.
    const output = element.closest("label")?.querySelector("output");
    if (output) output.textContent = String(value);
    cardOf(canvas).updateGenerationMeta(node);
    cardOf(canvas).noteCardEdit(node);
  }

  // The parameters are listed for both events: `input` stores each step, `change` follows when the
  // choice is settled. `showCardEdit` is handed over there as a bare function, so it must not
  // depend on `this`.
  canvas.cardControls.push(
    {
      on: "input",
      control: "#audioVoiceDesc",
      run(node, element) {
        node.audioVoiceDesc = String(entered(element));
        // A described voice and a chosen one exclude each other there.
        if (node.audioVoiceDesc.trim() && isMinimaxAudioModel(node.modelId)) node.audioVoiceId = "";
        cardOf(canvas).updateMinimaxVoiceHint(node);
        cardOf(canvas).updateGenerationMeta(node);
        cardOf(canvas).noteCardEdit(node);
      },
    },
    {
      on: "input",
      control: "#audioVoiceName",
      run(node, element) {
        node.audioVoiceName = String(entered(element));
        cardOf(canvas).noteCardEdit(node);
      },
    },
    {
      on: "input",
      control: "[data-audio-vector]",
      run(node, element) {
        const value = Number(entered(element)) || 0;
        // A new object takes the place of the old one, so whatever else holds the former vector
        // keeps its values. Spreading a missing vector gives an empty one.
        node.audioEmotionVector = { ...node.audioEmotionVector, [element.dataset.audioVector ?? ""]: value };
        const output = element.closest("label")?.querySelector("output");
        if (output) output.textContent = value.toFixed(1);
        cardOf(canvas).noteCardEdit(node);
      },
    },
    { on: "input", control: "[data-audio-param]", run: takeParam },
    {
      on: "change",
      control: "#audioVoiceSelect",
      run(node, element) {
        node.audioVoiceId = String(entered(element));
        // This voice was not made from any recording of the node.
        node.audioVoiceReferenceId = "";
        cardOf(canvas).showCardEdit(node);
      },
    },
    {
      on: "change",
      control: "#audioEmotionMode",
      // The mode decides whether the sliders are part of the sheet, so storing it is not enough
      // and the card has to be shown anew.
      run(node, element) {
        node.audioEmotionMode = String(entered(element));
        cardOf(canvas).showCardEdit(node);
      },
    },
    { on: "change", control: "[data-audio-param]", run: cardOf(canvas).showCardEdit },
  );
}
