export { VIDEO_OPTIMIZE_SYSTEM } from "./h3-rules";
export { IMAGE_OPTIMIZE_SYSTEM } from "./image-prompt";
export { STORYBOARD_SHEET_SYSTEM } from "./storyboard-sheet";
