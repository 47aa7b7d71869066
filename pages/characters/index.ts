/*
 * Runs the screen with the user's own people and the stock ones, and publishes its entry points on
 * window for other pages. Reading fills the two lists, and painting derives the tabs, both grids
 * and the empty notice from them together with the section and the search text. Dialogs for
 * import, choice and a single person share one context, whose changed callback reads the own list
 * again. Nothing is painted until the own list has been read once.
 */
import type { ListedPortrait } from "../../common/records/gallery";
import { asText, failureOf } from "../../common/values";
import { dataOf } from "../answer";
import { icon, repaint } from "../shell/markup";
import { type ChoosePerson, openChoice } from "./choice";
import { gridMarkup, matching, sectionTabs } from "./grid";
import { type NewPerson, openImport } from "./import";
import { openPerson } from "./person";
import { stockPeople } from "./stock";

export interface CharactersPage {
  show(): void;
  /** The hidden mode has opened or closed. */
  syncSafety(): void;
  importPortraitFromCanvas(picture: { src: string; title: string; width: number; height: number }): void;
  /** Lets the user choose somebody. */
  choosePerson(choice: ChoosePerson): void;
}

/** The screen of the user's own people. Absent when the page runs without the program. */
function startCharacters(): CharactersPage | undefined {
  const shell = window.replica;
  const gallery = window.kelvoDesktop?.characterGallery;
  if (!shell || !gallery) return undefined;
  const element = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
  const page = element("charactersPage");
  const search = element<HTMLInputElement>("characterSearch");
  const files = element<HTMLInputElement>("characterFiles");
  // Undefined means not read yet, which differs from an empty list: only the latter may show the
  // notice that there is nobody.
  let people: ListedPortrait[] | undefined;
  let stock: ListedPortrait[] = [];
  let section = "";

  function paint() {
    if (!people || page.hidden) return;
    const shown = matching(people, section, search.value);
    // Tabs count own and stock people together. With one own and two stock people in a section,
    // the tab says 3 while the upper grid shows 1.
    const everybody = [...people, ...stock];
    element("characterTools").hidden = everybody.length === 0;
    repaint(element("characterSections"), sectionTabs(everybody, section));
    repaint(element("characterGrid"), gridMarkup(shown, shell!.isNsfwUnlocked()));
    const stockShown = matching(stock, section, search.value);
    // Stock records are built without an adult mark, so there is nothing to cover and the flag can
    // be true.
    repaint(element("characterStock"), gridMarkup(stockShown, true));
    element("characterStockTitle").hidden = stockShown.length === 0;
    const empty = element("characterEmpty");
    empty.hidden = shown.length > 0;
    // The notice concerns the user's own people: either the filter hides them or there are none
    // yet. Stock people may still be shown beneath it.
    const [title, text] =
      people.length > 0
        ? ["没有找到这个人物", "换一个名称，或者看看别的用途"]
        : ["还没有自己的人物", "把照片拖到这里，或点「导入人物」。画布上的图片右键就能存进来"];
    empty.innerHTML = `${icon("users")}<strong>${title}</strong><span>${text}</span>`;
  }

  async function refresh() {
    try {
      // Started before the stock is awaited, so both are read at the same time.
      const own = dataOf(gallery!.listCustomPortraits(), "读取自定义人物库失败");
      // Stock is kept once it has been found; an empty answer is asked for again at the next
      // refresh.
      if (stock.length === 0) stock = await stockPeople();
      // When this fails, people keeps its former value and the screen stays as it was.
      people = await own;
      paint();
    } catch (error) {
      shell!.showToast(asText(failureOf(error).message), "alert");
    }
  }

  const dialog = { shell, gallery, changed: () => void refresh() };
  const importPeople = (newcomers: NewPerson[]) => {
    if (newcomers.length > 0) openImport(dialog, newcomers);
    else shell.showToast("只能导入图片", "alert");
  };
  // Files of other types are dropped silently if an image is among them; with none left,
  // importPeople tells the user. Only the last extension goes from the title: a.b.png becomes a.b.
  const importFiles = (given: Iterable<File>) =>
    importPeople(
      [...given]
        .filter(({ type }) => type.startsWith("image/"))
        .map((file) => ({
          src: window.kelvoDesktop!.pathForFile(file),
          preview: URL.createObjectURL(file),
          title: file.name.replace(/\.\w+$/, ""),
        })),
    );

  element("characterImport").addEventListener("click", () => files.click());
  files.addEventListener("change", () => {
    // Copied into an array first, since clearing the input's value also empties its file list.
    const given = [...(files.files ?? [])];
    // Choosing the same file again is a choice, too.
    files.value = "";
    // An empty selection is no mistake, so it brings no message.
    if (given.length > 0) importFiles(given);
  });
  page.addEventListener("dragover", (event) => {
    // Without preventDefault here the browser would not allow the drop. Dragged text or elements
    // keep their usual behaviour.
    if (event.dataTransfer?.types.includes("Files")) event.preventDefault();
  });
  page.addEventListener("drop", (event) => {
    if (!event.dataTransfer?.files.length) return;
    event.preventDefault();
    importFiles(event.dataTransfer.files);
  });
  search.addEventListener("input", paint);
  element("characterSections").addEventListener("click", (event) => {
    // The click usually lands on the span inside the button, hence closest.
    const tab = (event.target as Element).closest<HTMLElement>("[data-section]");
    if (!tab) return;
    section = tab.dataset.section!;
    paint();
  });
  page.addEventListener("click", (event) => {
    const id = (event.target as Element).closest<HTMLElement>("[data-person]")?.dataset.person;
    // A click beside the cards leaves id undefined and opens nobody. Own people are looked through
    // before the stock.
    const person = [...(people ?? []), ...stock].find((one) => one.id === id);
    if (person) openPerson(dialog, person);
  });

  return {
    show: () => void refresh(),
    syncSafety: paint,
    // A canvas picture has one address, which serves for storing and for display; the size that is
    // passed along is not used.
    importPortraitFromCanvas: ({ src, title }) => importPeople([{ src, preview: src, title }]),
    choosePerson: (choice) => void openChoice(dialog, choice),
  };
}

window.kelvoCharactersPage = startCharacters();
// Drops the key as well, so that a test with "in" also finds the page absent.
if (!window.kelvoCharactersPage) delete window.kelvoCharactersPage;
