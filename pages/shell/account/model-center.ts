/*
 * Shows the dialog of models, prices, quota and API keys, and puts openModelCenter on
 * shell.replica. Opening reads the configuration, the gateway's lists and the points, joins the
 * lists with the local catalogue and draws everything as one string; bind then attaches the form
 * and the buttons. Any change of keys goes to the bridge and ends in a whole new reading, so the
 * list on the screen is not patched. A counter lets the newest reading win, and chatPricingById is
 * filled along the way for others on the shell.
 */
import type { GatewayModelLists, MiraboPublicConfig } from "../../../common/channels/mirabo";
import { KELVO_CATALOG } from "../../../common/models/catalogue";
import { videoCapsOf, withPendingImageModels } from "../../../common/models/catalogue-rules";
import type { CatalogEntry, Pricing } from "../../../common/models/types";
import { escapeHtml, icon, modalTitle } from "../markup";
import { askFirst } from "../question";
import { canvas, miraboBridge } from "../reach";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { audioPriceLabel, imagePriceLabel, videoPriceLabel } from "./price-labels";
import { QUOTA_ROWS, quotaSummary } from "./quota";
import { messageOf } from "./replies";

type VideoGateway = { baseUrl: string; hasKey: boolean; keyHint: string };

const hostOf = (address: string) => address.replace(/^https?:\/\//i, "").replace(/\/.*$/, "");

/** The catalogue's pictures that the program knows, and those that it ships ahead of the gateway. */
export function offeredImages(gateway: CatalogEntry[]): CatalogEntry[] {
  const known = new Set(KELVO_CATALOG.image.map((model) => model.id));
  // An empty local catalogue would filter out every model, so the gateway's list then passes
  // unfiltered.
  return withPendingImageModels(known.size ? gateway.filter((model) => known.has(model.id)) : gateway);
}

/** The local video models that the gateway sells, under their own id or under the gateway's. */
export function offeredVideos(gateway: CatalogEntry[]): CatalogEntry[] {
  // No list at all, as after a failed reading, shows the local models rather than an empty
  // section.
  if (gateway.length === 0) return KELVO_CATALOG.video;
  return KELVO_CATALOG.video.flatMap((local) => {
    const upstream = videoCapsOf(local.id)?.upstreamId ?? local.id;
    // The model's own id goes before the upstream one, so an exact entry wins where the gateway
    // lists both.
    const sold =
      gateway.find((model) => model.id === local.id) ?? gateway.find((model) => model.id === upstream);
    if (!sold) return [];
    // The local prices are spread last and win: a gateway credits_min of 0 under a local 2 gives
    // 2, and fields that only the gateway has remain. The resolutions come from the gateway alone,
    // as an empty list if it names none.
    const pricing = { ...sold.pricing, ...local.pricing };
    return { ...local, pricing, resolutions: sold.resolutions ?? [] };
  });
}

function modelRow(model: CatalogEntry, price: string): string {
  const notes = [
    model.id,
    (model.maxRefImages ?? 0) > 0 && `最多 ${model.maxRefImages} 张参考图`,
    (model.maxRefAudios ?? 0) > 0 && `最多 ${model.maxRefAudios} 段参考音频`,
  ];
  // Conditions that did not hold left false in the list; the filter takes them out, so no stray
  // separators remain.
  return centerRow(model.displayName, notes.filter(Boolean).join(" · "), escapeHtml(price));
}

/** `side` is markup. */
const centerRow = (name: string, note: string, side: string) =>
  `<li><div><strong>${escapeHtml(name)}</strong><small>${escapeHtml(note)}</small></div><span>${side}</span></li>`;

/** Where films are made. The settings of the former video gateway count while they are there; else it is the account's. */
function videoVendorRows(former: VideoGateway | null, config: MiraboPublicConfig): string {
  // The former settings need both a key and an address to count; with one of them missing, all
  // three values come from the configuration, never a mixture.
  const { baseUrl, hasKey, keyHint } = former?.hasKey && former.baseUrl ? former : config;
  const host = hostOf(config.baseUrl);
  const note = hasKey
    ? `出片走 mirabo 网关，按视频额度结算；上游厂商的 Key 在服务器后台（${host}/admin → 厂商密钥）维护，客户端不持有，也不会上传。`
    : `视频已统一走网关（${config.baseUrl}）：请在上面的表单里填一把 Key。直连三家厂商的通道已下线。`;
  const row = hasKey
    ? centerRow(
        baseUrl.replace(/^https?:\/\//i, ""),
        "mirabo 额度通道 · 厂商的 Key 都在服务器上",
        escapeHtml(`已启用 ${keyHint}`),
      )
    : centerRow(host, "还没配置网关", `<span class="badge warning">未启用 · 视频提交会失败</span>`);
  return `<section><p class="field-hint">${escapeHtml(note)}</p><ul class="center-rows">${row}</ul></section>`;
}

function keyStatus({ hasKey, keyCount, keyConcurrency }: MiraboPublicConfig): string {
  if (!hasKey) return "未配置";
  const count = keyCount || 0;
  // A missing or unreadable number becomes 0 and a negative one is raised to 0, and 0 is shown as
  // no limit. Three keys with 2 each give a total of 6.
  const each = Math.max(0, Number(keyConcurrency) || 0);
  return each > 0
    ? `已配置 ${count} 把密钥 · 每把 ${each} 路并发（共 ${count * each} 路）`
    : `已配置 ${count} 把密钥 · 不限并发（任务直接提交，不排队）`;
}

/**
 * The place in the list is the key's identity for removal, so the rows must keep the order of
 * keyList. The first one is the main key.
 */
const keyRows = ({ keyList }: MiraboPublicConfig) =>
  keyList
    .map(({ hint, dead }, at) =>
      centerRow(
        hint,
        `${at === 0 ? "主密钥" : "备用密钥"}${dead ? " · 最近校验失败" : ""}`,
        `<button class="button small" type="button" data-remove-key="${at}" aria-label="移除密钥 ${escapeHtml(hint)}">移除</button>`,
      ),
    )
    .join("");

const modelSection = (
  title: string,
  hint: string,
  models: CatalogEntry[],
  price: (model: CatalogEntry) => string,
) =>
  `<section><h3>${title}</h3><p class="field-hint">${escapeHtml(hint)}</p><ul class="center-rows">${
    models.map((model) => modelRow(model, price(model))).join("") || "<li>暂不可用</li>"
  }</ul></section>`;

/** What the gateway offers here: keys, quota, models and their prices. */
export function installModelCenter(shell: Shell): void {
  // One map for the life of the shell, emptied and refilled in place, so that whoever holds it
  // sees the new prices.
  const chatPricingById = new Map<string, Pricing>();

  function markup(config: MiraboPublicConfig, models: GatewayModelLists | null, video: VideoGateway | null) {
    // Reads what is already known without waiting; openModelCenter has loaded the points before it
    // calls this.
    const left = QUOTA_ROWS.map(({ key }) => [key, shell.getQuotaRemaining(key)]);
    const quota = quotaSummary(Object.fromEntries(left)) || "暂未读到额度";
    // Filtered once and used for the rows, the count and the captions, so the three agree when the
    // user hides a model.
    const videos = shell.modelsForDisplay(offeredVideos(models?.video ?? []));
    const captions = videos.map(({ id, displayName }) => videoCapsOf(id)?.label || displayName);
    const known = new Set(KELVO_CATALOG.audio.map(({ id }) => id));
    const voices = (models?.audio ?? []).filter(({ id }) => known.has(id));
    // Without keys this is an empty string, and the whole section is left out, list element
    // included.
    const keys = keyRows(config);
    return `${modalTitle("AI 模型与额度", "sparkles")}
      <p class="modal-lead">模型全部来自 ${escapeHtml(hostOf(config.baseUrl))} 开放 API。密钥只保存在本机主进程，页面脚本拿不到明文。</p>
      <div class="center" id="centerScroll">
        <dl class="facts card">
          <div><dt>状态</dt><dd>${escapeHtml(keyStatus(config))}</dd></div>
          <div><dt>可用额度</dt><dd>${escapeHtml(quota)}</dd></div>
        </dl>
        ${keys && `<section><h3>已配置密钥</h3><ul class="center-rows" id="centerKeys">${keys}</ul></section>`}
        <form id="miraboForm" class="center-form">
          <label class="field"><span>添加 API Key</span>
            <textarea class="input" name="apiKeys" rows="2" placeholder="sk-... 每行一个，可一次粘多把" autocomplete="off" spellcheck="false"></textarea></label>
          <p class="field-hint">多把密钥会同时参与生成：任务自动派给最空闲的一把，某把失败/并发满会自动换下一把。保存在 <code>${escapeHtml(config.configPath)}</code>；生成结果下载到 <code>${escapeHtml(config.mediaDir)}</code>。</p>
          <div class="modal-actions">
            <button class="button" type="button" id="centerRefresh">${icon("refresh")}刷新额度</button>
            <button class="button primary" type="submit">添加密钥</button>
          </div>
        </form>
        ${modelSection("图片模型", "GPT-Image 2.6 · Flare / Sunburst", shell.modelsForDisplay(offeredImages(models?.image ?? [])), imagePriceLabel)}
        ${modelSection("视频模型", `${videos.length} 个视频模型 · ${captions.join(" / ")}`, videos, videoPriceLabel)}
        ${videoVendorRows(video, config)}
        ${modelSection("音频模型", "声音克隆、情感控制、音频设计与参考音频生成", voices, audioPriceLabel)}
        <p class="field-hint">实际用量以服务端结算为准。</p>
      </div>`;
  }

  /** The newest reading is the one that is shown: an older list would offer keys that have gone. */
  let reading = 0;

  // stillWanted is asked after the reading, not at the call, so a caller can give up a dialog that
  // closed during the wait.
  async function openModelCenter(focusKey = false, stillWanted = () => true): Promise<void> {
    const bridge = miraboBridge();
    if (!bridge) return shell.showToast("模型中心仅在桌面端可用", "info");
    reading += 1;
    const own = reading;
    try {
      const config = await bridge.config();
      // The models and the video gateway may fail on their own and become null, with which the
      // dialog can still be drawn. Without the configuration there is nothing to show, so its
      // failure goes to the catch below.
      const [models, video] = await Promise.all([
        bridge.models().catch(() => null),
        bridge.videoProviders().then(
          (state) => state?.gateway ?? null,
          () => null,
        ),
        shell.loadPoints(),
      ]);
      // Tested before anything is touched, so an overtaken reading changes neither the prices nor
      // the dialog.
      if (own !== reading || !stillWanted()) return;
      chatPricingById.clear();
      for (const { id, pricing } of models?.chat ?? []) chatPricingById.set(id, pricing ?? {});
      // Taken while the old dialog is still there, because openModal replaces it; at a first
      // opening it is 0.
      const scrolled = element("centerScroll")?.scrollTop ?? 0;
      shell.openModal(markup(config, models, video), { wide: true, variant: "model-center" });
      bind(config, focusKey);
      element("centerScroll")?.scrollTo?.(0, scrolled);
    } catch (error) {
      shell.showToast(messageOf(error, "读取模型配置失败"), "alert");
    }
  }

  // Works on the elements just drawn and has to run again after each drawing. keyList is the list
  // as the user sees it, which remove later compares with the current one.
  function bind({ keyList }: MiraboPublicConfig, focusKey: boolean): void {
    const form = element<HTMLFormElement>("miraboForm");
    if (!form) return;
    const field = form.querySelector("textarea")!;
    // Otherwise the keyboard would start on the removal of a key.
    const first = focusKey ? field : shell.modalRoot.querySelector<HTMLElement>(".modal-close")!;
    first.dataset.autofocus = "";
    /** Never brings back a dialog that the user has left meanwhile. */
    const rebuild = () => openModelCenter(false, () => form.isConnected);
    const keysChanged = () => {
      canvas()?.refreshGatewayLists();
      return rebuild();
    };

    form.addEventListener("submit", async (event) => {
      event.preventDefault();
      const addKeys = field.value.trim();
      if (!addKeys) return shell.showToast("请先填入 sk- 开头的 Key", "key");
      // Several keys can be pasted, one to a line, so this looks for "sk-" anywhere in the text
      // and leaves the rest to saveKey.
      if (!addKeys.includes("sk-")) return shell.showToast("Key 应该是 sk- 开头", "key");
      try {
        await miraboBridge()!.saveKey({ addKeys });
      } catch (error) {
        // Returns before the redraw, so what was typed stays in the field for another try.
        return shell.showToast(messageOf(error, "保存失败"), "alert");
      }
      shell.showToast("已添加 API Key，正在刷新额度");
      await keysChanged();
    });

    element("centerRefresh")!.addEventListener("click", () => {
      shell.showToast("正在刷新额度", "refresh");
      void rebuild();
    });

    const keys = element("centerKeys");
    const enable = (on: boolean) => {
      for (const button of keys!.querySelectorAll("button")) button.disabled = !on;
    };
    /** Keys go by their place in a list that is old as soon as one has gone, so there is one removal at a time. */
    async function remove(at: number): Promise<void> {
      const { hint } = keyList[at];
      const question = `移除密钥 ${hint}？本机不再保存它，里面剩余的额度也就用不上了。`;
      // The question can stay open for long. If the dialog was redrawn or closed behind it, the
      // place in the list no longer means anything.
      if (!(await askFirst(question, "移除", "danger")) || !keys!.isConnected) return;
      enable(false);
      try {
        // Signing in elsewhere in the page may have changed the list since it was drawn.
        const now = await miraboBridge()!.config();
        // The same place must still hold the same hint. If [A, B] was drawn and the list is now
        // [N, A, B], place 0 holds N instead of A, and nothing is removed.
        if (now.keyList[at]?.hint === hint) {
          await miraboBridge()!.saveKey({ removeIndex: at });
          shell.showToast("已移除该密钥");
        } else shell.showToast("密钥列表已变化，请重新选择", "alert");
      } catch (error) {
        // Only a failure gives the buttons back. After a removal or a changed list they stay off
        // until the redraw brings new ones with the right places.
        enable(true);
        return shell.showToast(messageOf(error, "移除失败"), "alert");
      }
      await keysChanged();
    }
    // The list is absent when there are no keys, hence the optional call. One listener serves all
    // rows and reads the place from the button that was hit.
    keys?.addEventListener("click", (event) => {
      const button = (event.target as Element).closest<HTMLButtonElement>("[data-remove-key]");
      if (button && !button.disabled) void remove(Number(button.dataset.removeKey));
    });
  }

  Object.assign(shell, { chatPricingById });
  Object.assign(shell.replica, { openModelCenter });
}
