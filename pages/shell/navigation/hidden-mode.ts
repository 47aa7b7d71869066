import type { Shell } from "../shell";

const UNLOCK_DOOR_CLICKS = 7;

/**
 * Internal models and the gallery's adult content open behind a door on the home page. For the models the door
 * gives a ticket: the next entry into the canvas spends it, and leaving the canvas locks them again.
 */
export function installHiddenMode(shell: Shell): void {
  const { state } = shell;
  let homeDoorClicks = 0;
  let canvasEntryUnlocked = false;

  function knock(): void {
    const onCanvas = state.route === "canvas";
    if ((onCanvas ? state.unlockedModels : canvasEntryUnlocked) && state.nsfwUnlocked) return;
    homeDoorClicks += 1;
    if (homeDoorClicks < UNLOCK_DOOR_CLICKS) return;
    homeDoorClicks = 0;
    shell.setNsfwUnlocked(true);
    if (onCanvas) {
      state.unlockedModels = true;
      shell.renderComposerControls();
    } else {
      canvasEntryUnlocked = true;
    }
    shell.showToast("隐藏模型与人物库 NSFW 内容已解锁");
  }

  function lockModels(): void {
    shell.resetLockedModelDefaults();
    shell.renderComposerControls();
  }

  for (const door of document.querySelectorAll(".home-brand-door")) {
    door.addEventListener("click", (event) => {
      event.preventDefault();
      event.stopPropagation();
      knock();
    });
  }

  Object.assign(shell, {
    enterCanvasUnlock() {
      homeDoorClicks = 0;
      state.unlockedModels = canvasEntryUnlocked;
      canvasEntryUnlocked = false;
      if (!state.unlockedModels) lockModels();
    },
    leaveCanvasUnlock() {
      homeDoorClicks = 0;
      state.unlockedModels = false;
      lockModels();
    },
  });
  Object.assign(shell.replica, {
    isNsfwUnlocked: () => state.nsfwUnlocked,
    setNsfwUnlocked(value: boolean) {
      state.nsfwUnlocked = Boolean(value);
      window.kelvoCharactersPage?.syncSafety();
    },
  });
}
