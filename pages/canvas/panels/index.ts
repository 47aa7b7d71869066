/*
 * Joins the panel pane, asset picker and tools to one canvas, and answers the requests that come
 * over the bridge. A request is looked up by name in `operations`, waits until the project is
 * loaded, runs through `inStep`, and is answered under its own `requestId` with data or a reason.
 * Without a bridge the toolbar tools and the window's close function are still installed, but no
 * requests are heard.
 */
import "./fields";
import { asText, type Fields, reasonOf } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { createPanelCards } from "./cards";
import { createPluginPane } from "./pane";
import { createAssetPicker } from "./picker";
import { hubIncomingResources } from "./resources";
import { pluginTools } from "./tools";

/** The canvas's side of the panel plugins: their pane, their tools, and the answers to what they ask. */
export function installWorkbench(canvas: Canvas) {
  const picker = createAssetPicker(canvas);
  const pane = createPluginPane(canvas, picker.dismiss);
  canvas.toolbarTools.add(...pluginTools(canvas, pane));
  window.kelvoClosePluginWorkbench = () => void pane.closePluginPane();

  /** The user may be on another page of the window. */
  function comeToCanvas() {
    if (canvas.element("canvasPage").hidden) canvas.ui.openWorkspace(canvas.state.projectName);
  }

  const operations: Record<string, (payload: Fields) => unknown> = {
    ...createPanelCards(canvas),
    shownProject: () => canvas.state.projectName,
    // `types` may be one value or a list: wrapping and flattening makes both a list, and empty
    // entries drop out.
    incoming: ({ nodeId, types }) =>
      hubIncomingResources(canvas, pane.sourceOf(asText(nodeId)), [types].flat().map(asText).filter(Boolean)),
    pickAsset(payload) {
      comeToCanvas();
      return picker.hubPickAsset(
        payload,
        pane.isPluginPaneOpen() ? pane.element : canvas.element("canvasArea"),
      );
    },
    endPick: picker.dismiss,
    async openPane({ id, instance }) {
      comeToCanvas();
      const isOpen = await pane.openPluginWorkbench(asText(id), asText(instance) || undefined, {
        keepChat: true,
      });
      // Throwing turns a pane that did not open into a reply with `ok: false`; a returned false
      // would count as success.
      if (!isOpen) throw new Error("画布没能显示它");
    },
  };

  async function handleHubRequest(op: string, payload: Fields) {
    if (!Object.hasOwn(operations, op)) throw new Error(`画布不认识这个操作：${op}`);
    await canvas.whenProjectLoaded();
    // An operation that returns nothing is answered with null.
    return (await canvas.inStep(undefined, () => operations[op](payload))) ?? null;
  }

  const host = canvas.bridge?.plugins;
  host?.onHubRequest(({ requestId, op, payload }) =>
    handleHubRequest(op, payload).then(
      (data) => host.hubReply({ requestId, ok: true, data }),
      (error) => host.hubReply({ requestId, ok: false, error: reasonOf(error) || "画布操作失败" }),
    ),
  );
  host?.onHubNotify(({ message, kind }) => canvas.toast(message, kind === "error" ? "alert" : undefined));
  canvas.hooks.entered.add(() => void pane.refreshCanvasPlugins());
}
