/*
 * Turns a tool's declaration into the one line by which the model learns of it: each argument
 * becomes its name with its facts in brackets, and the line joins them.
 */
import type { ArgSpec, ToolDefinition } from "./record";

export const argEntries = (tool: Pick<ToolDefinition, "args">): [string, ArgSpec][] =>
  Object.entries(tool.args ?? {});

/** One argument as the model reads it. */
function describeArg(name: string, spec: ArgSpec): string {
  const { required, type, min, max, maxLength, desc } = spec;
  // One bound is enough: a min of 1 alone reads "1~", and together with a max of 8 "1~8".
  const hasBounds = typeof min === "number" || typeof max === "number";
  const facts = [
    required && "必填",
    type,
    Array.isArray(spec.enum) && spec.enum.join("|"),
    hasBounds && `${min ?? ""}~${max ?? ""}`,
    typeof maxLength === "number" && `≤${maxLength}字`,
  ];
  return `${name}(${facts.filter(Boolean).join(",")})${desc ? `：${desc}` : ""}`;
}

export function catalogueLine(tool: Pick<ToolDefinition, "name" | "title" | "description" | "args">): string {
  const args = argEntries(tool).map(([name, spec]) => describeArg(name, spec));
  return `- ${tool.name}（${tool.title}）：${tool.description} 参数：${args.join("；") || "无参数"}`;
}
