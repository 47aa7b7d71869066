/*
 * Turns tool declarations into what a model reads: a line of text for a prompt, or a JSON schema
 * for models with function calling. Both take their arguments from argEntries, so a tool without
 * any works either way. Bounds are only described here, not enforced.
 */
import type { ArgSpec, ToolDefinition } from "../types";

export const argEntries = (tool: Pick<ToolDefinition, "args">): [string, ArgSpec][] =>
  Object.entries(tool.args ?? {});

/** One argument as the model reads it. */
export function describeArg(name: string, spec: ArgSpec): string {
  const { required, type, min, max, maxLength, desc } = spec;
  // One bound is enough, and the open side stays blank: a minimum of 0 alone reads "0~", while 1
  // and 120 read "1~120".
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

export function catalogueLine(tool: ToolDefinition): string {
  const args = argEntries(tool).map(([name, spec]) => describeArg(name, spec));
  return `- ${tool.name}（${tool.title}）：${tool.description} 参数：${args.join("；") || "无参数"}`;
}

function itemSchema(items = "string") {
  // A table row may be a list of cells or an object keyed by column name. The empty schema for
  // "any" accepts every value.
  if (items === "tableRow") return { anyOf: [{ type: "array" }, { type: "object" }] };
  return items === "any" ? {} : { type: items };
}

function argSchema(spec: ArgSpec) {
  const { type, min, max, maxLength, desc } = spec;
  // A list of choices makes the type a string, whatever was declared. Bounds are tested by typeof
  // because a minimum of 0 would be lost in a test for truth.
  return {
    type: Array.isArray(spec.enum) ? "string" : (type ?? "string"),
    ...(desc && { description: desc }),
    ...(spec.enum && { enum: spec.enum }),
    ...(type === "array" && { items: itemSchema(spec.items) }),
    ...(typeof min === "number" && { minimum: min }),
    ...(typeof max === "number" && { maximum: max }),
    ...(typeof maxLength === "number" && { maxLength }),
  };
}

/** A tool for models that call functions themselves. */
export function functionSchema(tool: ToolDefinition) {
  const args = argEntries(tool);
  const required = args.filter(([, spec]) => spec.required).map(([name]) => name);
  return {
    type: "function",
    function: {
      name: tool.name,
      description: `${tool.title}：${tool.description}`,
      parameters: {
        type: "object",
        properties: Object.fromEntries(args.map(([name, spec]) => [name, argSchema(spec)])),
        ...(required.length > 0 && { required }),
        additionalProperties: false,
      },
    },
  };
}
