/*
 * Shows one person in full and offers what can be done with the picture: place it on the canvas,
 * use it in a conversation and, for the user's own people, change the section, rename or delete.
 * Work on the gallery goes through one helper that turns a failure into a toast and a false
 * answer. Placing and talking first obtain a copy of the picture, then close the dialog and move
 * to the other page; edits call changed so that the list is read again.
 */
import { type ListedPortrait, PORTRAIT_NAME_LENGTH } from "../../common/records/gallery";
import { asText, failureOf } from "../../common/values";
import { dataOf } from "../answer";
import { closeDialog, confirmRemoval, onPress, whileBusy } from "../shell/dialog-parts";
import { escapeHtml, icon, modalTitle, sourceOf } from "../shell/markup";
import type { PeopleDialog } from "./import";
import { sectionChoice } from "./section";

const EDITS =
  `<div class="modal-aside">` +
  `<button class="icon-button" type="button" data-rename aria-label="改名" title="改名">${icon("pencil")}</button>` +
  `<button class="icon-button" type="button" data-delete aria-label="删除" title="删除">${icon("trash")}</button></div>`;

/** Shows somebody, with all that can be done with their picture. */
export function openPerson(context: PeopleDialog, person: ListedPortrait) {
  const { shell, gallery, changed } = context;
  const { id, 标题: name } = person;
  const dialog = shell.openModal(
    `${modalTitle(name, "user")}<img class="person-full" src="${sourceOf(person.原图)}" alt="${escapeHtml(name)}" />` +
      (person.custom ? `<form>${sectionChoice(person.分区)}</form>` : "") +
      `<div class="modal-actions">${person.custom ? EDITS : ""}` +
      `<button class="button" type="button" data-talk>${icon("message")}用于对话</button>` +
      `<button class="button primary" type="button" data-place data-autofocus>${icon("image")}放到画布</button></div>`,
    { variant: "person-dialog" },
  );
  if (!dialog) return;

  /** Answers whether it was done; a failure is told. */
  async function done(work: () => Promise<unknown>): Promise<boolean> {
    // Errors end here, so the rename and removal dialogs receive true or false instead of a
    // rejection.
    try {
      await work();
      return true;
    } catch (error) {
      shell.showToast(asText(failureOf(error).message), "alert");
      return false;
    }
  }
  // Sends the id with just the field that was changed: a rename carries no section, and a new
  // section no title.
  const update = (change: { title?: string; section?: string }) =>
    done(async () => {
      await dataOf(gallery.updateCustomPortrait({ id, ...change }), "没有保存，请重试");
      // Reached only after the gallery has accepted the change; a refusal jumps to the toast in
      // done.
      changed();
    });

  // Both buttons share this order: copy, check that the dialog is still there, close it, then put
  // the picture to use. The button counts as busy until the whole of it has ended.
  const use = (attribute: string, put: (picture: { title: string; src: string }) => void) =>
    onPress(dialog, attribute, (_, button) =>
      whileBusy(button, () =>
        done(async () => {
          // What is passed on is the address of the copy, not that of the portrait, so a later
          // deletion of the person leaves placed pictures alone.
          const copy = await dataOf(gallery.copyCustomPortrait({ id }), "图片没有取到，请重试");
          // Whoever has closed the dialog meanwhile thought better of it.
          if (!dialog.isConnected) return;
          closeDialog(shell, dialog);
          put({ title: copy.title, src: copy.mediaUrl });
        }),
      ),
    );
  use("data-place", (picture) => {
    // The canvas is brought up before the node is added to it.
    shell.navigate("canvas");
    window.canvasDemo?.addNode("image", { ...picture, status: "ready", clear: true, silent: true });
    shell.showToast(`已把「${picture.title}」放到画布，连到新图片上就是参考`);
  });
  use("data-talk", (picture) => {
    // A project counts as begun when the name the canvas shows is among the saved projects. Then
    // the picture goes to the chat beside the canvas, otherwise to the composer on the home page.
    const isBegun = shell.state.projects.some((one) => one.name === window.canvasDemo?.getProjectName());
    const scope = isBegun ? "chat" : "home";
    shell.navigate(isBegun ? "canvas" : "home");
    if (isBegun) shell.openChatPane();
    shell.addChatMention({ ...picture, kind: "image" }, scope);
    // The page that has just been shown takes the keyboard first.
    requestAnimationFrame(() => document.getElementById(isBegun ? "chatInput" : "homePrompt")?.focus());
  });

  // The form exists for custom people alone, hence the optional call. A change of the radio
  // bubbles up to it and is saved at once, without a submit.
  dialog.querySelector("form")?.addEventListener("change", (event) => {
    void update({ section: (event.target as HTMLInputElement).value });
  });
  onPress(dialog, "data-rename", () =>
    shell.askForName({
      title: "改名",
      label: "名称",
      value: name,
      length: PORTRAIT_NAME_LENGTH,
      save: (title) => update({ title }),
    }),
  );
  onPress(dialog, "data-delete", () =>
    confirmRemoval(shell, {
      title: "删除人物",
      text: `<p>「<strong>${escapeHtml(name)}</strong>」和图片会从这台电脑上删除，无法恢复。已经放到画布和对话里的不受影响。</p>`,
      action: "删除",
      // The list is read again and the toast shown only once the deletion has succeeded; otherwise
      // the answer is false.
      run: () =>
        done(async () => {
          await dataOf(gallery.deleteCustomPortrait({ id }), "没有删除，请重试");
          changed();
          shell.showToast(`已删除「${name}」`);
        }),
    }),
  );
}
