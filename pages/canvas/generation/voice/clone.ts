/*
 * Turns the audio sample that a node refers to into a voice of the account and ties that voice to
 * the node. The card section and the guard against a second request both read one set of node ids
 * whose requests are running. A finished voice goes into the shared voice list first and then,
 * through `landIn`, onto the node in the project where the request began. Later, when a recording
 * loses its medium, a hook clears the voices that nodes had from it.
 */
import { splitAssetName } from "../../../../common/prompts/prompt-tokens";
import { friendlyMessage } from "../../../friendly-message";
import { escapeHtml, icon } from "../../../markup";
import { type Canvas, extend } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { onAction } from "../card/controls";
import { cardOf } from "../card/inner";
import { section } from "../card/sheet";
import { inner } from "../inner";

export function installVoiceCloning(canvas: Canvas) {
  /** Kept here and not on the node: saved with the project, a busy mark would outlive its request. */
  const cloning = new Set<string>();

  const sampleOf = (node: CanvasNode) => {
    // Undefined both when the node names no source and when that source is no longer among its
    // reference audios; callers treat the two alike.
    const source = canvas.audioVoiceSourceId(node);
    return source ? canvas.referenceAudiosFor(node).find(({ id }) => id === source) : undefined;
  };

  function voiceCloningMarkup(node: CanvasNode): string {
    const isBusy = cloning.has(node.id);
    const sample = sampleOf(node);
    const from = escapeHtml(sample ? sample.name : "还没有音色样本");
    const label = isBusy ? `${icon("loader", "spinner")}正在克隆…` : `${icon("user")}克隆当前参考音频`;
    return section(
      "克隆音色",
      from,
      `<div class="generation-row"><input class="input" id="audioVoiceName" aria-label="音色名称" placeholder="音色名称，留空用样本的文件名" maxlength="80" value="${escapeHtml(node.audioVoiceName)}" ${isBusy ? "disabled" : ""} /><button type="button" class="button small" data-generation-action="clone-voice" ${isBusy ? "disabled" : ""}>${label}</button></div>`,
    );
  }

  /** Makes a voice of the account's out of the node's sample. */
  async function cloneAudioVoice(node: CanvasNode) {
    // The id is added before the first await, so a second call for the same node ends here, while
    // other nodes may clone at the same time.
    if (cloning.has(node.id)) return;
    const sample = sampleOf(node);
    const create = canvas.bridge?.mirabo?.createAudioVoice;
    const name = (node.audioVoiceName || splitAssetName(sample?.name ?? "").stem).trim();
    // The first obstacle found is the one told. If there is none, the chain ends in `false`, and
    // the extra checks below just narrow the types.
    const missing = !sample
      ? "还没有音色样本：先录一段，或把一段音频连进来当音色参考"
      : !create
        ? "当前环境不支持音色克隆"
        : !name && "请给克隆音色命名";
    if (missing || !sample || !create) {
      canvas.toast(missing || "", "alert");
      return;
    }
    // Marked before the await, since the user may open another project while the request runs.
    const project = canvas.projectMark();
    cloning.add(node.id);
    canvas.redrawCard(node);
    try {
      const voice = await create({ name, audioBase64: sample.src });
      const { audioVoices } = inner(canvas);
      // The new voice goes first, and an entry with the same id is taken out, so the list doesn't
      // show it twice.
      audioVoices.list = [voice, ...audioVoices.list.filter(({ id }) => id !== voice.id)];
      const audioVoiceName = voice.name || name;
      await canvas.landIn(project, "voice", () => {
        // Looked up again by id: the node may have been deleted during the request. The voice
        // stays in the list even then.
        const now = canvas.nodeById(node.id);
        if (!now) return;
        setFields(now, { audioVoiceId: voice.id, audioVoiceName, audioVoiceReferenceId: sample.id });
        // What became the voice cannot lend its emotion as well.
        if (now.audioEmotionReferenceId === sample.id) now.audioEmotionReferenceId = "";
      });
      canvas.toast(`已克隆音色：${audioVoiceName}`);
    } catch (error) {
      // Without an answer the voice may be there, and paid for: the card asks for the list again.
      inner(canvas).audioVoices.loaded = false;
      // A true answer means the error has been dealt with there, so no second message is shown.
      if (!(await canvas.ui.handleModelAuthError(error))) canvas.toast(friendlyMessage(error), "alert");
    } finally {
      // Must come before the redraw, or the card would be drawn with its button still disabled.
      cloning.delete(node.id);
      canvas.redrawCard(canvas.nodeById(node.id));
    }
  }

  // Another recording is another voice.
  canvas.hooks.mediumLeaves.add(({ id }) => {
    // `audioVoiceReferenceId` is left as it is, so the node keeps pointing at the recording whose
    // content changed.
    for (const node of canvas.state.nodes)
      if (node.audioVoiceId && node.audioVoiceReferenceId === id)
        setFields(node, { audioVoiceId: "", audioVoiceName: "" });
  });

  canvas.cardControls.push(onAction("clone-voice", cloneAudioVoice));
  extend(cardOf(canvas), {
    voiceCloningMarkup,
    // Changes the hint's text in place without redrawing the card, and does nothing if the overlay
    // shows another node by now.
    updateMinimaxVoiceHint(node) {
      const hint = canvas.element("generationOverlay").querySelector("[data-voice-status]");
      if (hint && canvas.overlayNodeId === node.id) hint.textContent = canvas.minimaxVoiceStatusText(node);
    },
  });
}
