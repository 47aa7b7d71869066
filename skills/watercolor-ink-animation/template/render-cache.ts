export { isFrameCacheCurrent, prepareFrameCache } from "../../_shared/film/frame-cache";
