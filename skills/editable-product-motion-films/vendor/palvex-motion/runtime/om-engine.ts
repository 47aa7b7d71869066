// Runs in a film's page before its own scripts, and turns the page into a function of time.
import type { Engine, FilmWindow } from "./contract";
import { followLive, loadClip, showExactly } from "./media";

const film = window as FilmWindow;
/**
 * Without a config the runtime is strict, and preview leaves footage and sound paused.
 */
const { video, lenient = false } = film.__omConfig ?? {};
const failures: string[] = [];

// Nothing may run by itself: a short animation would be over, and forgotten, before the page has loaded.
const still = document.createElement("style");
still.textContent = "*, ::before, ::after { animation-play-state: paused !important }";
document.documentElement.append(still);
/**
 * The style above holds back only the animations of style sheets. Those that scripts make through
 * animate() are paused here, as they are made.
 */
const { animate } = Element.prototype;
Element.prototype.animate = function (...args) {
  const animation = animate.apply(this, args);
  animation.pause();
  return animation;
};

/**
 * A script error counts even when lenient; a file that does not load counts only when strict.
 * Media elements are left out because loadClip judges them itself.
 */
function noteFailure(event: Event) {
  if (event instanceof ErrorEvent) failures.push(event.message);
  const { target } = event;
  const isFile = target instanceof Element && !target.matches("audio, video, source");
  if (isFile && !lenient)
    failures.push(`cannot load ${target.getAttribute("src") ?? target.getAttribute("href")}`);
}

async function start(): Promise<Engine> {
  if (failures.length > 0) throw new Error(failures[0]);
  // Audio and video carry data-duration too, for their own stretch, so they must not be taken for
  // the root.
  const root = document.querySelector<HTMLElement>("[data-duration]:not(audio, video)");
  const duration = Number(root?.dataset.duration);
  if (!root || !(duration > 0 && Number.isFinite(duration))) {
    throw new Error("the film's root element needs data-duration, in seconds");
  }
  // parseInt also reads "1280px" as 1280; a missing or zero width becomes 1920.
  const width = Number.parseInt(root.dataset.width ?? "", 10) || 1920;
  const height = Number.parseInt(root.dataset.height ?? "", 10) || 1080;
  // Its style sheet may know another size. Before the animations, which may rest on it.
  Object.assign(root.style, { boxSizing: "border-box", width: `${width}px`, height: `${height}px` });
  // The list is taken once, so only animations that exist by now follow the film's time.
  const animations = document.getAnimations();
  for (const animation of animations) animation.pause();
  await document.fonts.ready;
  const elements = [...document.querySelectorAll<HTMLMediaElement>("audio, video")];
  const clips = (await Promise.all(elements.map((one) => loadClip(one, lenient)))).filter(
    (one) => one !== null,
  );

  function draw(t: number) {
    // Animations count in milliseconds: t = 2.5 sets 2500. Their delays thus run from the start of
    // the film.
    for (const animation of animations) animation.currentTime = t * 1000;
    film.omDraw?.(t);
  }
  return {
    duration: () => duration,
    setMuted(muted) {
      // loadClip has muted every element, so nothing is heard until this is called with false.
      // What the author muted stays muted even then.
      for (const clip of clips) clip.element.muted = muted || clip.silent;
    },
    preview(t, playing) {
      draw(t);
      for (const clip of clips) followLive(clip, t, playing && video === "live");
    },
    async seek(t) {
      // Footage first, then the drawing: omDraw runs when each clip already stands at its frame,
      // so it can copy a video's picture.
      await Promise.all(clips.map((clip) => showExactly(clip, t)));
      draw(t);
    },
    facts() {
      // An offset beyond the end of the file gives a length below zero: offset 5 in a file of 4
      // seconds gives -1.
      const heard = clips.filter((clip) => !clip.silent && clip.start < duration && clip.length > 0);
      return { width, height, duration, tracks: heard.map(({ element: _, silent: __, ...track }) => track) };
    },
  };
}

// Errors of loading do not bubble, so the listener must capture. It is added before the page's own
// scripts run, and so hears their errors too.
addEventListener("error", noteFailure, true);
addEventListener("load", async () => {
  try {
    // The engine is set before the ready flag, so whoever sees the flag finds the engine. A failed
    // start sets __omBootFailed instead.
    film.__omEngine = await start();
    film.__omReady = true;
  } catch (error) {
    film.__omBootFailed = error instanceof Error ? error.message : String(error);
  }
});
