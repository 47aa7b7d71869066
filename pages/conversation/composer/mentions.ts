/*
 * Fills the "@" picker and carries out what is chosen in it. Opening the panel starts a read of
 * the bound folder, whose files are kept in state.folderAssetsCache; the markup draws from that
 * cache and is refreshed while a read runs and when it ends. A canvas asset is attached at once, a
 * folder file after its import, and finish then writes the title where "@" was typed.
 * state.composerInsertion remembers that place, so the picker is closed with keepInsertion until
 * the title is written.
 */
import type { FolderAsset } from "../../../common/records/folders";
import { thumbMarkup } from "../../previews";
import { escapeHtml, icon } from "../../shell/markup";
import { canvas } from "../../shell/reach";
import type { FolderMeta } from "../../shell/records";
import type { Shell } from "../../shell/shell";
import type { ComposerScope } from "../../shell/state";
import { kindLabel } from "../attachments/kinds";

declare module "../../shell/shell" {
  interface Shell {
    chooseMentionAsset(id: string): void;
    chooseFolderMentionAsset(asset: {
      folderId: string;
      absPath: string;
      name: string;
      kind: string;
    }): Promise<void>;
  }
}

/**
 * For 8 seconds after a read the cached files are used without asking again.
 */
const FRESH_MS = 8000;
const LISTED = 60;
/**
 * Fewer than the 60 files asked for, so a search can still reach files that the unfiltered list
 * cuts off.
 */
const SHOWN = 16;

/** A title as it can stand inside a sentence. */
const cited = (title: string) => `@${title.replace(/\s+/g, " ").trim()} `;

/** What "@" offers: the canvas's nodes, the files of the bound folder, and the skills. */
export function installMentions(shell: Shell): void {
  const { state } = shell;
  // Without a canvas there are no assets, and the section shows its empty text.
  const projectCitationAssets = () => canvas()?.projectCitationAssets() ?? [];
  // An "@" that was typed decides which composer gets the asset; a picker without one falls back
  // to the default scope.
  const scope = (): ComposerScope => state.composerInsertion?.scope ?? shell.defaultAttachmentScope();

  // Name and note are escaped here, but attributes and mark go in as markup, so the caller has to
  // escape whatever it puts into them.
  const row = (attributes: string, mark: string, name: string, note: string, active = false) =>
    `<button type="button" class="picker-row${active ? " active" : ""}" ${attributes}><span class="picker-mark">${mark}</span>` +
    `<span class="picker-text"><strong>${escapeHtml(name)}</strong></span><span class="picker-note">${escapeHtml(note)}</span>${active ? icon("check") : ""}</button>`;
  const section = (title: string, rows: string[], empty: string) =>
    `<section><h3>${escapeHtml(title)}</h3>${rows.join("") || `<p class="picker-empty">${empty}</p>`}</section>`;

  function canvasSection(needle: string): string {
    // Enter takes the first.
    const isCalled = ({ title }: { title: string }) => title.trim().toLowerCase() === needle;
    // Assets that are already attached are drawn as active, with a check mark.
    const held = new Set(shell.attachmentBucket(scope()).map(({ id }) => id));
    // An exact title moves to the front and the others keep their order, because the sort is
    // stable. filter has made a new array, so the canvas's own list isn't reordered.
    const rows = projectCitationAssets()
      .filter(({ title }) => title.toLowerCase().includes(needle))
      .sort((one, other) => Number(isCalled(other)) - Number(isCalled(one)))
      .map(({ id, title, kind, src }) => {
        const thumb = kind === "image" && src ? thumbMarkup(src, 64) : icon(shell.mentionGlyph(kind));
        return row(
          `data-mention-id="${escapeHtml(id)}"`,
          thumb,
          title,
          kind === "text" ? "文本" : kindLabel(kind),
          held.has(id),
        );
      });
    return section(`当前画布素材 · ${rows.length}`, rows, "当前画布还没有匹配的素材。");
  }

  // The attributes carry the file's details, so that the row itself can tell what to import; the
  // relative path is shown to tell files of the same name apart.
  function fileRow(folder: FolderMeta, { name, rel, absPath, kind, thumb }: FolderAsset): string {
    const [id, path, title, word] = [folder.id, absPath, name, kind].map(escapeHtml);
    const attributes =
      `data-mention-folder-id="${id}" data-mention-folder-path="${path}" data-mention-folder-name="${title}" ` +
      `data-mention-folder-kind="${word}" title="${escapeHtml(rel)}"`;
    const mark = thumb
      ? `<img src="${escapeHtml(thumb)}" alt="" />`
      : icon(shell.mentionGlyph(kind === "doc" ? "text" : kind));
    return row(attributes, mark, name, rel);
  }

  // Without a bound folder the section is left out altogether, not drawn empty.
  function folderSection(needle: string): string {
    const folder = shell.targetFolderForComposer();
    if (!folder) return "";
    const known = state.folderAssetsCache[folder.id];
    // The search covers the path too, so a subfolder's name finds its files. The cut comes after
    // the filter, and the title counts the rows left: 20 matches read as 16.
    const rows = ((known?.items ?? []) as FolderAsset[])
      .filter(({ rel, name }) => [rel, name].some((text) => text.toLowerCase().includes(needle)))
      .slice(0, SHOWN)
      .map((asset) => fileRow(folder, asset));
    // Only a scan with nothing to show yet is announced; while known files are read again, their
    // rows stay.
    const scanning = Boolean(known?.loading) && rows.length === 0;
    return section(
      `文件夹素材 · ${folder.name}${scanning ? "（扫描中…）" : ` · ${rows.length}`}`,
      rows,
      scanning ? "正在读取本地文件夹素材…" : "该文件夹内没有匹配的本地素材。",
    );
  }

  function skillSection(query: string): string {
    const rows = (shell.skillsMatching(query) ?? []).map(({ id, name, tag, summary }) =>
      row(
        `data-skill-id="${escapeHtml(id)}" title="${escapeHtml(summary)}"`,
        escapeHtml([...(name || "技")][0]),
        name,
        tag || "技能",
        id === state.skillId,
      ),
    );
    // The section disappears when no skill matches, so the empty text is never seen.
    return rows.length > 0 ? section("插件（技能）", rows, "") : "";
  }

  function mentionPickerMarkup(query = ""): string {
    const needle = query.trim().toLowerCase();
    return (
      `<div class="picker-head"><h2>选择素材或插件</h2><button type="button" class="icon-button small" data-close-picker aria-label="关闭">${icon("x")}</button></div>` +
      `<p class="picker-lead">素材会作为引用随这条需求一起发出；插件选中后作为技能执行。</p>` +
      `<div class="picker-list">${canvasSection(needle)}${folderSection(needle)}${skillSection(query)}</div>`
    );
  }

  // Answers with the cached files while a read is running or the last one is fresh; force skips
  // the age check, but not the one for a running read.
  async function refreshFolderAssetsCache(folderId: string, force = false): Promise<FolderAsset[]> {
    const folder = shell.folderById(folderId);
    const listAssets = window.kelvoDesktop?.workspace.listAssets;
    if (!folder || folder.exists === false || !listAssets) return [];
    // A folder not read before gets the time 0, which is older than the limit, so its first call
    // reads.
    const known = state.folderAssetsCache[folderId] ?? { fetchedAt: 0, items: [], loading: false };
    if (known.loading || (!force && Date.now() - known.fetchedAt < FRESH_MS)) return known.items;
    // Set before the wait, so a second call in the meantime sees the running read and starts none
    // of its own.
    state.folderAssetsCache[folderId] = { ...known, loading: true };
    const request = { folderId, kind: "all", limit: LISTED, includeThumbs: true };
    const answer = await listAssets(request).catch(() => undefined);
    // A call that threw keeps the files known so far, while an answer that isn't ok empties the
    // list. Either way the time is renewed below, so the next try without force waits 8 seconds.
    const items = answer ? (answer.ok && answer.data.items) || [] : known.items;
    state.folderAssetsCache[folderId] = { fetchedAt: Date.now(), items, loading: false };
    // Another picker may have been opened during the read, and it must not be redrawn for this.
    if (state.composerPicker === "mention") shell.refreshComposerPanel();
    return items;
  }

  /** Writes the title where "@" was typed; a picker that a button opened only gives the keyboard back. */
  function finish(into: ComposerScope, title: string): void {
    if (!shell.consumeComposerInsertion(cited(title))) shell.composerInput(into)?.focus();
  }

  function chooseMentionAsset(id: string): void {
    const into = scope();
    shell.closeComposerPicker({ keepInsertion: true });
    // Looked up anew, since the asset may have left the canvas after the row was drawn.
    const asset = projectCitationAssets().find((one) => one.id === id);
    if (!asset) {
      shell.showToast("这个素材已经不在当前项目里了", "alert");
      return;
    }
    shell.addChatMention(asset, into);
    finish(into, asset.title);
  }

  async function chooseFolderMentionAsset({
    absPath,
    name,
  }: {
    absPath: string;
    name: string;
  }): Promise<void> {
    // Taken before the wait, to be compared with the state afterwards.
    const insertion = state.composerInsertion;
    const into = scope();
    shell.closeComposerPicker({ keepInsertion: true });
    // Without a path or after a failed import nothing is written, so no title stands in the text
    // without its file.
    if (!absPath || !(await shell.importFolderAssetToChat({ absPath, name }, into))) return;
    // What was typed while the file was read may have ended or moved the "@".
    if (insertion && state.composerInsertion !== insertion) return;
    finish(into, name);
  }

  shell.pickerPanels.mention = {
    markup: mentionPickerMarkup,
    opened() {
      const folder = shell.targetFolderForComposer();
      if (!folder) return;
      // An async function runs up to its first await at once, so the loading mark is already set
      // when the next line reads it. If the cache is still fresh, no read starts and no redraw is
      // needed.
      void refreshFolderAssetsCache(folder.id);
      // Tells that the files are being looked for.
      if (state.folderAssetsCache[folder.id]?.loading) shell.refreshComposerPanel();
    },
  };
  Object.assign(shell, { chooseMentionAsset, chooseFolderMentionAsset } satisfies Partial<Shell>);
  Object.assign(shell.replica, { projectCitationAssets } satisfies Partial<Shell>);
}
