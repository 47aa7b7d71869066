// The player around a film's frame: in the single-file preview and in the studio.
import { byId } from "../../../../_shared/elements";
import type { Engine, FilmWindow } from "./contract";

const READY_WITHIN_MS = 60_000;

const frame = byId<HTMLIFrameElement>("film");
const [area, stage, track] = ["area", "stage", "track"].map(byId);

let engine: Engine | undefined;
let duration = 0;
let time = 0;
let playing = false;
let muted = true;
/**
 * The film time and the clock reading at the last jump. Time while playing is worked out from this
 * pair and not summed up frame by frame, so a slow frame skips ahead and does not delay the film.
 */
let since = { time: 0, clock: 0 };
let nextFrame = 0;

function fitStage() {
  const [width, height] = [Number(frame.width), Number(frame.height)];
  // The smaller ratio fits the whole film, and the rest is split evenly. A film of 1920 by 1080 in
  // an area of 960 by 600 gets scale 0.5, x = 0 and y = 30.
  const k = Math.min(area.clientWidth / width, area.clientHeight / height);
  const [x, y] = [(area.clientWidth - width * k) / 2, (area.clientHeight - height * k) / 2];
  stage.style.transform = `translate(${x}px, ${y}px) scale(${k})`;
}

function clock(seconds: number): string {
  // Rounded first: 59.96 is 1:00.0, not 0:60.0.
  const tenths = Math.round(seconds * 10);
  // 83.4 seconds are 834 tenths: one minute and 234 tenths, so "1:23.4". The padding turns "5.2"
  // into "05.2".
  return `${Math.floor(tenths / 600)}:${((tenths % 600) / 10).toFixed(1).padStart(4, "0")}`;
}

function show() {
  byId("play").classList.toggle("on", playing);
  byId("sound").classList.toggle("on", !muted);
  byId("fill").style.width = `${duration ? (100 * time) / duration : 0}%`;
  byId("time").textContent = `${clock(time)} / ${clock(duration)}`;
}

const tell = (textContent: string) => Object.assign(byId("message"), { textContent, hidden: false });

/**
 * An error from the film is put in the message panel and goes no further, so tick still asks for
 * its next frame.
 */
function drive() {
  try {
    engine?.preview(time, playing);
  } catch (error) {
    // An error of the frame is no instance of this page's Error.
    tell((error as Error | undefined)?.message ?? String(error));
  }
  show();
}

function goTo(seconds: number) {
  time = seconds;
  since = { time, clock: performance.now() };
}

function tick() {
  time = since.time + (performance.now() - since.clock) / 1000;
  // Past its end the film starts over, and goTo resets the anchor with it.
  if (time >= duration) goTo(0);
  drive();
  nextFrame = requestAnimationFrame(tick);
}

function play() {
  if (!engine || playing) return;
  playing = true;
  // Within a millisecond of the end, play begins again from 0.
  goTo(time >= duration - 0.001 ? 0 : time);
  tick();
}

function pause() {
  if (!playing) return;
  playing = false;
  cancelAnimationFrame(nextFrame);
  // One more preview with playing false is what makes followLive pause the footage and sound.
  drive();
}

function seek(seconds: number) {
  // NaN, as from a track of no width, becomes 0. As goTo moves the anchor, a film that is playing
  // plays on from the new place.
  goTo(Math.min(duration, Math.max(0, seconds || 0)));
  drive();
}

/**
 * Asks again every 30 ms until the film is ready, has failed to start or has used up its time.
 * `began` is handed along so that the limit counts from the frame's load.
 */
function awaitFilm(began: number) {
  const film = frame.contentWindow as FilmWindow;
  if (film.__omReady && film.__omEngine) {
    engine = film.__omEngine;
    duration = engine.duration();
    // It starts muted, because browsers let silent media play without a click; the sound button
    // lifts that.
    engine.setMuted(muted);
    fitStage();
    drive();
    Object.assign(window, { __previewReady: true });
    if ("autoplay" in document.body.dataset) play();
  } else if (film.__omBootFailed) tell(`动画未能启动：${film.__omBootFailed}`);
  else if (performance.now() - began >= READY_WITHIN_MS) tell("动画在 60 秒内没有就绪");
  else setTimeout(awaitFilm, 30, began);
}

const toggle = () => (playing ? pause() : play());
function scrub({ clientX }: PointerEvent) {
  const { left, width } = track.getBoundingClientRect();
  seek(((clientX - left) / width) * duration);
}

byId("cover").onclick = toggle;
byId("play").onclick = toggle;
byId("sound").onclick = () => {
  muted = !muted;
  engine?.setMuted(muted);
  show();
};
track.onpointerdown = (event) => {
  // With the pointer captured, a drag goes on when it leaves the thin track, and the move handler
  // can tell a drag from mere hovering.
  track.setPointerCapture(event.pointerId);
  scrub(event);
};
track.onpointermove = (event) => track.hasPointerCapture(event.pointerId) && scrub(event);
addEventListener("resize", fitStage);
addEventListener("keydown", (event) => {
  if (event.key !== " ") return;
  // Space would otherwise also press a button that has the focus, and undo the toggle.
  event.preventDefault();
  toggle();
});

fitStage();
show();
// Set before the frame gets its source, so that its load is not missed. contentDocument is null
// when the browser treats the frame as another origin, and then the film's window cannot be read.
frame.onload = () => (frame.contentDocument ? awaitFilm(performance.now()) : tell("预览环境阻止了内嵌播放"));
if (frame.dataset.address) frame.src = frame.dataset.address;
else frame.srcdoc = JSON.parse(byId("om-film").textContent ?? "");

Object.assign(window, {
  __preview: {
    play,
    pause,
    seek,
    get time() {
      return time;
    },
    get duration() {
      return duration;
    },
  },
});
