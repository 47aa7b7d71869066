/*
 * Records one take at a time from the microphone for an audio node and leaves the result,
 * converted to WAV, in `lastRecording`. A session goes from opening through recording to
 * processing and is then cleared. Asynchronous steps hold the session they began with and compare
 * it with the shared one, so what arrives late for a cancelled take is ignored. Stopping merely
 * ends the take: its `sound` promise then resolves, and `startRecording` carries on into `finish`.
 */
import { steadyNow } from "../../../../common/steady-time";
import { failureOf } from "../../../../common/values";
import {
  formatClock,
  openTake,
  recordingErrorText,
  recordingSupported,
  type Take,
} from "../../../sound/microphone";
import { recordingToWav } from "../../../sound/wav";
import { drawLevels } from "../../../sound/wave";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { onAction } from "../card/controls";
import { cardOf } from "../card/inner";

/** A finished take that waits for its use. */
export interface Recording {
  /**
   * The take is offered for use on this node's card and on no other.
   */
  nodeId: string;
  /** As WAV. */
  file: Blob;
  dataUrl: string;
  peaks: number[];
  /**
   * In tenths of a second, and at least 0.5.
   */
  durationSec: number;
}

export const RECORD_MAX_SECONDS = 30;
/**
 * The time limit is checked at this pace too, so a take may run slightly past 30 seconds: one at
 * 29.9 goes on until the next tick, at about 30.1.
 */
const TICK_MS = 200;

/** Where the page listens to, and how far it is. */
interface Session {
  readonly nodeId: string;
  phase: "opening" | "recording" | "processing";
  take?: Take;
  /**
   * Set when the take is stopped, so that the clock stands still at that value during processing.
   */
  seconds?: number;
}

export function installRecorder(canvas: Canvas) {
  const card = canvas.element("generationOverlay");
  let session: Session | null = null;
  let lastRecording: Recording | null = null;
  const redraw = (nodeId: string) => canvas.redrawCard(canvas.nodeById(nodeId));

  async function startRecording(node: CanvasNode) {
    // There is one session for the whole canvas, so a take on another node blocks this one as
    // well.
    if (node.type !== "audio" || session) return;
    // Otherwise the microphone could pick up the earlier take from the speakers.
    cardOf(canvas).stopRecordingPlayback();
    if (!recordingSupported()) {
      canvas.toast("当前环境不支持录音：缺少麦克风接口", "alert");
      return;
    }
    // Taken at once: while the user is asked for the microphone, a second press must not open another.
    const mine: Session = { nodeId: node.id, phase: "opening" };
    session = mine;
    try {
      // The callback tells whether the take is still wanted: not after a cancel, nor once the
      // overlay shows another node.
      mine.take = await openTake(() => session === mine && canvas.overlayNodeId === mine.nodeId);
    } catch (error) {
      if (session === mine) canvas.toast(recordingErrorText(error), "alert");
    }
    // Reached after an error as well as when no take came back. The shared session is cleared only
    // if it is still this one, or a newer one would be lost.
    if (!mine.take) {
      if (session === mine) session = null;
      return;
    }
    mine.phase = "recording";
    // The earlier take is given up only now, so a refused microphone doesn't cost the user what
    // was recorded before.
    lastRecording = null;
    redraw(mine.nodeId);
    const timer = setInterval(() => tick(mine), TICK_MS);
    requestAnimationFrame(() => draw(mine));
    // Pending for as long as the take runs; the stop button, the time limit and a cancel all end
    // it through `take.stop()`.
    const sound = await mine.take.sound;
    clearInterval(timer);
    // Otherwise it was cancelled.
    if (session === mine) await finish(mine, sound);
  }

  const elapsed = ({ take }: Session) => (steadyNow() - (take?.startedAt ?? 0)) / 1000;

  function tick(mine: Session) {
    if (session !== mine || mine.phase !== "recording") return;
    const clock = card.querySelector("[data-recording-clock]");
    if (clock) clock.textContent = formatClock(elapsed(mine));
    // Nobody sees any more that the microphone is open.
    const isSeen = canvas.overlayNodeId === mine.nodeId;
    if (!isSeen || elapsed(mine) >= RECORD_MAX_SECONDS) stopRecording();
  }

  function draw(mine: Session) {
    // The loop ends itself here, at the first frame after the phase changes or the session is
    // replaced.
    if (session !== mine || mine.phase !== "recording" || !mine.take) return;
    const surface = card.querySelector<HTMLCanvasElement>("[data-recording-wave]");
    if (surface) drawLevels(surface, mine.take.levels);
    requestAnimationFrame(() => draw(mine));
  }

  function stopRecording(cancelled = false) {
    // Once processing has begun, neither a second stop nor a cancel has an effect; `finish` clears
    // the session.
    if (!session || session.phase === "processing") return;
    const { take, nodeId } = session;
    // State changes before `take.stop()`, so the code that waits for the sound finds it settled.
    // With the session cleared, `startRecording` skips `finish`.
    if (cancelled || !take) session = null;
    else Object.assign(session, { phase: "processing", seconds: elapsed(session) });
    take?.stop();
    // A cancelled take is not redrawn: the card may already show another node.
    if (session) redraw(nodeId);
  }

  async function finish({ nodeId, take }: Session, sound: Blob) {
    // Rounded to tenths: 2340 ms gives 23 and then 2.3, while 120 ms gives 0.1 and is raised to
    // 0.5.
    const durationSec = Math.max(0.5, Math.round((steadyNow() - (take?.startedAt ?? 0)) / 100) / 10);
    let told: [string, string?];
    try {
      // An empty sound takes the same way out as one that can't be decoded.
      if (sound.size === 0) throw new Error("没有录到声音");
      lastRecording = { nodeId, durationSec, ...(await recordingToWav(sound)) };
      told = [`录好了 ${durationSec.toFixed(1)} 秒，选一下用途`];
    } catch (error) {
      lastRecording = null;
      told = [`录音处理失败：${failureOf(error).message || "解码出错"}，再录一次`, "alert"];
    }
    // Cleared before the redraw, because the card shows the recording bar for as long as the
    // session names its node.
    session = null;
    redraw(nodeId);
    canvas.toast(...told);
  }

  canvas.cardControls.push(
    onAction("record", (node) => (session?.phase === "recording" ? stopRecording() : startRecording(node))),
    onAction("record-stop", () => stopRecording()),
    onAction("record-cancel", (node) => {
      stopRecording(true);
      // `stopRecording` doesn't redraw after a cancel, so it is done here for the node whose
      // button was pressed.
      canvas.redrawCard(node);
    }),
  );
  extend(cardOf(canvas), {
    stopRecording,
    recordingSupported,
    get recordingNodeId() {
      return session?.nodeId ?? null;
    },
    get recordingPhase() {
      return session?.phase ?? null;
    },
    get recordingSeconds() {
      return session?.seconds ?? 0;
    },
    get lastRecording() {
      return lastRecording;
    },
    set lastRecording(recording) {
      lastRecording = recording;
    },
  });
}
