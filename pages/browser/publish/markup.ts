/*
 * Builds the HTML strings of the publish workbench: a frame that is written once, and the smaller
 * pieces that are repainted inside it as the draft changes. The workbench finds its fields by
 * `data-part` and hears its buttons by their other `data-` attributes, so a name changed here has
 * to change there too.
 */
import { PLATFORM_CONFIG, PLATFORM_ORDER } from "../../../common/platforms";
import type { ListedProfile } from "../../../common/records/browser";
import { escapeHtml, icon } from "../../shell/markup";
import { button, option } from "../parts";
import { isHandoff, type PublishDraft } from "./draft";

/**
 * `label` and `attributes` go into the markup unescaped, so pass fixed text, not user input.
 */
const box = (name: string, label: string, attributes = "") =>
  `<label class="check"><input type="checkbox" data-part="${name}" ${attributes} />${label}</label>`;

/** What stays while the workbench is shown; the draft's values are put in afterwards. */
export function frameOf(draft: PublishDraft, isModal: boolean): string {
  const handoff = isHandoff(draft);
  // A handoff draft is bound to its platform, so that one is the sole tab.
  const tabs = (handoff ? [draft.platform] : PLATFORM_ORDER).map(
    (id) => `<button type="button" data-platform="${id}">${PLATFORM_CONFIG[id].name}</button>`,
  );
  const popOut = `<button class="icon-button" type="button" data-pop-out aria-label="在弹窗中打开" title="在弹窗中打开">${icon("maximize")}</button>`;
  return `${handoff ? "<p>请核对下方的创作者中心账号。填入后会停在发布页面，供你检查封面和文案。</p>" : ""}
    <div class="tabs publish-platforms" role="group" aria-label="发布平台">${tabs.join("")}</div>
    <div class="browser-row"><select class="input browser-grow" data-part="account" aria-label="发布账号"></select>${isModal ? "" : popOut}</div>
    <div class="browser-assets" data-part="assets" role="group" aria-label="选择素材"></div>
    <div class="browser-row">
      <input class="input browser-grow" type="text" maxlength="60" autocomplete="off" data-part="title" aria-label="作品标题" />
      <small data-part="counter"></small>${button("", 'data-part="write" data-write title="AI 根据选中素材生成标题、正文和话题"')}
    </div>
    <textarea class="input" rows="4" data-part="content" aria-label="正文文案" placeholder="输入正文文案…"></textarea>
    <div class="input publish-tags" data-part="tagBox"><span data-part="tags"></span><input type="text" autocomplete="off" data-part="tag" aria-label="话题" /></div>
    ${handoff ? box("ai", "使用了 AI 生成内容") + box("preview", "在创作者中心核对封面和发布信息", "disabled") : box("preview", "停在发布前一步")}
    ${button("", 'data-part="submit" data-submit', "primary large")}`;
}

export const ADD_LOCAL = `<button class="browser-asset" type="button" data-add-local title="从电脑添加图片或视频"><span class="browser-thumb">+ 本地</span></button>`;

/**
 * An account space without a cookie status counts as logged out and gets the white mark.
 */
export const accountOptions = (profiles: ListedProfile[], { platform, profileId }: PublishDraft) =>
  profiles
    .map(({ id, name, cookieStatus }) =>
      option(id, `${cookieStatus?.[platform].loggedIn ? "🟢" : "⚪"} ${name}`, id === profileId),
    )
    .join("");

/**
 * Escaped for the text and again for the attribute. The browser decodes the attribute, so the
 * remove handler can compare it with the raw tag.
 */
export const tagChip = (tag: string) =>
  `<span class="chip">#${escapeHtml(tag)}<button type="button" data-remove-tag="${escapeHtml(tag)}" aria-label="删除话题">×</button></span>`;

export function submitLabel(draft: PublishDraft): string {
  // Asked first: for a handoff `submitMode` has no say in the label.
  if (isHandoff(draft)) return "填入抖音创作者中心";
  return draft.submitMode === "direct" ? "仿真人填写并发布" : "开始仿真人填写";
}
