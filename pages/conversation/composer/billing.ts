/*
 * Opens a dialog that lists the shown models of each kind with their prices. It draws at once with
 * the prices at hand, then asks the desktop bridge for the chat models' prices if none are stored
 * yet. These go into shell.chatPricingById, and the chat list alone is drawn again.
 */
import type { CatalogEntry, ChatModel } from "../../../common/models/types";
import { escapeHtml, modalTitle } from "../../shell/markup";
import type { Shell } from "../../shell/shell";
import type { ModelTab } from "./model-texts";

const LEAD =
  "图片按张、视频按秒使用额度。Agent 与文本调用按所选模型折算，DeepSeek V4.1 Flash 为 1 次标准调用。服务端确认失败后，退回原类型额度。结果待核对时，请保留任务单号。";
/**
 * The key chooses the models and the price function, and also becomes data-billing, by which the
 * chat list is found again later.
 */
const SECTIONS: [ModelTab, string][] = [
  ["image", "图片"],
  ["video", "视频"],
  ["audio", "音频"],
  ["chat", "Agent"],
];

export type ListedModel = CatalogEntry | ChatModel;

interface Priced {
  shown(tab: ModelTab): ListedModel[];
  prices: Record<ModelTab, (model: ListedModel) => string>;
}

/** Explains what each model takes from the account. */
export function openBillingModal(shell: Shell, { shown, prices }: Priced): void {
  // Calls shown and prices anew each time, so a second call can pick up prices that have arrived
  // since.
  const rows = (tab: ModelTab) =>
    shown(tab)
      .map(
        (model) =>
          `<li><span>${escapeHtml(model.displayName)}</span><span>${escapeHtml(prices[tab](model))}</span></li>`,
      )
      .join("");
  const sections = SECTIONS.map(
    ([tab, title]) => `<section><h3>${title}</h3><ul data-billing="${tab}">${rows(tab)}</ul></section>`,
  );
  const dialog = shell.openModal(
    `${modalTitle("计费说明", "help")}<p class="modal-lead">${LEAD}</p>` +
      `<div class="billing-rows">${sections.join("")}</div>` +
      `<div class="modal-actions"><button class="button primary" type="button" data-close-modal data-autofocus>知道了</button></div>`,
  );
  // A filled map means that prices were stored before, so later openings make no further request.
  if (!dialog || shell.chatPricingById.size > 0) return;
  void window.kelvoDesktop?.mirabo.models().then(
    ({ chat }) => {
      // An answer without a list leaves the drawn prices in place and the map empty, so the next
      // opening asks again.
      if (!Array.isArray(chat)) return;
      for (const { id, pricing } of chat) shell.chatPricingById.set(id, pricing ?? {});
      dialog.querySelector("[data-billing='chat']")!.innerHTML = rows("chat");
    },
    // The catalogue's own prices stand.
    () => undefined,
  );
}
