// One role's card. All that the user chose lives in its record, so the page can be built anew in another language.
import { element } from "../../_shared/elements";
import type { VoiceItem } from "./data";
import { say, type TextKey } from "./texts";

/**
 * Builds the record that the rendering functions below read and change. `index` must differ
 * between characters, because the element ids are derived from it: index 2 gives "char_2", while
 * the narrator needs none.
 */
export function cardOf(item: VoiceItem, kind: "narrator" | "character", index = 0) {
  // With candidates a and b, a selected c falls back to a; with no candidates the choice is an
  // empty string.
  const candidates = item.candidates ?? [];
  // Only a voice that can be heard here may be sent.
  const preselected =
    (candidates.find((one) => one.voiceId === item.selectedVoiceId) ?? candidates[0])?.voiceId ?? "";
  const id = kind === "narrator" ? kind : `char_${index}`;
  return {
    id,
    kind,
    item,
    candidates,
    preselected,
    chosen: { voiceId: preselected, speed: "ok", volume: "ok" },
    note: "",
    isNoteOpen: false,
  };
}
export type Card = ReturnType<typeof cardOf>;

/**
 * A character without a name gets an empty heading, not the word "undefined".
 */
export const roleName = ({ kind, item }: Card) => (kind === "narrator" ? say("narrator") : (item.name ?? ""));

/**
 * `value` is what the record stores, `text` the key of its label, and `mark` the class its button
 * wears while chosen.
 */
export type Choice = [value: string, text: TextKey, mark: string];
const SPEEDS: Choice[] = [
  ["slower", "slowerPlease", "active-inc"],
  ["ok", "justRight", "active-ok"],
  ["faster", "fasterPlease", "active-dec"],
];
const VOLUMES: Choice[] = [
  ["quieter", "tooLoud", "active-inc"],
  ["ok", "goodVol", "active-ok"],
  ["louder", "tooQuiet", "active-dec"],
];

/** A labelled row of buttons that sets `state[field]`. */
export function choiceRow<Field extends TextKey>(
  id: string,
  state: Record<Field, string>,
  field: Field,
  choices: Choice[],
) {
  // `buttons` keeps the order of `choices`, which lets `choose` pair the two by index.
  const buttons = choices.map(([value, text]) =>
    element("button", { value, onclick: () => choose(value) }, say(text)),
  );
  function choose(value: string) {
    state[field] = value;
    // Every button is set anew, so the mark of the former choice goes away.
    for (const [i, [own, , mark]] of choices.entries()) buttons[i].className = own === value ? mark : "";
  }
  // Shows the stored choice at once; a rebuilt page therefore keeps what was picked earlier.
  choose(state[field]);
  return element(
    "div",
    { className: "row" },
    element("span", {}, say(field)),
    element("div", { id, className: "choices" }, ...buttons),
  );
}

function noteOf(card: Card) {
  const input = element("input", {
    id: `note-${card.id}`,
    placeholder: say("notePlaceholder"),
    value: card.note,
  });
  const area = element("div", { id: `note-area-${card.id}`, hidden: !card.isNoteOpen }, input);
  // Each keystroke goes into the record, since the input element itself is lost when the page is
  // rebuilt.
  input.oninput = () => {
    card.note = input.value;
  };
  // The open state is kept in the record too. Closing merely hides the field, and its text stays.
  function toggleNote() {
    card.isNoteOpen = !card.isNoteOpen;
    area.hidden = !card.isNoteOpen;
    if (card.isNoteOpen) input.focus();
  }
  return [element("button", { className: "note-toggle", onclick: toggleNote }, say("addNote")), area];
}

/**
 * Draws the card from its record and wires the controls to write back into it. `chosen` is the
 * record's own object, not a copy, so changes made here are seen by whoever holds the card.
 */
export function renderVoiceCard(card: Card): HTMLElement {
  const { id, kind, item, candidates, chosen } = card;
  const dot = element("i", { id: `dirty-${id}`, className: "dot" });
  const description = element("p", { id: `desc-${id}` });
  const player = element("audio", { id: `audio-${id}`, controls: true, preload: "metadata" });
  const voices = candidates.map(({ voiceId, voiceName }) =>
    element("option", { value: voiceId }, voiceName || voiceId),
  );
  const list = element(
    "select",
    { id: `select-${id}`, onchange: () => onVoiceChange(list.value) },
    ...voices,
  );

  // Serves both the first drawing and later changes by the user. Setting `list.value` from code
  // fires no change event, so this does not call itself again.
  function onVoiceChange(voiceId: string) {
    const candidate = candidates.find((one) => one.voiceId === voiceId);
    chosen.voiceId = voiceId;
    list.value = voiceId;
    // The dot shows only while the voice differs from the preselected one; going back to that
    // voice hides it again.
    dot.hidden = voiceId === card.preselected;
    description.textContent = candidate?.description ?? "";
    // Without a sample the player is emptied, or the last voice would pass for this one.
    if (candidate?.sampleUrl) player.src = candidate.sampleUrl;
    else player.removeAttribute("src");
    // Taking away `src` does not by itself unload the old sound; `load` makes the player reset.
    player.load();
  }
  // Fills in description, sample and dot for the stored voice, which after a rebuild may differ
  // from the preselected one.
  onVoiceChange(chosen.voiceId);

  return element(
    "article",
    {},
    element("h3", {}, roleName(card), element("small", { className: kind }, say(kind)), dot),
    item.description ? element("p", {}, item.description) : undefined,
    element("label", { className: "row" }, element("span", {}, say("voice")), list),
    description,
    element("blockquote", {}, item.sampleText),
    player,
    choiceRow(`speed-group-${id}`, chosen, "speed", SPEEDS),
    choiceRow(`vol-group-${id}`, chosen, "volume", VOLUMES),
    ...noteOf(card),
  );
}
