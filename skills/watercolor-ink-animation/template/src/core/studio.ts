import { LOOP } from "../timeline";
import { DUR } from "./clock";
import { drawFrame, makeFrameLayers } from "./frame";

/** Further [font, sample text] pairs that must be there before the first frame. */
export const EXTRA_FONTS: string[][] = [];
export let ready = false;

export function devUI() {
  const slider = document.getElementById("scrub") as HTMLInputElement;
  const label = document.getElementById("tt")!;
  let wanted: number | null = null;

  function show() {
    const t = wanted!;
    wanted = null;
    const began = performance.now();
    try {
      drawFrame(t).getContext("2d")!.getImageData(0, 0, 1, 1);
      label.textContent = `${t.toFixed(2)}s  ·  ${Math.round(performance.now() - began)} ms/frame`;
    } catch (error) {
      label.textContent = (error as Error).message;
      console.error(error);
    }
  }
  // Of the times asked for during a frame, only the latest is drawn.
  function request(t: number) {
    if (wanted === null) setTimeout(show);
    wanted = t;
  }

  const first = Number(new URLSearchParams(location.search).get("t")) || 0;
  slider.max = String(LOOP?.len ?? DUR);
  slider.value = String(first);
  slider.addEventListener("input", () => request(slider.valueAsNumber));
  slider.parentElement!.hidden = false;
  request(first);
}

export async function setup() {
  makeFrameLayers(document.getElementById("out") as HTMLCanvasElement);
  // Every face of the page, whatever the samples name: one that came later would change later frames.
  const faces: Promise<unknown>[] = [];
  document.fonts.forEach((face) => {
    faces.push(face.load().catch(() => console.error(`the font ${face.family} did not load`)));
  });
  await Promise.allSettled([
    ...faces,
    ...EXTRA_FONTS.map(([font, sample]) => document.fonts.load(font, sample)),
  ]);
  ready = true;
  if (!location.search.includes("render")) devUI();
}
