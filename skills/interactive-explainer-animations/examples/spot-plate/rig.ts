// The figure's model: where things lie, the field that the drops are cut from, and what is said about a merge.
export * from "./field";
export * from "./layout";
export * from "./texts";
