// The core: time, brushes, camera, lettering, and the making of a frame.
// A frame is a pure function of its time. Frames are drawn in any order, so nothing may be kept from one to the next.

export * from "./acting";
export * from "./boil";
export * from "./camera";
export * from "./clock";
export * from "./colour";
export * from "./contact-sheet";
export * from "./effects";
export * from "./frame";
export * from "./gpu";
export * from "./letters";
export * from "./numbers";
export * from "./outlines";
export * from "./paint";
export * from "./pen";
export * from "./points";
export * from "./studio";
export * from "./surface";
