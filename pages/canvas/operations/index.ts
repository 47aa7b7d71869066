import type { Canvas } from "../core/canvas";
import { installOperations } from "../core/operations";
import { installSplitLayout } from "../planners/split-layout";
import { installToolBridge } from "./bridge";
import { installChatActions } from "./chat-actions";
import { installDramaCards } from "./drama-cards";
import { installGraphTool } from "./graph";
import { installImageTools } from "./images";
import { installInsertion } from "./insert";
import { relayoutLegacyStrips } from "./legacy-strips";
import { installNodeTools } from "./nodes";
import { installPanoramaTools } from "./panorama";
import { installSplitPlanTool } from "./split-plan";
import { installStrips } from "./strips";
import { installSubjectTool } from "./subjects";

/** How agents and other programs work on the canvas. A subsystem with operations of its own calls `canvas.operations.add`. */
export const operationModules: ((canvas: Canvas) => void)[] = [
  installOperations,
  installStrips,
  (canvas) => canvas.hooks.relayout.add(() => relayoutLegacyStrips(canvas)),
  installSplitLayout,
  installNodeTools,
  installGraphTool,
  installSubjectTool,
  installImageTools,
  installPanoramaTools,
  installSplitPlanTool,
  installInsertion,
  installChatActions,
  installDramaCards,
  installToolBridge,
];
