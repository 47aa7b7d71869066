/*
 * Runs the skills page: it reads the library through the shell, draws chips and gallery, and opens
 * a skill's drawer beside them. The chosen category lives in a variable here, the keyword in the
 * search field and the open skill in the drawer; each redraw reads all three afresh. Chips are
 * drawn before the gallery, because drawing them may change the category. Importing the module
 * starts it, so the page's elements and the shell have to exist by then.
 */
import { createDrawer, type SkillDetail } from "./drawer";
import { chipsMarkup, galleryMarkup, gallerySkills, isInGallery, offeredCategories } from "./gallery";
import { playCovers } from "./media";

export interface SkillsPage {
  show(): void;
  refresh(): void;
  readonly state: { category: string; keyword: string; detail: SkillDetail | null };
}

/** The page on which the skills library is browsed. */
function startSkillsPage(): SkillsPage | undefined {
  const page = document.getElementById("skillsPage");
  const shell = window.replica;
  if (!page || !shell) return undefined;
  const chips = document.getElementById("skillsFilter")!;
  const search = document.getElementById("skillsSearch") as HTMLInputElement;
  const gallery = document.getElementById("skillsSkillsPanel")!;
  const covers = playCovers(page, gallery);
  let category = "all";
  /** Nothing is known of the library before it was read once. */
  let isRead = false;

  const skills = () => shell.skills.filter(isInGallery);
  const rowOf = (id: string) => gallery.querySelector<HTMLElement>(`[data-skill="${CSS.escape(id)}"]`);

  // The id is kept rather than the element: a redraw replaces the rows, and focus then has to find
  // the new one.
  let lastOpen = "";
  const drawer = createDrawer(document.getElementById("skillsDetail")!, () => {
    markOpen();
    // The row may have been filtered away while the drawer was open; focus then goes to the search
    // field.
    (rowOf(lastOpen) ?? search).focus();
  });

  function markOpen(): void {
    const open = drawer.detail()?.skillId;
    page!.classList.toggle("has-detail", !!open);
    for (const row of gallery.querySelectorAll<HTMLElement>("[data-skill]")) {
      row.setAttribute("aria-expanded", String(row.dataset.skill === open));
    }
  }

  function drawGallery(): void {
    const found = gallerySkills(skills(), category, search.value);
    gallery.innerHTML =
      isRead || found.length > 0
        ? galleryMarkup(found, category, search.value, drawer.detail()?.skillId ?? "")
        : `<p class="empty">技能没有读到，请稍后再打开这一页。</p>`;
    // The new rows hold new video elements, which nobody observes until this call.
    covers.watch();
  }

  function drawChips(): void {
    const offered = offeredCategories(skills());
    // After a fresh read the chosen category may have no skills left. "all" is always offered, so
    // a selected chip exists for the lookup below.
    if (!offered.includes(category)) category = "all";
    chips.innerHTML = chipsMarkup(offered, category);
    gallery.setAttribute("aria-labelledby", chips.querySelector("[aria-selected='true']")!.id);
  }

  async function show(): Promise<void> {
    isRead = (await shell!.loadSkills()) ?? false;
    drawChips();
    drawGallery();
    const open = drawer.detail();
    // A skill that the fresh read no longer has in the gallery must not stay open.
    if (open && !skills().some(({ id }) => id === open.skillId)) drawer.close();
  }

  function select(key: string): void {
    category = key;
    drawChips();
    gallery.scrollTop = 0;
    drawGallery();
    // The chips were replaced as well, so the one that had focus is gone; focus goes to its
    // successor.
    chips.querySelector<HTMLElement>("[aria-selected='true']")!.focus();
  }

  chips.addEventListener("click", ({ target }) => {
    const chip = (target as Element).closest<HTMLElement>("[data-category]");
    if (chip) select(chip.dataset.category!);
  });
  chips.addEventListener("keydown", (event) => {
    const offered = offeredCategories(skills());
    const at = offered.indexOf(category);
    // End is -1 because at() counts back from the end. From the first of three chips ArrowLeft
    // also gives -1, the last; from the last one ArrowRight gives 3 % 3 = 0, the first.
    const next = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1 }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    select(offered.at(next % offered.length)!);
  });
  search.addEventListener("input", () => {
    gallery.scrollTop = 0;
    drawGallery();
  });
  gallery.addEventListener("click", ({ target }) => {
    const id = (target as Element).closest<HTMLElement>("[data-skill]")?.dataset.skill;
    const skill = skills().find((one) => one.id === id);
    if (!skill) return;
    lastOpen = skill.id;
    drawer.open(skill);
    markOpen();
  });
  page.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || !drawer.detail()) return;
    event.preventDefault();
    drawer.close();
  });

  gallery.setAttribute("role", "tabpanel");
  return {
    show: () => void show(),
    refresh: () => void show(),
    state: {
      get category() {
        return category;
      },
      get keyword() {
        return search.value;
      },
      get detail() {
        return drawer.detail();
      },
    },
  };
}

const skillsPage = startSkillsPage();
if (skillsPage) window.kelvoSkillsPage = skillsPage;
