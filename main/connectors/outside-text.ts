import { asText, cutTo, type Fields, fieldsOf, isRecord } from "../../common/values";
import type { ArgSpec } from "../base/tools/record";

const MAX_TOOL_RESULT = 24_000;
const MAX_ARGS = 50;
const MAX_CHOICES = 50;

/**
 * What a server says of itself stands among our own words to the model. In one line it can neither begin a section there
 * nor look like one.
 */
export const oneLine = (text: unknown, length: number) =>
  cutTo(
    asText(text)
      .replace(/[\s\p{Cc}\p{Cf}]+/gu, " ")
      .trim(),
    length,
  );

/** The part of a tool's name that the agent sees. */
export const sanitizeName = (value: unknown, fallback = "tool") =>
  asText(value)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "") || fallback;

function pieceText(item: unknown): string {
  if (!isRecord(item)) return String(item);
  const { type, text, mimeType = "", data, resource } = item;
  if (type === "text") return asText(text);
  if (type === "image") {
    const size = typeof data === "string" ? `${Math.round((data.length * 0.75) / 1024)}KB` : "";
    return `[${`图片 ${mimeType} ${size}`.replace(/\s+/g, " ").trim()}]`;
  }
  if (type === "resource") return `[资源 ${asText(fieldsOf(resource).uri || fieldsOf(resource).name)}]`;
  return `[${asText(type) || "内容"}]`;
}

function whole(content: unknown): string {
  if (content === undefined || content === null) return "";
  if (typeof content === "string") return content;
  if (Array.isArray(content)) return content.map(pieceText).join("\n");
  try {
    return JSON.stringify(content) ?? String(content);
  } catch {
    return String(content);
  }
}

/** A result as the model reads it: text, and a word for everything else. */
export function truncateResult(content: unknown): string {
  const text = whole(content);
  return text.length > MAX_TOOL_RESULT ? `${cutTo(text, MAX_TOOL_RESULT)}…（已截断）` : text;
}

const TYPES: Record<string, ArgSpec["type"]> = {
  number: "number",
  integer: "number",
  boolean: "boolean",
  array: "array",
  object: "object",
};

function readProperty(schema: Fields, required: boolean): ArgSpec {
  // ["integer", "null"] is a number that may be left out.
  const types = [schema.type].flat().filter((type) => type !== "null");
  const type = TYPES[String(types[0])] ?? "string";
  // A value of any of several forms is only the server's to judge.
  const isOpen = types.length > 1 || schema.anyOf || schema.oneOf;
  const choices = Array.isArray(schema.enum) ? schema.enum.map(String) : [];
  const isChoice =
    type === "string" &&
    choices.length > 0 &&
    choices.length <= MAX_CHOICES &&
    choices.every((one) => oneLine(one, 80) === one);
  return {
    ...(!isOpen && { type }),
    ...(required && { required }),
    desc: oneLine(schema.description, 200),
    ...(isChoice && !isOpen && { enum: choices }),
    ...(type === "array" && { items: "any" }),
  };
}

/** A tool's arguments, from its input schema. */
export function readArgs(inputSchema: unknown): Record<string, ArgSpec> {
  const { properties, required } = isRecord(inputSchema) ? inputSchema : {};
  const needed: unknown[] = Array.isArray(required) ? required : [];
  return Object.fromEntries(
    Object.entries(isRecord(properties) ? properties : {})
      .filter(([name]) => /^[^\s\p{C}]{1,64}$/u.test(name))
      .slice(0, MAX_ARGS)
      .map(([name, schema]) => [name, readProperty(isRecord(schema) ? schema : {}, needed.includes(name))]),
  );
}
