import { closeMenus } from "../dialog";
import type { Shell } from "../shell";

/** What the whole page hears: clicks outside of open menus, and the keyboard. */
export function installPageInput(shell: Shell): void {
  document.addEventListener("click", (event) => {
    const target = event.target as Element;
    const outside = (selector: string) => !target.closest(selector);
    if (outside("#sortDropdown")) shell.closeSortMenu();
    if (outside("#createDropdown")) shell.closeCreateMenu();
    if (outside(".project-card")) shell.closeCardMenus();
    if (outside("#nativeMenu, [data-native-menu]")) shell.closeNativeMenu();
    if (outside("#folderContextMenu, [data-folder-menu]")) shell.closeFolderContextMenu();
  });

  document.addEventListener("keydown", (event) => {
    // The Escape that gives up a half-written word must not close the dialog with all that was typed.
    if (event.isComposing) return;
    if (event.key === "Escape") {
      if (!shell.modalRoot.hidden) {
        // Or the card behind the dialog would close as well.
        event.preventDefault();
        shell.closeModal();
      }
      closeMenus(shell);
    } else if (event.key === "Tab" && (event.target as Element).closest?.("[role='menu']")) {
      // Closing gives the keyboard back to the menu's button, and Tab goes on from there.
      closeMenus(shell);
    } else if (event.key.toLowerCase() === "k" && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      shell.openGlobalSearch();
    } else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      moveInMenu(event);
    }
  });

  // A double click on what opens the canvas ends on the canvas, where it would add something.
  let beganOnCanvas = false;
  const isOnCanvas = (event: Event) => (event.target as Element).closest("#canvasPage") !== null;
  document.addEventListener(
    "click",
    (event) => {
      if (event.detail === 1) beganOnCanvas = isOnCanvas(event);
    },
    true,
  );
  document.addEventListener(
    "dblclick",
    (event) => {
      if (isOnCanvas(event) && !beganOnCanvas) event.stopPropagation();
    },
    true,
  );

  // A file dropped beside its target would replace the whole page, and with it all unsaved work.
  for (const type of ["dragover", "drop"] as const) {
    document.addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }

  const press = (id: string, run: () => unknown) =>
    document.getElementById(id)?.addEventListener("click", () => void run());
  press("globalSearchButton", () => shell.openGlobalSearch());
  press("addFolderButton", () => shell.pickAndAddFolder());
  press("addFolderLibraryButton", () => shell.pickAndAddFolder({ filterLibrary: true }));
  press("allCreationsButton", () => shell.openCreationsModal());
  press("tutorialButton", () => shell.openTutorialModal());
  press("homeProjectPicker", () => shell.openProjectPicker());
  press("workspaceButton", () => shell.openAccount());
  for (const button of document.querySelectorAll<HTMLElement>("[data-native-menu]")) {
    button.addEventListener("click", () => shell.openNativeMenu(button.dataset.nativeMenu!, button));
  }
}

/** The arrow keys walk through whichever menu has the focus. */
function moveInMenu(event: KeyboardEvent): void {
  const menu = (event.target as Element).closest?.("[role='menu']");
  if (!menu || event.defaultPrevented) return;
  const items = [...menu.querySelectorAll<HTMLElement>("button:not(:disabled)")].filter(
    (item) => !item.hidden,
  );
  const step = event.key === "ArrowDown" ? 1 : -1;
  const at = items.indexOf(event.target as HTMLElement);
  items[(at + step + items.length) % items.length]?.focus();
  event.preventDefault();
}
