// The list of shots with its filters, its search and its two views.
import { castName, type ShotRecord, subjectsOf, textOf } from "../../study/document";
import { esc } from "../../study/markup";
import { shotCard } from "./cards";
import { byId, config, doc, label, namesOf, SHOTS, secondsOf, words } from "./data";

function press(button: Element, isPressed: boolean) {
  button.classList.toggle("active", isPressed);
  button.setAttribute("aria-pressed", String(isPressed));
}

const searchedText = (shot: ShotRecord) =>
  [
    shot.id,
    shot.frame,
    shot.audio,
    shot.onscreenText,
    label("sizes", shot.size),
    label("cats", shot.category),
    label("cams", shot.camera),
    ...namesOf(shot),
  ]
    .join(" ")
    .toLowerCase();

/**
 * Rendering replaces the card elements, so onDrawn must run after it: the player would otherwise
 * go on marking cards that have left the page.
 */
export function createLibrary(onDrawn: () => void) {
  const search = byId<HTMLInputElement>("search");
  const sort = byId<HTMLSelectElement>("sort");
  // The categories that have a filter of their own. "other" shows the shots whose category is none
  // of these.
  const named = config.filters.map(([key]) => key).filter((key) => key !== "all" && key !== "other");
  let category = "all";
  let member = "";

  function isVisible(shot: ShotRecord): boolean {
    const own = textOf(shot.category);
    // All three conditions must hold. An empty search passes each shot, because every string
    // includes the empty one.
    return (
      (category === "all" || (category === "other" ? !named.includes(own) : own === category)) &&
      (!member || subjectsOf(shot).includes(member)) &&
      searchedText(shot).includes(search.value.trim().toLowerCase())
    );
  }

  function renderCards() {
    // A sort value other than these two gives 0, and the stable sort then keeps film order. With
    // "longest", shots of 3 and 8 seconds compare as -1 * (3 - 8) = 5, which puts the longer
    // first.
    const direction = { longest: -1, shortest: 1 }[sort.value] ?? 0;
    // filter returns a new array, so sorting it leaves SHOTS as it was.
    const visible = SHOTS.filter(isVisible).sort(
      (one, other) => direction * (secondsOf(one) - secondsOf(other)),
    );
    byId("cards").innerHTML = visible.map(shotCard).join("");
    byId("empty").hidden = visible.length > 0;
    const whose = member ? `${castName(doc, member)} · ` : "";
    byId("result-count").textContent =
      `${whose}${words.showing} ${visible.length} / ${SHOTS.length} ${words.unitShot}`;
    for (const button of byId("filters").querySelectorAll("button"))
      press(button, button.dataset.category === category);
    onDrawn();
  }

  /** With a member, only the shots that show them. */
  function resetFilters(only = "") {
    // Setting a field's value from code fires no input or change event, so the cards have to be
    // rendered explicitly.
    [category, member, search.value, sort.value] = ["all", only, "", "timeline"];
    renderCards();
  }

  function setLayout(isList: boolean) {
    byId("list-head").hidden = !isList;
    byId("cards").classList.toggle("list", isList);
    press(byId("list-view"), isList);
    press(byId("grid-view"), !isList);
  }

  byId("filters").innerHTML = config.filters
    .map(([key, name]) => `<button data-category="${esc(key)}">${esc(name)}</button>`)
    .join("");
  for (const button of byId("filters").querySelectorAll("button")) {
    button.onclick = () => {
      // Choosing a category drops the cast member but keeps the search and the sort order.
      [category, member] = [button.dataset.category!, ""];
      renderCards();
    };
  }
  search.oninput = renderCards;
  sort.onchange = renderCards;
  // The arrow function keeps the click event from arriving as the member to show.
  byId("reset").onclick = () => resetFilters();
  byId("grid-view").onclick = () => setLayout(false);
  byId("list-view").onclick = () => setLayout(true);
  return { renderCards, resetFilters };
}
