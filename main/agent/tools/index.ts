export { createToolRegistry } from "./registry";
export { validateArgs } from "./validation";
