import { installAssets } from "./commands/assets";
import { installBars } from "./commands/bars";
import { installClipboard } from "./commands/clipboard";
import { installContextMenu } from "./commands/context-menu";
import { installConversation } from "./commands/conversation";
import { installKeyboard } from "./commands/keyboard";
import { installNodeText } from "./commands/node-text";
import { installPopover } from "./commands/popover";
import { installSelectionCommands } from "./commands/selection";
import { installTableEditing } from "./commands/table-edit";
import type { CanvasModule } from "./core/canvas";
import { installDrawing } from "./core/draw";
import { installEdges } from "./core/edges";
import { coreFields, type NodeFields } from "./core/fields";
import { installHistory } from "./core/history";
import { installLookups } from "./core/lookups";
import { installMediaProbes } from "./core/media-probe";
import { installMediaSize } from "./core/media-size";
import { installMedium } from "./core/medium";
import { installModel } from "./core/model";
import { installDerivedPlacement } from "./core/placement";
import { installWash } from "./core/wash";
import { generationModules } from "./generation";
import { installCardOpening } from "./generation/card/opening";
import { generationFields } from "./generation/fields";
import { installConnecting } from "./gestures/connect";
import { installGestures } from "./gestures/gesture";
import { installGuides } from "./gestures/guides";
import { installPointer } from "./gestures/pointer";
import { groupFields } from "./groups/fields";
import { installGroupGeometry } from "./groups/geometry";
import { installGroupNodes } from "./groups/group-node";
import { installGroups } from "./groups/groups";
import { installReplicateBar } from "./groups/replicate-bar";
import { installGroupToolbar } from "./groups/toolbar";
import { imageToolModules } from "./image-tools";
import { imageToolFields } from "./image-tools/fields";
import { panoramaModules } from "./image-tools/panorama";
import { importModules } from "./import";
import { linkModules } from "./links";
import { linkFields } from "./links/fields";
import { kindFields } from "./nodes/fields";
import { installLabelNodes } from "./nodes/label";
import { installMediaNodes } from "./nodes/media";
import { installPluginNodes } from "./nodes/plugin";
import { installTableNodes } from "./nodes/table";
import { installTextNodes } from "./nodes/text";
import { operationModules } from "./operations";
import { agentFields } from "./operations/fields";
import { installWorkbench } from "./panels";
import { panelFields } from "./panels/fields";
import { plannerModules } from "./planners";
import { plannerFields } from "./planners/fields";
import { longFields } from "./planners/long/fields";
import { installBackgroundProjects } from "./project/background";
import { installProjectDocument } from "./project/document";
import { installDrafts } from "./project/drafts";
import { installProjectNames } from "./project/names";
import { installOpening } from "./project/opening";
import { installOrphanCheck } from "./project/orphans";
import { installResults } from "./project/results";
import { installSaving } from "./project/saving";
import { installSwitching } from "./project/switching";
import { quickCutModules } from "./quickcut";
import { cutFields } from "./quickcut/fields";
import { subjectModules } from "./subjects";
import { subjectFields } from "./subjects/fields";
import { toolbarModules } from "./toolbar";
import { toolbarFields } from "./toolbar/fields";
import { videoToolModules } from "./video-tools";
import { videoToolFields } from "./video-tools/fields";
import { installAddMenu } from "./view/add-menu";
import { installCover } from "./view/cover";
import { installCulling } from "./view/culling";
import { installFarView } from "./view/far-view";
import { installHandleSize } from "./view/handle-size";
import { installMiniMap } from "./view/minimap";
import { installPreviews } from "./view/previews";
import { installProjectDialog } from "./view/project-dialog";
import { installView } from "./view/view";

/** Every field of a node. */
export const fields: NodeFields = {
  ...coreFields,
  ...kindFields,
  ...groupFields,
  ...linkFields,
  ...generationFields,
  ...toolbarFields,
  ...imageToolFields,
  ...videoToolFields,
  ...subjectFields,
  ...plannerFields,
  ...longFields,
  ...cutFields,
  ...panelFields,
  ...agentFields,
};

/** What every canvas needs, also one in a module's test. */
export const coreModules: CanvasModule[] = [
  installLookups,
  installHistory,
  installMediaSize,
  installMedium,
  installMediaProbes,
  installModel,
  installDerivedPlacement,
  installEdges,
  installWash,
  installDrawing,
  installView,
  installAddMenu,
  installGroupGeometry,
  installMediaNodes,
  installTextNodes,
  installTableNodes,
  installLabelNodes,
  installPluginNodes,
  // The life of a project
  installProjectNames,
  installProjectDocument,
  installSaving,
  installBackgroundProjects,
  installDrafts,
  installOpening,
  installSwitching,
  installProjectDialog,
];

/** The rest of the canvas, in the order in which it is installed. A new subsystem adds its line here. */
export const modules: CanvasModule[] = [
  installGestures,
  installGuides,
  installGroups,
  installGroupNodes,
  installGroupToolbar,
  installReplicateBar,
  installContextMenu,
  installSelectionCommands,
  installPopover,
  installKeyboard,
  installConnecting,
  installPointer,
  installNodeText,
  installBars,
  installMiniMap,
  installCover,
  installFarView,
  installCulling,
  installPreviews,
  installHandleSize,
  installOrphanCheck,
  installResults,
  ...generationModules,
  ...importModules,
  ...subjectModules,
  installCardOpening,
  ...linkModules,
  ...panoramaModules,
  ...operationModules,
  ...toolbarModules,
  ...imageToolModules,
  ...videoToolModules,
  ...quickCutModules,
  ...plannerModules,
  installWorkbench,
  installTableEditing,
  installClipboard,
  installAssets,
  installConversation,
];
