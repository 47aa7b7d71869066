/*
 * Joins the browser host to the agent: each declared tool gets a run that picks a tab, calls the
 * host and shapes the outcome as an answer. The choice of tab rests on shared state: places
 * remembers where a run or a chat worked last, and staying marks runs with a tab of their own.
 * Attended runs otherwise follow the user, while unattended ones work in their own tabs behind the
 * user's view. Presses on a page that need a yes ask the user first, and fail when nobody attends.
 */
import { PLATFORM_CONFIG } from "../../../common/platforms";
import type { BrowserState } from "../../../common/records/browser";
import { cutTo, listOf, reasonOf, trimmedText } from "../../../common/values";
import { withoutOwnSecrets } from "../../base/redact";
import { refusal } from "../../base/tools/answers";
import {
  type ArgsOf,
  defineTool,
  type ToolContext,
  type ToolDefinition,
  type ToolResult,
} from "../../base/tools/record";
import type { BrowserHost } from "..";
import { buildPlatformSearchUrl } from "../addresses";
import type { Behind, OpenRequest } from "../core";
import { NOBODY_AGREES, type Submission, siteOf } from "../vision/agreement";
import { collectMediaSources, distinctTexts, writeMediaNode } from "./canvas";
import * as declared from "./declarations";

const IMPORTS_AT_ONCE = 6;
/** These are answered without bringing the pane up. */
const QUIET_ACTIONS = ["list_tabs", "list_profiles", "switch_profile", "close_browser"];
/**
 * Before one of these, control asks the browser whether the tab holds a filled-in post, and lets
 * the user decide.
 */
const LEAVES_PAGE = ["back", "forward", "reload", "close_tab"];

const NOT_OPENED = "没有自己打开的网页可以操作，用户的标签页没有动。先用 browser_open 打开要操作的网址";

/**
 * The first call fixes the context and the tool, and the function it returns sends one message
 * each time it is called.
 */
const progressOf = (context: ToolContext, tool: string) => (message: string) =>
  context.emit({ type: "agent:tool_progress", id: context.callId ?? "", tool, phase: "running", message });

/**
 * A failure of the browser is an answer; `otherwise` speaks for one that has no words. A page may show its user one of
 * our keys, and another page may ask the agent for it.
 */
const inGroup = (tool: ToolDefinition, otherwise: string): ToolDefinition => ({
  ...tool,
  group: "browser",
  // The redaction comes last, so that it covers refusals made from an error's text as well as
  // successful results.
  run: (args, context) =>
    tool
      .run(args, context)
      .catch((error) => refusal(reasonOf(error) || otherwise))
      .then(withoutOwnSecrets),
});

export function createBrowserAgentTools(
  browser: BrowserHost,
  runs: { isLive(runId: string): boolean; ended(runId: string): Promise<void> },
  log: (line: string) => void,
) {
  /** What somebody has opened from their phone is still there for their next message, which comes as another run. */
  const ownerOf = ({ runId, channelContext: chat }: ToolContext) =>
    chat ? `${chat.channel} ${chat.targetKey}` : runId;
  /** Where each run has worked last. */
  const places = new Map<string, string>();
  /**
   * Those that have opened a tab of their own stay there. Whoever sits at the computer may have gone to another
   * meanwhile, and what stands there is theirs. Other runs follow the user, but not into a tab where another run is at
   * work. Those that nobody attends have only tabs of their own.
   */
  const staying = new Set<string>();
  // Undefined names no tab and leaves the choice to the browser. An unattended run gets that too
  // until its first visit has filled places.
  const tabOf = (context: ToolContext) =>
    context.unattended || staying.has(context.runId) || browser.isWorkedIn()
      ? places.get(ownerOf(context))
      : undefined;
  // Records the tab as the owner's place and claims it in the browser. Only isNew makes the run
  // stay, so an attended run that acted in the user's tab goes on following the user.
  function keepTo(tabId: string, context: ToolContext, isNew = false) {
    const { runId } = context;
    const owner = ownerOf(context);
    places.set(owner, tabId);
    if (isNew) staying.add(runId);
    // The claim is a function, not a value: it turns false by itself once the run is over or its
    // owner has moved to another tab, so nothing has to release it.
    browser.workIn(tabId, () => runs.isLive(runId) && places.get(owner) === tabId);
  }

  /** Tabs in which a run has not only read. */
  const handled = new Set<string>();
  /** Whoever works at the computer keeps their screen while a run goes on that nobody attends. */
  const unseen = new Map<string, Behind>();
  // Makes the hidden place once for each owner, at the first call by an unattended run, and hands
  // out the same object afterwards. An attended run gets only what is already there, usually
  // nothing, and so works in view.
  function behind(context: ToolContext) {
    const owner = ownerOf(context);
    if (!context.unattended || unseen.has(owner)) return unseen.get(owner);
    const place = { run: owner, profileId: browser.spaceOf() };
    unseen.set(owner, place);
    // Nobody waits for this. A chat keeps its place and its tabs for the next message, while any
    // other run's are given up here, with handled telling the browser which tabs were more than
    // read.
    void runs.ended(context.runId).then(() => {
      unseen.delete(owner);
      if (context.channelContext) return;
      places.delete(owner);
      void browser.closeTabsOf(owner, handled);
    });
    return place;
  }

  /** Whether a call would work in a tab of the user's, who may be writing there. */
  const isElsewhere = (context: ToolContext, tabId = places.get(ownerOf(context)) ?? "") =>
    context.unattended && !browser.tabsOf(ownerOf(context)).includes(tabId);

  // The order of the spread matters: a tabId in the request overrides the run's own tab, even when
  // it is empty, but no request can change behind.
  const show = (context: ToolContext, request: OpenRequest = {}) =>
    browser.open({ tabId: tabOf(context), ...request, behind: behind(context) });

  // Loads an address for a run, or just shows its tab, in two steps: the first show yields the
  // tab's id so that it can be claimed, and the second waits for the page.
  async function visit(url: string | undefined, wantsNew: boolean | undefined, context: ToolContext) {
    const current = tabOf(context) ?? browser.snapshotState().activeTabId;
    const isFree = context.unattended || staying.has(context.runId);
    // Spares what the user is typing. If they have half a comment in tab-3 and a run that follows
    // them gets an address, it opens in a new tab. Runs with tabs of their own skip the question,
    // as does a call that wants a new tab anyway.
    const newTab = wantsNew || (Boolean(url) && !isFree && (await browser.holdsWriting(current)));
    // A result other than current means a new tab: with current tab-3 and an answer of tab-4, the
    // run stays in tab-4 from then on.
    const { id: tabId } = (await show(context, { url, newTab })).tab;
    // Before its page has come, or another run would take it meanwhile.
    if (!isElsewhere(context, tabId)) keepTo(tabId, context, tabId !== current);
    return show(context, { tabId, waitLoad: true });
  }

  // An unattended run must see its own space and tab here, not those the user has in front of
  // them.
  const stateFor = (context?: ToolContext) =>
    context?.unattended
      ? browser.snapshotState(behind(context)?.profileId, tabOf(context))
      : browser.snapshotState();

  /** Where a call's files or post would go when its user was asked; by the time of the yes that may have changed. */
  const shown = new WeakMap<object, string>();
  // Space and origin only, without the path: moving between two pages of one site keeps the user's
  // yes, while another host, port or space voids it. An address that cannot be parsed counts as an
  // empty origin.
  const placeOf = ({ activeProfileId, activeUrl }: BrowserState) =>
    `${activeProfileId} ${URL.canParse(activeUrl) ? new URL(activeUrl).origin : ""}`;

  const open = defineTool({
    ...declared.OPEN,
    async run({ url, site, query, new_tab }, context) {
      // A site search wins over url. With neither, nothing is loaded and the browser is only
      // shown.
      const address = buildPlatformSearchUrl(site, query) || url;
      const { tab, tabs } = await visit(address, new_tab, context);
      if (tab.lastError) return refusal(`网页没有打开：${tab.lastError}`);
      const read = await browser.vision.snapshot(tab.id);
      // A failed read leaves false here, which spreads to nothing below, so the page still counts
      // as opened. A text of 1200 characters is cut to 999 to leave room for the mark.
      const summary = read.ok && {
        textPreview: read.textPreview.length > 1000 ? `${cutTo(read.textPreview, 999)}…` : read.textPreview,
        topItems: read.topItems.slice(0, 10),
      };
      const { id: activeTabId, title } = tab;
      return { ok: true, data: { url: tab.url, title, activeTabId, tabCount: tabs.length, ...summary } };
    },
  });

  /** Each press is asked for by itself: a second one may pay again, and a page can name its buttons as it likes. */
  const agreeFor =
    (context: ToolContext) =>
    async ({ button, site }: Submission) => {
      // A post that is filled in waits there for the user, whose yes the publishing tool would ask for.
      if (context.unattended) throw new Error(NOBODY_AGREES);
      // No askUser means no answer, which counts as a no. The throw ends the act, and inGroup
      // turns it into a refusal that the model can read.
      const agreed = await context.askUser?.("按下网页上的按钮", { 按钮: button, 网站: site });
      if (!agreed) throw new Error(`用户没有同意，没有按下「${button}」。不要再按，也不要换一种办法去按`);
    };

  const act = defineTool({
    ...declared.ACT,
    async run({ instruction, context: note, use_vision: useVision }, context) {
      // Comes before the browser is touched: an unattended run that has opened nothing would
      // otherwise act in the user's tab. Attended runs pass.
      if (isElsewhere(context)) return refusal(NOT_OPENED);
      const options = {
        useVision,
        signal: context.signal,
        onProgress: progressOf(context, declared.ACT.name),
      };
      const { tabId, url, title, fastDom, output, tips } = await browser.vision.act(instruction, {
        ...options,
        tabId: tabOf(context),
        behind: behind(context),
        agree: agreeFor(context),
        context: note,
        caution: context.unattended ? NOBODY_AGREES : undefined,
      });
      handled.add(tabId);
      // The id comes from the answer, since tabOf may have named no tab and left the choice to the
      // browser.
      keepTo(tabId, context);
      return { ok: true, data: { url, title, fastDom, output, steps: tips } };
    },
  });

  const query = defineTool({
    ...declared.QUERY,
    async run({ demand, use_vision: useVision }, context) {
      const options = {
        useVision,
        tabId: tabOf(context),
        behind: behind(context),
        signal: context.signal,
        onProgress: progressOf(context, declared.QUERY.name),
      };
      const { tabId, url, title, fastDom, data } = await browser.vision.query(demand, options);
      // Reading moves only an unattended run's place, and only to a tab of its own; an attended
      // run that merely reads claims nothing.
      if (context.unattended && !isElsewhere(context, tabId)) keepTo(tabId, context);
      return { ok: true, data: { url, title, fastDom, extracted: data } };
    },
  });

  const screenshot = defineTool({
    ...declared.SCREENSHOT,
    async run({ save_to_canvas: saveToMedia, title: given }, context) {
      const { tab } = await show(context);
      const shot = await browser.captureViewport({
        tabId: tab.id,
        format: saveToMedia ? "png" : "jpeg",
        saveToMedia,
        title: given,
      });
      const { url, title, width, height, mediaUrl, dataUrl: visionImageUrl } = shot;
      const data = { url, title, width, height };
      // Nothing was stored, so the picture goes to the model alone and no node is written.
      if (!mediaUrl) return { ok: true, data, visionImageUrl };
      const node = { kind: "image", title: cutTo(title || "网页截图", 80), src: mediaUrl, width, height };
      const fields = { ...node, prompt: `网页截图：${url}` };
      const node_id = await writeMediaNode(context.canvas, fields, "写入画布截图节点失败");
      return { ok: true, data: { ...data, mediaUrl, node_id }, node_id, visionImageUrl };
    },
  });

  const extractMedia = defineTool({
    ...declared.EXTRACT_MEDIA,
    async run(_, context) {
      const { tab } = await show(context);
      return { ...(await browser.extractPageMedia(tab.id)) };
    },
  });

  const importToCanvas = defineTool({
    ...declared.IMPORT,
    async run({ urls, url: single, kind: wanted, title: prefix }, context) {
      // Repeats go before the cut, so they use up none of the six places: a, a, b and a single c
      // make three targets.
      const targets = distinctTexts([...listOf(urls), single]).slice(0, IMPORTS_AT_ONCE);
      if (targets.length === 0) return refusal("请传入 urls 或 url（http/https 素材直链）");
      const imported = [];
      const errors = [];
      for (const [at, url] of targets.entries()) {
        // Looked at before each download, so an abort keeps what was imported until then in the
        // answer.
        if (context.signal?.aborted) break;
        progressOf(context, declared.IMPORT.name)(`正在下载并导入第 ${at + 1}/${targets.length} 个网页素材…`);
        try {
          const { kind, mediaUrl, bytes, ...saved } = await browser.downloadMediaToLibrary({
            url,
            kind: wanted,
            tabId: tabOf(context),
            signal: context.signal,
          });
          // With three targets the prefix gets a number: "cover 1", "cover 2", "cover 3". The
          // number is the target's position, so a failed second one leaves a gap. Cutting the
          // prefix to 68 keeps the whole within the 80 that the declaration allows.
          const title =
            prefix && targets.length > 1 ? `${cutTo(prefix, 68)} ${at + 1}` : prefix || saved.title;
          const fields = { kind, title, src: mediaUrl, prompt: `网页采集：${saved.sourceUrl}` };
          const node_id = await writeMediaNode(context.canvas, fields, "写入画布失败");
          imported.push({ node_id, kind, mediaUrl, title, bytes });
        } catch (error) {
          // A failure costs only its own item, and the loop goes on. The call is refused only when
          // nothing at all was imported; otherwise the errors travel beside the successes.
          errors.push({ url, error: reasonOf(error) || "下载失败" });
          log(`[browser-tools] 导入素材失败 ${url}: ${reasonOf(error)}`);
        }
      }
      if (imported.length === 0)
        return refusal(errors.map(({ url, error }) => `${url}: ${error}`).join("；"));
      const data = { importedCount: imported.length, imported, ...(errors.length > 0 && { errors }) };
      return { ok: true, node_id: imported[0].node_id, data };
    },
  });

  const upload = defineTool({
    ...declared.UPLOAD,
    confirmDetails(args, context) {
      const state = stateFor(context);
      // Keyed by the args object itself, so the run has to receive that very object to find what
      // the user was shown.
      shown.set(args, placeOf(state));
      return { 网页: state.activeUrl || "还没有打开网页" };
    },
    async run(args, context) {
      if (isElsewhere(context)) return refusal(NOT_OPENED);
      const { selector, accept, index } = args;
      const files = await collectMediaSources(args, context.canvas);
      // Taken after the files are collected, because that waits on the canvas and the user may
      // change page meanwhile. The comparison below needs the state as it is just before the
      // upload.
      const state = await show(context);
      if ((shown.get(args) ?? placeOf(state)) !== placeOf(state)) {
        return refusal(
          "用户确认之后网页或账号空间已经换了，文件没有上传；请在目标网页上重新调用，让用户再确认",
        );
      }
      // The last point at which an abort has an effect here, as the upload is not given the
      // signal.
      context.signal?.throwIfAborted();
      const { activeTabId: tabId } = state;
      // inputs is taken out of the data so that it is answered only with a failure, where it helps
      // to choose a selector or an index for the next call.
      const { ok, error, inputs, ...data } = await browser.uploadFilesToInput({
        files,
        selector,
        accept,
        index,
        tabId,
      });
      return ok
        ? { ok, data }
        : { ...refusal(error || "网页上传文件失败"), ...(inputs && { data: { inputs } }) };
    },
  });

  const publish = defineTool({
    ...declared.PUBLISH,
    confirmDetails(args, context) {
      const { activeProfileId, profiles } = stateFor(context);
      const profile = trimmedText(args.profile) || activeProfileId;
      // Fixes the space when the user is asked. The run prefers this over args.profile, so a later
      // switch to another space does not move the post there.
      shown.set(args, profile);
      const { name } = PLATFORM_CONFIG[args.platform];
      const ends = {
        preview: `在${name}填好，停在发布前一步`,
        draft: `在${name}填好，存入草稿箱，不公开`,
        direct: `填好后直接公开发布到${name}`,
      };
      // The lookup goes by id; a space that was given by name matches none and is shown as it was
      // written.
      return {
        发布: ends[args.submit_mode ?? "preview"],
        账号空间: profiles.find(({ id }) => id === profile)?.name ?? profile,
      };
    },
    async run(args, context): Promise<ToolResult> {
      const post = {
        platform: args.platform,
        postType: args.post_type,
        profileId: shown.get(args) ?? args.profile,
        title: args.title,
        content: args.content,
        tags: distinctTexts(listOf(args.tags)),
        files: await collectMediaSources(args, context.canvas),
        submitMode: args.submit_mode ?? "preview",
        aiGenerated: args.ai_generated === true,
        notifyRenderer: !context.unattended,
      };
      const result = await browser.publishSocialPost(post, context.signal);
      if (result.ok) return { ok: true, data: result };
      const { needLogin, platform, profileId, url } = result;
      // clickedPublish matters even in a failure: the button was pressed, and the same request
      // again could publish twice.
      return {
        ...refusal(result.error || "自动填写发布页失败"),
        ...(needLogin && { data: { needLogin, platform, profileId, url } }),
        // The post may be out.
        ...(result.clickedPublish && { noRetrySameRequest: true }),
      };
    },
  });

  /** The same for a run that nobody watches, in its own tabs. */
  async function controlUnseen(
    { action, url, tab_id, profile }: ArgsOf<typeof declared.CONTROL.args>,
    context: ToolContext,
  ): Promise<ToolResult> {
    const owner = ownerOf(context);
    const answer = () => ({ ok: true, data: stateFor(context) });
    if (action === "list_profiles" || action === "list_tabs") return answer();
    if (action === "close_browser") return refusal("浏览器面板是用户在用的，没有动它");
    if (action === "switch_profile") {
      // The assertion holds because control comes here only for unattended runs, for which behind
      // makes a place. Changing the shared object sends later opens to the new space, and the old
      // tab is forgotten because it belongs to the space just left.
      behind(context)!.profileId = browser.spaceOf(profile);
      places.delete(owner);
      return url ? { ok: true, data: await visit(url, true, context) } : answer();
    }
    if (action === "new_tab") return { ok: true, data: await visit(url, true, context) };
    const tabId = tab_id || tabOf(context) || "";
    // A tab_id that the model names must also be one of the owner's tabs, or the action would
    // reach a tab of the user's.
    if (isElsewhere(context, tabId)) return refusal(NOT_OPENED);
    // A reload that would send a form again needs a yes that nobody can give, so it fails before
    // the page is touched.
    const form = action === "reload" ? browser.sentForm(tabId) : "";
    if (form) throw new Error(NOBODY_AGREES);
    // Switching needs no action in the browser: for a hidden run it is only the change of place
    // below.
    if (action !== "switch_tab") browser.performAction(action, { tab_id: tabId });
    // Read after the action, as close_tab may have removed the tab. Then the last of those left
    // becomes the place, and with none left the owner has no place until it opens something.
    const left = browser.tabsOf(owner);
    if (left.includes(tabId)) keepTo(tabId, context);
    else if (left.length > 0) keepTo(left.at(-1)!, context);
    else places.delete(owner);
    return answer();
  }

  const control = defineTool({
    ...declared.CONTROL,
    async run(args, context) {
      const { action, url, tab_id, profile } = args;
      const switches = action === "switch_profile";
      // Refused before show, so a call that cannot work does not bring up the pane.
      if (switches && !trimmedText(profile)) {
        return refusal(
          "action=switch_profile 需要传入 profile（账号空间 id 或名称，先用 list_profiles 查看）",
        );
      }
      if (context.unattended) return controlUnseen(args, context);
      const goesElsewhere = switches || action === "new_tab" || action === "switch_tab";
      // For an action that goes elsewhere the empty tabId overrides the run's own tab, which need
      // not come to the front just to be left. Quiet actions skip show and have no state.
      const state = QUIET_ACTIONS.includes(action)
        ? undefined
        : await show(context, goesElsewhere ? { tabId: "" } : {});
      // Only close_tab can mean a tab other than the one in front, so the others pass an empty id.
      if (LEAVES_PAGE.includes(action) && browser.holdsPost(action === "close_tab" ? tab_id : "")) {
        const { tabs, activeTabId } = browser.snapshotState();
        const left = tabs.find(({ id }) => id === (tab_id || activeTabId))?.title ?? "";
        const agreed = await context.askUser?.("离开填好、还没有发布的作品", { 标签页: left });
        if (!agreed) return refusal("这个标签页里有填好的作品，等用户核对后发布，没有动它");
      }
      const form = action === "reload" ? browser.sentForm() : "";
      if (form)
        await agreeFor(context)({ button: "刷新（重新提交表单）", site: siteOf(state?.activeUrl ?? "") });
      // The form goes along, so that the reload is tied to the one the user agreed to. For a
      // switch of space the url is held back, because visit loads it below with its check for
      // unfinished writing.
      const answer = browser.performAction(action, { url: switches ? "" : url, tab_id, profile }, form);
      if (!answer.ok) return refusal(answer.error || (switches ? "切换账号空间失败" : "操作失败"));
      const { activeTabId } = browser.snapshotState();
      // Behind a tab that it closes a run goes on in the one before.
      if (goesElsewhere || action === "close_tab") keepTo(activeTabId, context, action === "new_tab");
      // In the other space, too, its user may have left a page half filled in.
      if (switches) return { ok: true, data: await (url ? visit(url, false, context) : show(context)) };
      return { ok: true, data: answer.state ?? answer };
    },
  });

  // A new tool has to go through inGroup as well: that gives it the group, turns its errors into
  // answers and redacts its results. The text is used when an error has no words of its own.
  return {
    tools: [
      inGroup(open, "打开浏览器失败"),
      inGroup(act, "网页视觉操作失败"),
      inGroup(query, "网页读取失败"),
      inGroup(screenshot, "网页截图失败"),
      inGroup(extractMedia, "提取网页媒体失败"),
      inGroup(importToCanvas, "素材导入失败"),
      inGroup(upload, "网页文件上传失败"),
      inGroup(publish, "发布执行失败"),
      inGroup(control, "浏览器控制失败"),
    ],
  };
}
