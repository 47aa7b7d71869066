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

/** Seconds as numbers, from wherever the model has them; undefined for what would be left out, or cut somewhere else. */
function spanOf(value: unknown) {
  if (!isRecord(value)) return undefined;
  const start = numberOf(value.start ?? value.start_sec ?? 0);
  const end = numberOf(value.end ?? value.end_sec);
  return Number.isFinite(start) && Number.isFinite(end) ? { ...value, start, end } : undefined;
}

/** What is wrong with an argument. */
class Fault {
  constructor(readonly reason: string) {}
}

/** An argument as the tool takes it. */
const READERS: { [Type in NonNullable<ArgSpec["type"]>]?: (value: unknown, spec: ArgSpec) => unknown } = {
  string(value, { maxLength, enum: choices }) {
    if (typeof value !== "string") return new Fault("应为字符串");
    if (maxLength && value.length > maxLength)
      return new Fault(`超过 ${maxLength} 字（当前 ${value.length}）`);
    return choices && !choices.includes(value) ? new Fault(`只能是 ${choices.join(" / ")}`) : value;
  },
  number(value, { min = -Infinity, max = Infinity }) {
    const number = numberOf(value);
    if (!Number.isFinite(number)) return new Fault("应为数字");
    if (number < min) return new Fault(`不能小于 ${min}`);
    return number > max ? new Fault(`不能大于 ${max}`) : number;
  },
  boolean: (value) => (typeof value === "boolean" ? value : new Fault("应为 true / false")),
  array(list, { items }) {
    if (!Array.isArray(list)) return new Fault("应为数组");
    if (items === "number") {
      const numbers = list.map((one) => (isGiven(one) ? numberOf(one) : Number.NaN));
      return numbers.every(Number.isFinite) ? numbers : new Fault("每项应为数字，不带单位");
    }
    if (items !== "span") return list;
    const spans = list.flatMap((one) => spanOf(one) ?? []);
    return spans.length === list.length ? spans : new Fault("每项要写成 {start,end}，都是秒数，不带单位");
  },
};

/**
 * A frame as it was meant: another one would be paid for. Many models also write it out when they wish for none. A tool
 * that lists its own knows them best.
 */
function readFrame(ratio: string, { enum: choices }: ArgSpec): string | Fault {
  if (choices) return choices.includes(ratio) ? ratio : frameOf(ratio);
  if (/^(?:auto|free|original|原图)$/i.test(ratio.trim())) return "";
  const frame = frameOf(ratio);
  return /^(?:[\d.]+:[\d.]+)?$/.test(frame) ? frame : new Fault("要写成 16:9 这样，不指定就不写");
}

function readArg(given: unknown, spec: ArgSpec, isFrame: boolean): unknown {
  const value = isFrame && typeof given === "string" ? readFrame(given, spec) : given;
  const read = READERS[spec.type ?? "object"];
  return read && isGiven(value) && !(value instanceof Fault) ? read(value, spec) : value;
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
  if (!table && !isRepeated)
    return ["当前没有可复用的过审分镜，请先提交含完整 columns 和 rows 的 audit_dialogue"];
  const columns = parsed(input.columns);
  const { rows } = normalizeTableRows(columns, input.rows);
  const isSame = Array.isArray(columns) && isDeepStrictEqual({ columns, rows }, { ...table });
  if (!table || (isRepeated && !isSame)) return ["audited:true 只能复用原表；修改后请先重新质检"];
  return { ...rest, columns: table.columns, rows: table.rows };
}

/** Brings a table that may have come as text into lists; answers what is wrong with it. */
function readTable(input: ToolArgs, isStrict: boolean): string[] {
  const isText = typeof input.columns === "string" && input.columns !== "";
  const columns = isText ? parsed(input.columns) : input.columns;
  const isBroken = isText && columns === undefined;
  if (!isBroken) input.columns = columns;
  const { rows, error } = normalizeTableRows(input.columns, input.rows, { strict: isText || isStrict });
  input.rows = rows ?? input.rows;
  return [isBroken && "columns 须为列名数组或它的完整 JSON 字符串", error].filter(
    (one) => typeof one === "string",
  );
}

/** Checks a model's arguments against a tool's declaration. Every message tells the model how to correct its call. */
export function validateArgs(
  tool: Pick<AgentTool, "name" | "args" | "group">,
  rawArgs: unknown,
  auditedTable?: AuditedTable | null,
): Validation {
  const { name } = tool;
  const raw = isRecord(rawArgs) ? rawArgs : {};
  const audited = applyAudit(name, raw, auditedTable);
  const [errors, input] = Array.isArray(audited) ? [audited, { ...raw }] : [[], { ...audited }];
  if (["audit_dialogue", "canvas_write_table"].includes(name) && isGiven(input.rows))
    errors.push(...readTable(input, name === "audit_dialogue" || raw.audited === true));

  const args: ToolArgs = {};
  for (const [key, spec] of argEntries(tool)) {
    const value = readArg(input[key], spec, key === "ratio" && !isOutside(tool));
    if (value instanceof Fault) errors.push(`${key} ${value.reason}`);
    else if (isGiven(value)) args[key] = value;
    else if (spec.required) errors.push(`缺少必填参数 ${key}`);
  }
  if (name === "generate_image" && isBlank(args.prompt) && listOf(args.reference_node_ids).length === 0)
    errors.push("缺少 prompt：写出完整的画面描述，或用 reference_node_ids 连上写明内容的节点");
  const unknown = Object.keys(raw).filter(
    (key) => isGiven(raw[key]) && !REMARKS.has(key) && !Object.hasOwn(tool.args ?? {}, key),
  );
  return { ok: errors.length === 0, args, errors: [...new Set(errors)], unknown };
}
