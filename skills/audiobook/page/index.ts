// The page on which a book's voices are chosen by ear.
import { byId, element, stored } from "../../_shared/elements";
import { type Card, type Choice, cardOf, choiceRow, renderVoiceCard, roleName } from "./card";
import type { PreviewData } from "./data";
import { say } from "./texts";

declare const PREVIEW_DATA: string | null;

const LANGUAGE_KEY = "audiobook_lang";
const DENSITIES = (["sparse", "medium", "dense"] as const).map((value): Choice => [value, value, "active"]);

const data: PreviewData = JSON.parse(PREVIEW_DATA ?? "{}");
const book = { pauseDensity: data.pauseDensity || "medium" };
const narrators = data.narrator ? [cardOf(data.narrator, "narrator")] : [];
const characters = (data.characters ?? []).map((item, index) => cardOf(item, "character", index));
const general = byId<HTMLTextAreaElement>("feedbackText");
const submit = byId<HTMLButtonElement>("btn-submit");
const languageButtons = document.querySelectorAll<HTMLButtonElement>("nav button");

const section = (icon: string, title: string, cards: Card[]) =>
  cards.length > 0
    ? [
        element(
          "section",
          {},
          element("h2", {}, element("i", {}, icon), title),
          ...cards.map(renderVoiceCard),
        ),
      ]
    : [];

function render() {
  byId("app").replaceChildren(
    element("h1", {}, `${data.bookName || say("audiobook")} — ${say("pageTitle")}`),
    element("p", {}, say("subtitle")),
    element("aside", { innerHTML: say("voiceTip") }),
    element(
      "article",
      {},
      element("h3", {}, say("globalSettings")),
      choiceRow("pause-group", book, "pauseDensity", DENSITIES),
    ),
    ...section("N", say("narratorVoice"), narrators),
    ...section("C", say("characterVoices").replace("{count}", String(characters.length)), characters),
  );
}

function showIn(language: string | null) {
  const shown = language === "zh" ? "zh" : "en";
  document.documentElement.lang = shown === "zh" ? "zh-CN" : "en";
  document.title = say("pageTitle");
  for (const button of languageButtons) button.classList.toggle("active", button.value === shown);
  general.placeholder = say("feedbackPlaceholder");
  submit.textContent = say("submit");
  render();
}

function setLang(language: string) {
  stored.set(LANGUAGE_KEY, language);
  showIn(language);
}

const collectSettings = () => ({
  ...book,
  narrator: narrators[0]?.chosen ?? null,
  characters: characters.map(({ item, chosen }) => ({
    name: item.name,
    label: item.label || item.name,
    ...chosen,
  })),
});

async function submitFeedback() {
  const notes = [...narrators, ...characters].flatMap((card) =>
    card.note.trim() ? `@${roleName(card)}: ${card.note.trim()}` : [],
  );
  const feedback = [...notes, general.value.trim()].filter(Boolean).join("\n") || "LGTM";
  submit.disabled = true;
  try {
    const body = JSON.stringify({ feedback, settings: collectSettings() });
    const reply = await fetch("/feedback", {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body,
    });
    if ((await reply.json()).ok !== true) return;
    document.body.replaceChildren(element("div", { id: "done" }, element("div", {}, "✅"), say("submitted")));
    setTimeout(() => window.close(), 1500);
  } catch (error) {
    alert(say("submitFailed") + (error as Error).message);
  } finally {
    submit.disabled = false;
  }
}

for (const button of languageButtons) button.onclick = () => setLang(button.value);
submit.onclick = submitFeedback;
showIn(data.lang || stored.get(LANGUAGE_KEY));
