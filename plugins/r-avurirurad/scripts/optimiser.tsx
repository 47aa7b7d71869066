/*
 * Has the story rewritten by a language model and puts the result back into the story. A single
 * click leads through runOptimize to optimizeStory, which sends the text with up to four reference
 * pictures. The answer is typed into the text field where possible and otherwise written to the
 * store. A double click opens the menu of models, and the choice is kept in local storage.
 */
import { type MouseEvent, useRef, useState } from "react";
import { brandMark } from "../../../common/brand-marks";
import { OPTIMIZE_MODEL_CHAIN, OPTIMIZE_MODELS } from "../../../common/models/catalogue";
import { cutTo, reasonOf } from "../../../common/values";
import { loadPicture } from "../../sdk/pictures";
import { Button, useMenu } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { STORY_MAX } from "./grid";
import type { Studio } from "./studio";
import type { Texts } from "./texts";

const NSB_OPTIMIZE_STORE = "nsb-optimize-model";
const SHORT_NAMES: Record<string, string> = {
  gemini: "Gemini",
  claude: "Opus 5.5",
  grok: "Grok 4.7",
  openai: "GPT-6.2",
};
/** A second click may still come. */
const SINGLE_CLICK_MS = 220;
const VISION_SIDE = 1280;

/**
 * An id that is missing or no longer on the list falls back to the first model.
 */
const nsbOptimizeModelOf = (id?: string) =>
  OPTIMIZE_MODELS.find((model) => model.id === id) ?? OPTIMIZE_MODELS[0];

/** Without local storage the choice lasts as long as the page. */
function withStorage<Result>(work: (storage: Storage) => Result) {
  try {
    // Reading localStorage can itself throw where storage is blocked, so it stands inside the try.
    return work(localStorage);
  } catch {
    return undefined;
  }
}

/** An address that the host can read; empty for a picture that cannot be read. */
async function nsbVisionSource(address: string): Promise<string> {
  // Addresses of these kinds are passed on as they are; others are redrawn here and sent as a data
  // URL.
  if (/^(?:https|kelvo-media|kelvo-gallery):/i.test(address)) return address;
  const image = await loadPicture(address).catch(() => undefined);
  if (!image) return "";
  // Never enlarges, and the inner 1 prevents a division by zero. A picture of 2560 × 1440 gets a
  // scale of 0.5 and becomes 1280 × 720.
  const scale = Math.min(1, VISION_SIDE / Math.max(1, image.naturalWidth, image.naturalHeight));
  const [width, height] = [image.naturalWidth, image.naturalHeight].map((side) =>
    Math.max(1, Math.round(side * scale)),
  );
  const surface = Object.assign(document.createElement("canvas"), { width, height });
  surface.getContext("2d")?.drawImage(image, 0, 0, width, height);
  return surface.toDataURL("image/jpeg", 0.86);
}

/** Where the user is at hand it is written as if typed, so that the browser can take it back. */
function typeStory(story: string): boolean {
  const field = document.querySelector("textarea");
  // Focus is not taken from another window or from an input in which the user may be typing.
  const isFree = document.hasFocus() && !(document.activeElement instanceof HTMLInputElement);
  if (!field || !isFree) return false;
  field.focus();
  // With everything selected, the inserted text replaces the whole story.
  field.select();
  // False when the browser refuses the command; the caller then writes to the store instead.
  return document.execCommand("insertText", false, story);
}

async function optimizeStory(studio: Studio, model: string) {
  const { sdk, store } = studio;
  const { story, grid, references } = store.get();
  const seen = await Promise.all(
    references.slice(0, 4).map(async ({ url }, index) => ({
      src: await nsbVisionSource(url),
      kind: "image",
      label: `图${index + 1}`,
    })),
  );
  // Labels were given before unreadable pictures are filtered out, so the third stays 图3 even if
  // the second is missing. The chosen model heads the chain, and the Set drops its repetition
  // further on.
  const { text } = await sdk.prompt.optimize({
    text: story.trim(),
    ratio: grid.cell_ratio,
    chain: [...new Set([model, ...OPTIMIZE_MODEL_CHAIN])],
    references: seen.filter(({ src }) => src),
  });
  const rewritten = cutTo(text.trim(), STORY_MAX);
  if (!rewritten) return sdk.ui.notify("优化没有返回内容，稍后再试", "warning");
  if (typeStory(rewritten)) return;
  // This cannot be taken back, so what was written meanwhile stays above it.
  const now = store.get().story;
  // The answer replaces the story only if that is unchanged since the request or has been emptied.
  store.set({ story: now === story || !now.trim() ? rewritten : `${now.trim()}\n\n${rewritten}` });
}

const Mark = ({ mark }: { mark: string }) => (
  <span className="mark" ref={(element) => void (element && (element.innerHTML = brandMark(mark)))} />
);

/** A click has the story rewritten; a double click chooses by which model. */
export function OptimizeButton({ studio, t }: { studio: Studio; t: Texts }) {
  // Given as a function, so storage is read only for the first drawing.
  const [model, setModel] = useState(() =>
    nsbOptimizeModelOf(withStorage((kept) => kept.getItem(NSB_OPTIMIZE_STORE)?.trim())),
  );
  const [isOpen, setOpen, anchor] = useMenu();
  const [isBusy, setBusy] = useState(false);
  // Kept in a ref because it must last from one click to the next without causing a redraw.
  const gesture = useRef({ timer: 0, menuWasOpen: false }).current;

  async function runOptimize() {
    const { story, isSubmitting } = studio.store.get();
    if (!story.trim() || isSubmitting || isBusy) return;
    setBusy(true);
    // The error is caught here, so that the busy mark is removed after a failure as well.
    await optimizeStory(studio, model.id).catch((error) =>
      studio.sdk.ui.notify(`优化失败：${reasonOf(error)}`, "error"),
    );
    setBusy(false);
  }
  // The first click starts the timer; a second one within it cancels the rewriting and sets the
  // menu opposite to how it was before the pair. An open menu is closed by the first click and so
  // stays closed at the second.
  function click({ detail }: MouseEvent) {
    clearTimeout(gesture.timer);
    if (detail > 1) return setOpen(!gesture.menuWasOpen);
    gesture.menuWasOpen = isOpen;
    if (isOpen) setOpen(false);
    else gesture.timer = window.setTimeout(runOptimize, SINGLE_CLICK_MS);
  }
  function pickOptimizeModel(id: string) {
    setModel(nsbOptimizeModelOf(id));
    // If storage refuses, the choice still holds in the component's state.
    withStorage((kept) => kept.setItem(NSB_OPTIMIZE_STORE, id));
    setOpen(false);
  }

  return (
    <div className="anchor" ref={anchor}>
      <Button className="button" title={t.optimizeTip} aria-busy={isBusy} onClick={click}>
        {isBusy ? <Glyph name="spinner" size={18} /> : <Mark mark={model.mark} />}
        {t.optimize}
      </Button>
      {isOpen && (
        <div className="menu is-above is-right optimisers" role="menu">
          {OPTIMIZE_MODELS.map(({ id, name, mark }) => (
            <Button
              key={id}
              role="menuitemradio"
              aria-checked={id === model.id}
              title={name}
              onClick={() => pickOptimizeModel(id)}
            >
              <Mark mark={mark} />
              <span className="grow">{SHORT_NAMES[mark]}</span>
              {id === model.id && "✓"}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}
