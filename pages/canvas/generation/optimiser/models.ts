import { OPTIMIZE_MODELS } from "../../../../common/models/catalogue";
import { optimizeModelOf } from "../../../../common/models/prompt-labels";
import { readStored, store } from "../../../shell/storage";
import type { CanvasNode } from "../../core/types";

const STORE = "kelvo-optimize-model";

/** The optimiser that was chosen last, for nodes without a choice of their own. */
export const lastOptimizeModel = () => readStored(STORE);
export const rememberOptimizeModel = (id: string) => store(STORE, id);

export const optimizerOf = (node: CanvasNode) =>
  OPTIMIZE_MODELS.find(({ id }) => id === optimizeModelOf(node, lastOptimizeModel())) ?? OPTIMIZE_MODELS[0];
