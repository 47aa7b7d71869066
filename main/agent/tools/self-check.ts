/*
 * Goes through tool declarations at run time and gathers what is wrong as texts that begin with
 * the tool's name, without throwing or removing a tool.
 */
import { isRecord } from "../../../common/values";
import { argEntries } from "../../base/tools/catalogue";
import type { AgentTool } from "../types";

const SIDE_EFFECTS = ["none", "canvas", "cost", "external"];

/** What is wrong with the declarations; tools also come from connectors and plugins. */
export function selfCheck(tools: AgentTool[]): { ok: boolean; errors: string[]; count: number } {
  const errors: string[] = [];
  const seen = new Set<string>();
  for (const tool of tools) {
    const { name, title, description, sideEffect, needsConfirm, run } = tool;
    // The length test is negated because a missing description compares as false with >= 10 and
    // must be reported as well.
    const findings: [boolean, string][] = [
      [!/^[a-z][a-z0-9_]*$/.test(name), "名字不合法"],
      [seen.has(name), "名字重复"],
      [!title, "缺 title"],
      [!(description?.length >= 10), "description 太短"],
      [!SIDE_EFFECTS.includes(sideEffect), "sideEffect 非法"],
      [typeof run !== "function", "缺 run"],
      [
        !!needsConfirm && sideEffect !== "cost" && sideEffect !== "external",
        "needsConfirm 只允许用于 cost / external 工具",
      ],
    ];
    errors.push(...findings.flatMap(([isWrong, finding]) => (isWrong ? [`${name}: ${finding}`] : [])));
    // Added only after the findings, so the first tool of a name passes and the later ones are
    // duplicates.
    seen.add(name);
    for (const [arg, spec] of argEntries(tool)) {
      // Must come first, since the enum of a null spec could not be read.
      if (!isRecord(spec)) errors.push(`${name}.${arg}: 参数定义非法`);
      else if (Array.isArray(spec.enum) && spec.enum.length === 0)
        errors.push(`${name}.${arg}: enum 不能为空`);
    }
  }
  return { ok: errors.length === 0, errors, count: tools.length };
}
