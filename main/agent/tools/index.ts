export type { ToolServices } from "./built-in";
export { createToolRegistry } from "./registry";
export { validateArgs } from "./validation";
