/*
 * Saves what a card holds to disk through the desktop bridge. A click on a data-node-download
 * control picks the way: a node with Live Photo outputs sends them all in one request, any other
 * sends its single medium. Both ways need the bridge's media service, pass the active folder's
 * export directory along as the default, and report the outcome in a toast, while a cancelled
 * dialog stays silent. Other code gets the single-medium way as a canvas method.
 */
import { failureOf } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";

declare module "../core/canvas" {
  interface Canvas {
    /** Saves a node's medium where the user wants it. */
    exportMediaNode(node: CanvasNode): Promise<void>;
  }
}

export function installMediaExport(canvas: Canvas) {
  const media = () => canvas.bridge?.media;
  const defaultDir = () => canvas.ui.activeFolderExportDir(canvas.state.projectName) || undefined;
  // Gives a rejected call the shape of a refused one, so both end in the same error toast.
  const lost = (error: unknown) => ({ ok: false as const, canceled: undefined, error });

  async function exportMediaNode({ src, title }: CanvasNode) {
    const service = media();
    if (!service) {
      canvas.toast("当前环境不支持导出媒体", "alert");
      return;
    }
    if (!src) return;
    // The directory is asked for on each export, as project and folder may have changed since
    // installation.
    const request = { url: src, fileName: title || "media", defaultDir: defaultDir() };
    const answer = await service.export(request).catch(lost);
    if (answer.ok) canvas.toast(`已导出：${answer.data.name}`);
    else if (!answer.canceled) canvas.toast(failureOf(answer.error).message || "导出媒体失败", "alert");
  }

  /** Saves the files of a Live Photo, which belong together, into one folder. */
  async function exportLiveNode({ live }: CanvasNode) {
    const service = media();
    if (!service) {
      canvas.toast("当前环境不支持导出实况", "alert");
      return;
    }
    const outputs: { mediaUrl?: string; path?: string; name: string }[] = live?.outputs ?? [];
    if (outputs.length === 0) {
      canvas.toast("这个节点还没有实况产物", "alert");
      return;
    }
    const items = outputs.map(({ mediaUrl, path, name }) => ({ url: mediaUrl, path, name }));
    const answer = await service.exportLive({ items, defaultDir: defaultDir() }).catch(lost);
    if (answer.ok) canvas.toast(`已导出 ${answer.data.files.length} 个文件到 ${answer.data.dir}`);
    else if (!answer.canceled) canvas.toast(failureOf(answer.error).message || "导出实况失败", "alert");
  }

  canvas.controls.add({
    on: "click",
    attribute: "data-node-download",
    stop: true,
    run({ node }) {
      if (node) void (node.live?.outputs?.length ? exportLiveNode(node) : exportMediaNode(node));
    },
  });
  extend(canvas, { exportMediaNode });
}
