/*
 * Points out what may go wrong with a film and offers ways out, as notices on the card and as a
 * dialog before a direct submission. Card button and dialog share the same cleaning and splitting
 * functions; from the dialog, cleaning is followed either by submission or by a return to the
 * card. The sound section asks keepRefAudioOn, which is added to the card's inner functions at
 * installation, so installVideoGuard has to run before that section is drawn.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../../common/models/catalogue";
import { videoCapsOf } from "../../../../common/models/catalogue-rules";
import { canSanitize, type DirectRisks } from "../../../../common/models/direct-risks";
import type { VideoIssue } from "../../../../common/models/reference-issues";
import { escapeHtml, icon } from "../../../markup";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import type { SubmitOptions } from "../submit";
import { onAction } from "./controls";
import { cardOf } from "./inner";
import { section } from "./sheet";

/**
 * The longest prompt that still goes out straight after the cleaning; 1700 itself passes, 1701
 * does not.
 */
const MAX_CHARS = 1700;

/** What is likely to go wrong with a film, and the ways out. */
export function videoRefGuardMarkup(canvas: Canvas, node: CanvasNode): string {
  const issues = [...canvas.videoRefIssues(node), ...canvas.videoDirectRiskIssues(node)];
  const line = ({ text, actions }: VideoIssue) => {
    const buttons = actions.map(
      ({ action, label }) =>
        `<button type="button" class="button small" data-generation-action="${action}">${escapeHtml(label)}</button>`,
    );
    return `<div class="notice warning">${icon("alert")}<span>${escapeHtml(text)}${buttons.length > 0 ? `<span class="generation-row">${buttons.join("")}</span>` : ""}</span></div>`;
  };
  return issues.map(line).join("");
}

/** Whether the film gets the sound of the video that it follows. */
export function videoRefAudioMarkup(canvas: Canvas, node: CanvasNode): string {
  // Needs both a model that takes reference videos and at least one such video. An unknown model
  // or a maximum of 0 leaves the section out.
  const isTaken = videoCapsOf(node.modelId)?.maxRefVideos && canvas.videoVideoReferences(node).length > 0;
  if (!isTaken || node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) return "";
  const isOn = cardOf(canvas).keepRefAudioOn(node);
  // With a voice reference connected the warning differs, since putting the original track back
  // would replace the very voice that was asked for.
  const hint =
    canvas.videoAudioReferences(node).length > 0
      ? "已连角色音频：贴回会把模型按音色生成的那条音轨整条换掉，并按参考时长截断。要保住音色就保持「保留平台音轨」。"
      : "平台会用自己的 BGM 覆盖原声。开着的话成片落地后自动把参考视频的音轨封回去，并按参考时长截断。";
  const button = `<button type="button" class="choice" data-generation-action="toggle-ref-audio" aria-pressed="${isOn}">${isOn ? "成片后贴回参考音轨" : "保留平台音轨"}</button>`;
  return section("参考原声", isOn ? "贴回" : "不要", `${button}<p class="field-hint">${hint}</p>`);
}

export function installVideoGuard(canvas: Canvas) {
  const { state, hooks } = canvas;

  /** Takes the late keyframes away and puts the characters first. */
  function sanitizeDirect30sNode(node: CanvasNode) {
    const clean = canvas.sanitizedDirectVideo(node);
    // A function, not a number, because the prompt is replaced in between: the success result
    // counts the new text, the early return the old one.
    const charCount = () => canvas.promptTextForModel(node).length;
    if (!clean) return { ok: false, droppedCount: 0, charCount: charCount() };
    // Comes after the early return and before the first change, so a node with nothing to clean
    // gets no empty undo step, and one undo restores edges, references, order and prompt together.
    canvas.pushHistory();
    const ids = new Set(clean.dropped.map(({ id }) => String(id)));
    const sources = new Set(clean.dropped.map(({ src }) => src));
    // Cuts only edges that lead into this node. A dropped picture that also feeds another node
    // stays connected there.
    state.edges = state.edges.filter((edge) => edge.to !== node.id || !ids.has(edge.from));
    // Compares by id and by src, so a picture listed again under another id goes too. Audio stays
    // even if it matches.
    node.references = node.references.filter(
      ({ id, src, kind }) => kind === "audio" || !(ids.has(String(id)) || sources.has(src)),
    );
    node.videoRefOrder = clean.videoRefOrder;
    node.prompt = clean.prompt;
    canvas.renderAll();
    canvas.redrawCard(node);
    hooks.edgesChanged.run();
    hooks.changed.run(state);
    return { ok: true, droppedCount: clean.dropped.length, charCount: charCount() };
  }

  function confirmDirectVideoSubmit(asked: CanvasNode, risks: DirectRisks, options: SubmitOptions) {
    // A node of another project can only be sent as it is.
    const isShown = Boolean(canvas.nodeById(asked.id));
    const button = (choice: string, label: string, look = "") =>
      `<button type="button" class="button ${look}" data-direct-choice="${choice}">${label}</button>`;
    const dialog = canvas.openProjectDialog(
      [
        canvas.ui.modalTitle(`直出前防翻车提醒（${risks.seconds}s · ${risks.charCount} 字）`, "film"),
        "<p>检测到当前节点存在直接 30s 单次直出易翻车的配置（可能第 0 帧直接变拿产品坐沙发、吞掉前戏纯剧情）：</p>",
        `<ul class="generation-risks">${risks.issues.map(({ text }) => `<li>${escapeHtml(text)}</li>`).join("")}</ul>`,
        '<div class="modal-actions">',
        button("submit", "忽略提示，仍按当前直出"),
        isShown && canSanitize(risks) ? button("sanitize", "剥离后段帧并重排槽位后继续") : "",
        isShown ? button("split", "按剧情拆段生成（最稳）", "primary") : "",
        "</div>",
      ].join(""),
    );
    // The user has answered the warning, so the flag goes along with the original options; without
    // it the same question could come up again.
    const submit = (node: CanvasNode) =>
      void canvas.submitGeneration(node, { ...options, skipDirectRiskGuard: true });

    dialog?.addEventListener("click", (event) => {
      const choice = (event.target as Element).closest<HTMLElement>("[data-direct-choice]");
      if (!choice) return;
      // Closed before the choice is carried out, so that whatever the choice opens is not closed
      // with it.
      canvas.ui.closeModal();
      // Looked up again, as the canvas may have changed while the dialog stood open. Submitting
      // works with the node that was asked about, even if it is not on this canvas; the other two
      // choices edit the node and stop without it.
      const node = canvas.nodeById(asked.id);
      if (choice.dataset.directChoice === "submit") submit(asked);
      else if (!node) return;
      else if (choice.dataset.directChoice === "split") split(node);
      else sanitizeAndGoOn(node, risks, submit);
    });
  }

  function sanitizeAndGoOn(node: CanvasNode, risks: DirectRisks, submit: (node: CanvasNode) => void) {
    const { droppedCount, charCount } = sanitizeDirect30sNode(node);
    // The audio conflict is taken from the risks found before the cleaning, while the length is
    // counted after it. Without a conflict, 1650 characters are submitted at once; 1800 lead back
    // to the card with a message.
    if (!risks.hasAudioConflict && charCount <= MAX_CHARS) {
      canvas.toast(`已剥离 ${droppedCount} 张后段关键帧并将角色重排至第 1 位，正在提交直出`);
      submit(node);
      return;
    }
    // Opens the parameters only if no other picker is open already.
    node.picker ||= "params";
    canvas.openGenerationFor(node);
    canvas.redrawCard(node);
    canvas.toast(
      `已剥离后段帧并重排槽位；当前仍有 ${charCount} 字（直出建议 ≤ 1500 字），请精简或直接点「按剧情拆段生成」`,
      "alert",
    );
  }

  function split(node: CanvasNode) {
    // 29.6 becomes 30; a missing, unreadable or zero length falls back to 30 as well.
    const target = Math.round(Number(node.videoSeconds)) || 30;
    canvas.closeGenerationPanel();
    void canvas.openLongfilmSetup(node, { target, forceSplit: true });
  }

  // For actions that merely set fields on the node: the edit is shown right after. Splitting and
  // cleaning are registered without it, since they update the view themselves.
  const change = (action: string, run: (node: CanvasNode) => void) =>
    onAction(action, (node) => {
      run(node);
      cardOf(canvas).showCardEdit(node);
    });
  canvas.cardControls.push(
    change("cap-ref-seconds", (node) => {
      node.allowRefOverrun = false;
      // The price and the summary say at once what will be made.
      node.videoSeconds = canvas.videoPlannedSeconds(node);
    }),
    change("allow-ref-overrun", (node) => void (node.allowRefOverrun = true)),
    change("match-ref-aspect", (node) => {
      // Without a matching ratio the present one stays.
      node.videoRatio = canvas.matchingRatio(node) ?? node.videoRatio;
    }),
    change("toggle-ref-audio", (node) => void (node.keepRefAudio = !node.keepRefAudio)),
    onAction("split-longfilm", split),
    onAction("sanitize-direct-30s", sanitizeDirect30sNode),
  );
  extend(cardOf(canvas), { confirmDirectVideoSubmit, keepRefAudioOn: (node) => Boolean(node.keepRefAudio) });
}
