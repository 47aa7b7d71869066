// The form that a couple fills in, and the text card made of their answers.
import { byId, element, stored } from "../../_shared/elements";
import { FORM, type Question } from "./form";
import { LANG, tr, translateStatic } from "./language";

const ANSWERS_KEY = "wedding_story_card";
const form = byId<HTMLFormElement>("story");
/**
 * Serves textareas too, of which only members shared with inputs are used.
 */
const field = byId<HTMLInputElement>;
const listed = (texts: string[]) => texts.join(LANG === "en" ? ", " : "、");

/**
 * Writes the texts in Chinese; translateStatic changes them afterwards, once they are in the page.
 */
function renderQuestion({ id, label, options, other, hint = "", isLong }: Question): HTMLElement {
  if (!options)
    return element(
      "label",
      { className: "question" },
      label,
      element(isLong ? "textarea" : "input", { id, placeholder: hint }),
    );
  // Radios of a question share its id as their name, so the browser lets only one be chosen.
  const option = (text: string, own: string) =>
    element("label", {}, element("input", { type: "radio", name: id, id: own }), text);
  const group = element(
    "fieldset",
    {},
    element("legend", {}, label),
    ...options.map((text, i) => option(text, `${id}_${i}`)),
  );
  if (other) {
    const [text, optionId, textId] = other;
    // Typing a text selects its option; otherwise answerTo would pass over what was typed.
    const oninput = () => Object.assign(field(optionId), { checked: true });
    group.append(
      option(text, optionId),
      element("input", { id: textId, placeholder: "请写下来", ariaLabel: text, oninput }),
    );
  }
  return group;
}

/**
 * An empty string means unanswered, also when the option for an own text is chosen but nothing is
 * written. Listed options come back translated, typed text as it is.
 */
function answerTo({ id, options, other }: Question): string {
  if (!options) return field(id).value.trim();
  if (other && field(other[1]).checked) return field(other[2]).value.trim();
  return tr(options.find((_, i) => field(`${id}_${i}`).checked) ?? "");
}

/**
 * An act is settled by one answer and is otherwise named by its title; elsewhere only required
 * questions count. An untouched form gives seven entries: groom, bride and five acts.
 */
const missing = () =>
  FORM.flatMap(({ title, isAct, questions }) => {
    if (isAct) return questions.some(answerTo) ? [] : [title];
    return questions.filter((one) => one.isRequired && !answerTo(one)).map((one) => one.label);
  }).map(tr);

function cardText(): string {
  const sections = FORM.flatMap(({ title, questions }) => {
    const lines = questions.filter(answerTo).map((one) => `${tr(one.label)}：${answerTo(one)}`);
    return lines.length > 0 ? [`[${tr(title)}]`, ...lines].join("\n") : [];
  });
  return [
    tr("婚礼故事采集卡"),
    ...sections,
    `${tr("待补充")}：${listed(missing()) || tr("无，可以复制")}`,
  ].join("\n\n");
}

const fields = () => [...form.querySelectorAll<HTMLInputElement>("input, textarea")];
/**
 * A radio's value doesn't change when it is picked, so its checked state is what gets stored.
 */
const kept = ({ type }: HTMLInputElement) => (type === "radio" ? "checked" : "value");

function restore() {
  try {
    const answers = JSON.parse(stored.get(ANSWERS_KEY) ?? "{}");
    for (const one of fields()) if (one.id in answers) Object.assign(one, { [kept(one)]: answers[one.id] });
  } catch {
    // Damaged answers: the form starts empty.
  }
}

/**
 * Hides the box for copying by hand, whose text may no longer match the answers.
 */
function showCard() {
  byId("cardBody").textContent = cardText();
  byId("copyFallback").hidden = true;
}

let toastTimer = 0;
function toast(textContent: string) {
  const shown = Object.assign(byId("toast"), { textContent, hidden: false });
  // Without this, the timer of an earlier message would hide the new one before its 5 seconds are
  // over.
  clearTimeout(toastTimer);
  toastTimer = window.setTimeout(() => Object.assign(shown, { hidden: true }), 5000);
}

async function copyCard() {
  if (missing().length > 0) return toast(`${tr("请先补全：")} ${listed(missing())}`);
  try {
    await navigator.clipboard.writeText(cardText());
    toast(tr("已复制，发给我们就好"));
  } catch {
    // The box must be visible before it can take the focus and have its text selected.
    const box = Object.assign(field("copyFallback"), { value: cardText(), hidden: false });
    box.focus();
    box.select();
    toast(tr("没能自动复制，请在下面的框里手动复制"));
  }
}

// The order matters: translating and restoring need the questions in the page, and the first card
// needs the restored answers.
form.append(
  ...FORM.map(({ title, questions }) =>
    element("section", {}, element("h2", {}, title), ...questions.map(renderQuestion)),
  ),
);
translateStatic();
restore();
showCard();
// Input events bubble, so this runs after a text's own handler has selected its option, and both
// are stored together.
form.oninput = () => {
  stored.set(
    ANSWERS_KEY,
    JSON.stringify(Object.fromEntries(fields().map((one) => [one.id, one[kept(one)]]))),
  );
  showCard();
};
byId("btnCopy").onclick = copyCard;
