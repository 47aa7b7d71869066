import css from "./box.css";
import { chooserBox } from "./chooser";
import { element } from "./element";
import { ANSWER, ASK, type MessageQuestion, type Question, WITHDRAW } from "./questions";
import type { HostWire } from "./wire";

function messageBox(question: MessageQuestion, answer: (button: number) => void) {
  const buttons = question.buttons.map((text, index) => {
    const button = element("button", { type: "button", textContent: text });
    button.dataset.button = String(index);
    button.onclick = () => answer(index);
    if (index === question.defaultId) button.className = "primary";
    return button;
  });
  const box = element("dialog", { className: `message ${question.type}` });
  box.append(
    element("h2", { textContent: question.title || question.message }),
    ...(question.title ? [element("p", { textContent: question.message })] : []),
    element("p", { className: "detail", textContent: question.detail }),
    element("footer", {}, ...buttons),
  );
  box.setAttribute("aria-label", question.title || question.message);
  return { box, cancel: () => answer(question.cancelId), focus: () => buttons[question.defaultId]?.focus() };
}

/** Shows what the host asks, above everything else in the page and untouched by its styles. */
export function installBoxes(wire: HostWire) {
  const shown = new Map<string, { frame: HTMLElement; box: HTMLDialogElement }>();

  function show(id: string, question: Question) {
    const answer = (value: unknown) => wire.call(ANSWER, { id, answer: value });
    const { box, cancel, focus } =
      question.kind === "message" ? messageBox(question, answer) : chooserBox(wire, id, question, answer);
    box.addEventListener("cancel", (event) => {
      event.preventDefault();
      cancel();
    });
    const frame = document.createElement("host-box");
    if ("alone" in document.documentElement.dataset) {
      frame.className = "alone";
      document.title = question.title;
    }
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    const root = frame.attachShadow({ mode: "open" });
    root.adoptedStyleSheets = [sheet];
    root.append(box);
    // The page's own shortcuts stay quiet while it is asked.
    for (const type of ["keydown", "keyup", "keypress", "paste", "wheel"]) {
      frame.addEventListener(type, (event) => event.stopPropagation());
    }
    document.documentElement.append(frame);
    shown.set(id, { frame, box });
    box.showModal();
    focus();
  }

  const whenReady = (work: () => void) => {
    if (document.readyState === "loading")
      document.addEventListener("DOMContentLoaded", work, { once: true });
    else work();
  };
  const withdrawn = new Set<string>();
  wire.listen(ASK, ({ id, question }) =>
    whenReady(() => {
      if (!withdrawn.has(id) && !shown.has(id)) show(id, question);
    }),
  );
  wire.listen(WITHDRAW, ({ id }) => {
    withdrawn.add(id);
    const { frame, box } = shown.get(id) ?? {};
    // Only a box that is closed gives the focus back to where the user was.
    box?.close();
    frame?.remove();
    shown.delete(id);
  });
}
