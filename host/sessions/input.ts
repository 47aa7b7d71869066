import type { Send } from "./commands";
import type { PageInput } from "./types";

const BUTTONS = ["left", "middle", "right", "back", "forward"];
const MOUSE = { move: "mouseMoved", down: "mousePressed", up: "mouseReleased" };
const [ALT, CONTROL, META, SHIFT] = [1, 2, 4, 8];

/** On macOS these keys belong to the menu, which a page without a window does not have. */
const MENU_COMMANDS: Record<string, string> = { a: "selectAll", x: "cut", z: "undo", Z: "redo" };

function keyCommand({ action, key, code, keyCode, modifiers = 0 }: Extract<PageInput, { type: "key" }>) {
  // Control with Alt is how some keyboards reach their third signs.
  const isShortcut = (modifiers & META) > 0 || (modifiers & (CONTROL | ALT)) === CONTROL;
  const sign = key === "Enter" ? "\r" : [...key].length === 1 ? key : "";
  const text = action === "down" && !isShortcut ? sign : "";
  const command = modifiers & META && MENU_COMMANDS[modifiers & SHIFT ? key.toUpperCase() : key];
  return {
    type: action === "up" ? "keyUp" : text ? "keyDown" : "rawKeyDown",
    key,
    code,
    modifiers,
    text,
    windowsVirtualKeyCode: keyCode,
    commands: action === "down" && command ? [command] : [],
  };
}

function commandOf(event: PageInput): [method: string, params: object] {
  switch (event.type) {
    case "mouse": {
      const { action, x, y, buttons = 0, modifiers, clicks = 1 } = event;
      const held = buttons & 1 ? "left" : "none";
      const button = action === "move" ? held : BUTTONS[event.button ?? 0];
      const clickCount = action === "move" ? 0 : clicks;
      return [
        "Input.dispatchMouseEvent",
        { type: MOUSE[action], x, y, button, buttons, clickCount, modifiers },
      ];
    }
    case "wheel": {
      const { x, y, deltaX, deltaY, modifiers } = event;
      return ["Input.dispatchMouseEvent", { type: "mouseWheel", x, y, deltaX, deltaY, modifiers }];
    }
    case "key":
      return ["Input.dispatchKeyEvent", keyCommand(event)];
    case "compose": {
      const { text } = event;
      return ["Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length }];
    }
    case "text":
      return ["Input.insertText", { text: event.text }];
  }
}

/** What two events that still wait come to; undefined when each must arrive by itself. */
function merged(first: PageInput, second: PageInput): PageInput | undefined {
  if (first.type === "wheel" && second.type === "wheel") {
    return { ...second, deltaX: first.deltaX + second.deltaX, deltaY: first.deltaY + second.deltaY };
  }
  const moves = [first, second].every((event) => event.type === "mouse" && event.action === "move");
  return moves ? second : undefined;
}

/** One event after the other: the browser lets a key overtake the click that should give it its place. */
export function createInput(send: Send): (event: PageInput) => Promise<void> {
  let last: Promise<unknown> = Promise.resolve();
  let waiting: { event: PageInput; sent: Promise<void> } | undefined;

  return (event) => {
    const both = waiting && merged(waiting.event, event);
    if (waiting && both) {
      waiting.event = both;
      return waiting.sent;
    }
    const entry = {
      event,
      sent: last.then(async (): Promise<void> => {
        if (waiting === entry) waiting = undefined;
        await send(...commandOf(entry.event));
      }),
    };
    waiting = entry;
    last = entry.sent.catch(() => undefined);
    return entry.sent;
  };
}
