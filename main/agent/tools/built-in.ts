import type { ArgSpecs, ArgsOf, ToolArgs, ToolDefinition } from "../../base/tools/record";
import type { AgentContext, AgentTool, ToolOperations } from "../types";

/** The operations behind the tools, as every run's context carries them; what is missing cannot be done. */
export interface ToolServices {
  generation?: Partial<AgentContext["generation"]>;
  mediaToolOps?: Partial<NonNullable<AgentContext["mediaToolOps"]>>;
  imageTools?: Partial<NonNullable<AgentContext["imageTools"]>>;
  videoOps?: Partial<NonNullable<AgentContext["videoOps"]>>;
}

/** A tool with the operation that does its work; it is offered when that operation is there. */
export type BuiltInTool<Args = ToolArgs> = Omit<ToolDefinition<AgentContext, Args>, "run"> & {
  service: readonly [keyof ToolServices, string];
  /** Absent: the operation takes the arguments and the run's context, and its answer is the tool's. */
  run?: ToolDefinition<AgentContext, Args>["run"];
};

/** Keeps the name and the declaration in the type, so that the operation knows its arguments. */
export const builtIn = <const Name extends string, const Specs extends ArgSpecs>(
  tool: BuiltInTool<ArgsOf<Specs>> & { name: Name; args: Specs },
) => tool as unknown as Omit<BuiltInTool, "args"> & { name: Name; args: Specs };

export function offered(tools: BuiltInTool[], services: ToolServices): AgentTool[] {
  const isThere = ({ service: [group, operation] }: BuiltInTool) =>
    typeof (services[group] as Record<string, unknown> | undefined)?.[operation] === "function";
  return tools.filter(isThere).map(({ service: [group, operation], ...tool }) => ({
    run: (args, context) => (context[group] as ToolOperations<string>)[operation](args, context),
    ...tool,
  }));
}

export const references = {
  type: "array",
  items: "string",
  desc: "连进这个节点的参考节点 id，最多 12 个，按顺序对应 @图1、@图2…",
} as const;
export const title = (desc = "新节点的标题") => ({ type: "string", maxLength: 80, desc }) as const;
export const nodeId = (desc: string) => ({ type: "string", required: true, desc }) as const;
