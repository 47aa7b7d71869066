/*
 * Draws and runs the head of the account dialog: the markup is a plain string with ids, and
 * installAvatar puts a painter and a binder on the shell that look those ids up. The binder
 * therefore has to run after the markup is in the document. A chosen or dropped file is turned
 * into a data URL and sent over the account bridge; removal sends an empty string by the same
 * path. The result goes into the session user on the shell, and the painter reads picture, name
 * and status back from there.
 */
import { escapeHtml, icon } from "../markup";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { imageToAvatarDataUrl } from "./avatar-image";
import { accountBridge, authResult, messageOf } from "./replies";
import { accountName, avatarDataUrl } from "./session";

/** The head of the account dialog: who is signed in, and the picture, which also takes a dropped file. */
export const accountHeadMarkup = (): string => `<header class="account-head" id="acctAvatarDrop">
    <button class="avatar-button" type="button" id="acctAvatarButton" title="点击上传头像，也可以把图片拖进来" aria-label="更换头像"></button>
    <div class="account-who">
      <strong id="acctName"></strong>
      <span id="acctStatus"></span>
    </div>
    <p class="account-hint"><span id="acctAvatarHint"></span>
      <button class="text-button" type="button" id="acctAvatarRemove" aria-label="移除头像">移除</button></p>
    <input type="file" id="acctAvatarFile" accept="image/png,image/jpeg,image/webp" tabindex="-1" aria-hidden="true" hidden />
  </header>`;

export function installAvatar(shell: Shell): void {
  async function saveAccountAvatar(avatar: string): Promise<void> {
    const bridge = accountBridge();
    if (!bridge?.setAvatar) throw new Error("当前版本不支持改头像，请更新到最新版");
    // Noted before the wait: if another account is signed in by the time the reply comes, its user
    // must not be given this picture.
    const asked = shell.accountId();
    const { user } = authResult(await bridge.setAvatar({ avatar }));
    const current = shell.accountSession.user;
    // A reply without a user still counts as saved; the picture just sent is then laid over the
    // current user, and "" clears it.
    if (asked === shell.accountId() && current) shell.setAccountUser(user ?? { ...current, avatar });
    paintAccountHead();
  }

  function paintAccountHead(): void {
    const { user, offline } = shell.accountSession;
    const button = element("acctAvatarButton");
    if (!button) return;
    const image = avatarDataUrl(user);
    // An empty string means no picture: it drops the class, brings the icon and hides the removal
    // button below.
    button.classList.toggle("has-image", image !== "");
    button.innerHTML =
      (image ? `<img src="${escapeHtml(image)}" alt="账号头像" />` : icon("users")) +
      `<span class="avatar-badge">${icon("upload")}</span>`;
    // Signed out there is no account that could keep a picture.
    element<HTMLButtonElement>("acctAvatarButton")!.disabled = !user;
    element("acctAvatarRemove")!.hidden = image === "";
    element("acctAvatarHint")!.textContent = !user
      ? ""
      : image
        ? "头像已随账号保存"
        : "上传的头像会随账号保存";
    element("acctName")!.textContent = accountName(user);
    element("acctStatus")!.textContent = !user
      ? "未登录 · 仅本地接入可用"
      : offline
        ? "离线缓存，重新联网后自动同步"
        : "已通过手机号登录";
  }

  function bindAccountAvatar(): void {
    const button = element<HTMLButtonElement>("acctAvatarButton");
    const input = element<HTMLInputElement>("acctAvatarFile");
    const zone = element("acctAvatarDrop");
    if (!button || !input || !zone) return;

    // The attribute itself is the lock, shared by upload and removal, so there is no second flag
    // to keep in step.
    const isBusy = () => button.getAttribute("aria-busy") === "true";
    async function busyWith(work: () => Promise<void>, done: string, failed: string): Promise<void> {
      if (isBusy()) return;
      button!.setAttribute("aria-busy", "true");
      try {
        await work();
        shell.showToast(done);
      } catch (error) {
        shell.showToast(messageOf(error, failed), "alert");
      } finally {
        button!.removeAttribute("aria-busy");
        // So that the same file can be chosen again.
        input!.value = "";
      }
    }

    // Click and drop both end here. A missing file, as when text is dropped, or a missing user
    // ends it silently.
    function take(file: File | undefined): void {
      if (!file || !shell.accountSession.user) return;
      if (shell.accountSession.offline) shell.showToast("当前离线，联网后才能保存头像", "alert");
      else
        void busyWith(
          async () => saveAccountAvatar(await imageToAvatarDataUrl(file)),
          "头像已保存到账号，下次登录仍会显示",
          "头像上传失败",
        );
    }

    button.addEventListener("click", () => input.click());
    input.addEventListener("change", () => take(input.files?.[0]));
    const mark = (over: boolean) => zone.classList.toggle("is-drop-target", over);
    zone.addEventListener("dragover", (event) => {
      // Without this the browser does not accept a drop here, and the drop event never comes.
      event.preventDefault();
      mark(true);
    });
    zone.addEventListener("dragleave", () => mark(false));
    zone.addEventListener("drop", (event) => {
      // Keeps the browser from opening the dropped picture in place of the page.
      event.preventDefault();
      mark(false);
      take(event.dataTransfer?.files[0]);
    });
    element("acctAvatarRemove")?.addEventListener(
      "click",
      () => void busyWith(() => saveAccountAvatar(""), "已恢复默认头像", "移除失败"),
    );
  }

  Object.assign(shell, { paintAccountHead, bindAccountAvatar });
}
