/*
 * Keeps the panel, the cards and the strip in step with the video element. Video events and a
 * frame loop lead to paint, which finds the shot at a time and marks the elements that refresh
 * last collected. A seek goes the other way: it stores a pending time, shows it at once and hands
 * it to the video when the video can take it. While a time is pending it overrides the video's own
 * clock, so the page does not jump back during loading.
 */
import type { ShotRecord } from "../../study/document";
import { fmtTime } from "../../study/numbers";
import { shotAtTime } from "../shot-at-time";
import type { ReportWords } from "../words";
import { byId, label } from "./data";

interface Options {
  words: ReportWords;
  duration: number;
  onShotChange(shot?: ShotRecord): void;
}

const write = (id: string, text = "") => void (byId(id).textContent = text);

function describe(shot: ShotRecord | undefined, words: ReportWords) {
  write("player-shot", shot?.id ?? "—");
  write("player-range", shot ? `${fmtTime(shot.start)} → ${fmtTime(shot.end)}` : words.noShot);
  write("player-duration", shot ? `${Number(shot.seconds ?? shot.end - shot.start).toFixed(2)} s` : "—");
  write("player-description", shot?.frame);
  write("player-beat", shot?.rhythm && `${label("rhythms", shot.rhythm)}｜${shot.rhythmNote ?? ""}`);
  const said = [
    shot?.audio && `${words.audio}: ${shot.audio}`,
    shot?.onscreenText && `${words.text}: ${shot.onscreenText}`,
  ];
  write("player-dialogue", said.filter(Boolean).join(" / "));
}

function showError(text: string) {
  write("player-error", text);
  byId("player-error").hidden = !text;
}

/**
 * Does nothing when the state already fits, so a running shot causes no class changes from frame
 * to frame. When the state flips, the old progress is cleared; paint then sets the new one on the
 * current segment.
 */
function mark(element: HTMLElement, isCurrent: boolean) {
  if (element.classList.contains("is-current") === isCurrent) return;
  element.classList.toggle("is-current", isCurrent);
  element.ariaCurrent = isCurrent ? "true" : null;
  element.style.removeProperty("--played");
}

/** Makes the cards, the strip and the panel follow the film. While it plays, nothing is rebuilt. */
export function createReportPlayer(shots: ShotRecord[], options: Options) {
  const { words, onShotChange } = options;
  const duration = options.duration || shots.at(-1)?.end || 0;
  const video = byId<HTMLVideoElement>("report-video");
  let active: ShotRecord | undefined;
  /** A time that the film cannot go to yet. */
  let pending: number | undefined;
  let localAddress = "";
  let cancelFrame = () => {};
  let marked: HTMLElement[] = [];

  function paint(time: number) {
    // After a seek to 4.1 the browser says 4.099999, which lies in the shot before.
    const shot = shotAtTime(shots, Math.round(time * 1000) / 1000);
    // Comparing ids limits the panel's rewrite and the callback to real changes of shot, although
    // paint runs for each frame.
    if (shot?.id !== active?.id) {
      active = shot;
      describe(shot, words);
      onShotChange(shot);
    }
    // In a shot from 4 to 6, time 5 gives 0.5. The clamp turns the slightly negative result of
    // 4.099999 in a shot from 4.1 into 0, and the fallback catches 0 / 0 in a shot without length.
    const fraction = shot ? Math.min(1, Math.max(0, (time - shot.start) / (shot.end - shot.start) || 0)) : 0;
    for (const element of marked) {
      const { playerShot, playerSegment } = element.dataset;
      const isCurrent = !!shot && (playerShot ?? playerSegment) === shot.id;
      mark(element, isCurrent);
      if (isCurrent && playerSegment) element.style.setProperty("--played", `${fraction * 100}%`);
    }
    byId<HTMLProgressElement>("player-progress").value = fraction;
    write("player-clock", `${fmtTime(time)} / ${fmtTime(duration)}`);
  }
  const update = () => paint(pending ?? video.currentTime);

  function refresh() {
    // This list is a snapshot. It must be taken again whenever cards are replaced.
    marked = [...document.querySelectorAll<HTMLElement>("[data-player-shot], [data-player-segment]")];
    update();
  }

  const stopFrames = () => cancelFrame();
  // Each callback covers one frame and asks for the next. Cancelling first keeps a single loop
  // running even though play, seeked and pageshow all start it.
  function scheduleFrame() {
    stopFrames();
    if (video.paused || video.ended) return;
    const next = (time: number) => {
      paint(pending ?? time);
      scheduleFrame();
    };
    // Where the browser offers it, mediaTime is the time of the frame being presented; otherwise
    // currentTime is read on each animation frame.
    if (typeof video.requestVideoFrameCallback === "function") {
      const handle = video.requestVideoFrameCallback((_, frame) => next(frame.mediaTime));
      cancelFrame = () => video.cancelVideoFrameCallback(handle);
    } else {
      const handle = requestAnimationFrame(() => next(video.currentTime));
      cancelFrame = () => cancelAnimationFrame(handle);
    }
  }

  function applyPending() {
    // Before the metadata is in, or while nothing is seekable, the pending time stays stored. The
    // loading events below call this again until it can be applied.
    if (pending === undefined || video.readyState < 1 || video.seekable.length === 0) return;
    video.currentTime = pending;
    pending = undefined;
  }

  function seek(id?: string) {
    const shot = shots.find((one) => one.id === id);
    if (!shot) return;
    // The pending time is set before update, so the panel shows the target even if the video
    // cannot go there yet.
    pending = Number(shot.start) || 0;
    // replaceState fires no hashchange, so a seek does not come back through the listener in
    // index.ts.
    history.replaceState(null, "", `#${encodeURIComponent(shot.id)}`);
    update();
    applyPending();
  }

  // A film that has ended also counts as paused, so ended is tested first.
  const showState = () =>
    write("player-state", video.ended ? words.ended : video.paused ? words.paused : words.playing);

  function checkDuration() {
    // The video's duration is NaN until its metadata is known. For a study of 60 seconds, a film
    // of 60.4 passes and one of 60.6 shows the message.
    const differs =
      Number.isFinite(video.duration) && duration > 0 && Math.abs(video.duration - duration) > 0.5;
    showError(differs ? words.mismatch : "");
  }

  function showFailure() {
    showError(words.videoMissing);
    write("player-state", words.playError);
  }

  // The steps of an event run in the order listed, since listeners are called in the order they
  // were added.
  const reactions = {
    timeupdate: [update],
    seeking: [stopFrames, update],
    seeked: [update, scheduleFrame],
    play: [applyPending, showState, scheduleFrame],
    pause: [stopFrames, update, showState],
    ended: [stopFrames, update, showState],
    loadedmetadata: [applyPending, checkDuration],
    loadeddata: [applyPending],
    canplay: [applyPending],
    progress: [applyPending],
    error: [stopFrames, showFailure],
  };
  for (const [event, steps] of Object.entries(reactions))
    for (const step of steps) video.addEventListener(event, step);
  addEventListener("pagehide", stopFrames);
  addEventListener("pageshow", scheduleFrame);

  document.addEventListener("click", (event) => {
    const target = event.target as Element;
    const chosen = target.closest<HTMLElement>("[data-player-shot], [data-player-segment]");
    // A click on a card's image is left to the viewer, which opens it large.
    if (!chosen || target.closest("img, [data-no-seek]")) return;
    event.preventDefault();
    seek(chosen.dataset.playerShot ?? chosen.dataset.playerSegment);
  });
  document.addEventListener("keydown", (event) => {
    const target = event.target as HTMLElement;
    // Buttons are left out because the browser already turns these keys into a click on them,
    // which the listener above handles.
    if (!["Enter", " "].includes(event.key) || !target.matches("[data-player-shot]:not(button)")) return;
    event.preventDefault();
    seek(target.dataset.playerShot);
  });

  const chooser = byId<HTMLInputElement>("player-file");
  chooser.onchange = () => {
    const [file] = chooser.files ?? [];
    if (!file) return;
    // The chosen file resumes at the current position, or at a seek that was still waiting. This
    // has to be read before the source changes.
    pending ??= video.currentTime;
    video.pause();
    // An object address holds on to its file until it is revoked, so the previous one is released.
    if (localAddress) URL.revokeObjectURL(localAddress);
    localAddress = URL.createObjectURL(file);
    showError("");
    write("player-state", words.ready);
    video.src = localAddress;
  };

  // A film on disk may have loaded, or failed to, before this script ran.
  if (!video.getAttribute("src")) showError(words.videoMissing);
  else if (video.error) showFailure();
  else checkDuration();
  refresh();
  return { seek, refresh, currentShot: () => active };
}
