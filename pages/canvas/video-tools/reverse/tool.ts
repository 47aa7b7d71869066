/*
 * Registers a film tool that has a film read into prompts and shows what came of it in the same
 * panel. The panel has two faces, the settings form and the stored result, and `shown` picks
 * between them for the body, the note, the button label and what sending does. A finished run
 * writes its result onto the node, while the view choices and the last failure live only in this
 * closure. Clicks inside the result change its view object in place.
 */
import { brandMark } from "../../../../common/brand-marks";
import { OPTIMIZE_MODELS } from "../../../../common/models/catalogue";
import type { ReversePromptRequest, ReversePromptResult } from "../../../../common/records/reverse-prompt";
import { escapedByHand, html, type Markup } from "../../../html";
import { readStored, store } from "../../../shell/storage";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { hasModelAccess } from "../../generation/access";
import { type ReverseView, reverseResultMarkup } from "./panel";
import { makeSameFromReversePrompt, placeReversePromptOnCanvas } from "./placing";
import { activeReversePromptText } from "./texts";

const VIDEO_REVERSE_PROMPT_MODEL_STORE = "kelvo-video-reverse-prompt-model";
const SWITCHES = [
  [
    "withMotion",
    "精细识别剪辑、转场、运镜与运动轨迹",
    "（本地光流 + 视觉轨迹叠画，约多 2–5 秒，不额外扣费）",
  ],
  ["withAudio", "提取台词与声场线索", "（有音轨时先做极速语音转写，对白与卡点更准）"],
  ["withForensics", "叠加 diz-ozodo 深度取证", "（额外判断实拍 / AI / 3D / 包装层，耗时约多 40 秒）"],
] as const;
const INTRO =
  "抽取高密度时间码关键帧 + 自动识别对白，看懂这条视频的拍法、运镜、光影与节奏，并一键反推出可复现的视频提示词。";

/**
 * An id that is no longer in the catalogue gives undefined, so the `??` chain in the draft moves
 * on to the next candidate.
 */
const knownModel = (id: unknown) => OPTIMIZE_MODELS.find((model) => model.id === id)?.id;
const resultOf = ({ videoReverseData }: CanvasNode) => videoReverseData as ReversePromptResult | undefined;

/** Films are read back into the prompts that would make them. */
export function installReversePromptTool(canvas: Canvas) {
  /** By result: a new one is looked at anew. */
  const views = new WeakMap<ReversePromptResult, ReverseView>();
  /** Why the last run of a film failed, until its next one. */
  const failures = new Map<string, string>();
  // The address is part of the key, so a node that gets another film does not show the failure of
  // the one before.
  const keyOf = ({ id, src }: CanvasNode) => `${id} ${src}`;

  // The view is stored on first sight, so later changes to the returned object last as long as the
  // result does. A result with a first frame starts in "ref" mode, one without in "t2v".
  function viewOf(result: ReversePromptResult): ReverseView {
    const h3Mode = result.firstFrameUrl ? "ref" : "t2v";
    const view = views.get(result) ?? {
      tab: "prompt",
      format: "h3",
      h3Mode,
      openShot: -1,
      isConfiguring: false,
    };
    views.set(result, view as ReverseView);
    return view as ReverseView;
  }

  /** The result that the panel shows. */
  function shown(node: CanvasNode) {
    // Undefined has two causes here: no result yet, or a result whose settings were opened again.
    const result = resultOf(node);
    const view = result && viewOf(result);
    return result && view && !view.isConfiguring ? { result, view } : undefined;
  }

  async function startVideoReversePrompt(node: CanvasNode, draft: ReversePromptRequest) {
    // Copied before the first await, so that switches pressed during the checks do not alter this
    // run.
    const request = { ...draft };
    // The quota is asked for only once access is granted. A refusal by either leaves the earlier
    // failure message standing.
    if (!(await hasModelAccess(canvas)) || !(await canvas.ui.requireQuota("tokens"))) return;
    failures.delete(keyOf(node));
    const earlier = resultOf(node);
    // If the new run fails, the panel returns to the earlier result instead of staying on the
    // settings.
    if (earlier) viewOf(earlier).isConfiguring = false;
    await canvas.runVideoToolJob<ReversePromptResult>(node, {
      label: "反推",
      failed: (message) => void failures.set(keyOf(node), message),
      work: (bridge, film) => bridge.reversePrompt({ ...film, ...request }),
      land(source, result) {
        // Also when the film has been deleted: an undo brings it back, and nobody should pay again.
        source.videoReverseData = result;
        return { nodes: [], done: `已看懂视频并反推 ${result.shots.length} 个镜头提示词` };
      },
    });
    // The node is looked up again, because it may have gone or been replaced during the wait. The
    // panel opens by itself only if this film is still the selected medium, no other tool is open
    // and `handsOn` says no. After a failed run the earlier result is enough to open it.
    const now = canvas.nodeById(node.id);
    const isWaiting = now && resultOf(now) && canvas.selectedMedium() === now && !canvas.state.imageTool;
    if (isWaiting && !canvas.handsOn()) canvas.openImageTool("reverse-prompt", now);
  }

  function settingsMarkup(node: CanvasNode, draft: ReversePromptRequest): Markup {
    const models = OPTIMIZE_MODELS.map(
      ({ id, name, mark }) =>
        html`<button type="button" class="icon-button small" data-reverse-model="${id}" aria-label="${name}" title="${name}" aria-pressed="${id === draft.model}">${escapedByHand(brandMark(mark))}</button>`,
    );
    const switches = SWITCHES.map(
      ([field, label, hint]) =>
        html`<label class="check"><input type="checkbox" data-reverse-switch="${field}" ${draft[field] ? "checked" : ""} /><span>${label}<small>${hint}</small></span></label>`,
    );
    // Failures appear only among the settings. With an earlier result on the film, the message is
    // seen once the settings are opened again.
    const failure = failures.get(keyOf(node));
    const back = resultOf(node)
      ? html`<button type="button" class="button quiet small" data-reverse-back>返回上次结果</button>`
      : "";
    return html`<p class="tool-hint">${INTRO}</p><div class="tool-line"><span>分析模型</span><div role="group" aria-label="反推分析模型">${models}</div></div>${switches}${failure ? html`<p class="notice danger" role="alert">${failure}</p>` : ""}${back}`;
  }

  async function copy(node: CanvasNode, what: string) {
    const open = shown(node);
    if (!open) return;
    const { prompts, shots } = open.result;
    // Matched by the shot's own index and not its place in the list: "shot-3" finds the shot whose
    // index is 3.
    const shot = shots.find(({ index }) => what === `shot-${index}`);
    const text =
      shot?.singleShotPrompt ??
      (what === "firstFrame" || what === "i2v"
        ? prompts[what].trim()
        : activeReversePromptText(open.result, open.view));
    // An empty prompt ends here without a toast, and the clipboard keeps what it had.
    if (!text) return;
    const isCopied = await canvas.copyPlainText(text);
    const done = shot
      ? `已复制 #${shot.index} 镜提示词`
      : what === "active"
        ? "反推提示词已复制"
        : "已复制提示词";
    canvas.toast(isCopied ? done : "复制失败", isCopied ? undefined : "alert");
  }

  // Builds a click control that edits the view of the node's result. It asks `resultOf` and not
  // `shown`, since "back" must work while the settings are open, when `shown` gives nothing.
  const look = (attribute: string, change: (view: ReverseView, value: string) => void) => ({
    on: "click" as const,
    control: `[data-reverse-${attribute}]`,
    run({ node, value }: { node: CanvasNode; value: string }) {
      const result = resultOf(node);
      if (result) change(viewOf(result), value);
    },
  });

  canvas.toolbarTools.add({
    id: "reverse-prompt",
    draftName: "reversePrompt",
    label: "反推提示词",
    desc: "看懂这条视频的拍法，写出能复现它的提示词",
    icon: "wand",
    on: "film",
    place: "bar",
    order: 60,
    // Turns a partial or outdated draft into a full request. The model comes from the draft, then
    // from storage, then from the top of the catalogue. Audio and motion are on unless they are
    // exactly false, forensics is off unless it is exactly true.
    draft: ({ model, withAudio, withMotion, withForensics }: Partial<ReversePromptRequest>) => ({
      model:
        knownModel(model) ??
        knownModel(readStored(VIDEO_REVERSE_PROMPT_MODEL_STORE)?.trim()) ??
        OPTIMIZE_MODELS[0].id,
      withAudio: withAudio !== false,
      withMotion: withMotion !== false,
      withForensics: withForensics === true,
    }),
    panel: {
      body(node, draft: ReversePromptRequest) {
        const open = shown(node);
        return open ? reverseResultMarkup(canvas, open.result, open.view) : settingsMarkup(node, draft);
      },
      note: (node) => (shown(node) ? "" : "使用文本额度；结果会保存在当前视频节点中，再次打开不重复扣费。"),
      send: { label: (node) => (shown(node) ? "一键做同款" : "开始反推") },
      controls: [
        {
          on: "click",
          control: "[data-reverse-model]",
          run({ draft, value }) {
            draft.model = value;
            // Stored as well as drafted, so a film without a model in its draft starts from the
            // last choice.
            store(VIDEO_REVERSE_PROMPT_MODEL_STORE, value);
          },
        },
        {
          on: "change",
          control: "[data-reverse-switch]",
          run({ draft, value, element }) {
            draft[element.dataset.reverseSwitch ?? ""] = value === "true";
          },
        },
        look("tab", (view, tab) => Object.assign(view, { tab, openShot: -1 })),
        look("format", (view, format) => Object.assign(view, { format })),
        look("mode", (view, h3Mode) => Object.assign(view, { h3Mode })),
        look("shot", (view, value) => {
          // Pressing the open shot closes it: with 2 open, "2" gives -1, while "3" moves on to 3.
          view.openShot = view.openShot === Number(value) ? -1 : Number(value);
        }),
        look("again", (view) => Object.assign(view, { isConfiguring: true })),
        look("back", (view) => Object.assign(view, { isConfiguring: false })),
        { on: "click", control: "[data-reverse-copy]", run: ({ node, value }) => void copy(node, value) },
        {
          on: "click",
          control: "[data-reverse-place]",
          run({ node }) {
            const result = resultOf(node);
            if (result) placeReversePromptOnCanvas(canvas, node, result);
          },
        },
      ],
    },
    price: () => "",
    send(node, draft: ReversePromptRequest) {
      // The same button does two things. With a result on show it builds from that result and
      // starts no new reading.
      const open = shown(node);
      if (open) makeSameFromReversePrompt(canvas, node, open.result, open.view);
      else return startVideoReversePrompt(node, draft);
    },
  });
}
