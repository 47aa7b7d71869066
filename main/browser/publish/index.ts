import type { BrowserProfile, PublishPostRequest, PublishPostResult } from "../../../common/records/browser";
import { reasonOf } from "../../../common/values";
import { createQueue } from "../../base/queue";
import type { BrowserCore } from "../core";
import { refused } from "../outcomes";
import { createHumanInputDriver } from "../page/hands";
import type { Uploads } from "../page/uploads";
import type { Tab } from "../tabs";
import type { Vizdrive } from "../vision";
import { type Draft, normalizeDraft } from "./draft";
import { BUTTON_NAMES, createForm } from "./form";
import { SUCCESS_PATHS } from "./signs";

/** Nobody watches a film being uploaded, and it must not be uploaded for nothing. */
const AWAY_LIMIT = 600_000;
const STOPPED = "已停止，这条作品没有提交";

export interface PublisherOptions {
  core: BrowserCore;
  uploads: Pick<Uploads, "uploadFilesToInput">;
  vision: Pick<Vizdrive, "pointOut">;
  /** How long a page may take to confirm a press. */
  confirmTimeout: number;
}

/** Fills a platform's creator page in, and calls a post published only when that page has said so. */
export function createSocialPublisher({ core, uploads, vision, confirmTimeout }: PublisherOptions) {
  const { tabs, profiles, view } = core;
  const inTurn = createQueue();
  let cancels = 0;

  async function openTab(
    url: string,
    profile: BrowserProfile,
    unseen: boolean,
    wantsNew?: boolean,
  ): Promise<Tab> {
    if (unseen) return tabs.createTab(url, { profileId: profile.id, behind: true });
    const newTab = wantsNew || (await core.holdsWriting(tabs.getActiveTab(profile.id)?.id));
    // Only now: somebody may have gone to another space meanwhile.
    profiles.activate(profile);
    return core.bringUp({ url, newTab });
  }

  async function publish(
    draft: Draft,
    profileId: string,
    request: PublishPostRequest,
    signal?: AbortSignal,
  ): Promise<PublishPostResult> {
    const { platform, submitMode } = draft;
    const start = platform.creatorStatusUrl ?? platform.publishVideoUrl;
    const unseen = request.notifyRenderer === false;
    let tab: Tab | undefined;
    let step = "打开发布页";
    let checked = false;
    let pressed = false;
    let hasFiles = false;
    let hasForm = false;
    /** After the press only the page can say what became of the post. */
    function checkStop() {
      if (!pressed) signal?.throwIfAborted();
    }
    function begin(name: string) {
      checkStop();
      step = name;
      if (!unseen) core.setAiStatus({ busy: true, tip: `${platform.name}：${name}…` });
    }
    const result = (outcome: PublishPostResult): PublishPostResult => ({
      platform: platform.id,
      profileId,
      url: tab?.url ?? start,
      clickedPublish: pressed && submitMode === "direct",
      savedDraft: outcome.ok && submitMode === "draft",
      aiDisclosure: { checked },
      filled: { aiGeneratedChecked: checked },
      ...outcome,
    });

    try {
      begin(step);
      // The space may have been deleted while this post waited for its turn.
      const profile = profiles.getProfile(profileId);
      const mine = (tab = await openTab(start, profile, unseen, request.newTab));
      const post = JSON.stringify([platform.id, draft.files]);
      Object.assign(mine, { held: true, post, unconfirmed: false, isOut: false });
      const page = await tabs.pageOf(mine);
      await tabs.waitForTabReady(mine, 30_000);
      const form = createForm({
        page,
        draft,
        checkStop,
        isStopped: () => signal?.aborted === true,
        hands: createHumanInputDriver(page, {
          isShown() {
            checkStop();
            return unseen || page.gone || view.isViewAttached(mine);
          },
          covered() {
            core.tell(`${platform.name}的作品还没有填完：请回到内置浏览器的发布页，会自动接着填写`);
            return AWAY_LIMIT;
          },
        }),
        pointOut: (what) => vision.pointOut(mine, what),
      });
      if (!(await form.isSignedIn())) {
        const error = `账号空间「${profile.name}」还没有登录${platform.name}，请先在内置浏览器中登录`;
        return result({ ok: false, needLogin: true, error });
      }

      begin("上传素材");
      await form.upload(async (index) => {
        const put = await uploads.uploadFilesToInput({ files: draft.files, index, tabId: mine.id });
        if (!put.ok) throw new Error(put.error);
        hasFiles = true;
      });
      hasForm = true;
      begin("填写文案");
      await form.fill();
      if (draft.aiGenerated) begin("勾选 AI 生成声明");
      checked = draft.aiGenerated && (await form.declareAi());
      const undeclared = draft.aiGenerated && !checked;
      if (submitMode === "preview") {
        const note = undeclared ? "；AI 生成声明未能勾选，请手动勾选" : "";
        return result({
          ok: true,
          message: `已填好${platform.name}发布页，尚未发布，请核对后手动发布${note}`,
        });
      }
      if (undeclared) throw new Error(`页面上的声明没有勾上，因此没有${BUTTON_NAMES[submitMode]}`);

      begin(BUTTON_NAMES[submitMode]);
      const notePress = () => {
        pressed = true;
        mine.unconfirmed = submitMode === "direct";
      };
      if (!(await form.submit(submitMode, confirmTimeout, notePress))) {
        return result({
          ok: false,
          error: `已点击${step}，但页面没有确认。请到创作者中心核对，不要直接重发`,
        });
      }
      hasForm = false;
      if (submitMode === "direct") {
        // Whoever had it filled in to look at it first finds a second button to publish it.
        for (const tab of tabs.tabsForProfile(profile.id)) tab.isOut ||= tab.post === post;
      }
      const message = submitMode === "direct" ? `已发布到${platform.name}` : `已保存到${platform.name}草稿箱`;
      const done = result({ ok: true, message });
      // Nobody will come to close it, and it would keep its space's browser running.
      if (unseen) core.closeTab(mine.id);
      return done;
    } catch (error) {
      // Its user may have pressed the page's own button meanwhile.
      if (!pressed && hasFiles && tab && SUCCESS_PATHS[platform.id].test(new URL(tab.url).pathname)) {
        return result({
          ok: false,
          error: `${step}时页面已经离开，作品可能已经发出。重发前请先到创作者中心核对`,
        });
      }
      if (signal?.aborted && !pressed) return result({ ok: false, error: STOPPED });
      const warning = pressed ? `。已点击过${step}，重发前请先到创作者中心核对` : "";
      return result({ ok: false, error: `${step}失败：${reasonOf(error)}${warning}` });
    } finally {
      if (tab) Object.assign(tab, { held: false, filledAt: hasForm ? tab.url : undefined });
      if (!unseen) core.setAiStatus({ busy: false });
    }
  }

  /**
   * One at a time; never fails. The account is the one that was meant when it was asked, not when its turn came.
   * `signal` stops it for as long as nothing has been submitted.
   */
  async function publishPost(request: PublishPostRequest, signal?: AbortSignal): Promise<PublishPostResult> {
    try {
      const draft = normalizeDraft(request, core.platforms, core.places);
      const { id } = profiles.getProfile(request.profileId);
      const asked = cancels;
      return await inTurn(
        async () =>
          asked === cancels
            ? publish(draft, id, request, signal)
            : refused("内置浏览器已关闭，这条作品没有发布"),
        signal,
      );
    } catch (error) {
      return refused(signal?.aborted ? STOPPED : error);
    }
  }

  return {
    publishPost,
    /** Those that wait for their turn never get it. */ cancelWaiting: () => void (cancels += 1),
  };
}
