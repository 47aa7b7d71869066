import { isDeepStrictEqual } from "node:util";
import { frameOf } from "../../../common/models/image-size";
import { isBlank, isGiven, isRecord, listOf } from "../../../common/values";
import { argEntries } from "../../base/tools/catalogue";
import { type ArgSpec, isOutside, type ToolArgs } from "../../base/tools/record";
import type { AgentTool, AuditedTable } from "../types";
import { normalizeTableRows } from "./table-rows";

export interface Validation {
  ok: boolean;
  /** Only declared arguments, in the order of the declaration, so that equal calls look equal. */
  args: ToolArgs;
  errors: string[];
  /** What the tool does not know and did not get. */
  unknown: string[];
}

/** What a model says of its call. */
const REMARKS = new Set(["thought", "note", "reason"]);

const parsed = (value: unknown): unknown => {
  if (typeof value !== "string") return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
};

const numberOf = (value: unknown) =>
  ["number", "string", "boolean"].includes(typeof value) ? Number(value) : Number.NaN;

function checkText(key: string, value: unknown, spec: ArgSpec): string | undefined {
  if (typeof value !== "string") return `${key} 应为字符串`;
  const { maxLength } = spec;
  if (maxLength && value.length > maxLength) return `${key} 超过 ${maxLength} 字（当前 ${value.length}）`;
  if (spec.enum && !spec.enum.includes(value)) return `${key} 只能是 ${spec.enum.join(" / ")}`;
  return undefined;
}

function checkNumber(key: string, value: number, { min, max }: ArgSpec): string | undefined {
  if (!Number.isFinite(value)) return `${key} 应为数字`;
  if (min !== undefined && value < min) return `${key} 不能小于 ${min}`;
  if (max !== undefined && value > max) return `${key} 不能大于 ${max}`;
  return undefined;
}

/** Seconds as numbers, from wherever the model has them; undefined for what would be left out, or cut somewhere else. */
function spanOf(value: unknown) {
  if (!isRecord(value)) return undefined;
  const start = numberOf(value.start ?? value.start_sec ?? 0);
  const end = numberOf(value.end ?? value.end_sec);
  return Number.isFinite(start) && Number.isFinite(end) ? { ...value, start, end } : undefined;
}

/** A list with its items as the tool takes them, or what is wrong with them. */
function readItems(key: string, list: unknown[], { items }: ArgSpec): unknown[] | string {
  if (items === "number") {
    const numbers = list.map((one) => (isGiven(one) ? numberOf(one) : Number.NaN));
    return numbers.every(Number.isFinite) ? numbers : `${key} 每项应为数字，不带单位`;
  }
  if (items !== "span") return list;
  const spans = list.flatMap((one) => spanOf(one) ?? []);
  return spans.length === list.length ? spans : `${key} 每项要写成 {start,end}，都是秒数，不带单位`;
}

/**
 * A frame as it was meant: another one would be paid for. Many models also write it out when they wish for none. A tool
 * that lists its own knows them best.
 */
function readFrame(ratio: string, { enum: choices }: ArgSpec): string {
  if (choices?.includes(ratio)) return ratio;
  return !choices && /^(?:auto|free|original|原图)$/i.test(ratio.trim()) ? "" : frameOf(ratio);
}

/** Tables and clips that passed an audit are taken over unchanged; a changed one has to pass again. */
function applyAudit(tool: string, input: ToolArgs, table?: AuditedTable | null): ToolArgs | string[] {
  const isAudited = input.audited === true;
  if (tool === "generate_video" && isAudited && typeof input.prompt === "string" && input.prompt.trim()) {
    return ["audited:true 只能复用 audit_video_prompt 已过审分段；修改后请先重新审查"];
  }
  if (tool !== "canvas_write_table") return input;
  if (!isAudited) {
    return ["columns", "rows"].filter((key) => !isGiven(input[key])).map((key) => `缺少必填参数 ${key}`);
  }
  const { audited, ...rest } = input;
  const isRepeated = input.columns !== undefined || input.rows !== undefined;
  if (!table) {
    return [
      isRepeated
        ? "audited:true 只能复用原表；修改后请先重新质检"
        : "当前没有可复用的过审分镜，请先提交含完整 columns 和 rows 的 audit_dialogue",
    ];
  }
  if (isRepeated) {
    const columns = parsed(input.columns);
    const { rows } = normalizeTableRows(columns, input.rows);
    if (!Array.isArray(columns) || !isDeepStrictEqual({ columns, rows }, { ...table })) {
      return ["audited:true 只能复用原表；修改后请先重新质检"];
    }
  }
  return { ...rest, columns: table.columns, rows: table.rows };
}

/** Checks a model's arguments against a tool's declaration. Every message tells the model how to correct its call. */
export function validateArgs(
  tool: Pick<AgentTool, "name" | "args" | "group">,
  rawArgs: unknown,
  auditedTable?: AuditedTable | null,
): Validation {
  const raw: ToolArgs = isRecord(rawArgs) ? rawArgs : {};
  const errors: string[] = [];
  const audited = applyAudit(tool.name, raw, auditedTable);
  const input: ToolArgs = Array.isArray(audited) ? { ...raw } : { ...audited };
  if (Array.isArray(audited)) errors.push(...audited);

  if ((tool.name === "audit_dialogue" || tool.name === "canvas_write_table") && isGiven(input.rows)) {
    const cameAsText = typeof input.columns === "string" && input.columns !== "";
    if (cameAsText) {
      const columns = parsed(input.columns);
      if (columns === undefined) errors.push("columns 须为列名数组或它的完整 JSON 字符串");
      else input.columns = columns;
    }
    const strict = cameAsText || tool.name === "audit_dialogue" || raw.audited === true;
    const table = normalizeTableRows(input.columns, input.rows, { strict });
    if (table.error) errors.push(table.error);
    else input.rows = table.rows;
  }

  const args: ToolArgs = {};
  for (const [key, spec] of argEntries(tool)) {
    const given = input[key];
    const isFrame = key === "ratio" && typeof given === "string" && !isOutside(tool);
    let value = isFrame ? readFrame(given, spec) : given;
    if (!isGiven(value)) {
      if (spec.required) errors.push(`缺少必填参数 ${key}`);
      continue;
    }
    let error: string | undefined;
    if (isFrame && !spec.enum && !/^[\d.]+:[\d.]+$/.test(`${value}`))
      error = "ratio 要写成 16:9 这样，不指定就不写";
    else if (spec.type === "string") error = checkText(key, value, spec);
    else if (spec.type === "number") {
      value = numberOf(value);
      error = checkNumber(key, value as number, spec);
    } else if (spec.type === "boolean" && typeof value !== "boolean") error = `${key} 应为 true / false`;
    else if (spec.type === "array") {
      const list = Array.isArray(value) ? readItems(key, value, spec) : `${key} 应为数组`;
      if (typeof list === "string") error = list;
      else value = list;
    }
    if (error) errors.push(error);
    else args[key] = value;
  }
  if (tool.name === "generate_image" && isBlank(args.prompt) && listOf(args.reference_node_ids).length === 0)
    errors.push("缺少 prompt：写出完整的画面描述，或用 reference_node_ids 连上写明内容的节点");
  const unknown = Object.keys(raw).filter(
    (key) => isGiven(raw[key]) && !REMARKS.has(key) && !Object.hasOwn(tool.args ?? {}, key),
  );
  return { ok: errors.length === 0, args, errors: [...new Set(errors)], unknown };
}
