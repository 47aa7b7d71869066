import type { ReversePromptResult } from "../../../common/records/reverse-prompt";

declare module "../core/types" {
  interface CanvasNode {
    videoReverseData?: ReversePromptResult;
  }
}
