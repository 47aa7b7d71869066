import type { Shell } from "../../shell/shell";
import { installAttachments } from "../attachments/buckets";
import { installAttachmentIntake } from "../attachments/intake";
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
  installComposerToolbar,
];
