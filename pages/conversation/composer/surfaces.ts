import type { Shell } from "../../shell/shell";
import type { ComposerScope } from "../../shell/state";
import { ACCEPTED, ACCEPTED_REPLACEMENT } from "../attachments/kinds";
import { linkAttachment, parseShortcutUrlText } from "../attachments/read-file";
import { inlineComposerToken, insertTextAtRange } from "./text";

declare module "../../shell/shell" {
  interface Shell {
    /** Puts a text in the place of the typed "@" or "/" with its query; false when there was none. */
    consumeComposerInsertion(text?: string): boolean;
    composerInput(scope: ComposerScope): HTMLTextAreaElement | null;
  }
}

const SURFACES = {
  home: { form: "homeComposer", input: "homePrompt", files: "homeFileInput" },
  chat: { form: "chatComposer", input: "chatInput", files: "chatFileInput" },
} as const;

const byId = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind | null;

const carriesFiles = ({ dataTransfer }: DragEvent) =>
  ["Files", "text/uri-list"].some((type) => dataTransfer?.types.includes(type));

/** The text boxes of the two composers: what is typed, pasted and dropped there. */
export function installComposerSurfaces(shell: Shell): void {
  const { state } = shell;

  function refreshComposerTrigger(input: HTMLTextAreaElement, scope: ComposerScope): void {
    const token = inlineComposerToken(input);
    if (!token) {
      if (state.composerInsertion?.scope === scope) shell.closeComposerPicker();
      return;
    }
    const { kind, query, start, end } = token;
    const insertion = { scope, inputId: input.id, start, end, query };
    state.composerInsertion = insertion;
    requestAnimationFrame(() => {
      // A later event of the same frame may have ended or moved the token.
      if (state.composerInsertion !== insertion) return;
      shell.openComposerPicker(kind, input, { keepInsertion: true, query });
    });
  }

  function consumeComposerInsertion(text = ""): boolean {
    const insertion = state.composerInsertion;
    state.composerInsertion = null;
    const input = insertion && byId<HTMLTextAreaElement>(insertion.inputId);
    if (!input) return false;
    insertTextAtRange(input, insertion.start, insertion.end, text);
    return true;
  }

  function takeDrop({ dataTransfer }: DragEvent, scope: ComposerScope): void {
    if (!dataTransfer) return;
    if (dataTransfer.files.length > 0) {
      void shell.addChatFiles(dataTransfer.files, scope);
      return;
    }
    const address = ["text/uri-list", "text/plain"]
      .map((type) => parseShortcutUrlText(dataTransfer.getData(type)))
      .find(Boolean);
    if (address) shell.addChatMention(linkAttachment(address), scope);
  }

  function setupDrop(form: HTMLElement, input: HTMLElement, scope: ComposerScope): void {
    let depth = 0;
    const mark = () => form.classList.toggle("is-file-dragging", depth > 0);
    form.addEventListener("dragenter", (event) => {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      depth += 1;
      mark();
    });
    form.addEventListener("dragover", (event) => {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      event.dataTransfer!.dropEffect = "copy";
    });
    form.addEventListener("dragleave", (event) => {
      if (!carriesFiles(event)) return;
      depth = Math.max(0, depth - 1);
      mark();
    });
    form.addEventListener("drop", (event) => {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      depth = 0;
      mark();
      takeDrop(event, scope);
      input.focus();
    });
  }

  /**
   * Enter sends "100 元 /条" and a whole command. A skill, which would do its work in place of the message, is taken when
   * the arrow keys have gone to it, or when its "/" is all that was written.
   */
  function entersRow({ value }: HTMLTextAreaElement): boolean {
    const { composerPicker, composerInsertion: typed } = state;
    if (composerPicker !== "skill" || shell.pickerCursorMoved || !typed) return true;
    const isAlone = value.slice(0, typed.start).trim() === "" && value.slice(typed.end).trim() === "";
    return isAlone && shell.skillCommandRanges(value).length === 0;
  }

  /** While an "@" or "/" is typed, the arrow keys and Enter belong to what is offered for it; Tab takes the ghost. */
  function takeKey(event: KeyboardEvent, scope: ComposerScope): void {
    const { key, shiftKey, ctrlKey, metaKey, altKey, target } = event;
    if (!(target instanceof HTMLTextAreaElement) || event.isComposing) return;
    if (shiftKey || ctrlKey || metaKey || altKey) return;
    const isTyped = state.composerPicker && state.composerInsertion?.scope === scope;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    let taken = key === "Tab" && shell.acceptComposerGhost(target);
    if (isTyped && step) taken = shell.movePickerCursor(step);
    else if (isTyped && key === "Enter" && entersRow(target)) taken = shell.choosePickerCursor();
    if (!taken) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function setupComposerSurface(scope: ComposerScope): void {
    const { form: formId, input: inputId, files: filesId } = SURFACES[scope];
    const [form, input] = [byId<HTMLFormElement>(formId), byId<HTMLTextAreaElement>(inputId)];
    if (!form || !input) return;
    form.addEventListener("keydown", (event) => takeKey(event, scope), true);
    input.addEventListener("input", () => {
      // In this order: the skill may repaint the toolbar, which must not close a picker that has just opened.
      shell.followSkillCommand(input);
      refreshComposerTrigger(input, scope);
    });
    for (const type of ["scroll", "focus"]) {
      input.addEventListener(type, () => shell.renderComposerFlair(input));
    }
    // What is drawn behind the text moves when an attachment comes above it, or when lines break elsewhere.
    new ResizeObserver(() => shell.renderComposerFlair(input)).observe(form);
    form.addEventListener("submit", () => {
      // The sender empties the text box without a word. The skill stays until something else is written.
      requestAnimationFrame(() => shell.dropComposerGhost(input));
      if (state.composerInsertion?.scope === scope) shell.closeComposerPicker();
    });
    input.addEventListener("click", () => {
      if (state.composerPicker && state.composerInsertion?.scope === scope) {
        refreshComposerTrigger(input, scope);
      }
    });
    input.addEventListener("paste", (event) => shell.handleChatPaste(event, scope));
    setupDrop(form, input, scope);

    const files = byId<HTMLInputElement>(filesId);
    if (!files) return;
    files.accept = ACCEPTED;
    files.addEventListener("change", () => {
      const picked = [...(files.files ?? [])];
      // Picking the same file once more is a change again.
      files.value = "";
      void shell.addChatFiles(picked, scope);
      input.focus();
    });
  }

  function setupReplacement(): void {
    const files = byId<HTMLInputElement>("attachmentReplaceInput");
    if (!files) return;
    files.accept = ACCEPTED_REPLACEMENT;
    files.addEventListener("change", () => {
      const file = files.files?.[0];
      files.value = "";
      const target = state.replacingAttachment;
      state.replacingAttachment = null;
      if (target && file) void shell.replaceChatAttachment(file, target.scope, target.id);
    });
  }

  setupComposerSurface("home");
  setupComposerSurface("chat");
  setupReplacement();
  document
    .querySelector("[data-home-action='add']")
    ?.addEventListener("click", () => byId(SURFACES.home.files)?.click());
  byId("chatInput")?.addEventListener("keydown", (event) => {
    // The Enter that ends a composition picks a word, it does not send.
    if (event.key !== "Enter" || event.shiftKey || event.isComposing || event.defaultPrevented) return;
    event.preventDefault();
    byId<HTMLFormElement>("chatComposer")?.requestSubmit();
  });

  Object.assign(shell, {
    consumeComposerInsertion,
    composerInput: (scope) => byId<HTMLTextAreaElement>(SURFACES[scope].input),
  } satisfies Partial<Shell>);
  Object.assign(shell.replica, { refreshComposerTrigger } satisfies Partial<Shell>);
}
