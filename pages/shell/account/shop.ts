/*
 * Opens the dialog in which quota is bought, with a tab for each quota row and the matching plans
 * below. The dialog is drawn and wired first and the plans are asked for afterwards, so tabs can
 * be switched while the reply is under way. Both a tab change and the arrival of the plans end in
 * paint, which reads the shared `bucket` and `plans`. A click on a plan hands its id and the
 * current bucket to shell.createPointsOrder.
 */
import type { PointsPlan, QuotaBucket } from "../../../common/channels/account";
import { escapeHtml, icon, modalTitle } from "../markup";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { formatCredits, QUOTA_ROWS, type QuotaRow, quotaClockText, quotaRow } from "./quota";
import { messageOf, pointsBridge, pointsData } from "./replies";
import { wireTabs } from "./tabs";

/**
 * Two significant digits, not two decimals: 0.1534 becomes 0.15 and 12.6 becomes 13.
 */
const price = new Intl.NumberFormat("zh-CN", { maximumSignificantDigits: 2 });

/** 598 seconds of video read "9:58（598 秒）". */
const packText = (row: QuotaRow, units: number) =>
  row.key === "videoSeconds"
    ? `${quotaClockText(units)}（${formatCredits(Math.round(units))} 秒）`
    : `${formatCredits(units)} ${row.unit}`;

/** The site once sold points; names and reasons that still speak of them would mislead. */
const speaksOfPoints = (text: string) => text.includes("积分");

function planMarkup(row: QuotaRow, plan: PointsPlan): string {
  // The caller must pass a plan with a positive amount for this row, as paint does; the division
  // below relies on it.
  const units = plan.packQuota[row.key]!;
  const [step, unit] = row.per;
  // The price is scaled to the row's step: ¥30 for 200 units with a step of 1 is 30 / 200 * 1,
  // shown as 0.15. A plan without a price gets no such part.
  const each = plan.price === null ? "" : `约 ¥${price.format((plan.price / units) * step)}/${unit} · `;
  const name = speaksOfPoints(plan.name) ? row.label : plan.name;
  const reason = plan.available
    ? ""
    : ` · ${!plan.reason || speaksOfPoints(plan.reason) ? "暂不可售" : plan.reason}`;
  return `<button class="plan" type="button" data-plan="${escapeHtml(plan.id)}"${plan.available ? "" : " disabled"}>
    <strong>${escapeHtml(packText(row, units))}</strong>
    ${plan.price === null ? "" : `<span class="plan-price">¥${escapeHtml(plan.price)}</span>`}
    <small>${escapeHtml(`${each}${name}${reason}`)}</small>
  </button>`;
}

const tabMarkup = (row: QuotaRow) =>
  `<button type="button" role="tab" data-bucket="${row.key}" aria-controls="shopPlans">${escapeHtml(row.label)}</button>`;

/** Where quota is bought. */
export function installShop(shell: Shell): void {
  /** `wanted` is the quota that ran out, when that is why the shop opens. */
  async function openPointsShop(wanted: QuotaBucket = "images"): Promise<void> {
    const bridge = pointsBridge();
    if (!bridge) return shell.showToast("桌面版可用", "info");
    shell.stopPointsPolling();
    shell.openModal(
      `${modalTitle("购买额度", "sparkles")}
      <p class="modal-lead">三份额度各自独立：买哪一类就只能用在哪儿。对话、转写、音频、视频分析按文本调用次数结算。</p>
      <div class="tabs" id="shopTabs" role="tablist" aria-label="额度类型">${QUOTA_ROWS.map(tabMarkup).join("")}</div>
      <div class="plans" id="shopPlans" role="tabpanel" aria-live="polite"><p class="plans-note">${icon("loader", "spinner")}正在读取档位…</p></div>
      ${
        shell.keyMismatch
          ? `<p class="notice warning">${icon("alert")}<span>本机密钥属于其他账号。请先在账号设置中切换到当前账号的密钥，再充值。</span></p>`
          : `<p class="notice">${icon("help")}<span>请选择要补充的额度类型。适用范围和有效期以套餐说明为准。</span></p>`
      }
      <div class="modal-actions"><button class="button" type="button" data-close-modal>关闭</button></div>`,
      { variant: "shop" },
    );
    const [tabs, area] = [element("shopTabs"), element("shopPlans")];
    // Without these elements the dialog did not come up, and no plans are requested.
    if (!tabs || !area) return;
    let bucket = wanted;
    // Undefined means that no plans have been read, which paint must tell apart from an empty
    // list.
    let plans: PointsPlan[] | undefined;
    const note = (text: string) => {
      area.innerHTML = `<p class="plans-note">${escapeHtml(text)}</p>`;
    };

    function paint(): void {
      const row = quotaRow(bucket)!;
      // While `plans` is undefined neither branch below runs, so a tab change leaves the spinner
      // or an error note in place.
      const sold = plans?.filter((plan) => (plan.packQuota[bucket] ?? 0) > 0);
      if (sold?.length === 0) note("这一档还没有可售套餐。");
      else if (sold) area!.innerHTML = sold.map((plan) => planMarkup(row, plan)).join("");
    }
    const mark = wireTabs(tabs, (tab) => {
      bucket = tab.dataset.bucket as QuotaBucket;
      // wireTabs only reports the choice; the selection does not move unless it is marked here.
      mark(tab);
      paint();
    });
    const first = tabs.querySelector<HTMLElement>(`[data-bucket='${bucket}']`)!;
    first.dataset.autofocus = "";
    mark(first);
    // The listener sits on the container because paint replaces the buttons inside it each time.
    area.addEventListener("click", (event) => {
      const plan = (event.target as Element).closest<HTMLButtonElement>("[data-plan]");
      if (plan && !plan.disabled) void shell.createPointsOrder(plan.dataset.plan!, bucket);
    });

    try {
      const reply = pointsData(await bridge.plans());
      // `plans` stays undefined here, so switching tabs does not wipe this note.
      if (!reply.ready) return note(`站上的支付宝还没开通（状态 ${reply.status || "未知"}），暂时无法购买。`);
      // Plans without packQuota have to go before paint, which indexes into it.
      plans = reply.plans.filter((plan) => plan.packQuota);
      paint();
    } catch (error) {
      note(`档位读取失败：${messageOf(error, "额度服务暂不可用")}`);
      // The button is added after the note because note replaces the whole content of the area. A
      // retry opens the dialog anew on the tab chosen last.
      area.insertAdjacentHTML(
        "beforeend",
        `<button class="button" type="button" id="shopRetry">${icon("refresh")}重新读取</button>`,
      );
      element("shopRetry")?.addEventListener("click", () => void openPointsShop(bucket));
    }
  }

  const pointsBuyButtonMarkup = () =>
    `<button class="button primary small" type="button" id="pointsBuyButton">购买额度</button>`;

  Object.assign(shell, {
    // The click event is not passed on, since openPointsShop would take it for the wanted quota.
    bindPointsBuyButton: () =>
      element("pointsBuyButton")?.addEventListener("click", () => void shell.openPointsShop()),
  });
  Object.assign(shell.replica, { pointsBuyButtonMarkup, openPointsShop });
}
