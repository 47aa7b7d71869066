/*
 * Carries requests from plugin panels to the canvas page and matches the replies to them. A
 * request is noted as pending with the page it went to and the panel that asked, then sent with
 * its id; a reply, the time limit or the closing of the panel settles it. Notices go the same way
 * but expect no answer.
 */
import { plugins as table } from "../../common/channels/plugins";
import type { Fields } from "../../common/values";
import type { MainChannels, Page } from "../channels";
import type { MainWindow } from "../shell/main-window";
import { createPending } from "./pending";
import type { Surface, Surfaces } from "./surfaces";

const LIMIT = 20_000;
/** A person takes longer. */
const PICK_LIMIT = 120_000;

export type PanelCanvas = ReturnType<typeof createPanelCanvas>;

/** The way from panels to the canvas, which lives in the main window's page. */
export function createPanelCanvas(channels: MainChannels, mainWindow: MainWindow, surfaces: Surfaces) {
  const pending = createPending<{ page: Page; asker?: Surface }>("hub");

  /** The page that holds the pane, else the newest. */
  function pageFor(surface?: Surface): Page | undefined {
    const pages = (mainWindow.get()?.pages() ?? []).filter((page) => !page.gone);
    return pages.find((page) => page === surface?.page) ?? pages.at(-1);
  }

  channels.listen(table.hubReply, ({ requestId, ok, data, error }, page) => {
    const request = pending.get(requestId);
    // A reply counts just when it comes from the page that was asked. Late replies, whose request
    // is no longer pending, end here too.
    if (request?.owner.page !== page) return;
    if (ok === false) request.reject(new Error(error || "画布操作失败"));
    else request.resolve(data);
  });
  surfaces.onClosed((closed) =>
    pending.rejectWhere(({ asker }) => asker === closed, new Error("面板已关闭")),
  );

  return {
    pageFor,
    /** `lasting`: the answer is still wanted when the panel has closed. */
    async ask(op: string, payload: Fields, surface?: Surface, { lasting = false } = {}) {
      const page = pageFor(surface);
      if (!page) throw new Error("画布窗口不可用");
      const limit = op === "pickAsset" ? PICK_LIMIT : LIMIT;
      const late = new Error(`画布没有响应 ${op}（${limit}ms）`);
      // A lasting request is noted without its asker, so the closing of the panel does not match
      // it.
      return pending.ask({ page, asker: lasting ? undefined : surface }, limit, late, (requestId) => {
        // Put in after the payload, so a panel cannot name another node than its own; the default
        // instance sends an empty one.
        const nodeId = surface?.instance ?? "";
        channels.sendTo(page, table.onHubRequest, { requestId, op, payload: { ...payload, nodeId } });
      });
    },
    notify(surface: Surface, message: string, kind: string) {
      const page = pageFor(surface);
      const { id: pluginId, instance } = surface;
      // With no page left, the notice is dropped without an error.
      if (page) channels.sendTo(page, table.onHubNotify, { message, kind, pluginId, instance });
    },
  };
}
