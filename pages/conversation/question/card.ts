/*
 * Draws a question as an element and turns what the user does in it into one string for
 * `around.submit`. `answerForm` decides the shape: an open question gets its slider, its options
 * and a text field, while an answered one shrinks to a single line unless its form is words. The
 * listeners sit on the card and recognise a button by its data attributes, so the markup functions
 * only have to mark their buttons. Nothing here marks the question as answered; the caller does
 * that and draws a new card.
 */
import { type AnswerForm, answerForm } from "../../../common/questions";
import type { QuestionOption } from "../../../common/records/agent";
import { escapeHtml } from "../../markup";
import { countdownBadgeHtml, countdownPlace } from "../choice/countdown";
import {
  chatChoiceFields,
  choicePad,
  fieldRows,
  isChoiceActionOption,
  optionBadge,
  optionName,
} from "../choice/options";
import { sliderMarkupInner, syncChoiceSliderBox } from "../choice/slider";
import type { QuestionEntry } from "../records";
import { UNANSWERED } from "./over";

/**
 * Further fields of an option are left out without a sign.
 */
const FIELDS = 4;
const description = ({ description: text }: QuestionOption) =>
  text ? `<small>${escapeHtml(text)}</small>` : "";
/**
 * The label is the answer, not the id. The browser undoes the escaping, so `dataset.answer` gives
 * the label back as it was written.
 */
const answers = ({ label }: QuestionOption) => `type="button" data-answer="${escapeHtml(label)}"`;

/** An outline to be read before it is taken; the canvas has the room for it. */
function outline(option: QuestionOption): string {
  const fields = chatChoiceFields(option).slice(0, FIELDS);
  return (
    `<details class="choice-card"><summary><strong>${optionName(option)}</strong>${optionBadge(option)}</summary>` +
    `${description(option)}<dl>${fieldRows(fields)}</dl>` +
    `<button class="button primary small" ${answers(option)}>采用这条大纲</button></details>`
  );
}

/**
 * The whole row is one button, so its fields are joined into a line of text instead of the list an
 * outline has.
 */
function row(option: QuestionOption, number: number): string {
  const fields = chatChoiceFields(option).slice(0, FIELDS);
  const line = fields.map(({ label, value }) => `${label} ${value}`).join(" ｜ ");
  return (
    `<button class="choice-option" ${answers(option)}><i>${choicePad(number)}</i>` +
    `<span><strong>${optionName(option)}</strong>${optionBadge(option)}${description(option)}` +
    `${line ? `<small>${escapeHtml(line)}</small>` : ""}</span></button>`
  );
}

/**
 * Buttons gather below the rows, wherever they stood among the options. Numbers count the entries
 * above only: of a described, a bare and another described option, the last is 02, not 03.
 */
function optionsMarkup(options: QuestionOption[], onCanvas: boolean): string {
  const rows: string[] = [];
  const actions: string[] = [];
  for (const option of options) {
    const hasFields = chatChoiceFields(option).length > 0;
    if ((!hasFields && !option.description) || isChoiceActionOption(option, options.length)) {
      actions.push(`<button class="button small" ${answers(option)}>${optionName(option)}</button>`);
    } else rows.push(onCanvas && hasFields ? outline(option) : row(option, rows.length + 1));
  }
  return (
    (rows.length > 0 ? `<div class="choice-options">${rows.join("")}</div>` : "") +
    (actions.length > 0 ? `<div class="chat-question-actions">${actions.join("")}</div>` : "")
  );
}

/** What answers the question beside its options. */
function ownMarkup(form: AnswerForm): string {
  switch (form.kind) {
    case "slider":
      return sliderMarkupInner(form.slider);
    case "options":
    case "words":
      return "";
  }
}

/**
 * Several selected labels are joined into one text. `UNANSWERED` gets no lead, since nobody gave
 * it as an answer.
 */
function recordLine({ answer, autoSelected }: QuestionEntry): string {
  const text = Array.isArray(answer) ? answer.join("、") : (answer ?? "");
  const lead = autoSelected ? "已自动选择（推荐）：" : "已回答：";
  return `<p class="chat-question-answer">${text === UNANSWERED ? "" : lead}${escapeHtml(text)}</p>`;
}

export interface QuestionCardOptions {
  onCanvas?: boolean;
  /** What was typed before the conversation was drawn anew. */
  draft?: string;
  /**
   * Gets the text untrimmed at every input, whereas `submit` gets it trimmed from the field.
   */
  keepDraft(text: string): void;
  submit(answer: string): void;
}

/** A question of the agent as it stands in the conversation. */
export function questionCard(item: QuestionEntry, around: QuestionCardOptions): HTMLElement {
  const options = Array.isArray(item.options) ? item.options : [];
  const form = answerForm(item);
  // An answered question in words keeps its heading and text above the answer; the other forms
  // keep the answer line alone.
  const isRecordOnly = Boolean(item.answered) && form.kind !== "words";
  const card = document.createElement("div");
  card.className = `chat-question${item.answered ? " is-answered" : ""}${isRecordOnly ? " is-record" : ""}`;
  if (isRecordOnly) {
    card.innerHTML = recordLine(item);
    return card;
  }

  const header = item.header || "确认一下";
  card.setAttribute("role", "group");
  card.setAttribute("aria-label", header);
  const placeholder = options.length > 0 ? "或者直接补充你的要求…" : "输入你的答复…";
  const custom = `<form class="chat-question-custom"><input class="input" type="text" autocomplete="off" aria-label="你的答复" placeholder="${placeholder}" value="${escapeHtml(around.draft)}" /><button class="button" type="submit">回答</button></form>`;
  // A function, so that the controls are built only for a question that is still open.
  const controls = () =>
    ownMarkup(form) +
    optionsMarkup(options, around.onCanvas === true) +
    (item.allowCustom === false ? "" : custom);
  card.innerHTML =
    `<div class="chat-question-head"><i></i><span>${escapeHtml(header)}</span>${item.answered ? "" : countdownBadgeHtml(item) || countdownPlace(item)}</div>` +
    `<p class="chat-question-text">${escapeHtml(item.question)}</p>` +
    (item.answered ? recordLine(item) : controls());

  const box = card.querySelector("[data-choice-slider]");
  const slide = (value: unknown) => {
    const now = syncChoiceSliderBox(box, value);
    // The form keeps the chosen value, so that a redraw in between does not throw the slider back
    // to where it began.
    if (form.kind === "slider" && now) form.slider.value = now.val;
    return now;
  };
  // The submit button of the text field carries none of these attributes and is left to the form's
  // own event. The comparison with `undefined` lets even an empty label count as an answer.
  card.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>("button");
    if (!button) return;
    const { answer, choiceSliderPreset, choiceSliderConfirm } = button.dataset;
    if (answer !== undefined) around.submit(answer);
    else if (choiceSliderPreset !== undefined) slide(choiceSliderPreset);
    else if (choiceSliderConfirm !== undefined)
      around.submit(slide(box!.querySelector("input")!.value)!.answer);
  });
  card.addEventListener("input", ({ target }) => {
    const { type, value } = target as HTMLInputElement;
    // Slider and text field share this listener; a slider's value must not end up as the draft.
    if (type === "range") slide(value);
    else around.keepDraft(value);
  });
  card.querySelector("form")?.addEventListener("submit", (event) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const text = (event.target as HTMLFormElement).querySelector("input")!.value.trim();
    if (text) around.submit(text);
  });
  return card;
}
