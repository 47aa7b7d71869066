import { escapeHtml } from "../../markup";
import type { Shell } from "../../shell/shell";
import { mediumOf } from "../../skills/media";
import type { SkillEntry } from "./catalogue";

const RESTING_MS = 1000;
const [WIDTH, GAP, EDGE] = [320, 14, 12];
/** The least room beside the picker in which a card is still worth reading. */
const LEAST_WIDTH = 260;

interface CardBox {
  left: number;
  top: number;
  width: number;
  maxHeight: number;
  isOverlay: boolean;
}

/** Left of the picker, else right of it, else over its corner. */
export function skillPreviewBox(
  picker: Pick<DOMRect, "left" | "right" | "top">,
  sidebarRight: number,
  [width, height]: [width: number, height: number],
): CardBox {
  const top = Math.max(EDGE, Math.min(picker.top, height - 180));
  const box = {
    left: picker.left - GAP - WIDTH,
    top,
    width: WIDTH,
    maxHeight: Math.max(160, height - top - EDGE),
  };
  if (box.left >= Math.max(EDGE, sidebarRight + 8)) return { ...box, isOverlay: false };
  const right = picker.right + GAP;
  const room = width - EDGE - right;
  if (room >= LEAST_WIDTH) return { ...box, left: right, width: Math.min(WIDTH, room), isOverlay: false };
  const over = Math.min(WIDTH, width - 2 * EDGE);
  const left = Math.max(EDGE, Math.min(picker.left + EDGE, width - over - EDGE));
  return { ...box, left, width: over, isOverlay: true };
}

/** The card that shows what a skill makes, once the user has looked at its row for a while. */
export function createSkillPreview(shell: Shell) {
  const { state } = shell;
  const popover = document.getElementById("composerPicker")!;
  let card: HTMLElement | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function draw({ id, name, summary, cover }: SkillEntry): HTMLElement {
    if (!card) {
      card = document.createElement("div");
      card.id = "skillPreviewCard";
      card.className = "skill-preview";
      document.body.append(card);
    }
    if (state.previewSkillId === id) return card;
    state.previewSkillId = id;
    const mark = escapeHtml([...(name || "S")].slice(0, 2).join(""));
    const { src = "", isFilm } = mediumOf(cover) ?? {};
    const picture = isFilm
      ? `<video src="${src}" muted loop playsinline autoplay></video>`
      : src && `<img src="${src}" alt="" />`;
    card.innerHTML =
      `<div class="skill-cover"><span>${mark}</span>${picture}<span class="skill-slash" aria-hidden="true">/</span></div>` +
      `<strong>${escapeHtml(name)}</strong><p>${escapeHtml(summary)}</p>`;
    const film = card.querySelector("video");
    // Until there is a picture, and when there is none to be had, the mark stays in sight.
    film?.addEventListener("loadeddata", () => film.classList.add("ready"));
    return card;
  }

  function show(skill: SkillEntry): void {
    if (popover.hidden || state.composerPicker !== "skill") return;
    const shown = draw(skill);
    const sidebar = document.querySelector(".sidebar")?.getBoundingClientRect().right ?? 0;
    const window_: [number, number] = [window.innerWidth, window.innerHeight];
    const { left, top, width, maxHeight, isOverlay } = skillPreviewBox(
      popover.getBoundingClientRect(),
      sidebar,
      window_,
    );
    shown.hidden = false;
    shown.classList.toggle("is-overlay", isOverlay);
    const pixels = { left, top, width, "max-height": maxHeight };
    for (const [name, value] of Object.entries(pixels))
      shown.style.setProperty(name, `${Math.round(value)}px`);
  }

  function hide(): void {
    clearTimeout(timer);
    state.previewSkillId = "";
    if (!card) return;
    card.hidden = true;
    card.replaceChildren();
  }

  return {
    hide,
    /** Shows the skill after a while, unless something else comes first. */
    schedule(skill: SkillEntry, after = RESTING_MS): void {
      hide();
      timer = setTimeout(() => show(skill), after);
    },
  };
}
