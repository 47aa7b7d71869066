/*
 * Runs the knowledge tab, where entries are listed by category and search text, edited and
 * deleted. The chosen category lives in a variable and the search text in its input; `refresh`
 * sends both to the program and keeps the answer for the buttons, which carry only ids. Saving and
 * deleting do not repaint the list themselves: it follows when the program reports a change. New
 * entries are checked for a title already in use before they are sent.
 */
import type { KelvoDesktop } from "../../common/channels";
import { findPlatform, PLATFORM_CONFIG } from "../../common/platforms";
import type { KnowledgeEntry, KnowledgeOverview } from "../../common/records/knowledge";
import {
  cancelButton,
  closeDialog,
  confirmRemoval,
  keepWriting,
  onPress,
  whileBusy,
} from "../shell/dialog-parts";
import { escapeHtml, icon, modalTitle, repaint } from "../shell/markup";
import type { Replica } from "../shell/replica";
import { timeText } from "./tasks";

type Categories = KnowledgeOverview["categories"];

/**
 * Sent as the limit of the request and compared with the number of cards afterwards, so both uses
 * have to stay the same number.
 */
const MAX_SHOWN = 300;
const EMPTY = `<div class="empty"><strong>没有找到条目</strong><span>人设、卖点和调研记在这里，Agent 创作前会来查。</span></div>`;

function entryMarkup(entry: KnowledgeEntry, categories: Categories) {
  const { id, title, content, category, platform, tags, workspace, updatedAt } = entry;
  // A platform can also be free text. A known one is shown by its configured name, any other just
  // as it was typed.
  const known = platform && findPlatform(platform);
  const place = known ? PLATFORM_CONFIG[known].name : platform;
  // Parts that are empty are filtered out below, so no stray dots appear between the rest.
  const facts = [
    place,
    workspace && `项目「${workspace}」`,
    ...tags.map((tag) => `#${tag}`),
    timeText(updatedAt),
  ];
  return `<article class="card knowledge-entry">
    <span class="badge">${escapeHtml(categories.find((one) => one.id === category)?.label)}</span>
    <h2>${escapeHtml(title)}</h2><p class="schedule-run-text">${escapeHtml(content)}</p>
    <p class="field-hint">${escapeHtml(facts.filter(Boolean).join(" · "))}</p>
    <div class="bot-actions"><button class="button small quiet" type="button" data-edit="${escapeHtml(id)}">${icon("pencil")}编辑</button>
      <button class="button small quiet" type="button" data-delete="${escapeHtml(id)}">${icon("trash")}删除</button></div></article>`;
}

/**
 * Serves new and existing entries alike. A new one arrives with only a category, so its fields
 * stay empty, and the missing id picks the heading.
 */
function editorMarkup(entry: Partial<KnowledgeEntry>, categories: Categories) {
  // Only `value` is escaped. `label` and `more` go into the markup as they are and must be fixed
  // text from this code.
  const input = (name: string, label: string, value = "", more = "") =>
    `<label class="field"><span>${label}</span><input class="input" name="${name}" autocomplete="off" value="${escapeHtml(value)}" ${more} /></label>`;
  const options = categories.map(
    ({ id, label }) =>
      `<option value="${id}" ${id === entry.category ? "selected" : ""}>${escapeHtml(label)}</option>`,
  );
  return `${modalTitle(entry.id ? "编辑条目" : "新建条目", "book")}<form class="modal-form knowledge-editor">
    ${input("title", "标题", entry.title, `maxlength="120" data-autofocus`)}
    <label class="field"><span>正文</span><textarea class="input" name="content" rows="9">${escapeHtml(entry.content ?? "")}</textarea></label>
    <div class="schedule-row"><label class="field"><span>分类</span><select class="input" name="category">${options.join("")}</select></label>
      ${input("platform", "平台", entry.platform)}${input("tags", "标签（用逗号分开）", entry.tags?.join(","))}</div>
    ${input("sourceUrl", "来源链接", entry.sourceUrl)}
    <div class="modal-actions">${cancelButton}<button class="button primary" type="submit">保存</button></div></form>`;
}

/** The tab of the knowledge base; answers how to bring it up to date. */
export function startKnowledge(shell: Replica, knowledge: KelvoDesktop["knowledge"], panel: HTMLElement) {
  const search = panel.querySelector<HTMLInputElement>("[type='search']")!;
  let snapshot: KnowledgeOverview | undefined;
  // The entries on the screen, not the whole store. Buttons find their entry here by id.
  let shown: KnowledgeEntry[] = [];
  let category = "all";
  // Each keystroke in the search sends a request. The number lets a slow answer to an older text
  // be recognised and dropped.
  let asked = 0;

  async function refresh() {
    const mine = ++asked;
    const answer = await knowledge
      .list({ category, keyword: search.value, limit: MAX_SHOWN })
      .catch(() => undefined);
    // Comes before the check for failure, so an outdated request that fails raises no message
    // either.
    if (mine !== asked) return;
    if (!answer?.ok) return shell.showToast("知识库没有读到，请重试", "alert");
    snapshot = answer.data;
    shown = answer.filtered;
    const { categories, counts } = snapshot;
    const filters = [{ id: "all" as const, label: "全部" }, ...categories].map(
      ({ id, label }) =>
        `<button type="button" data-category="${id}" aria-pressed="${id === category}"><span>${escapeHtml(label)} (${counts[id]})</span></button>`,
    );
    const cards = shown.map((entry) => entryMarkup(entry, categories));
    // A full list means there may be more. With exactly 300 entries the hint appears as well,
    // although nothing is left out.
    if (cards.length === MAX_SHOWN)
      cards.push(`<p class="field-hint">只列出最近的 ${MAX_SHOWN} 条，更早的请搜索。</p>`);
    repaint(panel.querySelector(".filters"), filters.join(""));
    repaint(panel.querySelector(".knowledge-list"), cards.join("") || EMPTY);
  }

  async function done(
    request: Promise<{ ok: boolean; error?: string; dropped?: string[] }>,
  ): Promise<boolean> {
    const answer = await request.catch(() => undefined);
    if (!answer?.ok) shell.showToast(answer?.error || "操作没有完成，请重试", "alert");
    else if (answer.dropped) {
      // The save itself has worked, so the answer is still true; the warning only tells which old
      // entries had to make room for it.
      const titles = answer.dropped.map((title) => `「${title}」`).join("");
      shell.showToast(`知识库已满，最久没有更新的条目已删除：${titles}`, "alert");
    }
    return answer?.ok === true;
  }

  const entryOf = (id: string) => shown.find((entry) => entry.id === id);

  // An empty id stands for a new entry: none is found under it, and the form opens with just a
  // category.
  onPress(panel, "data-edit", (id) => {
    // "all" is a filter and not a category, so nothing is found for it and a new entry starts in
    // "general".
    const chosen = snapshot?.categories.find((one) => one.id === category)?.id ?? "general";
    const dialog = shell.openModal(
      editorMarkup(entryOf(id) ?? { category: chosen }, snapshot?.categories ?? []),
      { wide: true },
    );
    const form = dialog?.querySelector("form");
    if (!dialog || !form) return;
    // Each entry has a draft of its own, and new entries share one.
    const forget = keepWriting(dialog, `entry ${id}`);
    form.addEventListener("submit", async (event) => {
      event.preventDefault();
      const submit = form.querySelector<HTMLButtonElement>("[type='submit']")!;
      // Each named field becomes one text. The tags therefore go to the program as a single line
      // separated by commas.
      const given = Object.fromEntries(new FormData(form)) as Record<string, string>;
      // Prepared only for the comparison, so " Brand Voice" meets an existing "brand voice". What
      // is saved is the title as typed.
      const title = given.title.trim().toLowerCase();
      async function save() {
        // The store would take it for a new version of the other one.
        const alike = id ? undefined : await knowledge.list({ category: given.category, keyword: title });
        // The search alone does not settle it, so whole titles are compared without regard to
        // case. For an existing entry `alike` is undefined and it is never taken for its own
        // double.
        const isTaken = alike?.filtered.some((other) => other.title.toLowerCase() === title);
        // Whoever saves it has read it.
        if (!isTaken) return done(knowledge.upsert({ ...given, id, fromWeb: false }));
        shell.showToast("这个分类里已有同名条目，请换个标题", "alert");
        return false;
      }
      // After a refusal or a title in use the dialog stays open with its text, and the draft is
      // kept.
      if (!(await whileBusy(submit, save))) return;
      forget();
      closeDialog(shell, dialog);
    });
  });
  onPress(panel, "data-delete", (id) =>
    confirmRemoval(shell, {
      title: "删除条目",
      text: `<p>「<strong>${escapeHtml(entryOf(id)?.title)}</strong>」删除后无法恢复。</p>`,
      action: "删除",
      run: () => done(knowledge.delete({ id })),
    }),
  );
  onPress(panel, "data-category", (chosen) => {
    // Has to be set before `refresh`, which reads it both for the request and for marking the
    // pressed filter.
    category = chosen;
    return refresh();
  });
  search.addEventListener("input", () => void refresh());
  // A panel out of sight is not read again on each change; the page refreshes it when it is next
  // shown.
  knowledge.onChanged(() => void (panel.checkVisibility() && refresh()));
  return refresh;
}
