import type { ArgSpec } from "../../base/tools/record";
import type { AgentContext, AgentTool } from "../types";

/** The operations behind the tools, as every run's context carries them; what is missing cannot be done. */
export interface ToolServices {
  generation?: Partial<AgentContext["generation"]>;
  mediaToolOps?: Partial<NonNullable<AgentContext["mediaToolOps"]>>;
  imageTools?: Partial<NonNullable<AgentContext["imageTools"]>>;
  videoOps?: Partial<NonNullable<AgentContext["videoOps"]>>;
}

/** A tool with the operation that does its work; it is offered when that operation is there. */
export type BuiltInTool = Omit<AgentTool, "run"> & {
  service: readonly [keyof ToolServices, string];
  /** Absent: the operation takes the arguments and the run's context, and its answer is the tool's. */
  run?: AgentTool["run"];
};

export function offered(tools: BuiltInTool[], services: ToolServices): AgentTool[] {
  const isThere = ({ service: [group, operation] }: BuiltInTool) =>
    typeof (services[group] as Record<string, unknown> | undefined)?.[operation] === "function";
  return tools.filter(isThere).map(({ service: [group, operation], ...tool }) => ({
    run: (args, context) => (context[group] as any)[operation](args, context),
    ...tool,
  }));
}

export const references: ArgSpec = {
  type: "array",
  items: "string",
  desc: "连进这个节点的参考节点 id，最多 12 个，按顺序对应 @图1、@图2…",
};
export const title = (desc = "新节点的标题"): ArgSpec => ({ type: "string", maxLength: 80, desc });
export const nodeId = (desc: string): ArgSpec => ({ type: "string", required: true, desc });
