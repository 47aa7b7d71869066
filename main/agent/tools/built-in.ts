import type { ArgSpecs, ArgsOf, Counted, ToolArgs, ToolDefinition } from "../../base/tools/record";
import type { AgentContext, AgentTool, ToolOperations, ToolServices } from "../types";

type Operation = {
  [Group in keyof ToolServices]: readonly [Group, keyof ToolServices[Group] & string];
}[keyof ToolServices];

/** What a tool does: work of its own, or an operation that takes its arguments and the run's context. */
type Work<Args> =
  | { run: ToolDefinition<AgentContext, Args>["run"]; service?: undefined }
  | { service: Operation; run?: undefined };
type BuiltInTool<Args = ToolArgs> = Omit<ToolDefinition<AgentContext, Args>, "run"> & Work<Args>;

/** Keeps the name and the declaration in the type, so that the operation knows its arguments. */
export const builtIn = <const Name extends string, const Specs extends ArgSpecs>(
  tool: BuiltInTool<ArgsOf<Specs>> & { name: Name; args: Specs } & Counted,
) => tool as unknown as BuiltInTool & { name: Name; args: Specs };

export const withOperations = (tools: BuiltInTool[]): AgentTool[] =>
  tools.map(({ run, service, ...tool }) => {
    if (run) return { ...tool, run };
    const [group, operation] = service;
    return {
      ...tool,
      run: (args, context) => (context[group] as unknown as ToolOperations<string>)[operation](args, context),
    };
  });

/** Nobody can tell these beforehand: a model's look at pictures, and a transcription. */
export const LOOKING_CREDITS = 1;
export const LISTENING_CREDITS = 1;

export const references = {
  type: "array",
  items: "string",
  desc: "连进这个节点的参考节点 id，最多 12 个，其中的图片按顺序对应 @图1、@图2…，主体有几张图就占几个号",
} as const;
export const title = (desc = "新节点的标题") => ({ type: "string", maxLength: 80, desc }) as const;
export const nodeId = (desc: string) => ({ type: "string", required: true, desc }) as const;
