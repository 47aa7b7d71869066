/*
 * Shows the terms and the privacy policy and holds the consent gate. At the start,
 * initLegalConsent loads the texts, asks for the status and opens a locked dialog if nothing was
 * accepted yet; accepting records it over the bridge and unlocks. Both the gate and the plain
 * reader take their texts from one cache that loadLegalDocs fills, so loading comes before
 * drawing. The status is kept in shell.legalState, from which the about pane is painted again.
 */
import type { LegalDoc, LegalDocs, LegalStatus } from "../../../common/channels/shell";
import { escapeHtml, icon, modalTitle } from "../markup";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { wireTabs } from "./tabs";

const legalBridge = () => window.kelvoDesktop?.legal;

/**
 * The texts are escaped piece by piece, so a document can bring no markup of its own. A missing
 * one gives a sentence that says so, not an empty box.
 */
const legalDocHtml = (doc: LegalDoc | undefined): string =>
  doc
    ? doc.sections
        .map(
          ({ heading, paragraphs }) =>
            `<section><h3>${escapeHtml(heading)}</h3>${paragraphs.map((text) => `<p>${escapeHtml(text)}</p>`).join("")}</section>`,
        )
        .join("")
    : "<p>协议内容读取失败，请稍后重试。</p>";

const gateMarkup = (terms: string) => `${modalTitle("隐私政策与服务条款", "book")}
  <p class="modal-lead">在使用 Kelvo Design 之前，请阅读并同意以下条款。你对自己生成的全部内容负责，不得用于违法或侵害他人权益的用途。</p>
  <div class="tabs" id="legalTabs" role="tablist" aria-label="条款">
    <button type="button" role="tab" data-doc="terms" aria-controls="legalBody">服务条款</button>
    <button type="button" role="tab" data-doc="privacy" aria-controls="legalBody">隐私政策</button>
  </div>
  <div class="legal-text" id="legalBody" role="tabpanel" aria-label="条款正文" tabindex="0" data-autofocus>${terms}</div>
  <label class="check legal-check"><input type="checkbox" id="legalAgree" /><span>我已完整阅读并同意《服务条款》与《隐私政策》，并承诺不将本软件用于任何违法、侵权或侵害他人权益的用途。</span></label>
  <div class="modal-actions">
    <button class="button" type="button" id="legalDecline">不同意并退出</button>
    <button class="button primary" type="button" id="legalAccept" disabled>同意并继续</button>
  </div>`;

/** The terms and the privacy policy, and the gate that stays until they are accepted. */
export function installLegal(shell: Shell): void {
  let legalDocsCache: LegalDocs | undefined;
  let legalGateShown = false;

  // A failure is not kept: the result is then undefined and the next call asks again. A success is
  // kept as long as the page lives.
  async function loadLegalDocs(): Promise<LegalDocs | undefined> {
    if (legalDocsCache) return legalDocsCache;
    try {
      const reply = await legalBridge()!.docs();
      if (reply.ok) legalDocsCache = reply.data;
    } catch {}
    return legalDocsCache;
  }
  // Looks in the cache without waiting, so it finds nothing before loadLegalDocs has succeeded.
  const docOf = (id: string | undefined) => legalDocsCache?.docs.find((doc) => doc.id === id);

  async function openLegalDoc(id: "terms" | "privacy", { returnTo = "" } = {}): Promise<void> {
    await loadLegalDocs();
    const doc = docOf(id);
    const back = returnTo === "account";
    shell.openModal(
      `${modalTitle(doc?.title ?? "协议", "book")}
      <p class="modal-lead">版本 ${escapeHtml(doc?.version || "—")} · 更新于 ${escapeHtml(doc?.updatedAt || "—")}</p>
      <div class="legal-text" tabindex="0" role="document" aria-labelledby="modalTitle" data-autofocus>${legalDocHtml(doc)}</div>
      <div class="modal-actions"><button class="button" type="button" id="legalDocClose">${back ? `${icon("arrow-left")}返回` : "关闭"}</button></div>`,
      { variant: "legal" },
    );
    element("legalDocClose")?.addEventListener("click", () => {
      shell.closeModal();
      // Undefined stands for the default tab, the overview. Signed out, that tab would lead to the
      // login dialog, so the way back goes to "about".
      if (back) void shell.openAccount(shell.accountSession.user ? undefined : "about");
    });
  }

  // Expects the documents to be loaded; otherwise the gate opens with the sentence for a failed
  // reading in place of the terms.
  function openLegalConsent(status: LegalStatus): void {
    shell.openModal(gateMarkup(legalDocHtml(docOf("terms"))), {
      locked: true,
      hideClose: true,
      variant: "legal",
    });
    const [tabs, body] = [element("legalTabs")!, element("legalBody")!];
    const agree = element<HTMLInputElement>("legalAgree")!;
    const accept = element<HTMLButtonElement>("legalAccept")!;
    // The callback uses the very constant that this call fills, so it may run on a later choice of
    // tab but not before wireTabs has returned.
    const mark = wireTabs(tabs, (tab) => {
      mark(tab);
      body.innerHTML = legalDocHtml(docOf(tab.dataset.doc));
      body.scrollTop = 0;
    });
    // The body was drawn with the terms already; just the tab has to be marked to match.
    mark(tabs.querySelector<HTMLElement>("[data-doc='terms']")!);
    agree.addEventListener("change", () => {
      accept.disabled = !agree.checked;
    });

    function leave(): void {
      // The gate was opened locked, so the lock comes off before it is closed.
      shell.unlockModal();
      shell.closeModal();
      // The gate can come before anything had the keyboard.
      if (shell.state.route === "home") element("homePrompt")?.focus();
    }
    accept.addEventListener("click", async () => {
      // Stops a second press while the first is on its way.
      accept.disabled = true;
      accept.textContent = "提交中…";
      // What could not be recorded is asked again at the next start; the gate never traps anybody.
      const reply = await legalBridge()
        ?.accept()
        .catch(() => undefined);
      // If recording fails, acceptance holds for this run alone, laid over the status that opened
      // the gate.
      shell.legalState = reply?.ok ? reply.data : { ...status, accepted: true };
      leave();
      shell.showToast("已同意服务条款与隐私政策");
      shell.paintAbout();
    });
    element("legalDecline")!.addEventListener("click", () => {
      // Where there is no program to quit, declining simply closes the gate and leaves legalState
      // as it was.
      const quit = window.kelvoDesktop?.app.quit;
      if (quit) quit().catch(() => shell.showToast("没能退出，请直接关闭窗口", "alert"));
      else leave();
    });
  }

  async function initLegalConsent(): Promise<void> {
    if (!legalBridge()) return;
    await loadLegalDocs();
    const reply = await legalBridge()!
      .status()
      .catch(() => undefined);
    // Without a status nothing is known about consent, so the gate stays away and legalState
    // remains null.
    if (!reply?.ok) return;
    shell.legalState = reply.data;
    shell.paintAbout();
    if (reply.data.accepted || legalGateShown) return;
    // Set before opening, so a repeated call in the same page does not put up a second gate.
    legalGateShown = true;
    openLegalConsent(reply.data);
  }

  Object.assign(shell, { legalState: null });
  Object.assign(shell.replica, { openLegalDoc, openLegalConsent, initLegalConsent });
}
