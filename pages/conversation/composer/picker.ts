import type { Shell } from "../../shell/shell";
import type { PickerKind } from "../../shell/state";
import { placePicker } from "./placement";

type OpenKind = Exclude<PickerKind, "version">;

interface PickerPanel {
  /** Runs before it is drawn for the first time. */
  opening?(query: string): void;
  /** Its content for the typed query. */
  markup(query: string): string;
  /** Runs when it has been drawn and placed. */
  opened?(query: string, typed: boolean): void;
  /** Runs when the keyboard has gone to another row. */
  moved?(row: HTMLElement, at: number): void;
  /** Drawn anew in place when a choice inside it changes what it shows. */
  refreshed?(): void;
}

declare module "../../shell/shell" {
  interface Shell {
    /** What the popover can show; the modules that own a panel put it here. */
    pickerPanels: Partial<Record<OpenKind, PickerPanel>>;
    refreshComposerPanel(): void;
    /** Moves the keyboard's row in the open picker; false when there is none to go to. */
    movePickerCursor(step: number): boolean;
    choosePickerCursor(): boolean;
    /** The arrow keys have gone to a row since the picker was opened or its query changed. */
    pickerCursorMoved: boolean;
  }
}

const ROW = ".picker-row";
const sameRow = (a: HTMLElement, b: HTMLElement) => JSON.stringify(a.dataset) === JSON.stringify(b.dataset);
const ACTIONS: Record<OpenKind, string[]> = {
  skill: ["skill", "slash"],
  model: ["model"],
  thinking: ["version", "auto"],
  mention: ["mention"],
};

/** The one popover of both composers: it shows skills, models, thinking levels or what can be cited. */
export function installComposerPicker(shell: Shell): void {
  const { state } = shell;
  const popover = document.getElementById("composerPicker")!;
  const panel = () => shell.pickerPanels[state.composerPicker as OpenKind];
  const rows = () => [...popover.querySelectorAll<HTMLElement>(ROW)];

  function draw(): void {
    popover.innerHTML = panel()?.markup(state.composerQuery) ?? "";
    const [first] = rows();
    // Typing leaves the keyboard in the text box, so the first row waits for Enter; a skill has to be chosen.
    if (state.composerInsertion && !first?.dataset.skillId && !popover.querySelector(".cursor"))
      first?.classList.add("cursor");
  }

  function formOf(trigger: HTMLElement | null): HTMLElement | null {
    return trigger?.closest<HTMLElement>(".composer") ?? document.getElementById("homeComposer");
  }

  function syncPickerTriggers(): void {
    const form = formOf(state.pickerTrigger);
    for (const name of ACTIONS[state.composerPicker as OpenKind] ?? []) {
      const button = form?.querySelector(`[data-home-action="${name}"], [data-chat-action="${name}"]`);
      button?.classList.add("open");
    }
    if (state.pickerTrigger?.matches("button")) state.pickerTrigger.setAttribute("aria-expanded", "true");
  }

  function recordInsertion(kind: OpenKind, trigger: HTMLElement | null): void {
    const typed = (kind === "mention" || kind === "skill") && trigger instanceof HTMLTextAreaElement;
    const at = typed ? (trigger.selectionStart ?? trigger.value.length) : 0;
    state.composerInsertion = typed
      ? {
          scope: trigger.id === "homePrompt" ? "home" : "chat",
          inputId: trigger.id,
          start: at,
          end: at,
          query: "",
        }
      : null;
  }

  function openComposerPicker(
    given: PickerKind,
    trigger: HTMLElement | null = null,
    { keepInsertion = false, query = "" } = {},
  ): void {
    const kind = given === "version" ? "thinking" : given;
    if (!shell.pickerPanels[kind]) return;
    const isOpen = !popover.hidden && state.composerPicker === kind;
    const isToggle = isOpen && !keepInsertion && !query && !state.composerQuery;
    if (!keepInsertion) recordInsertion(kind, trigger);
    shell.closeComposerPicker({ keepInsertion: true });
    if (isToggle) return;

    shell.pickerCursorMoved = false;
    Object.assign(state, { composerPicker: kind, composerQuery: query, pickerTrigger: trigger });
    popover.className = `composer-picker is-${kind}-picker`;
    panel()?.opening?.(query);
    draw();
    popover.hidden = false;
    const shownTrigger =
      trigger ?? document.querySelector<HTMLElement>(`[data-home-action="${ACTIONS[kind][0]}"]`);
    placePicker(popover, kind, shownTrigger, formOf(shownTrigger));
    syncPickerTriggers();
    // Opened by a button it takes the keyboard; while something is typed that stays in the text box.
    if (!state.composerInsertion) (popover.querySelector<HTMLElement>(`${ROW}.active`) ?? rows()[0])?.focus();
    panel()?.opened?.(query, keepInsertion);
  }

  function refreshComposerPanel(): void {
    if (!state.composerPicker) return;
    const focused = document.activeElement?.closest<HTMLElement>("#composerPicker [data-model-tab]");
    const chosen = popover.querySelector<HTMLElement>(`${ROW}.cursor`);
    draw();
    // Enter must still take the row to which the arrow keys went.
    const again = chosen && rows().find((row) => sameRow(row, chosen));
    if (again) for (const row of rows()) row.classList.toggle("cursor", row === again);
    if (focused) {
      popover.querySelector<HTMLElement>(`[data-model-tab="${focused.dataset.modelTab}"]`)?.focus();
    }
    panel()?.refreshed?.();
  }

  function movePickerCursor(step: number): boolean {
    const all = rows();
    if (popover.hidden || all.length === 0) return false;
    const now = all.findIndex((row) => row.classList.contains("cursor"));
    const at = Math.min(all.length - 1, Math.max(0, now + step));
    all[now]?.classList.remove("cursor");
    all[at].classList.add("cursor");
    all[at].scrollIntoView?.({ block: "nearest" });
    shell.pickerCursorMoved = true;
    panel()?.moved?.(all[at], at);
    return true;
  }

  function choosePickerCursor(): boolean {
    const row = popover.hidden ? null : popover.querySelector<HTMLElement>(`${ROW}.cursor`);
    row?.click();
    return !!row;
  }

  popover.addEventListener("keydown", (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const all = rows();
    const at = all.indexOf(document.activeElement as HTMLElement);
    if (!step || at < 0) return;
    event.preventDefault();
    all[at + step]?.focus();
  });

  // A placement that the window no longer fits would hide the panel's end.
  window.addEventListener("resize", () => {
    if (state.composerPicker) shell.closeComposerPicker();
  });
  document.addEventListener("click", (event) => {
    const button = (event.target as Element).closest<HTMLElement>("[data-home-action], [data-composer-hint]");
    const kind = button?.dataset.homeAction ?? button?.dataset.composerHint;
    if (kind && kind !== "add") openComposerPicker(kind as PickerKind, button);
  });

  Object.assign(shell, {
    pickerPanels: {},
    refreshComposerPanel,
    movePickerCursor,
    choosePickerCursor,
    pickerCursorMoved: false,
  } satisfies Partial<Shell>);
  Object.assign(shell.replica, { openComposerPicker } satisfies Partial<Shell>);
}
