/*
 * Draws a node's card as HTML strings, part by part, into the overlay elements marked `data-part`,
 * and leaves it to `paint` to skip parts whose markup is the same as last time. A full drawing
 * runs through `renderGenerationPanel` and ends in `updateGenerationMeta`, which can also run
 * alone when only the words have changed. Two things are remembered between calls: the signature
 * of what was last drawn, against which `isCardCurrent` compares a node, and the ids of nodes with
 * work the card waits for. The rest of the card reaches these through the methods added at the
 * end.
 */
import { narrationCountLabel, narrationPreviewText } from "../../../../common/models/card-texts";
import { CLONE_AUDIO_MODEL } from "../../../../common/models/catalogue";
import { isMinimaxAudioModel } from "../../../../common/models/catalogue-rules";
import { escapeHtml, icon } from "../../../markup";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { inner } from "../inner";
import { referenceChipMarkup } from "./chips";
import { videoRefGuardMarkup } from "./guard";
import { type Card, cardOf } from "./inner";
import { paint } from "./paint";
import { promptEmptyMarkup } from "./prompt-markup";

declare module "../../core/canvas" {
  interface Canvas {
    /** Draws the card for a node; parts that have not changed are left alone. Placing it is another matter. */
    renderGenerationPanel(node: CanvasNode): void;
  }
}

/**
 * `content` and `extra` enter the markup as they are, so text from a node must be escaped by the
 * caller, as `settingsMarkup` does with the model's name.
 */
const action = (name: string, label: string, content: string, extra = "") =>
  `<button type="button" data-generation-action="${name}" aria-label="${label}" title="${label}" ${extra}>${content}</button>`;
const small = 'class="icon-button small"';

/** The node's own settings; its media and its run do not show on the card. */
const SETTING =
  /^(?:image|video|audio|model|prompt$|params$|count$|picker$|expanded$|previousPrompt$|optimizeModel$|showSeed$|allowRefOverrun$|keepRefAudio)/;

export function installCardPanel(canvas: Canvas) {
  const { state, hooks } = canvas;
  const card = canvas.element("generationOverlay");
  const parts = new Map(
    [...card.querySelectorAll<HTMLElement>("[data-part]")].map((part) => [part.dataset.part, part]),
  );
  // The parts are collected once, at installation; the `!` holds only for names that the overlay
  // had then.
  const part = (name: string) => parts.get(name)!;
  let drawnFor = "";
  const cardSheets: Card["cardSheets"] = {};

  /** Whoever changes the document without knowing of the card (an undo, an agent) shows on it all the same. */
  function signatureOf(node: CanvasNode): string {
    // Values that are objects stay out, `null` among them; the references come in through their
    // own signature below.
    const settings = Object.entries(node).filter(
      ([name, value]) => SETTING.test(name) && typeof value !== "object",
    );
    // A model list that arrives late changes its length, and so makes the card stale though the
    // node is the same.
    const lists = ["image", "video", "audio"].map((kind) => canvas.modelListFor(kind).length);
    return `${node.id} ${lists} ${JSON.stringify(settings)} ${canvas.generationReferenceSignature(node)}`;
  }

  function addMarkup(node: CanvasNode) {
    const label = node.type === "audio" ? "添加参考音频" : "添加参考内容";
    const add = action("reference", label, icon("plus"), small);
    if (node.type !== "audio") return add;
    const title = "录一段音（最多 30 秒），可当声音文件 / 音色参考 / 情感参考";
    // Pressed only on the card of the node being recorded for, not on another audio node's.
    const isRecording = cardOf(canvas).recordingNodeId === node.id;
    const disabled = cardOf(canvas).recordingSupported() ? "" : "disabled";
    return `${add}<button type="button" ${small} data-generation-action="record" aria-label="录一段音" title="${title}" aria-pressed="${isRecording}" ${disabled}>${icon("mic")}</button>`;
  }

  function noticeMarkup(node: CanvasNode) {
    const missing = canvas.missingReferenceNotice(node);
    const notice = missing
      ? `<div class="notice warning">${icon("alert")}<span>${escapeHtml(missing)}</span></div>`
      : "";
    // While the sheet is open the warnings stand there.
    return node.type === "video" && node.picker !== "params"
      ? notice + videoRefGuardMarkup(canvas, node)
      : notice;
  }

  function narrationMarkup(node: CanvasNode) {
    if (node.type !== "audio") return "";
    const length = canvas.audioLengthState(node);
    // Without blocks the part is emptied instead of showing a heading over nothing.
    if (length.blocks.length === 0) return "";
    const text = narrationPreviewText(length.blocks, Boolean(node.expanded));
    return `<div class="generation-narration${length.over ? " is-over" : ""}" title="按「你的输入 → 连线内容」的顺序念出来，不加任何前言"><header>${icon("audio")}口播稿<span>${narrationCountLabel(length)}</span></header><p>${escapeHtml(text)}</p></div>`;
  }

  function metaMarkup(node: CanvasNode) {
    const { label, over } = canvas.promptCounter(node);
    // `takeTyping` empties `previousPrompt` once the text is blank, and the button goes with it.
    const revert = node.previousPrompt
      ? `<button type="button" class="button quiet small" data-generation-action="revert-prompt" title="恢复优化前的提示词">${icon("undo")}还原原文</button>`
      : "";
    return `${action("copy-prompt", "复制提示词", icon("copy"), small)}${revert}<output id="generationLength" class="${over ? "is-over" : ""}" title="字数">${label}</output>`;
  }

  function settingsMarkup(node: CanvasNode) {
    const isVideo = node.type === "video";
    const label = isVideo ? "切换版本" : "切换模型";
    const button = 'class="button quiet small"';
    const model = `${icon(node.type === "audio" ? "audio" : "sparkles")}<span>${escapeHtml(node.model)}</span>${icon("chevron-down")}`;
    const params = `${icon("sliders")}<span>${escapeHtml(canvas.paramsLabel(node))}</span>`;
    return [
      action("model", label, model, `${button} aria-haspopup="menu"`),
      action("params", "生成参数", params, `${button} aria-expanded="${node.picker === "params"}"`),
      // Films are made one at a time.
      node.type === "image" ? action("count", "一次生成几张", `× ${node.count}`, button) : "",
    ].join("");
  }

  function sendMarkup(node: CanvasNode) {
    // With `splits` the button carries words; without it there is only an icon, so `aria-label`
    // has to name it. An empty `title` falls back to the label.
    const { splits, label, title } = canvas.submitForm(node);
    const look = splits ? "button primary small" : "icon-button generation-send";
    const content = splits ? `${icon("film")}拆分生成` : icon("send");
    const disabled = canvas.canSubmitGeneration(node) ? "" : "disabled";
    return `<button type="submit" id="generationSend" class="${look}" aria-label="${label}" title="${escapeHtml(title || label)}" ${disabled}>${content}</button>`;
  }

  // Ids rather than one flag, because the overlay may turn to another node while the work runs:
  // with work on A, opening B takes the mark off, and coming back to A sets it again.
  const waiting = new Set<string>();
  const showWaiting = () => card.toggleAttribute("data-waits", waiting.has(canvas.overlayNodeId ?? ""));

  // Touches neither the editor nor the reference chips, which is why `takeTyping` may call it in
  // the middle of an input method's word.
  function updateGenerationMeta(node: CanvasNode) {
    showWaiting();
    paint(part("narration"), narrationMarkup(node));
    paint(part("meta"), metaMarkup(node));
    paint(part("settings"), settingsMarkup(node));
    paint(part("optimizer"), cardOf(canvas).optimizeButton(node));
    paint(part("quota"), escapeHtml(canvas.quotaLabelForNode(node)));
    paint(part("send"), sendMarkup(node));
    card.classList.toggle("is-blank", !node.prompt);
    cardOf(canvas).syncMentionPicker(node);
  }

  function renderGenerationPanel(node: CanvasNode) {
    // Asked before anything is painted, since a redraw can remove the focused control and leave
    // the focus outside the card.
    const hadKeyboard = card.contains(document.activeElement);
    canvas.ensureGeneration(node);
    cardOf(canvas).closeOptimizeModelMenu();
    // The microphone is never left open for a card that is gone.
    if (cardOf(canvas).recordingNodeId && cardOf(canvas).recordingNodeId !== node.id)
      cardOf(canvas).stopRecording(true);
    loadVoices(node);
    void canvas.learnFilmLengths(node.id, canvas.projectMark());

    // No open picker, or a node type without an entry in `cardSheets`, gives an empty string, and
    // painting that clears the sheet.
    const sheet = node.picker ? (cardSheets[node.type]?.(node) ?? "") : "";
    card.dataset.kind = node.type;
    card.classList.toggle("is-expanded", Boolean(node.expanded));
    paint(part("add"), addMarkup(node));
    paint(
      part("references"),
      canvas
        .referenceRow(node)
        .map((item) => referenceChipMarkup(item))
        .join(""),
    );
    paint(
      part("window"),
      action("expand", "展开或收起", icon(node.expanded ? "minimize" : "maximize"), small) +
        action("close", "关闭", icon("x"), small),
    );
    paint(part("notice"), noticeMarkup(node));
    // Does not go through `paint`, which compares only with the markup it last wrote and would not
    // notice what the user has typed since.
    cardOf(canvas).drawPrompt(node);
    paint(part("empty"), promptEmptyMarkup(node, canvas.promptPlaceholder(node)));
    paint(part("recording"), (node.type === "audio" && cardOf(canvas).recordingOverlayMarkup(node)) || "");
    // Emptied before `updateGenerationMeta`, whose last step syncs this picker; the other way
    // round, whatever that step puts here would be wiped.
    const picker = canvas.element("mentionPicker");
    picker.hidden = true;
    picker.replaceChildren();
    paint(part("sheet"), sheet);
    updateGenerationMeta(node);
    // Taken at the end, so that what the drawing itself has changed on the node counts as shown.
    drawnFor = signatureOf(node);
    // Keys must not fall through to the node behind the card, where Backspace deletes.
    if (hadKeyboard && !card.contains(document.activeElement)) card.focus({ preventScroll: true });

    // By the next frame the overlay may show another node, so its id is compared again before the
    // recording is wired.
    if (part("recording").childElementCount > 0) {
      requestAnimationFrame(() => canvas.overlayNodeId === node.id && cardOf(canvas).wireRecording());
    }
  }

  /** The card does not wait for them; it is drawn again when they are there. */
  function loadVoices(node: CanvasNode) {
    if (node.type !== "audio") return;
    const isMinimax = isMinimaxAudioModel(node.modelId);
    const voices = isMinimax ? inner(canvas).minimaxVoices : inner(canvas).audioVoices;
    if (voices.loaded) return;
    void (isMinimax ? inner(canvas).loadMinimaxVoices() : inner(canvas).loadAudioVoices()).then(() => {
      // Without this check a failed load would redraw the card, and a redraw that comes back here
      // would start the load again, round and round.
      if (!voices.loaded) return;
      // Looked up anew: meanwhile the node may have been deleted or given a model that these
      // voices do not belong to, and then nothing is redrawn.
      const now = canvas.nodeById(node.id);
      if (isMinimax ? isMinimaxAudioModel(now?.modelId) : now?.modelId === CLONE_AUDIO_MODEL) {
        canvas.redrawCard(now);
      }
    });
  }

  extend(canvas, { renderGenerationPanel });
  extend(cardOf(canvas), {
    updateGenerationMeta,
    // The signature begins with the node's id, so a card drawn for one node does not pass as
    // current for another.
    isCardCurrent: (node) => signatureOf(node) === drawnFor,
    // For a change the card already shows, such as typing. The signature is renewed before the
    // hook runs, so a listener that asks `isCardCurrent` finds the card up to date and need not
    // redraw it under the user's hands.
    noteCardEdit(node) {
      if (canvas.overlayNodeId === node.id) drawnFor = signatureOf(node);
      hooks.changed.run(state);
    },
    // For a change the card does not show yet: it is redrawn first and only then noted as current.
    showCardEdit(node) {
      canvas.redrawCard(node);
      cardOf(canvas).noteCardEdit(node);
    },
    async whileCardWaits(nodeId, work) {
      waiting.add(nodeId);
      showWaiting();
      try {
        // The `await` is needed: with a bare `return work()` the `finally` would run at once and
        // take the mark off while the work still goes on. An error clears the mark too and still
        // reaches the caller.
        return await work();
      } finally {
        waiting.delete(nodeId);
        showWaiting();
      }
    },
    cardSheets,
    // Which sheet is open is kept on the node itself; an empty value closes it.
    openCardSheet(node, sheet) {
      node.picker = sheet;
      canvas.redrawCard(node);
    },
  });
}
