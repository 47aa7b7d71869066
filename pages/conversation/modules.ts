import type { Shell } from "../shell/shell";
import { installChoicePanel } from "./choice";
import { composerModules } from "./composer/modules";
import { installToolConfirm } from "./confirm";
import { installChatHistory } from "./history/history";
import { installMarkdown } from "./markdown";
import { installMessages } from "./messages";
import { installQuestionCard } from "./question";
import { installThinkingRail } from "./rail";
import { installRuns } from "./run";
import { installSkillCatalogue } from "./skills/catalogue";
import { installStagePauses } from "./stage";
import { installSuggestions } from "./suggestions";

/**
 * The modules of the conversation pane, in the order in which they are installed. They live in the shell's script
 * and share its `state`: each is a function `install(shell)` that adds its operations to `shell`, and to
 * `shell.replica` what other page scripts may call. A module declares the operations it owns beside their code:
 * `declare module "../shell/shell" { interface Shell { … } }`.
 */
export const conversationModules: ((shell: Shell) => void)[] = [
  installSkillCatalogue,
  ...composerModules,
  installMarkdown,
  installThinkingRail,
  installQuestionCard,
  installChoicePanel,
  installStagePauses,
  installSuggestions,
  installToolConfirm,
  installChatHistory,
  installRuns,
  installMessages,
];
