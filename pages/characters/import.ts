/*
 * Opens a dialog that names new people and stores them in the custom gallery under one shared
 * section. The form sends its rows one after another; a row that is stored disappears, while a
 * refused one stays with the first failure shown below. The dialog closes itself once a run ends
 * without failure, so the user can correct what is left and submit again.
 */
import type { KelvoDesktop } from "../../common/channels";
import { PORTRAIT_NAME_LENGTH } from "../../common/records/gallery";
import { asText, failureOf } from "../../common/values";
import { dataOf } from "../answer";
import { cancelButton, closeDialog, whileBusy } from "../shell/dialog-parts";
import { escapeHtml, icon, modalTitle, sourceOf } from "../shell/markup";
import type { Replica } from "../shell/replica";
import { sectionChoice } from "./section";

export interface PeopleDialog {
  shell: Replica;
  gallery: KelvoDesktop["characterGallery"];
  /**
   * Called after the gallery has been altered, so that the owner of the list can read it again.
   */
  changed(): void;
}

export interface NewPerson {
  /** What the program reads, and what the page shows of it. */
  src: string;
  /**
   * May differ from src: for a chosen file, src is its path on the disk and this is an object URL.
   */
  preview: string;
  title: string;
}

/**
 * The index ties a row to its entry in people and stays right when other rows are removed. The
 * title is cut beforehand because maxlength limits typing, not a value set in markup.
 */
const card = ({ preview, title }: NewPerson, index: number) =>
  `<li data-newcomer="${index}"><img src="${sourceOf(preview)}" alt="" />` +
  `<label class="field"><span>名称</span><input class="input" name="title" maxlength="${PORTRAIT_NAME_LENGTH}" autocomplete="off" spellcheck="false" ${index === 0 ? "data-autofocus" : ""} value="${escapeHtml(title.slice(0, PORTRAIT_NAME_LENGTH))}" /></label></li>`;

/** Asks for the names of new people and what their pictures are for. Whoever cannot be taken in stays in the dialog. */
export function openImport({ shell, gallery, changed }: PeopleDialog, people: NewPerson[]) {
  const dialog = shell.openModal(
    `${modalTitle("导入人物", "user-plus")}<form class="modal-form"><ul class="newcomers">${people.map(card).join("")}</ul>` +
      `${sectionChoice()}<p class="field-hint">图片留在这台电脑上，用到这个人物时才会随请求发出。</p><p class="notice danger" role="alert" data-problem hidden></p>` +
      `<div class="modal-actions">${cancelButton}<button class="button primary" type="submit">导入${people.length > 1 ? ` ${people.length} 人` : ""}</button></div></form>`,
    { wide: people.length > 1 },
  );
  if (!dialog) return;
  const form = dialog.querySelector("form")!;
  const submit = form.querySelector<HTMLButtonElement>("[type='submit']")!;
  const problem = form.querySelector<HTMLElement>("[data-problem]")!;
  // Selects the first suggested name, so that typing replaces it.
  requestAnimationFrame(() => form.querySelector<HTMLInputElement>("[name='title']")?.select());

  async function takeIn() {
    const section = new FormData(form).get("section") as string;
    const names: string[] = [];
    let failure = "";
    // querySelectorAll gives a fixed list, so removing rows inside the loop skips nobody.
    for (const row of form.querySelectorAll<HTMLElement>("[data-newcomer]")) {
      const { src } = people[Number(row.dataset.newcomer)]!;
      const title = row.querySelector("input")!.value;
      try {
        const request = gallery.importCustomPortrait({ src, title, section });
        names.push((await dataOf(request, "导入人物库失败")).标题);
        // Because stored rows go, a second submit sends just those that failed.
        row.remove();
      } catch (error) {
        // Keeps the first message; later failures do not replace it.
        failure ||= asText(failureOf(error).message);
      }
    }
    // Runs after a partial success too. Two names are listed in the toast, while three become 「3
    // 人」.
    if (names.length > 0) {
      changed();
      shell.showToast(`已存入人物库：${names.length > 2 ? `${names.length} 人` : names.join("、")}`);
    }
    problem.hidden = !failure;
    problem.innerHTML = `${icon("alert")}<span>${escapeHtml(failure)}</span>`;
    return !failure;
  }

  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    // Keeps a second run from sending the same rows while the button is disabled.
    if (submit.disabled) return;
    if (await whileBusy(submit, takeIn)) closeDialog(shell, dialog);
  });
}
