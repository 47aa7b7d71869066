/*
 * Lets the user choose, import or remove the one background track of a long video group. The
 * dialog's own controls hold the draft: saving reads the choice, volume and ducking from them, so
 * leaving without an action changes nothing in the group's record. An imported file becomes one
 * more option of the same list and is stored only by saving.
 */
import { musicOf } from "../../../../common/planning/long/records";
import { clamp } from "../../../../common/values";
import { escapeHtml } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import { CANCEL, openDialog, paragraph } from "../dialog";
import { edit } from "../laying";
import { isShotReady } from "../shot-runs";
import type { LongNode } from "./group";

/* One piece of music under the whole film; that of single shots would jump at every seam. */

const NONE = "未选择配乐";

/**
 * The bare title travels in `data-title`, because the label may carry a suffix that must not end
 * up in the saved title.
 */
const option = (src: string, title: string, label = title) =>
  `<option value="${escapeHtml(src)}" data-title="${escapeHtml(title)}">${escapeHtml(label)}</option>`;

export function openLongformBgmModal(canvas: Canvas, group: LongNode) {
  const { bgmUrl, bgmTitle, bgmVolume, bgmDucking } = musicOf(group.longform);
  const sounds = canvas.state.nodes.filter(
    (node) => node.type === "audio" && isShotReady(node) && !node.longfilmVoiceAnchor,
  );
  const own = bgmTitle || "已配置配乐";
  // Music that no ready sound on the canvas carries gets an entry of its own; without it the
  // select could not show the present choice.
  const options = [
    option("", NONE, "— 不添加全局背景配乐 —"),
    bgmUrl && !sounds.some(({ src }) => src === bgmUrl) ? option(bgmUrl, own, `${own}（当前上传）`) : "",
    ...sounds.map(({ src = "", title }) => option(src, title || "音频素材")),
  ];

  // `music` is merged into the record, so removing the track, which passes only its address and
  // title, keeps volume and ducking.
  function store(music: Partial<typeof group.longform>, message: string) {
    // The group is looked up again by id, as it may have gone while the dialog was open; then
    // nothing is stored or announced.
    const present = canvas.nodeById(group.id)?.longform;
    if (!present) return;
    edit(canvas, () => Object.assign(present, music));
    canvas.toast(message);
  }

  function save() {
    const title = choice.value ? chosenTitle() : "";
    // The slider counts in percent, the record in fractions: 30 is stored as 0.3.
    const music = { bgmUrl: choice.value, bgmTitle: title, bgmVolume: Number(volume.value) / 100 };
    const message = choice.value ? `已配置配乐「${title}」（音量 ${volume.value}%）` : "已关闭背景配乐";
    store({ ...music, bgmDucking: part("ducking").checked }, message);
  }

  // The slider holds 10 to 50, so a stored volume of 0.8 opens as 50, and saving then writes 0.5.
  const dialog = openDialog(canvas, {
    title: "长片 · 背景配乐 (BGM)",
    icon: "audio",
    body: `${paragraph("缝合后全局铺底一条背景音乐，默认开启人声闪避，避免分段生成时每段 BGM 断档跳拍。")}
      <div class="long-form">
        <label class="field"><span class="field-heading">从画布选择<output data-bgm-title></output></span><select class="input" data-bgm-choice aria-label="从画布选择">${options.join("")}</select></label>
        <div class="field-heading"><span>或导入本地音乐文件 <small>MP3 / WAV / AAC / M4A</small></span><label class="button small long-file">选择本地音频<input type="file" accept="audio/*" data-bgm-file /></label></div>
        <label class="field"><span class="field-heading">配乐音量<output data-bgm-percent></output></span><input type="range" aria-label="配乐音量" min="10" max="50" step="1" value="${clamp(Math.round(bgmVolume * 100), 10, 50)}" data-bgm-volume /></label>
        <label class="check"><input type="checkbox" data-bgm-ducking${bgmDucking ? " checked" : ""} />对白/人声说话时自动闪避压低配乐</label>
      </div>`,
    actions: [
      { label: "移除配乐", run: () => store({ bgmUrl: "", bgmTitle: "" }, "已移除长片背景配乐") },
      CANCEL,
      { label: "保存配乐", run: save },
    ],
  });
  if (!dialog) return;
  const part = <Part extends Element = HTMLInputElement>(name: string) =>
    dialog.querySelector<Part>(`[data-bgm-${name}]`)!;
  const [choice, volume, picker] = [part<HTMLSelectElement>("choice"), part("volume"), part("file")];
  const chosenTitle = () => choice.options[choice.selectedIndex]?.dataset.title ?? NONE;

  function show() {
    part("title").textContent = chosenTitle();
    part("percent").textContent = `${volume.value}%`;
  }

  picker.addEventListener("change", async () => {
    const file = picker.files?.[0];
    if (!file) return;
    const imported = await canvas.importSingleFile(file);
    // Emptied so that picking the same file again still fires `change`.
    picker.value = "";
    if (!imported.ok || imported.kind !== "audio")
      return canvas.toast((!imported.ok && imported.error) || "请选择音频文件", "alert");
    const title = imported.title || file.name || "本地配乐";
    if (![...choice.options].some(({ value }) => value === imported.src))
      choice.insertAdjacentHTML("beforeend", option(imported.src, title, `${title}（已导入）`));
    choice.value = imported.src;
    // Setting a value from code fires no `input` event, so the labels are refreshed by hand.
    show();
    canvas.toast(`已载入配乐：${title}`);
  });
  dialog.addEventListener("input", show);
  choice.value = bgmUrl;
  show();
}
