export * from "./gl-shared";
