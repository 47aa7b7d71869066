export type { DramaAudits } from "./audits";
export type { ToolServices } from "./built-in";
export { argEntries, describeArg } from "./catalogue";
export { type AgentTools, createToolRegistry, type ToolOffers } from "./registry";
export { normalizeTableRows } from "./table-rows";
export { validateArgs } from "./validation";
