/*
 * Puts the page's shell together and starts it. One shell object is created and handed to the
 * listed modules in turn; the folder modules, for example, add their functions to it or to
 * shell.replica and call one another through it instead of importing each other. What a module
 * reads while it is installed has to be there already, whereas what it uses inside a handler need
 * only exist when the handler runs. After the last one is installed, the replica is made global
 * and the shell is started.
 */
import { conversationModules } from "../conversation/modules";
import { installAbout } from "./account/about";
import { installAgentPane } from "./account/agent-pane";
import { installAvatar } from "./account/avatar";
import { installAccountDialog } from "./account/dialog";
import { installQuotaGates } from "./account/gates";
import { installLegal } from "./account/legal";
import { installModelCenter } from "./account/model-center";
import { installModelPreferences } from "./account/model-preferences";
import { installPayment } from "./account/payment";
import { installAccountSession } from "./account/session";
import { installShop } from "./account/shop";
import { installSignIn } from "./account/sign-in";
import { installUsage } from "./account/usage";
import { ASSETS } from "./assets";
import { installDialog } from "./dialog";
import { installAddFolder } from "./folders/add";
import { installArchive } from "./folders/archive";
import { installFolderAssets } from "./folders/assets";
import { installFolderAttachments } from "./folders/attach";
import { installFolderMenu } from "./folders/menu";
import { installMoveProject } from "./folders/move";
import { installRemoveFolder } from "./folders/remove";
import { installRenameFolder } from "./folders/rename";
import { installFolderSettings } from "./folders/settings";
import { installLibraryActions } from "./library/actions";
import { installCanvasProjects } from "./library/canvas-projects";
import { installDiskSync } from "./library/disk-sync";
import { installProjects } from "./library/projects";
import { installSidebarActions } from "./library/sidebar-actions";
import { escapeHtml, icon, modalTitle } from "./markup";
import { installModels } from "./models";
import { installComposerPopover } from "./navigation/composer-popover";
import { installHiddenMode } from "./navigation/hidden-mode";
import { installHomePrompt } from "./navigation/home-prompt";
import { installLatePaste } from "./navigation/late-paste";
import { installNavigate } from "./navigation/navigate";
import { installPageInput } from "./navigation/page-input";
import { installTheme } from "./navigation/theme";
import { installWindowButtons } from "./navigation/window-buttons";
import { installCreations } from "./projects/creations";
import { installDeleteProjects } from "./projects/delete";
import { installNativeMenu } from "./projects/native-menu";
import { installProjectDialog } from "./projects/project";
import { installRenameProject } from "./projects/rename";
import { installGlobalSearch } from "./projects/search";
import { installTargetFolder } from "./projects/target-folder";
import { installTutorial } from "./projects/tutorial";
import { installSchedulesBridge } from "./schedules-bridge";
import { installFolderBars } from "./screens/folder-bars";
import { installLibraryPage } from "./screens/library-page";
import { installSidebar } from "./screens/sidebar";
import { createShell, type Shell } from "./shell";
import { startShell } from "./start";
import { installToast } from "./toast";
import { installWorkspaceRoot } from "./workspace-root";

/** Every module of the shell, in the order in which they are installed. */
const modules: ((shell: Shell) => void)[] = [
  installToast,
  installDialog,
  installModels,
  installProjects,
  installCanvasProjects,
  installDiskSync,
  installWorkspaceRoot,
  installSchedulesBridge,
  // Folders and their dialogs
  installAddFolder,
  installRenameFolder,
  installRemoveFolder,
  installFolderSettings,
  installMoveProject,
  installFolderMenu,
  installFolderAttachments,
  installFolderAssets,
  installArchive,
  // Projects and their dialogs
  installRenameProject,
  installDeleteProjects,
  installProjectDialog,
  installTargetFolder,
  installCreations,
  installTutorial,
  installGlobalSearch,
  installNativeMenu,
  // Screens and navigation
  installLibraryPage,
  installSidebar,
  installFolderBars,
  installLibraryActions,
  installSidebarActions,
  installTheme,
  installNavigate,
  installHiddenMode,
  installWindowButtons,
  installHomePrompt,
  installComposerPopover,
  installPageInput,
  installLatePaste,
  installAccountSession,
  installSignIn,
  installQuotaGates,
  installUsage,
  installShop,
  installPayment,
  installAvatar,
  installLegal,
  installAbout,
  installAgentPane,
  installAccountDialog,
  installModelCenter,
  installModelPreferences,
  ...conversationModules,
];

/**
 * Has to come first: the installers receive this object, and some, such as installMoveProject,
 * take state from it at once.
 */
const shell = createShell();
// Gives code that has only window.replica the assets and markup helpers. Object.assign replaces a
// member of the same name, so a later module using one of these names would take its place.
Object.assign(shell.replica, { ASSETS, icon, escapeHtml, modalTitle });
// Runs one installer after another without waiting for promises. One that throws ends the loop,
// and then neither is window.replica set nor the shell started. One that finds its element absent,
// as installFolderMenu can, returns early and the rest go on.
for (const install of modules) install(shell);
// The same object and not a copy, so members added to shell.replica afterwards show up here too.
window.replica = shell.replica;
// Last, so that whatever the installers have added is in place when the shell starts.
startShell(shell);
