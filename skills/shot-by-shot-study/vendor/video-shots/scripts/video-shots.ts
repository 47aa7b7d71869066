/*
 * Acts as both program and library: it gathers the study's functions and word lists for importers,
 * and hands `main` to the shared runner.
 */
import { runAsProgram } from "../../../../_shared/front";
import { main } from "./commands";

export { renderHtml } from "../../../report/html";
export { renderMd } from "../../../report/markdown";
export { buildSeed, recut } from "../../../study/cuts";
export { DEFAULT_PARAMS, paramsOf, shotNo } from "../../../study/document";
export { detectCuts, medianMotion, motionTrack, probe } from "../../../study/measure";
export { gateLabel, MESSAGE_KEYS, msgs } from "../../../study/messages";
export { fmtTime } from "../../../study/numbers";
export { stats } from "../../../study/stats";
export { validate } from "../../../study/validate";
export {
  CAMERA_MOVES,
  RHYTHM_ROLES,
  SHOT_CATEGORIES,
  SHOT_SIZES,
  TRANSITIONS,
} from "../../../study/vocabularies";
export { FILLER_OPENERS, FILLER_OPENERS_EN, VAGUE_WORDS, VAGUE_WORDS_EN } from "../../../study/wording";
export { main };

// This await is at the top level, so an import of this module settles only after the call has.
await runAsProgram(import.meta.url, main);
