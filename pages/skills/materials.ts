/*
 * Lists the files of one skill and shows the text of the chosen one, all inside the host element.
 * load fetches the list once and draws a button for each file; a click on such a button reads that
 * file, a click on another button in the host loads again. Two variables guard against overlapping
 * answers: the state of the list, and the path that was chosen last.
 */
import type { SkillFile, SkillFileText } from "../../common/channels/agent";
import { escapeHtml, icon } from "../markup";

/** So much of a file is shown. */
const SHOWN = 20_000;
const PICTURE = /\.(?:png|jpe?g|webp|gif)$/i;

export function formatBytes(bytes: number): string {
  // What is not a number counts as 0 and shows as "0 B".
  const size = Number(bytes) || 0;
  if (size < 1024) return `${size} B`;
  return size < 1024 ** 2 ? `${Math.round(size / 1024)} KB` : `${(size / 1024 ** 2).toFixed(1)} MB`;
}

function fileMarkup(skillId: string, { path, bytes, text }: SkillFile): string {
  // Each part of the path is encoded by itself, so the slashes between folders survive: "a/b
  // c.png" of the skill poster becomes ./skills/poster/a/b%20c.png.
  const address = `./skills/${[skillId, ...path.split("/")].map(encodeURIComponent).join("/")}`;
  const picture = PICTURE.test(path)
    ? `<img src="${escapeHtml(address)}" alt="" loading="lazy" />`
    : icon("file-text");
  return (
    `<button type="button" class="skill-file" data-file="${escapeHtml(path)}" aria-pressed="false"><span>${picture}</span>` +
    `<span>${escapeHtml(path)}<small>${formatBytes(bytes)}${text ? "" : " · 二进制"}</small></span></button>`
  );
}

function contentMarkup(file: SkillFileText): string {
  const isCut = !file.binary && file.truncated;
  return (
    `<section aria-label="文件内容"><h3>${escapeHtml(file.path)}</h3>` +
    `<small>${formatBytes(file.bytes)}${isCut ? " · 当前显示部分内容" : ""}</small>` +
    `${file.binary ? "<p>二进制素材，只能按路径引用。</p>" : `<pre>${escapeHtml(file.content)}</pre>`}</section>`
  );
}

/**
 * The other files of a skill's folder, in a panel of their own. An answer that comes after the drawer has gone paints a
 * panel that nobody sees.
 */
export function createMaterials(host: HTMLElement, skillId: string, counted: (count: number) => void) {
  const library = window.kelvoDesktop?.skills;
  let state: "new" | "loading" | "loaded" | "failed" = "new";
  let reading = "";

  async function load(): Promise<void> {
    // Only "new" and "failed" get past here, so repeated calls neither ask twice nor wipe a drawn
    // list, while a retry after a failure goes through.
    if (state === "loading" || state === "loaded") return;
    if (!library) {
      host.innerHTML = `<p class="empty">技能素材仅在桌面版可读。</p>`;
      return;
    }
    state = "loading";
    host.innerHTML = `<p class="empty">正在读取素材…</p>`;
    // A rejected call becomes undefined and takes the same way as an answer that is not ok, with
    // the general message in place of its own.
    const answer = await library.files({ id: skillId }).catch(() => undefined);
    if (!answer?.ok) {
      state = "failed";
      const reason = escapeHtml(answer?.error || "读取技能素材失败。");
      host.innerHTML = `<div class="empty"><p>${reason}</p><button type="button" class="button" data-retry>重试</button></div>`;
      return;
    }
    state = "loaded";
    // Only the SKILL.md at the top is left out; one in a subfolder, such as a/SKILL.md, is listed
    // and counted.
    const files = answer.data.files.filter(({ path }) => path !== "SKILL.md");
    counted(files.length);
    host.innerHTML =
      files.length > 0
        ? `<div class="skill-files">${files.map((file) => fileMarkup(skillId, file)).join("")}</div><div class="skill-file-view" aria-live="polite"></div>`
        : `<p class="empty">没有可浏览的素材。</p>`;
  }

  async function read(path: string): Promise<void> {
    reading = path;
    for (const button of host.querySelectorAll<HTMLElement>("[data-file]")) {
      button.setAttribute("aria-pressed", String(button.dataset.file === path));
    }
    const view = host.querySelector(".skill-file-view")!;
    view.textContent = "正在读取文件…";
    // File buttons are drawn only after the library has answered, so it exists here.
    const answer = await library!.read({ id: skillId, path, limit: SHOWN }).catch(() => undefined);
    // Another file was chosen meanwhile.
    if (reading !== path) return;
    if (answer?.ok) view.innerHTML = contentMarkup(answer.data);
    else view.textContent = answer?.error || "读取文件失败。";
  }

  host.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>("button");
    if (button?.dataset.file) void read(button.dataset.file);
    else if (button) void load();
  });
  return { load };
}
