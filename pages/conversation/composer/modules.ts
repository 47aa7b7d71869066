import type { Shell } from "../../shell/shell";
import { installAttachments } from "../attachments/buckets";
import { installAttachmentIntake } from "../attachments/intake";
import { installComposerSurfaces } from "./surfaces";

/** Everything that the two composers are made of. */
export const composerModules: ((shell: Shell) => void)[] = [
  installAttachments,
  installAttachmentIntake,
  installComposerSurfaces,
];
