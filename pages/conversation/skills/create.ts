/*
 * Turns a short form into the text of a SKILL.md and shows it for copying. Submitting the form
 * builds the document, makes an id from the clock and opens a second dialog with the result. The
 * function that forgets the kept input is handed on to that dialog, so the input outlives the
 * form. Nothing is written to disk here.
 */
import { copyPlainText } from "../../shell/clipboard";
import { cancelButton, keepWriting, onPress } from "../../shell/dialog-parts";
import { escapeHtml, icon, modalTitle } from "../../shell/markup";
import type { Shell } from "../../shell/shell";

/** The SKILL.md of a skill that the user has described. */
export function skillDocument(name: string, summary: string, steps: string): string {
  // Blank lines drop out before the numbering: "cut", an empty line and "paste" become "1. cut"
  // and "2. paste". With no steps at all, one general step stands in.
  const lines = steps
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const about = summary || name;
  const numbered = (lines.length > 0 ? lines : ["按用户给出的素材与目标执行"]).map(
    (line, at) => `${at + 1}. ${line}`,
  );
  return [
    "---",
    `name: ${name}`,
    `description: ${about}`,
    "---",
    "",
    `# ${name}`,
    "",
    about,
    "",
    ...numbered,
    "",
  ].join("\n");
}

export function openCreateSkillModal(shell: Shell): void {
  const dialog = shell.openModal(
    `${modalTitle("创建技能", "skill")}` +
      `<p class="modal-lead">Kelvo 的技能是 <code>skills/&lt;id&gt;/SKILL.md</code> 目录包。填完会生成一份可直接落盘的 SKILL.md，放进技能目录后重启生效。</p>` +
      `<form class="modal-form">` +
      `<input class="input" name="name" required maxlength="40" autocomplete="off" data-autofocus placeholder="技能名称，例如：产品图精修" aria-label="技能名称" />` +
      `<input class="input" name="summary" maxlength="80" autocomplete="off" placeholder="一句话说明（显示在技能列表里）" aria-label="一句话说明" />` +
      `<textarea class="input" name="steps" rows="5" placeholder="分步骤写清流程，每行一步" aria-label="技能步骤"></textarea>` +
      `<div class="modal-actions">${cancelButton}<button class="button primary" type="submit">生成 SKILL.md</button></div></form>`,
  );
  // Without a dialog there is no form to wire up.
  if (!dialog) return;
  const form = dialog.querySelector("form")!;
  const forget = keepWriting(dialog, "skill");
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    const written = (name: string) => String(new FormData(form).get(name) ?? "").trim();
    const name = written("name");
    // The required attribute accepts a name made of spaces, which is empty once trimmed.
    if (!name) {
      form.querySelector("input")!.focus();
      return;
    }
    // The time in base 36 keeps the id short, with digits and small letters: 1000 would give
    // "custom-rs".
    openSkillTemplateModal(
      shell,
      `custom-${Date.now().toString(36)}`,
      skillDocument(name, written("summary"), written("steps")),
      forget,
    );
  });
}

/** Until it has been copied, or closed with a button, what was written for it is kept. */
function openSkillTemplateModal(shell: Shell, id: string, markdown: string, forget: () => void): void {
  const dialog = shell.openModal(
    `${modalTitle("SKILL.md 已生成", "check")}` +
      `<p class="modal-lead">保存到 <code class="skill-place">skills/${id}/SKILL.md</code> 后重启 Kelvo，技能会出现在「我的」分类里。</p>` +
      `<textarea class="input skill-document" rows="12" readonly aria-label="SKILL.md 内容">${escapeHtml(markdown)}</textarea>` +
      `<div class="modal-actions"><button class="button" type="button" data-close-modal>关闭</button>` +
      `<button class="button primary" type="button" data-copy-skill data-autofocus>${icon("copy")}复制内容</button></div>`,
  );
  if (!dialog) return;
  const place = dialog.querySelector(".skill-place")!;
  // The relative path stands in the dialog until the answer replaces it. Without the desktop
  // bridge it simply stays.
  void window.kelvoDesktop?.skills.place({ id }).then((file) => (place.textContent = file));
  onPress(dialog, "data-close-modal", forget);
  onPress(dialog, "data-copy-skill", async () => {
    const field = dialog.querySelector("textarea")!;
    // What was written is forgotten after a successful copy. If copying fails, it is kept and the
    // text is selected, so the user can copy it by hand.
    if (await copyPlainText(field.value)) {
      forget();
      shell.showToast("SKILL.md 已复制到剪贴板");
      return;
    }
    field.select();
    shell.showToast("没能复制，请手动复制选中的文字", "alert");
  });
}
