/** The two screens that put canvas media, or files of this computer, into the web page's upload box. */
import type { FileInputItem, FileInputList } from "../../common/records/browser";
import { failureOf } from "../../common/values";
import { dataOf } from "../answer";
import { cancelButton, closeDialog, onPress, whileBusy } from "../shell/dialog-parts";
import { modalTitle, repaint } from "../shell/markup";
import { complain, ignore, type Pane, succeeded } from "./context";
import { assetButton, badge, button, canvasAssets, hint, markChosen, option, part } from "./parts";

/**
 * Shown in the dialog's tip when a scan found no upload box and gave no error text of its own.
 */
const NO_INPUT =
  '当前网页暂未检测到 <input type="file"> 文件上传框。请先在网页中进入创作者发布/上传页（或点击网页上的上传入口）后再点「重新检测」。';

/** Outlives the subnav. */
const subnavUploadSelected = new Set<string>();

/**
 * A rejected call becomes an ordinary list with `ok: false`, a count of 0 and the reason in
 * `error`, so the screens can draw the result without a catch of their own.
 */
const listInputs = ({ browser }: Pane): Promise<FileInputList> =>
  browser
    .listFileInputs()
    .catch((error) => ({ ok: false, error: failureOf(error).message ?? "", count: 0, inputs: [] }));

/**
 * Rejects when the picking fails, and each caller deals with that itself: the subnav goes on with
 * an empty list, the dialog shows the message.
 */
async function pickPaths({ desktop }: Pane): Promise<string[]> {
  const picking = desktop.media.pickFiles({
    title: "选择要填入网页上传框的文件",
    kinds: ["video", "image", "audio"],
  });
  return (await dataOf(picking, "选择文件失败")).files.map(({ path }) => path);
}

/** Answers how many files the page took; undefined when it took none. */
async function upload(pane: Pane, files: string[], otherwise: string, index?: number) {
  // No request goes out for an empty list, and the undefined answer keeps the callers from showing
  // a toast.
  if (files.length === 0) return undefined;
  const answer = await succeeded(pane, pane.browser.uploadFiles({ files, index }), otherwise);
  // Where the page reports no count, or 0, the number of files sent stands in: 3 files with an
  // `inputCount` of 0 give 3. A success is therefore truthy, which is what the callers test for.
  return answer && (answer.inputCount || files.length);
}

/** The canvas's media to choose from, and the button that sends the chosen ones. */
function bindChoice(
  screen: HTMLElement,
  chosen: Set<string>,
  texts: { empty: string; send: string },
  onChange?: () => void,
) {
  const [assets, send] = [part(screen, "assets"), part<HTMLButtonElement>(screen, "send")];
  // Stays 0 until the returned function is first called with a scan's count, so the send button
  // cannot be enabled before the page has been scanned.
  let inputCount = 0;
  function paint() {
    markChosen(assets, chosen);
    send.textContent = texts.send + (chosen.size > 0 ? `（${chosen.size}）` : "");
    send.disabled = chosen.size === 0 || inputCount === 0;
    onChange?.();
  }
  onPress(assets, "data-asset", (src) => {
    // `delete` answers false for an asset that was not in the set, which makes one press add it
    // and the next remove it. The set keeps the order of the presses, and the files are sent in
    // that order.
    if (!chosen.delete(src)) chosen.add(src);
    paint();
  });
  // The caller runs this after each scan. The buttons are built anew from the canvas, so the marks
  // of the chosen ones have to be painted again afterwards.
  return (count: number) => {
    inputCount = count;
    const buttons = canvasAssets().map((asset) => assetButton(asset, true));
    repaint(assets, buttons.join("") || hint(texts.empty));
    paint();
  };
}

export async function renderUploadSubnav(pane: Pane, screen: HTMLElement) {
  const chosen = subnavUploadSelected;
  screen.innerHTML = hint("正在扫描右侧网页的上传控件…");
  const first = await listInputs(pane);
  // The scan takes time, and the user may have left this screen meanwhile; a detached element is
  // not filled.
  if (!screen.isConnected) return;
  screen.innerHTML = `<div class="card browser-card">
      <div class="browser-row"><strong class="browser-grow">右侧网页上传框</strong><span data-part="found"></span></div>
      <div class="browser-row">${button("重新检测", "data-rescan")}${button("选电脑文件填入", "data-pick")}</div>
    </div>
    <h4 data-part="title"></h4><div class="browser-assets" data-part="assets"></div>
    ${button("", 'data-part="send" data-send', "primary")}${button("更多选项…", "data-more", "")}`;
  const texts = { empty: "画布暂无已就绪素材，可点上方「选电脑文件填入」。", send: "填入右侧网页" };
  // Must come after the markup is written, since `bindChoice` looks up its parts at once. The
  // callback keeps the number in the title in step with the set.
  const showChoice = bindChoice(screen, chosen, texts, () => {
    part(screen, "title").textContent = `点选当前画布素材（已选 ${chosen.size} 个）`;
  });
  const show = ({ count }: FileInputList) => {
    repaint(part(screen, "found"), badge(count > 0 ? `检测到 ${count} 个` : "未检测到", count > 0));
    showChoice(count);
  };
  const rescan = async () => show(await listInputs(pane));

  // Draws the scan made before the markup, so opening the screen asks the page only once.
  show(first);
  onPress(screen, "data-rescan", rescan);
  // Choosing an asset also scans again, so the badge and the send button follow a page that has
  // changed since the last scan.
  onPress(screen, "data-asset", rescan);
  onPress(screen, "data-more", () => openUploadModal(pane));
  onPress(screen, "data-send", async (_, control) => {
    const count = await whileBusy(control, () => upload(pane, [...chosen], "填入网页上传框失败"));
    if (count) pane.shell.showToast(`已将 ${count} 个素材填入右侧网页`);
  });
  onPress(screen, "data-pick", async (_, control) => {
    // A failed picking becomes an empty list here, for which `upload` sends nothing and answers
    // undefined.
    const count = await whileBusy(control, async () =>
      upload(pane, (await pickPaths(pane).catch(ignore)) ?? [], "填入失败"),
    );
    if (count) pane.shell.showToast(`已将 ${count} 个文件填入右侧网页`);
  });
}

/**
 * The first text that is not empty names the box. With `idx` 0, no names, no `accept` and
 * `multiple` false this gives "#0 · 文件上传框 #1 · 任意类型 · 单文件".
 */
const inputLabel = ({ idx, label, id, name, accept, multiple, disabled }: FileInputItem) =>
  `#${idx} · ${label || id || name || `文件上传框 #${idx + 1}`} · ${accept || "任意类型"} · ${multiple ? "多选" : "单文件"}${disabled ? "（已禁用）" : ""}`;

export async function openUploadModal(pane: Pane) {
  const { shell } = pane;
  const dialog = shell.openModal(
    `${modalTitle("内置浏览器 · 传素材/文件到当前网页", "upload")}
    <p>直接把当前画布素材或电脑本地文件写入网页上传控件（支持隐藏的 <code>&lt;input type="file"&gt;</code>），无需反复找下载目录。</p>
    <div class="browser-row"><select class="input browser-grow" data-part="target" aria-label="目标文件上传控件"></select>${button("重新检测", "data-rescan", "")}</div>
    <p class="notice warning" data-part="tip" hidden></p>
    <div class="browser-row"><p class="browser-grow">或从电脑磁盘直接挑文件填入当前网页：</p>${button("选择本机电脑文件并填入网页", "data-pick", "")}</div>
    <div class="browser-assets" data-part="assets"></div>
    <div class="modal-actions">${cancelButton}${button("", 'data-part="send" data-send disabled', "primary")}</div>`,
    { wide: true },
  );
  if (!dialog) return;
  // A choice of this dialog's own, apart from the one the subnav keeps; it ends with the dialog.
  const chosen = new Set<string>();
  const target = part<HTMLSelectElement>(dialog, "target");
  const showChoice = bindChoice(dialog, chosen, {
    empty: "当前画布暂无已就绪的图片/视频/音频素材；你可以直接使用上方按钮选择本机电脑文件填入网页。",
    send: "将选中的画布素材填入网页",
  });

  const rescan = async () => {
    const listed = await listInputs(pane);
    // Read before the options are replaced, which would lose it. If the box chosen before is no
    // longer listed, no option matches and the select falls back to its first one, "auto".
    const before = target.value;
    target.innerHTML =
      option("auto", `自动按文件类型匹配上传控件（共检测到 ${listed.count} 个）`, false) +
      listed.inputs
        .map((input) => option(input.idx, inputLabel(input), String(input.idx) === before))
        .join("");
    // The scan's own error comes first; a scan that worked but found nothing, or failed without a
    // text, gets the general advice.
    const textContent = (!listed.ok && listed.error) || NO_INPUT;
    Object.assign(part(dialog, "tip"), { hidden: listed.count > 0, textContent });
    showChoice(listed.count);
  };

  const send = async (files: string[], control: HTMLButtonElement) => {
    const label = control.textContent;
    // "auto" is no number and leaves the index undefined, while "0" gives 0, the first box. Test
    // for undefined, not for falsiness, when changing this.
    const index = /^\d+$/.test(target.value) ? Number(target.value) : undefined;
    control.textContent = "填入中…";
    const count = await whileBusy(control, () => upload(pane, files, "填入网页上传框失败", index));
    control.textContent = label;
    // After a failure the dialog stays open with its choice, so the user can try again.
    if (!count) return;
    closeDialog(shell, dialog);
    shell.showToast(`已将 ${count} 个文件填入网页上传框`);
  };

  onPress(dialog, "data-rescan", rescan);
  onPress(dialog, "data-send", (_, control) => send([...chosen], control));
  // The second handler of `then` hears only of a failed picking; what goes wrong in `send` does
  // not end up there.
  onPress(dialog, "data-pick", (_, control) =>
    pickPaths(pane).then(
      (paths) => send(paths, control),
      (error) => complain(pane, failureOf(error).message || "选择文件失败"),
    ),
  );
  await rescan();
}
