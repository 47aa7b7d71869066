/*
 * Shows the recording part of a node's card: a bar while a take is recorded or converted, then
 * playback and three uses for the result. The markup is built from the recorder's phase and
 * `lastRecording`; once it stands in the card, `wireRecording` hands the sound to one shared
 * player, whose events repaint the wave and the play button. Using or discarding a take removes it
 * from both player and recorder, so it can be used once. It becomes either a node of its own or a
 * reference of the node it was recorded on.
 */
import { chooseEmotionReference } from "../../../../common/models/audio-roles";
import { CLONE_AUDIO_MODEL } from "../../../../common/models/catalogue";
import { type IconName, icon } from "../../../markup";
import { formatClock } from "../../../sound/microphone";
import { drawPeaks } from "../../../sound/wave";
import { storeMedia } from "../../../store-media";
import { type Canvas, extend } from "../../core/canvas";
import { timeMark } from "../../core/lookups";
import { setFields } from "../../core/set-fields";
import type { CanvasNode, Reference } from "../../core/types";
import { onAction } from "../card/controls";
import { type Card, cardOf } from "../card/inner";
import { RECORD_MAX_SECONDS } from "./recorder";

/**
 * These values also stand in the `data-recording-use` attributes, and the click handler casts them
 * back without a check, so the two must match.
 */
type Use = "asset" | "voice" | "emotion";
const GAP = 60;

/**
 * `extra` goes into the tag as it is, for attributes such as `disabled`.
 */
const button = (action: string, label: string, iconName: IconName, extra = "") =>
  `<button type="button" class="icon-button small" data-generation-action="${action}" aria-label="${label}" title="${label}" ${extra}>${icon(iconName)}</button>`;

const useButton = (use: Use, label: string, title: string, extra = "") =>
  `<button type="button" class="button small" data-recording-use="${use}" title="${title}" ${extra}>${label}</button>`;

/** What stands on the card while a take runs, and then what can be done with it. */
export function installRecordingReview(canvas: Canvas) {
  const card = canvas.element("generationOverlay");
  // It lives outside the card's markup, so a redraw of the card doesn't interrupt the playback.
  const player = new Audio();
  // Numbers the names of used takes. It isn't saved and starts from zero with each installation.
  let count = 0;

  function barMarkup() {
    // The bar is shown in two phases, so anything but recording means converting here. Then there
    // is no stop button and cancel is disabled, as the recorder would ignore both.
    const isRecording = cardOf(canvas).recordingPhase === "recording";
    const hint = isRecording ? `录音中，最多 ${RECORD_MAX_SECONDS} 秒` : "正在转成音频…";
    const stop = `<button type="button" class="button small" data-generation-action="record-stop">${icon("stop")}停止</button>`;
    // `recordingSeconds` is 0 while the take runs, and the recorder's tick writes the running time
    // into this output. During processing it holds the final length.
    return `<div class="recording-bar"><i class="recording-dot"></i><output data-recording-clock>${formatClock(cardOf(canvas).recordingSeconds)}</output><canvas data-recording-wave></canvas><span>${hint}</span>${isRecording ? stop : ""}${button("record-cancel", "取消录音", "x", isRecording ? "" : "disabled")}</div>`;
  }

  function reviewMarkup(node: CanvasNode, seconds: number) {
    const takesEmotion = node.modelId === CLONE_AUDIO_MODEL;
    const emotion = takesEmotion
      ? "只借这段录音的情绪，音色仍用已克隆的那个"
      : "当前模型没有情感参考，换 IndexTTS2 才能用";
    const uses = [
      useButton("asset", "声音文件", "存成画布上的一段音频素材，可以连给任何音频节点"),
      useButton("voice", "音色参考", "当音色参考：IndexTTS2 用来克隆音色，通义直接当参考音色"),
      useButton("emotion", "情感参考", emotion, takesEmotion ? "" : "disabled"),
    ];
    return `<div class="recording-bar">${button("record-play", "试听这段录音", "play")}<canvas data-recording-peaks title="点波形可以跳到任意位置"></canvas><output>${seconds.toFixed(1)}s</output>${button("record-discard", "丢弃这段录音", "trash")}</div><div class="recording-uses"><span>用作</span>${uses.join("")}</div>`;
  }

  const pendingOf = (node: CanvasNode | undefined) =>
    node && cardOf(canvas).lastRecording?.nodeId === node.id ? cardOf(canvas).lastRecording : null;

  function recordingOverlayMarkup(node: CanvasNode) {
    // While the microphone is still being opened no bar appears, and an earlier take of this node
    // can still be shown, since the recorder hasn't cleared it yet.
    const isTaking =
      cardOf(canvas).recordingNodeId === node.id && cardOf(canvas).recordingPhase !== "opening";
    if (isTaking) return barMarkup();
    const pending = pendingOf(node);
    return pending ? reviewMarkup(node, pending.durationSec) : "";
  }

  const isPlaying = () => !player.paused && !player.ended;
  // The player's duration is NaN until its metadata is loaded, and NaN > 0 is false, so the
  // measured length is used until then.
  const lengthOf = (seconds: number) => (player.duration > 0 ? player.duration : seconds);

  function paintReview() {
    const pending = pendingOf(canvas.nodeById(canvas.overlayNodeId));
    const surface = card.querySelector<HTMLCanvasElement>("[data-recording-peaks]");
    const play = card.querySelector<HTMLElement>('[data-generation-action="record-play"]');
    // Player events arrive whatever the card shows, so a missing take or element is an ordinary
    // case.
    if (!pending || !surface || !play) return;
    // The third argument is the part already played: 0.5 s of 2 s gives 0.25.
    drawPeaks(surface, pending.peaks, player.currentTime / lengthOf(pending.durationSec));
    const label = isPlaying() ? "暂停试听" : "试听这段录音";
    // `timeupdate` fires several times a second; the button is rebuilt only when it changes
    // between play and pause.
    if (play.getAttribute("aria-label") === label) return;
    play.setAttribute("aria-label", label);
    play.title = label;
    play.innerHTML = icon(isPlaying() ? "pause" : "play");
  }

  // Needs the review markup to be in the card already, as `paintReview` looks its elements up
  // there.
  function wireRecording() {
    const pending = pendingOf(canvas.nodeById(canvas.overlayNodeId));
    // Assigning `src` loads the sound anew from the start, so a redraw with the same take must not
    // do it.
    if (pending && player.src !== pending.dataUrl) player.src = pending.dataUrl;
    paintReview();
  }

  // Clears the shared `lastRecording`; a caller that still needs the take must have fetched it
  // before.
  function drop() {
    player.pause();
    player.removeAttribute("src");
    cardOf(canvas).lastRecording = null;
  }

  /** It stands to the left of the node that it was recorded on, and is wired to nothing. */
  async function placeAsset(node: CanvasNode, name: string, { file, dataUrl, durationSec }: Sound) {
    const project = canvas.projectMark();
    // At x 500 and width 300 the asset lands at 500 - 300 - 60 = 140. At x 100 the result would be
    // -260, so it is held at 24. The place is settled before the await, and moving the node
    // meanwhile doesn't change it.
    const at = { x: Math.max(24, Math.round(node.x - node.width - GAP)), y: Math.round(node.y) };
    // Better in a project that grows too large than lost.
    const src = await storeMedia(canvas, file, { prefix: "recording", ext: ".wav" }).catch(() => dataUrl);
    await canvas.landIn(project, "recording", () => {
      const media = { src, durationSec, mediaKind: "audio", status: "ready" } as const;
      canvas.addNode("audio", { title: name, ...media, ...at, silent: true });
      canvas.toast(`已放成音频素材「${name}」，可以连给任何节点`);
    });
  }
  type Sound = NonNullable<Card["lastRecording"]>;

  // Changes the node and returns the message for the user; the history entry is up to the caller.
  function addReference(node: CanvasNode, use: Use, reference: Reference): string {
    node.references = [...node.references, reference];
    if (use === "emotion") {
      chooseEmotionReference(node, reference.id);
      return "已设为情感参考";
    }
    // For the other models the entry in `references` is enough. The cloning model also needs to
    // know which sample comes next.
    if (node.modelId !== CLONE_AUDIO_MODEL) return "已加为音色参考";
    // The recording that was cloned before would go first.
    setFields(node, { audioVoiceCandidateId: reference.id, audioVoiceReferenceId: "" });
    return "已加为音色样本，点「克隆当前参考音频」建成音色";
  }

  function applyRecording(node: CanvasNode, use: Use) {
    // Fetched before `drop()`, which empties the recorder's slot but leaves this object intact.
    const pending = pendingOf(node);
    if (node.type !== "audio" || !pending) return;
    count += 1;
    const name = `录音 ${count}.wav`;
    // Comes before either use, so a second click on a use button finds no take and ends above.
    drop();
    if (use === "asset") {
      // Not awaited: the card loses its review at once, and the message follows when the sound has
      // been stored and placed.
      void placeAsset(node, name, pending);
      canvas.redrawCard(node);
      return;
    }
    // Has to come before the node is changed, so that undo leads back to the state without the
    // reference.
    canvas.pushHistory();
    const id = `rec-${timeMark()}`;
    const told = addReference(node, use, { id, name, src: pending.dataUrl, kind: "audio", recorded: true });
    cardOf(canvas).showCardEdit(node);
    canvas.toast(told);
  }

  // `loadedmetadata` is among them because the player's own duration then replaces the measured
  // one, which shifts the played part.
  for (const news of ["timeupdate", "play", "pause", "loadedmetadata"]) {
    player.addEventListener(news, paintReview);
  }
  player.addEventListener("ended", () => {
    // Back to the start, so that the wave no longer appears fully played.
    player.currentTime = 0;
    paintReview();
  });
  canvas.cardControls.push(
    onAction("record-play", () => (isPlaying() ? player.pause() : void player.play().catch(() => undefined))),
    onAction("record-discard", (node) => {
      drop();
      canvas.redrawCard(node);
    }),
    {
      on: "click",
      control: "[data-recording-peaks]",
      run(_, surface, event) {
        const { left, width } = surface.getBoundingClientRect();
        // With the wave starting at 100 and 200 wide, a click at 150 gives 0.25, which is second 2
        // of an 8-second take. The part is clamped to 0 to 1, and without a known duration the
        // click moves nothing.
        const part = ((event as MouseEvent).clientX - left) / width;
        if (player.duration > 0) player.currentTime = Math.max(0, Math.min(1, part)) * player.duration;
        paintReview();
      },
    },
    {
      on: "click",
      control: "[data-recording-use]",
      run: (node, { dataset }) => applyRecording(node, dataset.recordingUse as Use),
    },
  );
  extend(cardOf(canvas), {
    recordingOverlayMarkup,
    wireRecording,
    // Called by the recorder before it opens the microphone. It pauses and leaves take and
    // position as they are.
    stopRecordingPlayback: () => player.pause(),
  });
}
