/*
 * Shows a draft for publishing, writes the user's edits back into it, and passes it on to the
 * copywriter or the publisher. The draft holds the state and the fields follow it: handlers change
 * the draft, then a paint brings the screen in line. One draft may be on several screens, so a
 * press ends in `paintAll`, while typing repaints just its own screen. A tag still being typed is
 * outside the draft until `commitTag` takes it in.
 */
import { normalizeTagTokenList, normalizeUiPlatform, PLATFORM_CONFIG } from "../../../common/platforms";
import type { ListedProfile, ProfileListing } from "../../../common/records/browser";
import { failureOf } from "../../../common/values";
import { onPress } from "../../shell/dialog-parts";
import { repaint } from "../../shell/markup";
import { complain, ignore, loadProfilesData, type Pane, succeeded } from "../context";
import { assetButton, markChosen, part } from "../parts";
import { writeCopy } from "./copy";
import { assetsOf, choose, isHandoff, type PublishDraft } from "./draft";
import { ADD_LOCAL, accountOptions, frameOf, submitLabel, tagChip } from "./markup";

/** The workbenches that are shown. An answer that comes late paints these, and never opens one. */
const painters = new Map<HTMLElement, (listing?: ProfileListing) => void>();
/**
 * Both sets hold the draft object itself, not a screen, so a workbench opened later on the same
 * draft still shows its button disabled.
 */
const writing = new Set<PublishDraft>();
const publishing = new Set<PublishDraft>();

/** `listing`: the account spaces, when they are known anew. */
export function paintAll(listing?: ProfileListing) {
  // A Map may lose entries while it is walked. Screens that have left the document are dropped
  // here, not when they close.
  for (const [screen, paint] of painters) {
    if (screen.isConnected) paint(listing);
    else painters.delete(screen);
  }
}

/** Its button is disabled meanwhile, wherever the draft is shown. */
async function busy(drafts: Set<PublishDraft>, draft: PublishDraft, work: () => Promise<unknown>) {
  // A second press while the first is under way does nothing.
  if (drafts.has(draft)) return;
  drafts.add(draft);
  paintAll();
  // `finally` frees the button after a failure as well; the rejection still reaches the caller.
  await work().finally(() => {
    drafts.delete(draft);
    paintAll();
  });
}

async function addLocalFiles({ desktop }: Pane, draft: PublishDraft) {
  const wish = desktop.media.pickFiles({ title: "选择要发布的图片或视频文件", kinds: ["video", "image"] });
  const picked = await wish.catch(ignore);
  const locals = draft.extraLocalAssets;
  // A rejected pick, or an answer that is not ok, leaves an empty list, and the draft stays as it
  // was.
  for (const { path: src, name, kind } of picked?.ok ? picked.data.files : []) {
    const asset = {
      id: `local-${locals.length}`,
      title: name || "本机文件",
      src,
      kind: kind === "video" ? kind : "image",
    };
    // The path identifies a file: picking it again adds no second entry, but it is still passed to
    // `choose`.
    if (!locals.some((one) => one.src === src)) locals.push(asset);
    choose(draft, asset);
  }
}

async function publish(pane: Pane, draft: PublishDraft) {
  const { platform, postType, profileId, title, content, tags, submitMode, aiGenerated } = draft;
  // Taken before the first await, so edits made while the page opens do not reach this request.
  // `tags` is shared, not copied; the handlers below replace that array and never change it in
  // place.
  const request = { platform, postType, profileId, title, content, tags, submitMode, aiGenerated };
  const files = [...draft.selectedSrcs];
  // A handoff needs the pane opened first; if that does not succeed, nothing is sent.
  if (isHandoff(draft) && !(await pane.open())) return;
  pane.shell.showToast("正在打开创作者页面并模拟真人键鼠输入与激活 #标签…", "info");
  // Set just while the request runs, and just when the post belongs to another account space than
  // the active one.
  if (profileId !== pane.state?.activeProfileId) draft.takesTo = profileId;
  const answer = await succeeded(pane, pane.browser.publishPost({ ...request, files }), "自动填写发布页失败");
  delete draft.takesTo;
  if (answer) pane.shell.showToast(answer.message || "已完成仿真人填写");
}

/** Collects a post and hands it to the publisher. Without `popOut` the screen lies in the shell's dialog. */
export async function renderPublishWorkbench(
  pane: Pane,
  screen: HTMLElement,
  draft: PublishDraft,
  popOut?: () => void,
) {
  // The listeners below hold on to nodes of this frame, so later paints fill its parts and must
  // not write the whole again.
  screen.innerHTML = frameOf(draft, !popOut);
  const field = (name: string) => part<HTMLInputElement>(screen, name);
  const [title, content, tag] = ["title", "content", "tag"].map(field);
  let profiles: ListedProfile[] = [];

  function paintFields() {
    const { titleLimit } = PLATFORM_CONFIG[draft.platform];
    for (const tab of screen.querySelectorAll<HTMLElement>("[data-platform]")) {
      tab.setAttribute("aria-pressed", String(tab.dataset.platform === draft.platform));
    }
    repaint(field("account"), accountOptions(profiles, draft));
    // This runs on every input event outside the tag field, so a field that already holds the
    // draft's text is left alone, caret and all.
    if (title.value !== draft.title) title.value = draft.title;
    if (content.value !== draft.content) content.value = draft.content;
    title.placeholder = `填写${draft.platform === "shipinhao" ? "短" : ""}标题（≤${titleLimit}字）`;
    field("counter").textContent = `${draft.title.length}/${titleLimit}`;
    // Too long a title is marked, not cut. With a limit of 20, a title of 21 shows 21/20 in the
    // error style. `length` counts UTF-16 units, so many emoji count as two.
    field("counter").classList.toggle("field-error", draft.title.length > titleLimit);
    repaint(field("tags"), draft.tags.map(tagChip).join(""));
    tag.placeholder = draft.tags.length > 0 ? "继续加话题…" : "输入 #话题词 回车激活变蓝…";
    // Anything but "direct" shows as stopping before the publish step.
    field("preview").checked = draft.submitMode !== "direct";
    if (isHandoff(draft)) field("ai").checked = draft.aiGenerated === true;
    const isWriting = writing.has(draft);
    Object.assign(field("write"), { disabled: isWriting, textContent: isWriting ? "生成中…" : "✨ AI 帮写" });
    const isFilling = publishing.has(draft);
    Object.assign(field("submit"), {
      disabled: isFilling,
      textContent: isFilling ? "填写中…" : submitLabel(draft),
    });
  }

  function paint(listing?: ProfileListing) {
    // Without a listing, the accounts known last stay.
    profiles = listing?.profiles ?? profiles;
    // A listing may be older than the space that the browser has gone to.
    if (listing && !profiles.some(({ id }) => id === draft.profileId))
      draft.profileId = pane.state?.activeProfileId ?? listing.activeProfileId;
    // The buttons are drawn unselected and marked afterwards, so a change of choice alone leaves
    // this markup the same.
    const assets = assetsOf(draft).map((asset) => assetButton(asset, false));
    repaint(field("assets"), assets.join("") + ADD_LOCAL);
    markChosen(field("assets"), draft.selectedSrcs);
    paintFields();
  }

  const loadAccounts = async () => paintAll(await loadProfilesData(pane));

  function commitTag() {
    draft.tags = normalizeTagTokenList([...draft.tags, tag.value]);
    tag.value = "";
  }

  // The tag field is committed first, so that writing or submitting sees a word that was typed but
  // not yet entered.
  const press = (attribute: string, work: (value: string) => unknown) =>
    onPress(screen, attribute, async (value) => {
      commitTag();
      await work(value);
      paintAll();
    });
  press("data-platform", (id) => {
    draft.platform = normalizeUiPlatform(id);
    // Not awaited: the press repaints at once with the known accounts, and again when the new
    // listing arrives.
    void loadAccounts();
  });
  press("data-asset", (src) => {
    const asset = assetsOf(draft).find((one) => one.src === src);
    // `delete` returns true for a chosen asset, which ends the press there. For one that was not
    // chosen it returns false, and `choose` runs: a toggle.
    if (asset && !draft.selectedSrcs.delete(src)) choose(draft, asset);
  });
  press("data-add-local", () => addLocalFiles(pane, draft));
  press("data-remove-tag", (gone) => (draft.tags = draft.tags.filter((one) => one !== gone)));
  press("data-pop-out", () => popOut?.());
  press("data-write", () =>
    busy(writing, draft, () =>
      writeCopy(draft, pane.desktop.mirabo.chat).then(
        () => pane.shell.showToast("已自动生成标题、正文与话题标签"),
        (error) => complain(pane, failureOf(error).message || "生成文案失败，可手动填写后继续发布"),
      ),
    ),
  );
  press("data-submit", async () => {
    // What has left the canvas since it was chosen is not published.
    paint();
    if (draft.selectedSrcs.size === 0) return complain(pane, "请先点击上方素材缩略图或「+ 本地」");
    if (!draft.title.trim()) {
      title.focus();
      return complain(pane, "请填写作品标题");
    }
    // Only the dialog closes. Publishing goes on from the draft and does not need the screen.
    if (!popOut) pane.shell.closeModal();
    await busy(publishing, draft, () => publish(pane, draft));
  });

  screen.addEventListener("input", ({ target }) => {
    if (target === tag) return;
    Object.assign(draft, { title: title.value, content: content.value });
    // Read only when the account itself changed. Until the first listing comes the select has no
    // options and its value is empty, so reading it on each input would wipe the draft's account.
    if (target === field("account")) draft.profileId = field("account").value;
    draft.submitMode = field("preview").checked ? "preview" : "direct";
    if (isHandoff(draft)) draft.aiGenerated = field("ai").checked;
    paintFields();
  });
  tag.addEventListener("keydown", (event) => {
    // Enter while composing picks a candidate of the input method and must not commit the tag.
    if (event.isComposing) return;
    // Preventing the default keeps the comma out of the field. Backspace in an empty field takes
    // off the last tag: [a, b] becomes [a].
    if (["Enter", ",", "，"].includes(event.key)) {
      event.preventDefault();
      commitTag();
    } else if (event.key === "Backspace" && !tag.value) draft.tags = draft.tags.slice(0, -1);
    paintFields();
  });
  // An input method's comma comes without a key.
  tag.addEventListener("input", (event) => {
    if ((event as InputEvent).isComposing || !/[,，]$/.test(tag.value)) return;
    commitTag();
    paintFields();
  });
  tag.addEventListener("blur", ({ relatedTarget }) => {
    // A button commits when it is pressed; a new row of chips now would move it from under the pointer.
    if (
      relatedTarget instanceof HTMLButtonElement &&
      relatedTarget.matches(":hover") &&
      screen.contains(relatedTarget)
    )
      return;
    commitTag();
    paintFields();
  });
  field("tagBox").addEventListener("click", () => tag.focus());

  // Registered before the accounts load, because their listing reaches this screen through
  // `paintAll`. The paint between them shows the draft without waiting.
  painters.set(screen, paint);
  paint();
  await loadAccounts();
}
