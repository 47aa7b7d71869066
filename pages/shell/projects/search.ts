/*
 * Finds pages, folders and projects by one keyword and opens the one chosen. Each input event
 * rebuilds the whole result list as markup, in the fixed order pages, folders, projects. Every
 * result carries an attribute naming its group and a value, and one press handler per group turns
 * that into a route, a folder filter or an opened project. The keyboard handler works on the same
 * entries.
 */
import { choiceMarkup, onPress } from "../dialog-parts";
import { escapeHtml, icon, modalTitle } from "../markup";
import { folderIcon } from "../screens/library-page";
import type { Shell } from "../shell";
import type { Route } from "../state";

const PAGES: [name: string, route: Route][] = [
  ["开始创作", "home"],
  ["项目库", "projects"],
  ["技能", "skills"],
  ["人物库", "characters"],
  ["定时任务", "schedules"],
  ["无限画布", "canvas"],
];
/**
 * The limits cut the matches in list order, without ranking; pages are not limited.
 */
const MAX_FOLDERS = 4;
const MAX_PROJECTS = 6;

/** One search over pages, folders and projects. */
export function installGlobalSearch(shell: Shell): void {
  const { state } = shell;

  // An empty keyword is contained in every text, so the freshly opened dialog lists all pages, the
  // first four folders and the first six projects.
  function results(keyword: string): string {
    const wanted = keyword.trim().toLocaleLowerCase("zh-CN");
    const matches = (text: string) => text.toLocaleLowerCase("zh-CN").includes(wanted);
    const pages = PAGES.filter(([name]) => matches(name));
    const folders = state.folders.filter((folder) => matches(folder.name) || matches(folder.rootPath));
    const projects = state.projects.filter((project) => matches(project.name));
    const found = [
      ...pages.map(([name, route]) =>
        choiceMarkup({
          attribute: "data-global-route",
          value: route,
          lead: icon("layout"),
          name,
          note: "页面",
        }),
      ),
      ...folders.slice(0, MAX_FOLDERS).map((folder) =>
        choiceMarkup({
          attribute: "data-global-folder",
          value: folder.id,
          lead: folderIcon(folder),
          name: folder.name,
          note: `文件夹 · ${folder.rootPath}`,
        }),
      ),
      ...projects.slice(0, MAX_PROJECTS).map((project) =>
        choiceMarkup({
          attribute: "data-global-project",
          value: project.id,
          lead: icon("image"),
          name: project.name,
          note: `画布 · ${shell.folderById(project.folderId)?.name ?? "未分组"}`,
        }),
      ),
    ];
    return found.join("") || `<p class="empty">没有匹配结果</p>`;
  }

  /** The arrow keys walk from the input through the results; Enter in the input takes the first. */
  function installKeys(dialog: HTMLElement, input: HTMLInputElement): void {
    dialog.addEventListener("keydown", (event) => {
      // The entries are collected anew on each key, because typing replaces the result elements.
      const entries = [input, ...dialog.querySelectorAll<HTMLElement>(".pick")];
      const at = entries.indexOf(event.target as HTMLElement);
      // While an input method is composing, Enter and the arrows belong to its candidate list and
      // must not move the focus or open a result.
      if (at < 0 || event.isComposing) return;
      if (event.key === "ArrowDown") entries[(at + 1) % entries.length].focus();
      else if (event.key === "ArrowUp") entries.at((at - 1) % entries.length)!.focus();
      else if (event.key === "Enter" && at === 0) entries[1]?.click();
      else return;
      event.preventDefault();
    });
  }

  Object.assign(shell, {
    openGlobalSearch() {
      const dialog = shell.openModal(
        `${modalTitle("全局搜索", "search")}` +
          `<input class="input search-input" type="text" data-autofocus autocomplete="off" spellcheck="false" placeholder="${escapeHtml("搜索文件夹、画布与页面")}" aria-label="搜索文件夹、画布与页面" />` +
          `<div class="pick-list" aria-live="polite">${results("")}</div>`,
        { variant: "search" },
      );
      // openModal answers nothing while a locked dialog keeps its place.
      if (!dialog) return;
      const input = dialog.querySelector("input")!;
      const list = dialog.querySelector(".pick-list")!;
      input.addEventListener("input", () => {
        list.innerHTML = results(input.value);
        list.scrollTop = 0;
      });
      installKeys(dialog, input);
      onPress(dialog, "data-global-route", (route) => {
        shell.closeModal();
        shell.navigate(route);
      });
      onPress(dialog, "data-global-folder", (id) => {
        // The filter is set before navigating, so the library is already narrowed when it is
        // shown.
        state.activeFolderFilter = id;
        shell.closeModal();
        shell.navigate("projects");
        shell.render();
      });
      onPress(dialog, "data-global-project", (id) => {
        shell.closeModal();
        // The button holds only an id, so the project is looked up on the press; if it has gone
        // meanwhile, nothing opens.
        const project = state.projects.find((entry) => entry.id === id);
        if (project) shell.openProjectModal(project);
      });
    },
  } satisfies Partial<Shell>);
}
