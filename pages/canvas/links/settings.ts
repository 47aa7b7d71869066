/*
 * Keeps the settings of the link parsing service: a dialog to enter a key and choose a line, a
 * readiness flag, and the download of yt-dlp. Calls go through the desktop bridge, and their
 * outcome is told in toasts. The flag lives in the closure and is changed by refreshTikhubStatus,
 * which redraws the canvas when it flips. Saving therefore runs in a fixed order: store the
 * settings, test the connection, refresh the flag, close the dialog.
 */
import type { LinkServiceStatus } from "../../../common/records/media";
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { escapeHtml } from "../../markup";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";
import { ensureLinkNode } from "./link-node";

/**
 * URL.canParse guards the constructor, which throws on text that is no absolute address; such
 * text, also an empty one, comes back as it is.
 */
const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).host : address);

function currentLine({ gateway, gatewayUrl, mainland, lines }: LinkServiceStatus): string {
  // A trailing /v1 is cut before the path is added, so a gateway given with it does not end in
  // /v1/v1/extract/video.
  if (gateway) return `${gatewayUrl.replace(/\/v1$/, "")}/v1/extract/video`;
  return mainland ? `国内镜像 ${hostOf(lines.mainland)}` : hostOf(lines.standard);
}

function currentState({ gateway, hasKey, keyHint }: LinkServiceStatus): string {
  if (gateway) return `已用 mirabo 网关${keyHint && `（另配了 TikHub ${keyHint}）`}`;
  return hasKey ? `已配置 ${keyHint}` : "未配置";
}

export function installLinkSettings(canvas: Canvas) {
  let ready = false;

  async function refreshTikhubStatus() {
    // A missing bridge gives undefined and a failed call null; both count as not ready.
    const answer = await canvas.bridge?.media?.tikhubStatus?.().catch(() => null);
    const now = !!answer?.ok && answer.data.hasKey === true;
    if (now !== ready) {
      ready = now;
      canvas.renderAll();
    }
    return ready;
  }

  /** Asks the service and says how it went. */
  async function check(done: string, failed: string) {
    try {
      const { balance } = await dataOf(canvas.bridge!.media.tikhubCheck(), failed);
      // Compared with null and undefined instead of tested for truth, so that a balance of 0 is
      // still shown.
      canvas.toast(done + (balance === null || balance === undefined ? "" : ` · 余额 ${balance}`));
    } catch (error) {
      canvas.toast(failureOf(error).message || failed, "alert");
    }
  }

  async function openTikhubSettings() {
    const { ui, bridge } = canvas;
    const media = bridge?.media;
    if (!media) {
      canvas.toast("TikHub 设置需要在桌面版里使用", "alert");
      return;
    }
    // A failed read falls back to an unconfigured status, so the dialog can still open; the form
    // then insists on a key.
    const status = await dataOf(media.tikhubStatus(), "").catch(
      (): LinkServiceStatus => ({
        hasKey: false,
        gateway: false,
        gatewayUrl: "",
        keyHint: "",
        keySource: "none",
        baseUrl: "",
        mainland: false,
        lines: { standard: "", mainland: "" },
      }),
    );
    const row = (name: string, value: string) => `<div><dt>${name}</dt><dd>${escapeHtml(value)}</dd></div>`;
    const mirror = hostOf(status.lines.mainland);
    const dialog = ui.openModal(
      `${ui.modalTitle("视频链接解析", "link")}<p>抖音 / 小红书 / TikTok / 快手 / B站 的分享链接和整段分享文案都可以直接解析。已配 mirabo Key 时走 /v1/extract/video（服务端已持有 TikHub Key，使用文本额度），无需再单独填 TikHub Key。</p>` +
        `<dl class="link-status">${row("状态", currentState(status))}${row("当前线路", currentLine(status))}${row("备用", "yt-dlp（本机）")}</dl>` +
        `<form class="modal-form" id="tikhubForm"><label class="field"><span>TikHub API Key（可选）</span>` +
        `<input class="input" type="password" name="apiKey" autocomplete="off" placeholder="留空则只用 mirabo 网关" data-autofocus /></label>` +
        `<label class="link-mirror"><input type="checkbox" name="mainland"${status.mainland ? " checked" : ""} />使用国内镜像线路（${escapeHtml(mirror)}，国内网络更稳）</label>` +
        `<small class="field-hint">Key 只保存在本机主进程，页面脚本拿不到明文。</small>` +
        `<div class="modal-actions"><button type="button" class="button" data-tikhub-action="check">测试连接</button><button type="submit" class="button primary">保存并启用</button></div></form>`,
    );
    if (!dialog) return;
    dialog.querySelector("[data-tikhub-action]")?.addEventListener("click", () => {
      canvas.toast("正在测试 TikHub 连接…");
      void check("连接正常", "连接失败");
    });
    const form = dialog.querySelector("form") as HTMLFormElement;
    form.addEventListener("submit", async (event) => {
      event.preventDefault();
      const fields = new FormData(form);
      const apiKey = String(fields.get("apiKey") ?? "").trim();
      if (!apiKey && !status.hasKey) {
        canvas.toast("请先填入 TikHub API Key", "alert");
        return;
      }
      try {
        // An unticked checkbox is absent from FormData, so its presence is the choice.
        const mainland = fields.has("mainland");
        // An empty apiKey spreads to nothing: the property is left out, and a change of line alone
        // is sent without a key.
        await dataOf(media.tikhubSave({ ...(apiKey && { apiKey }), mainland }), "保存失败");
      } catch (error) {
        canvas.toast(failureOf(error).message || "保存失败", "alert");
        return;
      }
      canvas.toast("已保存，正在验证 Key…");
      // check catches its own failure, so the flag is refreshed whether or not the test passed.
      await check("TikHub 已启用", "已保存，但连接测试没通过，请检查 Key 或线路");
      await refreshTikhubStatus();
      if (dialog.isConnected) ui.closeModal();
    });
  }

  async function installYtdlp({ id }: CanvasNode) {
    const media = canvas.bridge?.media;
    if (!media) return;
    // Taken before the download, so that the result lands in the project where it began, even if
    // another is shown by then.
    const owner = canvas.projectMark();
    canvas.toast("开始下载 yt-dlp（约 20MB）…");
    try {
      await dataOf(media.ytdlpInstall(), "yt-dlp 安装失败");
    } catch (error) {
      canvas.toast(failureOf(error).message || "yt-dlp 安装失败", "alert");
      return;
    }
    canvas.toast("yt-dlp 已安装，重新点解析即可");
    await canvas.landIn(owner, "link", () => {
      // Looked up again by id, because the node may have been deleted during the download.
      const node = canvas.nodeById(id);
      if (!node) return;
      setFields(ensureLinkNode(node), { linkStatus: "idle", errorCode: "", status: undefined });
    });
  }

  extend(inner(canvas), {
    get linkServiceReady() {
      return ready;
    },
    refreshTikhubStatus,
    openTikhubSettings,
    installYtdlp,
  });
}
