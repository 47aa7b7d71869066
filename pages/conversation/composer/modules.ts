import type { Shell } from "../../shell/shell";
import { installAttachments } from "../attachments/buckets";
import { installAttachmentIntake } from "../attachments/intake";
import { installSkillCommands } from "../skills/commands";
import { installSkillPicker } from "../skills/picker";
import { installVoiceInput } from "../voice";
import { installMentions } from "./mentions";
import { installModelPickers } from "./models";
import { installComposerPicker } from "./picker";
import { installComposerSurfaces } from "./surfaces";
import { installComposerToolbar } from "./toolbar";

/** Everything that the two composers are made of. */
export const composerModules: ((shell: Shell) => void)[] = [
  installAttachments,
  installAttachmentIntake,
  installComposerSurfaces,
  installComposerPicker,
  installModelPickers,
  installMentions,
  installSkillPicker,
  installSkillCommands,
  installComposerToolbar,
  installVoiceInput,
];
