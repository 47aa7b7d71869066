/*
 * Draws the strip that lies over a text box while someone speaks into it. `show` is called at each
 * change of phase and, for a recording, starts a timer that redraws clock and levels until the
 * next `show` or `hide` stops it. `warn` changes only the hint and a class. One element is moved
 * between composers.
 */
import { formatClock, type Take } from "../../sound/microphone";
import { drawBars, themeColor } from "../../sound/wave";
import { MAX_SECONDS } from "./speech";

export type VoicePhase = "requesting" | "recording" | "transcribing";

const BARS = 80;
const LEVEL_GAIN = 5;
const TICK_MS = 50;

const STATES = { requesting: "正在打开麦克风…", recording: "", transcribing: "正在转写…" };
/**
 * Keyed by the text of a boolean, as `warn` looks it up.
 */
const HINT = { true: "松开手取消", false: "松手转写 · 上滑取消" };

/** The last four seconds, the newest at the right end. */
function drawSpeech(surface: HTMLCanvasElement, levels: number[]): void {
  const color = themeColor("--accent");
  // Short recordings are aligned to the right: with 30 levels, bar 50 shows the first, and bars 0
  // to 49 find none and get 0.
  const heard = levels.slice(-BARS);
  drawBars(surface, (width) =>
    Array.from({ length: BARS }, (_, index) => ({
      x: (index * width) / BARS,
      width: Math.min(3, width / BARS / 2),
      level: LEVEL_GAIN * (heard[index - BARS + heard.length] ?? 0),
      color,
      opacity: 0.25 + index / 120,
    })),
  );
}

/** Lies over the text box of the composer that is spoken to. */
export function createVoiceBar() {
  const bar = document.createElement("div");
  bar.className = "voice-bar";
  bar.setAttribute("role", "status");
  // What moves all the time is not read out.
  bar.innerHTML =
    `<i class="recording-dot"></i><span class="voice-clock" aria-hidden="true"></span>` +
    `<canvas aria-hidden="true"></canvas><span class="voice-text"></span>`;
  const [clock, surface, text] = [".voice-clock", "canvas", ".voice-text"].map(
    (one) => bar.querySelector(one)!,
  );
  let input: HTMLElement | undefined;
  let ticking: ReturnType<typeof setInterval> | undefined;

  function place(): void {
    // A hidden text box has no height; the bar then keeps its last position.
    if (!input?.offsetHeight || !bar.parentElement) return;
    const form = bar.parentElement;
    const [outer, inner] = [form.getBoundingClientRect(), input.getBoundingClientRect()];
    // An offset inside the form counts from within its border, so the border's width is taken off.
    bar.style.top = `${inner.top - outer.top - form.clientTop}px`;
    bar.style.height = `${inner.height}px`;
  }
  window.addEventListener("resize", place);

  return {
    show(form: HTMLElement, box: HTMLElement, phase: VoicePhase, take?: Take) {
      clearInterval(ticking);
      input = box;
      bar.dataset.phase = phase;
      // Attached before `place`, which needs the parent to measure against.
      if (bar.parentElement !== form) form.append(bar);
      place();
      // The text for recording is empty, so it falls through to the hint.
      text.textContent = STATES[phase] || HINT.false;
      if (phase !== "recording" || !take) return;
      const tick = () => {
        clock.textContent = formatClock(Math.min(MAX_SECONDS, (Date.now() - take.startedAt) / 1000));
        drawSpeech(surface as HTMLCanvasElement, take.levels);
      };
      // Drawn at once, not only after the first interval.
      tick();
      ticking = setInterval(tick, TICK_MS);
    },
    warn(isCancelling: boolean) {
      bar.classList.toggle("is-cancelling", isCancelling);
      text.textContent = HINT[`${isCancelling}`];
    },
    hide() {
      clearInterval(ticking);
      bar.classList.remove("is-cancelling");
      bar.remove();
      input = undefined;
    },
  };
}
