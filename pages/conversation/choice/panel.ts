/*
 * Builds the question panel as an HTML string and later changes its carousel in place.
 * chatChoicePanelHtml lets answerForm pick slider, options or plain words, sends main options to
 * the body and action options to the foot, and lets choiceLayout pick the look of the list.
 * carouselMarkup writes data-choice-jump and data-search on its chips, and the filter and the
 * painter read them back from the DOM. The painter splits the entry again, so it has to get the
 * same options that the panel was drawn from.
 */
import { answerForm } from "../../../common/questions";
import type { QuestionOption } from "../../../common/records/agent";
import { escapeHtml, icon } from "../../markup";
import type { QuestionEntry } from "../records";
import { type ChoiceLayout, choiceLayout } from "./layout";
import {
  chatChoiceFields,
  choiceOptionName,
  choicePad,
  fieldRows,
  optionBadge,
  optionName,
  splitChoiceOptions,
} from "./options";
import { sliderMarkupInner } from "./slider";

/**
 * An empty description counts as missing here, so the tooltip falls back to the option's name.
 */
const tip = (option: QuestionOption) => escapeHtml(option.description || choiceOptionName(option));
/** Pressed, it answers with the option's own text. */
const answers = ({ label }: QuestionOption) => `type="button" data-choice-label="${escapeHtml(label)}"`;
/**
 * A star sign in the label marks an option just as a badge does; the carousel's chips have no room
 * for the badge text and show " ★" instead.
 */
const isMarked = ({ badge: text, label }: QuestionOption) => Boolean(text) || /[✦★]/.test(label);

/**
 * Only the "rows" layout pads the number through choicePad and adds the "↵" hint; other layouts
 * show the bare number, counted from 1. No options give an empty string, so no empty box is left
 * in the panel.
 */
function listMarkup(options: QuestionOption[], layout: ChoiceLayout): string {
  const isRows = layout === "rows";
  const buttons = options.map((option, index) => {
    const text = option.description ? `<small>${escapeHtml(option.description)}</small>` : "";
    return (
      `<button class="choice-option" ${answers(option)} title="${tip(option)}"><i>${isRows ? choicePad(index + 1) : index + 1}</i>` +
      `<span><strong>${optionName(option)}</strong>${optionBadge(option)}${text}</span>${isRows ? "<kbd>↵</kbd>" : ""}</button>`
    );
  });
  return buttons.length > 0 ? `<div class="choice-options is-${layout}">${buttons.join("")}</div>` : "";
}

/** Cards to compare; one is open at a time. */
function wallMarkup(options: QuestionOption[]): string {
  // All cards share the name "choice-wall", and the browser keeps one details element of a name
  // open, so no script is needed to close the others.
  const cards = options.map((option, index) => {
    // The badge has said it already; the closed card has room for one line.
    const [hook, ...fields] = chatChoiceFields(option).filter(({ value }) => value !== option.badge);
    // The first remaining field becomes the line of the closed card. Without any field the
    // description takes that place, and the paragraph below is then left out so that the same text
    // isn't shown twice.
    const line = escapeHtml(hook ? hook.value : option.description);
    const text = hook && option.description ? `<p>${escapeHtml(option.description)}</p>` : "";
    return (
      `<details class="choice-card" name="choice-wall"><summary><span class="choice-card-top"><i>${choicePad(index + 1)}</i>${optionBadge(option)}</span>` +
      `<strong>${optionName(option)}</strong>${line ? `<small>${line}</small>` : ""}</summary>` +
      `${fields.length > 0 ? `<dl>${fieldRows(fields)}</dl>` : ""}${text}` +
      `<button class="button primary small" ${answers(option)}>采用这条 →</button></details>`
    );
  });
  return `<div class="choice-wall">${cards.join("")}</div>`;
}

/**
 * Used both for the first drawing and by paintChatChoiceCarousel, so the preview looks the same
 * whichever way it was filled.
 */
const previewMarkup = (option: QuestionOption) =>
  `<strong>${optionName(option)}</strong>${option.description ? `<p>${escapeHtml(option.description)}</p>` : ""}` +
  `<button class="button primary small" ${answers(option)}>选用该项 →</button>`;

/**
 * Needs at least one option, because the preview starts with options[0]; the first chip is drawn
 * as pressed to match it.
 */
function carouselMarkup(options: QuestionOption[]): string {
  const chips = options.map((option, index) => {
    // Lower case here and in filterChatChoices makes the search ignore case. The fallback to ""
    // keeps the word "undefined" out of the searchable text.
    const text = `${choiceOptionName(option)} ${option.description ?? ""}`.trim().toLowerCase();
    return `<button type="button" class="choice" data-choice-jump="${index}" data-search="${escapeHtml(text)}" aria-pressed="${index === 0}" title="${tip(option)}">${optionName(option)}${isMarked(option) ? " ★" : ""}</button>`;
  });
  return (
    `<input class="input" type="search" data-choice-filter aria-label="筛选选项" placeholder="筛选全部 ${options.length} 项…" autocomplete="off" />` +
    `<div class="choices" role="group" aria-label="全部选项">${chips.join("")}</div>` +
    `<div class="choice-preview" data-choice-preview>${previewMarkup(options[0])}</div>`
  );
}

/**
 * A count of 0 leaves the counter out; the caller passes 0 for forms that aren't a list. A header
 * of blanks falls back to the default title.
 */
function headMarkup({ header }: QuestionEntry, count: number): string {
  return (
    `<header class="choice-head"><i></i><strong>${escapeHtml(header?.trim() || "等你选一个")}</strong>` +
    `${count > 0 ? `<span data-choice-count>${count} 项</span>` : ""}<span class="choice-wait" data-choice-wait></span>` +
    `<button type="button" class="icon-button small" data-choice-collapse aria-label="收起选择面板" title="收起（对话里那张卡还能回答）">${icon("x")}</button></header>`
  );
}

function footMarkup({ allowCustom }: QuestionEntry, actions: QuestionOption[]): string {
  const buttons = actions.map(
    (option) =>
      `<button class="button quiet small" ${answers(option)} title="${escapeHtml(option.description || option.label)}">${icon("refresh")}${optionName(option)}</button>`,
  );
  // Only an explicit false takes away the button for free input; an entry that doesn't say gets
  // it.
  if (allowCustom !== false) {
    buttons.push(
      `<button type="button" class="button quiet small" data-choice-custom-write>${icon("pencil")}自行输入</button>`,
    );
  }
  return buttons.length > 0 ? `<footer class="choice-foot">${buttons.join("")}</footer>` : "";
}

/** A question of the agent above the input, in the form that suits its options. */
export function chatChoicePanelHtml(entry: QuestionEntry): string {
  const form = answerForm(entry);
  const { mainOptions, actionOptions } = splitChoiceOptions(entry.options);
  // The counter and the action buttons belong to the list form; a slider or a question in words
  // gets 0 and an empty list instead.
  const isList = form.kind === "options";
  const layout = choiceLayout(mainOptions, entry.header?.trim() ?? "");
  const body = (): string => {
    switch (form.kind) {
      case "slider":
        return sliderMarkupInner(form.slider);
      case "options":
        // Carousel and wall have markup of their own; any other layout goes to listMarkup, which
        // puts its name into the class.
        if (layout === "carousel") return carouselMarkup(mainOptions);
        return layout === "wall" ? wallMarkup(mainOptions) : listMarkup(mainOptions, layout);
      case "words":
        return "";
    }
  };
  return (
    `<div class="choice-panel" data-choice-keys tabindex="-1" role="group" aria-label="${escapeHtml(entry.header?.trim() || "等你选一个")}">${headMarkup(entry, isList ? mainOptions.length : 0)}` +
    `${entry.question?.trim() ? `<p class="choice-text">${escapeHtml(entry.question)}</p>` : ""}` +
    `${body()}${footMarkup(entry, isList ? actionOptions : [])}</div>`
  );
}

/** Shows another option of a long list; nothing else of the panel is drawn anew. */
export function paintChatChoiceCarousel(panel: Element, entry: QuestionEntry, position: number): void {
  // The position counts main options alone, as data-choice-jump does, so action options must be
  // split off before the lookup.
  const option = splitChoiceOptions(entry.options).mainOptions[position];
  const preview = panel.querySelector("[data-choice-preview]");
  // A position outside the list, or a panel drawn in another form, leaves everything as it was.
  if (!option || !preview) return;
  preview.innerHTML = previewMarkup(option);
  // The index is compared as a number because a data attribute is read back as text.
  for (const chip of panel.querySelectorAll<HTMLElement>("[data-choice-jump]")) {
    chip.setAttribute("aria-pressed", String(Number(chip.dataset.choiceJump) === position));
  }
}

/** Leaves the options that the typed word finds; the preview stays with one that can be seen. */
export function filterChatChoices(panel: Element, entry: QuestionEntry, typed: string): void {
  const keyword = typed.trim().toLowerCase();
  const chips = [...panel.querySelectorAll<HTMLElement>("[data-choice-jump]")];
  // An empty keyword is contained in every text, so clearing the field shows all chips again.
  for (const chip of chips) chip.hidden = !chip.dataset.search!.includes(keyword);
  const visible = chips.filter((chip) => !chip.hidden);
  const count = panel.querySelector("[data-choice-count]")!;
  // With 12 chips of which 3 match, this reads "3 / 12 项"; with an empty field it reads "12 项".
  count.textContent = keyword ? `${visible.length} / ${chips.length} 项` : `${chips.length} 项`;
  const isShown = visible.some((chip) => chip.getAttribute("aria-pressed") === "true");
  // If the pressed chip was filtered out, the first visible one is opened. When nothing matches,
  // the old preview stays, since there is no option to put in its place.
  if (visible.length > 0 && !isShown) {
    paintChatChoiceCarousel(panel, entry, Number(visible[0].dataset.choiceJump));
  }
}
