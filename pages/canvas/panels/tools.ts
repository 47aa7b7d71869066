import type { IconName } from "../../markup";
import type { Canvas } from "../core/canvas";
import type { ToolbarTool } from "../toolbar/tools";
import type { PluginPane } from "./pane";

const PANELS: { pluginId: string; label: string; icon: IconName; desc: string }[] = [
  { pluginId: "multi-shot", label: "多角度工作室", icon: "camera", desc: "摆最多四台相机，每台出一张新视角" },
  { pluginId: "r-avurirurad", label: "多宫格分镜", icon: "grid", desc: "把故事画成一张分镜板，再切成单格" },
  { pluginId: "relight", label: "光影工作室", icon: "sun", desc: "在球面上拖动最多三盏灯，重新打光" },
];

/** The toolbar's tools that open a panel plugin on the picture. */
export const pluginTools = (canvas: Canvas, pane: PluginPane): ToolbarTool[] =>
  PANELS.map(({ pluginId, label, ...look }, index) => {
    /** Until the list has come a tool counts as there, so that it does not flash at the start. */
    function missing() {
      const plugin = pane.plugins()?.find(({ id }) => id === pluginId);
      if (!pane.plugins() || plugin?.ok) return "";
      return plugin
        ? `「${label}」的 manifest 有错，先修好再打开`
        : `没装「${label}」面板：plugins/${pluginId} 要有 manifest.json`;
    }
    return {
      ...look,
      id: `plugin-${pluginId}`,
      label,
      place: "more",
      order: 900 + index,
      plugin: { missing },
      async send({ id: sourceId }) {
        canvas.state.imageToolbarMenu = "";
        canvas.renderImageToolbar();
        if (!pane.plugins()) await pane.refreshCanvasPlugins();
        if (missing()) canvas.toast(missing(), "alert");
        else await pane.openPluginPane({ pluginId, sourceId, instance: `tool-${pluginId}-${sourceId}` });
      },
    };
  });
