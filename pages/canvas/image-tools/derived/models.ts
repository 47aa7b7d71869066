import { DEFAULT_IMAGE_MODEL } from "../../../../common/models/catalogue";
import { isInternalModel } from "../../../../common/models/catalogue-rules";
import type { CatalogEntry } from "../../../../common/models/types";
import { html, type Markup } from "../../../html";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import type { ToolbarTool } from "../../toolbar/tools";

declare module "../../core/canvas" {
  interface Canvas {
    /** The model that a tool will use with these settings. */
    toolModel(tool: ToolbarTool, draft: { modelId?: string }): CatalogEntry;
    /** The choice of model in a panel; empty where there is none. */
    toolModelMarkup(tool: ToolbarTool, draft: { modelId?: string }): Markup;
    /** What the send button will cost. */
    toolPrice(tool: ToolbarTool, node: CanvasNode, draft: { modelId?: string }): string;
  }
}

/** Those that keep to a mask and can leave a background transparent. */
export const maskingModels = (all: CatalogEntry[]) => all.filter(({ id }) => /^gpt-image-2\.[56]-/i.test(id));

/** For tools that work with any model: the one that is chosen in the composer. */
export const composerModel = (canvas: Canvas) => () => canvas.ui?.state?.imageModelId || DEFAULT_IMAGE_MODEL;

export function installToolModels(canvas: Canvas) {
  function offered(tool: ToolbarTool): CatalogEntry[] {
    const all = canvas.modelListFor("image");
    const fit = tool.generation?.models?.(all) ?? all;
    const usable = (fit.length > 0 ? fit : all).filter(
      (entry) => canvas.scene.internalModelsUnlocked || !isInternalModel(entry),
    );
    return usable.length > 0 ? usable : all;
  }

  function toolModel(tool: ToolbarTool, { modelId }: { modelId?: string }): CatalogEntry {
    const models = offered(tool);
    const usual = tool.generation?.model?.() ?? DEFAULT_IMAGE_MODEL;
    // A model that is no longer offered gives way to the tool's own.
    const wanted = [modelId, usual].map((id) => models.find((entry) => entry.id === id)).find(Boolean);
    return wanted ?? models[0] ?? { id: usual, displayName: usual };
  }

  extend(canvas, {
    toolModel,
    toolModelMarkup(tool, draft) {
      if (!tool.generation || tool.generation.fixedModel) return html``;
      const current = toolModel(tool, draft);
      const hidden = canvas.ui?.state?.hiddenModelIds;
      const options = offered(tool)
        .filter(({ id }) => id === current.id || !hidden?.has(id))
        .map(
          ({ id, displayName }) =>
            html`<option value="${id}" ${id === current.id ? "selected" : ""}>${displayName || id}</option>`,
        );
      return html`<select class="input" data-tool-model aria-label="模型" title="模型">${options}</select>`;
    },
    toolPrice(tool, node, draft) {
      if (tool.price || !tool.generation) return tool.price?.(node, draft) ?? "免费";
      const { id } = toolModel(tool, draft);
      const pictures = Array.from({ length: tool.generation.pictures?.(draft) ?? 1 }, (_, place) =>
        String(place),
      );
      const references = pictures.map((src) => ({ id: src, name: "", src, kind: "image" as const }));
      return canvas.quotaLabelForNode({ id: "", type: "image", modelId: id, count: 1, references });
    },
  });
}
