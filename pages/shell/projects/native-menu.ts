/*
 * Fills one shared menu element with the entries of whichever bar button was pressed. The button
 * that opened it is the only state: while it is set, the menu is open, and closing clears it.
 * Clicks, hovering and the left and right arrows all go through the same opening and closing, so
 * the pressed state and the focus stay in step. Up and down are handled by the page's own key
 * listener.
 */
import { canvas } from "../reach";
import type { Shell } from "../shell";

interface Entry {
  label: string;
  run(): unknown;
  /**
   * Shown beside the label only; giving one here binds no key.
   */
  shortcut?: string;
}

/** The menus of the window's bar. */
export function installNativeMenu(shell: Shell): void {
  const menu = document.getElementById("nativeMenu");
  if (!menu) return;

  const windowEntry = (label: string, action: Parameters<Shell["windowAction"]>[0]): Entry => ({
    label,
    // The action answers false when there is no desktop program, and the toast stands in for it.
    run() {
      if (!shell.windowAction(action)) shell.showToast("该操作需要在 Kelvo Design 桌面版中使用", "info");
    },
  });
  const onCanvas = (run: () => void) => () => {
    shell.navigate("canvas");
    // The canvas takes the keyboard on the next frame.
    requestAnimationFrame(run);
  };
  const menus: Record<string, Entry[]> = {
    文件: [
      { label: "开始创作", run: () => shell.navigate("home") },
      { label: "项目库", run: () => shell.navigate("projects") },
      { label: "全部创作", run: () => shell.openCreationsModal() },
    ],
    窗口: [
      { label: "收起 / 展开侧边栏", run: () => shell.toggleSidebar() },
      { label: "适应画布", run: onCanvas(() => canvas()?.fit()), shortcut: "Shift 1" },
      {
        label: "切换明暗主题",
        run: () => shell.setTheme(shell.state.theme === "dark" ? "light" : "dark"),
      },
      windowEntry("最小化", "minimize"),
      windowEntry("最大化 / 还原", "toggle-maximize"),
      windowEntry("退出 Kelvo Design", "close"),
    ],
    帮助: [
      { label: "使用指南", run: () => shell.openTutorialModal() },
      { label: "无限画布快捷键", run: onCanvas(() => canvas()?.showHelp()) },
      { label: "关于 Kelvo Design", run: () => shell.openAccount("about") },
    ],
  };
  let opener: HTMLElement | null = null;

  function openNativeMenu(name: string, button: HTMLElement): void {
    // Asked before closing, which forgets the opener. A second press on the same button thus
    // closes the menu and leaves it closed.
    const again = opener === button;
    closeNativeMenu();
    if (again || !menus[name]) return;
    shell.closeFolderContextMenu();
    opener = button;
    button.setAttribute("aria-expanded", "true");
    menu!.setAttribute("aria-label", name);
    // Each button carries its position in the list, and the click handler finds the entry by that
    // number.
    menu!.innerHTML = menus[name]
      .map(
        ({ label, shortcut }, index) =>
          `<button class="menu-item" type="button" role="menuitem" data-native-entry="${index}">${label}${shortcut ? `<kbd>${shortcut}</kbd>` : ""}</button>`,
      )
      .join("");
    // Shown before the focus moves, because a hidden element cannot take it.
    menu!.hidden = false;
    const box = button.getBoundingClientRect();
    Object.assign(menu!.style, { left: `${box.left}px`, top: `${box.bottom + 2}px` });
    menu!.querySelector<HTMLElement>("button")!.focus();
  }

  function closeNativeMenu(): void {
    if (!opener) return;
    const button = opener;
    opener = null;
    button.setAttribute("aria-expanded", "false");
    // The focus goes back only if it was inside the menu. When a click elsewhere closes it, the
    // keyboard stays where that click put it. This comes before hiding, which would make the
    // focused entry lose it.
    if (menu!.contains(document.activeElement)) button.focus();
    menu!.hidden = true;
  }

  menu.addEventListener("click", (event) => {
    const entry = (event.target as Element).closest<HTMLElement>("[data-native-entry]");
    if (!entry || !opener) return;
    // The name has to be taken while the opener is still known, since closing clears it.
    const name = opener.dataset.nativeMenu!;
    closeNativeMenu();
    // Runs after closing, so a dialog opened by the entry finds the focus on the bar button and
    // can return it there.
    menus[name][Number(entry.dataset.nativeEntry)].run();
  });
  // With one menu open, its neighbours open under the pointer and with the arrow keys.
  const buttons = [...document.querySelectorAll<HTMLElement>("[data-native-menu]")];
  for (const button of buttons) {
    button.addEventListener("pointerenter", () => {
      // Hovering alone opens nothing; it only moves a menu that is already open.
      if (opener && opener !== button) openNativeMenu(button.dataset.nativeMenu!, button);
    });
  }
  menu.addEventListener("keydown", (event) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step || !opener) return;
    // Wraps at both ends. With three buttons, right from the last gives 3 % 3 = 0, the first; left
    // from the first gives -1, which at() counts from the end, the last.
    const next = buttons.at((buttons.indexOf(opener) + step) % buttons.length)!;
    openNativeMenu(next.dataset.nativeMenu!, next);
  });

  Object.assign(shell, { openNativeMenu, closeNativeMenu } satisfies Partial<Shell>);
}
