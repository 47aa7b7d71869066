/*
 * Builds the dialog for a folder's name, its output subfolder and its KELVO.md text, and saves
 * them. The name and subfolder go to the store first, then the text, if it was read whole and
 * changed. The editor keeps the text as the file held it next to what the user typed, and compares
 * the two to decide on writing, merging and restoring. Unsaved text sits in a map by folder id
 * that outlives the dialog, so it can be offered at the next opening.
 */
import { cancelButton, closeDialog, cutName, onPress, whileBusy } from "../dialog-parts";
import { escapeHtml, icon, modalTitle } from "../markup";
import type { FolderMeta } from "../records";
import type { Shell } from "../shell";
import { KELVO_MD_TEMPLATE } from "./context-template";
import { folderRequest } from "./store";

const MAX_LENGTH = 60;

const SAVE_ALL = "保存设定与 KELVO.md";

/** Puts a text below another, with a blank line between them. */
const below = (above: string, text: string) => (above.trim() ? `${above.trimEnd()}\n\n${text}` : text);

const markup = (folder: FolderMeta) => `${modalTitle(`项目设定 · ${folder.name}`, "settings")}
<form class="modal-form">
  <div class="path-row">
    <span class="path" data-root-path title="${escapeHtml(folder.rootPath)}">${escapeHtml(folder.rootPath)}</span>
    <button class="button small" type="button" data-open-dir>${icon("arrow-up-right")}打开目录</button>
    <button class="button small" type="button" data-relocate>${icon("folder")}重新定位</button>
  </div>
  <div class="field-pair">
    <label class="field"><span>显示名称（仅软件内显示）</span>
      <input class="input" name="name" type="text" required maxlength="${MAX_LENGTH}" autocomplete="off" data-autofocus value="${escapeHtml(folder.name)}" /></label>
    <label class="field"><span>一键归档交付子目录（相对文件夹根目录，留空则直接放根目录）</span>
      <input class="input" name="subdir" type="text" maxlength="${MAX_LENGTH}" autocomplete="off" spellcheck="false" placeholder="outputs" value="${escapeHtml(folder.defaultOutputSubdir)}" /></label>
  </div>
  <div class="field">
    <div class="field-heading"><label for="folderContext">KELVO.md 项目上下文（该文件夹下所有画布的 Agent 对话都会自动读取）</label>
      <button class="button quiet small" type="button" data-template disabled>插入创作规范模板</button></div>
    <textarea class="input context-editor" id="folderContext" disabled spellcheck="false" placeholder="正在读取 KELVO.md…"></textarea>
    <p class="notice warning" data-context-notice role="status" hidden></p>
  </div>
  <div class="modal-actions">${cancelButton}<button class="button primary" type="submit">${SAVE_ALL}</button></div>
</form>`;

const PLACEHOLDER =
  "在这里写品牌卖点、账号人设、默认画幅/色调、禁用词或代码规范，保存后将写入文件夹根目录的 KELVO.md...";

/** What was typed and not saved, and what the file held then. */
type Drafts = Map<string, { text: string; base: string }>;

const DRAFT_NOTE = `<span>这里是上次没有保存的修改。</span><button class="button small" type="button" data-discard-draft>放弃修改</button>`;
const OLD_DRAFT_NOTE = `<span>文件在别处改过，上次没有保存的修改没有放进来。</span><button class="button small" type="button" data-append-draft>放到末尾</button>`;

/**
 * The editor of a folder's context file. It writes back only what was read whole and then changed: anything else
 * would replace the user's file by less than it holds.
 */
function contextEditor(dialog: HTMLElement, folderId: string, drafts: Drafts) {
  const editor = dialog.querySelector<HTMLTextAreaElement>("#folderContext")!;
  const template = dialog.querySelector<HTMLButtonElement>("[data-template]")!;
  const notice = dialog.querySelector<HTMLElement>("[data-context-notice]")!;
  // The file's text as the text area gives it back. A text area turns CRLF into LF, so for a CRLF
  // file this differs from base, and comparisons with editor.value need this one.
  let loaded = "";
  /** As it stands in the file. */
  let base = "";
  let oldDraft = "";
  let lineEnd = "\n";
  let writable = false;

  function say(markup: string): void {
    notice.innerHTML = markup;
    notice.hidden = markup === "";
  }

  const read = async () => window.kelvoDesktop?.workspace.readContext({ folderId }).catch(() => undefined);
  // Stores base along with the text, so a later opening can tell whether the file has changed
  // since.
  const keepDraft = () => drafts.set(folderId, { text: editor.value, base });

  async function load(): Promise<void> {
    // Off while reading, so that changed() offers nothing to write until the file is known again.
    writable = false;
    await show();
    dialog.querySelector("[type='submit']")!.textContent = writable ? SAVE_ALL : "保存项目设定";
  }

  async function show(): Promise<void> {
    const answer = await read();
    if (!editor.isConnected) return;
    editor.placeholder = answer?.ok ? PLACEHOLDER : "";
    // A failed read leaves the typed text and loaded as they were, so a retry can still tell what
    // was typed.
    if (!answer?.ok) {
      editor.disabled = template.disabled = true;
      const reason = escapeHtml(answer?.error || "没有收到回应");
      say(
        `<span>KELVO.md 没能读出来：${reason}。保存时不会改动它。</span><button class="button small" type="button" data-read-again>重试</button>`,
      );
      return;
    }
    const { content, truncated } = answer.data;
    // Must be taken before editor.value is overwritten below. It is empty at the first load, which
    // is when a stored draft can come in.
    const typed = editor.value === loaded ? "" : editor.value;
    lineEnd = content.includes("\r\n") ? "\r\n" : "\n";
    editor.value = base = content;
    const shown = editor.value;
    // This may be another file, or written by somebody else since; what was typed goes below it.
    if (typed) {
      // If the file is unchanged, the typed text simply returns. Otherwise, with "C" now in the
      // file and "A B" typed, the result is "C", a blank line, then "A B". Setting value fires no
      // input event, hence the explicit keepDraft.
      editor.value = shown === loaded ? typed : below(shown, typed);
      keepDraft();
    }
    const draft = truncated || typed ? undefined : drafts.get(folderId);
    // A draft made on other file content is not put in by itself, as saving it would undo the
    // change made elsewhere; it is held in oldDraft for the append button.
    const isOld = draft !== undefined && draft.base !== content;
    if (isOld) oldDraft = draft.text;
    else if (draft) editor.value = draft.text;
    // Set to the file's text and not to the draft, so a restored draft counts as a change and gets
    // saved.
    loaded = shown;
    writable = !truncated;
    editor.disabled = false;
    editor.readOnly = template.disabled = truncated;
    if (truncated) say("文件太长或含有无法显示的字符，这里只供查看。请用文本编辑器修改它。");
    else if (!draft || draft.text === shown) say("");
    else say(isOld ? OLD_DRAFT_NOTE : DRAFT_NOTE);
  }

  editor.addEventListener("input", keepDraft);
  onPress(dialog, "data-append-draft", () => {
    // The stored draft becomes the joined text with the current base, so the next opening restores
    // it directly if the file stays the same.
    editor.value = below(editor.value, oldDraft);
    keepDraft();
    say("");
    editor.focus();
  });
  onPress(dialog, "data-discard-draft", () => {
    editor.value = loaded;
    drafts.delete(folderId);
    say("");
    editor.focus();
  });

  onPress(dialog, "data-read-again", load);
  onPress(dialog, "data-template", () => {
    editor.value = below(editor.value, KELVO_MD_TEMPLATE);
    keepDraft();
    editor.focus();
  });

  return {
    load,
    /** Whether the file holds something else by now. */
    async isOutdated() {
      const answer = await read();
      return answer?.ok === true && answer.data.content !== base;
    },
    isWritable: () => writable,
    /** The new content of the file, or nothing when it stays as it is. */
    changed: () => (writable && editor.value !== loaded ? editor.value.replaceAll("\n", lineEnd) : undefined),
  };
}

export function installFolderSettings(shell: Shell): void {
  /** What was typed when Escape or a press beside the dialog closed it, by folder. */
  const drafts = new Map() as Drafts;

  Object.assign(shell.replica, {
    async openFolderSettingsModal(folder) {
      if (!folder) return;
      const { id } = folder;
      const dialog = shell.openModal(markup(folder), { wide: true });
      if (!dialog) return;
      const context = contextEditor(dialog, id, drafts);
      const form = dialog.querySelector("form")!;
      const submit = dialog.querySelector<HTMLButtonElement>("[type='submit']")!;
      const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;

      /** Answers whether everything is on disk. */
      async function save(): Promise<boolean> {
        const store = window.kelvoDesktop?.workspace;
        const patch = {
          name: cutName(field("name").value, MAX_LENGTH),
          defaultOutputSubdir: field("subdir").value.trim(),
        };
        // A refusal here stops before the text is touched. If the text fails later, the name and
        // subfolder are already stored.
        if (!(await folderRequest(shell, store?.updateFolder({ id, ...patch }), "保存项目设定失败")))
          return false;
        shell.render();
        const content = context.changed();
        if (content === undefined) return true;
        // When the file is found changed since the load, nothing is written: load() joins both
        // texts and sets a new base, and false keeps the dialog open for another save.
        if (await context.isOutdated()) {
          await context.load();
          shell.showToast("KELVO.md 刚在别处改过，你写的放在了它的末尾，请核对后再保存", "alert");
          return false;
        }
        const asked = store?.saveContext({ folderId: id, content });
        if (!(await folderRequest(shell, asked, "保存 KELVO.md 失败"))) return false;
        shell.render();
        return true;
      }

      form.addEventListener("submit", async (event) => {
        event.preventDefault();
        if (submit.disabled || !(await whileBusy(submit, save))) return;
        drafts.delete(id);
        closeDialog(shell, dialog);
        shell.showToast(context.isWritable() ? "已保存项目设定与 KELVO.md" : "已保存项目设定");
      });
      onPress(dialog, "data-close-modal", () => drafts.delete(id));
      onPress(dialog, "data-open-dir", () => shell.openOnDisk({ folderId: id }));
      onPress(dialog, "data-relocate", async () => {
        const moved = await shell.relocateFolderAction(folder);
        const path = dialog.querySelector<HTMLElement>("[data-root-path]")!;
        if (!moved || !path.isConnected) return;
        path.textContent = path.title = moved.rootPath;
        // The same folder id now leads to another directory, so its file is read anew and typed
        // text goes below it.
        await context.load();
      });
      // Comes last, so the buttons and the form already respond while the file is being read.
      await context.load();
    },
  } satisfies Partial<Shell>);
}
