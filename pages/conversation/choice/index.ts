/*
 * Wires the question panel to the page: clicks, slider and search input, and the number keys all
 * end in the shell's pending question. Listeners sit on the area and the document rather than on
 * single buttons, so they go on working when the panel is redrawn. The entry is read anew at each
 * event.
 */
import type { Shell } from "../../shell/shell";
import { installChoiceDemo } from "./demo";
import { filterChatChoices, paintChatChoiceCarousel } from "./panel";
import { installPendingChoice } from "./pending";
import { syncChoiceSliderBox } from "./slider";

/** Whoever was typing when the panel took the place of the text box has not chosen yet. */
const TYPING_ENDS = 1500;

/** The question of the shown project, answered above the input with one press. */
export function installChoicePanel(shell: Shell): void {
  installPendingChoice(shell);
  installChoiceDemo(shell);
  const area = document.getElementById("chatSuggestion");

  function answerChatChoice(answer: string): void {
    void shell.submitAgentQuestion(shell.pendingChoice(), answer, shell.currentChatProject());
  }

  /** The question is still there, as a card of the conversation. */
  function putAside(): void {
    shell.setChoiceCollapsed("", true);
    shell.renderChatSession();
  }

  function writeOwnAnswer(): void {
    putAside();
    const fields = document.querySelectorAll<HTMLElement>("#chatMessages .chat-question-custom input");
    // The last input belongs to the lowest card in the conversation; without one, the ordinary
    // text box takes the focus.
    (fields[fields.length - 1] ?? document.getElementById("chatInput"))?.focus();
  }

  function slide(box: Element, value: unknown) {
    const { slider } = shell.pendingChoice() ?? {};
    const now = syncChoiceSliderBox(box, value);
    // Stored in the question itself, so that a redrawn panel starts from the value the user chose.
    if (slider && now) slider.value = now.val;
    return now;
  }

  area?.addEventListener("click", ({ target }) => {
    const entry = shell.pendingChoice();
    const button = (target as Element).closest<HTMLElement>(".choice-panel button");
    if (!entry || !button) return;
    const { choiceLabel, choiceJump, choiceSliderPreset } = button.dataset;
    const box = button.closest("[data-choice-slider]");
    // The order matters: inside a slider box, a button without a preset is taken as the
    // confirmation. A jump to "0" works because the dataset holds strings, and "0" is truthy.
    if (choiceLabel !== undefined) answerChatChoice(choiceLabel);
    else if (choiceJump) paintChatChoiceCarousel(area, entry, Number(choiceJump));
    else if (box && choiceSliderPreset) slide(box, choiceSliderPreset);
    else if (box) answerChatChoice(slide(box, box.querySelector("input")!.value)!.answer);
    else if (button.matches("[data-choice-custom-write]")) writeOwnAnswer();
    else if (button.matches("[data-choice-collapse]")) putAside();
  });

  area?.addEventListener("input", ({ target }) => {
    const field = target as HTMLInputElement;
    const entry = shell.pendingChoice();
    const box = field.closest("[data-choice-slider]");
    if (box) slide(box, field.value);
    else if (entry && field.matches("[data-choice-filter]")) filterChatChoices(area, entry, field.value);
  });

  let typedAt = 0;
  document.addEventListener("keydown", (event) => {
    const { key, ctrlKey, metaKey, altKey, target } = event;
    // Measured before typedAt moves on; otherwise a digit would count itself as typing and could
    // not answer.
    const sinceLast = Date.now() - typedAt;
    if (key.length === 1) typedAt = Date.now();
    if (!/^[1-9]$/.test(key) || ctrlKey || metaKey || altKey || event.defaultPrevented) return;
    // Comes after the time was noted, so typing in a field also delays the shortcut. The target
    // may be the document, which has no closest.
    if ((target as Element).closest?.("input, textarea, select, [contenteditable], [role='dialog']")) return;
    const isShown = shell.state.route === "canvas" && sinceLast > TYPING_ENDS;
    // Key 3 takes index 2; a number beyond the options finds nothing and is ignored.
    const option = area?.querySelectorAll<HTMLElement>("[data-choice-keys] .choice-option")[Number(key) - 1];
    if (!isShown || !option || !area?.checkVisibility()) return;
    event.preventDefault();
    // Goes through the click listener above, so key and mouse answer in the same way.
    option.click();
  });
}
