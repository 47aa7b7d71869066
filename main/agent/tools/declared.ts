import type { ArgsOf, ToolArgs } from "../../base/tools/record";
import type { generationTools } from "./generation-tools";
import type { imageTools, mediaTools } from "./media-tools";
import type { videoTools } from "./video-tools";

type Declared = (typeof generationTools | typeof mediaTools | typeof imageTools | typeof videoTools)[number];

/** The arguments that reach the operation behind the tool of this name. */
export type BuiltInArgs<Name extends string> = Name extends Declared["name"]
  ? ArgsOf<Extract<Declared, { name: Name }>["args"]>
  : ToolArgs;
