import type { KelvoDesktop } from "../../common/channels";
import type { HandInput, Surface, SurfaceFrame } from "../../common/records/browser";
import { copyUnderWay, isOwnWindow, writePicture } from "../shell/clipboard";
import { ignore } from "./context";

const LINE = 40;
/** A page that has begun to copy may never be done. */
const LONGEST_COPY_MS = 10_000;

const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) =>
  (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);

/** Shows a web page that runs elsewhere, and sends it what the user's hands do. */
export function createSurface(
  place: HTMLElement,
  surface: Surface,
  desktop: KelvoDesktop,
  resized: () => void = ignore,
) {
  const { browser } = desktop;
  const picture = document.createElement("canvas");
  // Only a text field gets an input method, and what is pasted.
  const keys = document.createElement("textarea");
  keys.setAttribute("aria-label", "网页");
  Object.assign(keys, { autocomplete: "off", spellcheck: false });
  place.prepend(picture, keys);
  let page = { width: 0, height: 0 };
  let isStale = false;
  let drawing: Promise<unknown> = Promise.resolve();

  /** What follows a copy or a cut waits until the selection has been read. */
  let copying: Promise<unknown> = Promise.resolve();
  /** While the clipboard is being written: what a paste brings then. */
  let held: { text?: string } | undefined;

  function copyNext(put: () => Promise<unknown>) {
    held ??= {};
    const own = copying.then(put).catch(ignore);
    copying = own;
    keys.dataset.holdsCopy = "";
    void copyUnderWay(own).then(() => {
      if (copying !== own) return;
      held = undefined;
      delete keys.dataset.holdsCopy;
    });
  }

  const send = (event: HandInput) => void copying.then(() => browser.input({ surface, event }));

  async function draw({ bytes, width, height }: SurfaceFrame) {
    const bitmap = await createImageBitmap(
      new Blob([bytes as Uint8Array<ArrayBuffer>], { type: "image/jpeg" }),
    );
    const isOther = isStale || page.width !== width || page.height !== height;
    page = { width, height };
    // While a page is resized, its old looks may come under its new size.
    isStale = Math.abs(bitmap.width * height - bitmap.height * width) > width + height;
    // Its size is the bitmap's; the style fits it into the place, from the upper left corner.
    Object.assign(picture, { width: bitmap.width, height: bitmap.height, hidden: false });
    picture.getContext("bitmaprenderer")!.transferFromImageBitmap(bitmap);
    if (isOther) resized();
  }
  browser.onFrame((frame) => {
    if (frame.surface !== surface) return;
    drawing = drawing
      .then(() => draw(frame))
      .catch(ignore)
      .then(() => browser.input({ surface, event: { type: "drawn" } }));
  });

  browser.onPointer((pointer) => {
    // A picture of the site's own is not fetched for it; what stands behind that is a plain name.
    if (pointer.surface === surface) picture.style.cursor = pointer.cursor.split(",").at(-1)!.trim();
  });

  /** A window has a least size, so the page may be larger than its place. */
  function pointOf(event: MouseEvent) {
    const box = picture.getBoundingClientRect();
    const scale = Math.min(box.width / page.width, box.height / page.height);
    const [x, y] = [(event.clientX - box.left) / scale, (event.clientY - box.top) / scale];
    return { x, y, modifiers: modifiersOf(event) };
  }

  const mouse = (action: "move" | "down" | "up") => (event: MouseEvent) => {
    const { button, buttons, detail } = event;
    send({ type: "mouse", action, ...pointOf(event), button, buttons, clicks: detail || 1 });
  };
  // A drag goes on when the pointer leaves.
  picture.addEventListener("pointerdown", (event) => picture.setPointerCapture(event.pointerId));
  picture.addEventListener("mousedown", (event) => {
    event.preventDefault();
    // The input method shows its candidates where this field is.
    Object.assign(keys.style, { left: `${event.offsetX}px`, top: `${event.offsetY}px` });
    keys.focus({ preventScroll: true });
    mouse("down")(event);
  });
  picture.addEventListener("mouseup", (event) => {
    // The back button of a mouse is meant for the web page, not for this one.
    event.preventDefault();
    mouse("up")(event);
  });
  picture.addEventListener("mousemove", mouse("move"));
  picture.addEventListener("contextmenu", (event) => event.preventDefault());
  picture.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      const unit = [1, LINE, page.height][event.deltaMode];
      send({ type: "wheel", ...pointOf(event), deltaX: event.deltaX * unit, deltaY: event.deltaY * unit });
    },
    { passive: false },
  );

  const takesFiles = (event: DragEvent) => !picture.hidden && event.dataTransfer?.types.includes("Files");
  place.addEventListener("dragover", (event) => {
    if (!takesFiles(event)) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = "copy";
  });
  place.addEventListener("drop", (event) => {
    if (!takesFiles(event)) return;
    event.preventDefault();
    const { x, y } = pointOf(event);
    browser.drop({ surface, x, y, files: [...event.dataTransfer!.files].map(desktop.pathForFile) });
  });

  async function copy(text: string) {
    if (!text) return;
    if (held) held.text = text;
    const write = () => desktop.clipboard.write({ text });
    // The canvas reads the program's clipboard, which a browser's tab does not write to.
    await navigator.clipboard.writeText(text).then(isOwnWindow() ? ignore : write, write);
  }
  const copySelection = () => browser.selection({ surface }).then(copy);
  // What follows, a paste perhaps, waits for it, too.
  let arrived: () => void = ignore;
  browser.onCopied(({ surface: from, copying: begins, copied = "", copiedPicture: picture }) => {
    if (from !== surface) return;
    if (begins) {
      const arrival = new Promise<void>((resolve) => {
        arrived = resolve;
        setTimeout(resolve, LONGEST_COPY_MS);
      });
      return void copyUnderWay(arrival);
    }
    copyNext(async () => {
      if (!picture) return copy(copied);
      if (held) held.text = "";
      await writePicture(picture, async () => (await fetch(picture)).blob());
    });
    void copying.then(arrived);
  });

  const key = (action: "down" | "up") => (event: KeyboardEvent) => {
    const { key, code, keyCode } = event;
    if (event.isComposing || keyCode === 229 || key === "Dead") return;
    const letter = event.ctrlKey || event.metaKey ? key.toLowerCase() : "";
    // The paste event that follows carries the text.
    if (letter === "v" || (key === "Insert" && event.shiftKey)) return;
    event.preventDefault();
    if (action === "down" && (letter === "c" || letter === "x")) copyNext(copySelection);
    send({ type: "key", action, key, code, keyCode, modifiers: modifiersOf(event) });
  };
  keys.addEventListener("keydown", key("down"));
  keys.addEventListener("keyup", key("up"));
  keys.addEventListener("compositionupdate", ({ data }) => send({ type: "compose", text: data }));
  keys.addEventListener("compositionend", ({ data }) => {
    send({ type: data ? "text" : "compose", text: data });
    keys.value = "";
  });
  keys.addEventListener("paste", (event) => {
    const now = held;
    if (!now) return;
    // The clipboard still has what was copied before, or nothing.
    event.preventDefault();
    const before = event.clipboardData?.getData("text/plain") ?? "";
    void copying.then(() => {
      const text = now.text ?? before;
      if (text) void browser.input({ surface, event: { type: "text", text } });
    });
  });
  // Pasted text, and signs that an input method gives without composing.
  keys.addEventListener("input", (event) => {
    if ((event as InputEvent).isComposing || !keys.value) return;
    send({ type: "text", text: keys.value });
    keys.value = "";
  });

  function clear() {
    // Frames that came before belong to what was shown before.
    drawing = drawing.then(() => (picture.hidden = true));
    picture.style.cursor = "";
  }
  picture.hidden = true;
  return {
    clear,
    /** The page was drawn for a smaller place than it has by now. */
    isSmall: () =>
      !picture.hidden &&
      (isStale || page.width < place.clientWidth - 1 || page.height < place.clientHeight - 1),
    focus: () => keys.focus({ preventScroll: true }),
  };
}

/** Keys, pastes and drops in here are not meant for the canvas or the shell, which listen further out. */
export function keepInput(region: HTMLElement) {
  for (const type of ["keydown", "keyup", "paste", "wheel", "dblclick", "contextmenu"]) {
    region.addEventListener(type, (event) => event.stopPropagation(), { passive: true });
  }
  for (const type of ["dragenter", "dragover", "drop"]) {
    region.addEventListener(type, (event) => {
      event.stopPropagation();
      const { dataTransfer, defaultPrevented, target } = event as DragEvent;
      const isFile = dataTransfer?.types.includes("Files");
      // A field takes words as ever. What nobody takes would replace the program's own page.
      if (defaultPrevented || (!isFile && (target as Element).matches("input, textarea"))) return;
      event.preventDefault();
      if (dataTransfer) dataTransfer.dropEffect = "none";
    });
  }
}
