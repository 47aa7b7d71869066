/*
 * Lists the images and videos found in the web page and puts a chosen one, or a screenshot, onto
 * the canvas. A scan becomes cards whose buttons carry the address, kind and title as data
 * attributes; a press reads them back, has the main process fetch the file and hands the result to
 * the canvas. Both ways end in insert, which refuses when the canvas has moved to another project
 * meanwhile.
 */
import type { PageMediaScan } from "../../common/records/browser";
import { failureOf } from "../../common/values";
import { onPress, whileBusy } from "../shell/dialog-parts";
import { escapeHtml } from "../shell/markup";
import { complain, element, ignore, type Pane, succeeded } from "./context";
import { badge, button, hint, KIND_NAMES } from "./parts";

const NOTHING = "当前页面未发现大于 120px 的图片或视频直链，可直接点上方的「截取当前画面入画布」。";
const BLOB_NOTE = "blob 流无法直接另存，可用顶部截屏或让对话解析页面链接";

/**
 * Escapes the tag's line and the title itself, but inserts rest as it is: callers must pass
 * finished markup there.
 */
const card = (tag: string, line: string, title: string, rest: string) =>
  `<div class="card browser-card"><div class="browser-row">${badge(tag, true)}<small>${escapeHtml(line)}</small></div>` +
  `<strong class="browser-line">${escapeHtml(title)}</strong>${rest}</div>`;

const addressLine = (url: string) =>
  `<small class="browser-line" title="${escapeHtml(url)}">${escapeHtml(url)}</small>`;

function importCard(
  tag: string,
  line: string,
  { kind, url, title }: Record<"kind" | "url" | "title", string>,
) {
  // The address is the value that onPress hands over; kind and title come back through the
  // button's dataset. All page text is escaped, as it lands inside quoted attributes.
  const carries = `data-import="${escapeHtml(url)}" data-kind="${kind}" data-title="${escapeHtml(title)}"`;
  return card(tag, line, title, addressLine(url) + button(`导入${KIND_NAMES[kind]}到画布`, carries));
}

function cardsOf({ url: pageUrl, title, isShareableVideoPage, videos, images }: PageMediaScan): string[] {
  const copy = button("复制链接给对话解析原片", `data-copy-link="${escapeHtml(pageUrl)}"`, "small primary");
  return [
    ...(isShareableVideoPage
      ? [card("视频作品页", "推荐走链接解析", title || "当前视频页", addressLine(pageUrl) + copy)]
      : []),
    ...videos.map(({ url, isBlob, width, height, durationSec }) => {
      // A blob address is bound to the page that created it, so this card gets a note instead of
      // an import button.
      if (isBlob) return card("流媒体视频", `${width}×${height}`, title || "流媒体视频", hint(BLOB_NOTE));
      // A duration of 0 or none is left out: 1280, 720 and 12 give "1280×720 · 12s", without the
      // 12 just "1280×720".
      const line = `${width}×${height}${durationSec ? ` · ${durationSec}s` : ""}`;
      return importCard("视频直链", line, { kind: "video", url, title: title || "网页视频" });
    }),
    ...images.map(({ url, width, height, alt }) =>
      importCard("图片", `${width}×${height}`, { kind: "image", url, title: alt || title || "网页图片" }),
    ),
  ];
}

/** Brings what the web page shows onto the canvas. Answers how the page is scanned anew. */
export function installMediaDrawer(pane: Pane) {
  const { browser, shell, desktop } = pane;
  const list = element("browserMediaList");
  const shownProject = () => window.canvasDemo?.getState().projectName;

  async function refreshMediaDrawer() {
    list.innerHTML = hint("正在扫描当前网页中的图片与视频…");
    // A rejected request becomes undefined through ignore, which leads to the general message
    // below; a refusal shows its own error.
    const answer = await browser.extractMedia().catch(ignore);
    // A scan without finds joins to an empty string, which is falsy and gives way to the hint.
    list.innerHTML = answer?.ok
      ? cardsOf(answer.data).join("") || hint(NOTHING)
      : hint(answer?.error || "未能读取网页媒体");
  }

  /** Only into the project in which it was asked for. */
  function insert(
    project: unknown,
    media: Parameters<NonNullable<Window["kelvoCanvasInsertMedia"]>>[0],
  ): boolean {
    const moved = { ok: false, error: "画布已切换到别的项目，素材没有放入" };
    // Projects are compared by name. When the page offers no insert function the result is
    // undefined, which is reported as a failed write.
    const result = project === shownProject() ? window.kelvoCanvasInsertMedia?.(media) : moved;
    if (!result?.ok) complain(pane, result?.error || "写入画布失败");
    return result?.ok === true;
  }

  async function capture() {
    // Read before the wait: the user can change projects while the capture runs, and insert
    // compares this name with the one shown then.
    const project = shownProject();
    const answer = await browser.captureToCanvas({}).catch(ignore);
    if (!answer?.ok) return complain(pane, answer?.error || "截屏失败");
    const { mediaUrl: src = "", title, url, width, height } = answer.data;
    const media = {
      kind: "image",
      src,
      title: title || "网页截图",
      prompt: `网页截图：${url}`,
      width,
      height,
    };
    if (insert(project, media)) shell.showToast("网页截图已加入画布");
  }

  async function importMedia(url: string, { kind, title: wanted }: DOMStringMap): Promise<boolean> {
    const project = shownProject();
    // A rejection without a message is reported as 导入失败, while a refusal without an error text
    // falls to 下载素材失败 below.
    const request = browser
      .importMedia({ url, kind, title: wanted })
      .catch((error) => ({ ok: false as const, error: failureOf(error).message || "导入失败" }));
    const saved = (await succeeded(pane, request, "下载素材失败"))?.data;
    if (!saved) return false;
    const { title, mediaUrl: src, sourceUrl } = saved;
    // The reason has already been shown by insert; false makes the button usable again.
    if (!insert(project, { kind: saved.kind, src, title, prompt: `网页采集：${sourceUrl}` })) return false;
    shell.showToast(`已导入「${title}」到画布`);
    return true;
  }

  const captureButton = element<HTMLButtonElement>("browserCapture");
  captureButton.addEventListener("click", () => whileBusy(captureButton, capture));
  element("browserRescan").addEventListener("click", refreshMediaDrawer);
  onPress(list, "data-import", async (url, control) => {
    // Kept so that a failed import gets its old label back. After success the button stays
    // disabled, which prevents a second import from this card until a new scan rebuilds the list.
    const label = control.textContent;
    Object.assign(control, { disabled: true, textContent: "下载中…" });
    const landed = await importMedia(url, control.dataset);
    Object.assign(control, { disabled: landed, textContent: landed ? "已入画布" : label });
  });
  onPress(list, "data-copy-link", async (text) => {
    const written = await desktop.clipboard.write({ text }).catch(ignore);
    // When copying fails the toast shows the link itself, so the user can still read it.
    shell.showToast(written?.ok ? "已复制网页链接，可直接粘贴到右侧对话栏让 AI 下载解析原片" : text);
  });
  return refreshMediaDrawer;
}
