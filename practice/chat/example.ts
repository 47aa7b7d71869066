import { topicOf } from "./asked";

/**
 * Many requests show the JSON that they want. The last such example is taken and filled with texts about the
 * request's topic; numbers, flags and names of choices stay as the example has them.
 */
export function fillExample(instructions: string, wish: string): string | null {
  const example = lastObject(instructions);
  if (example === null) return null;
  const topic = topicOf(wish, 24);
  const wanted = Number(wish.match(/(\d{1,2})\s*(?:个|条|张|段|镜|组|套)/)?.[1]) || 0;
  return JSON.stringify(fill(example, "", topic, wanted));
}

function lastObject(text: string): unknown {
  for (let end = text.lastIndexOf("}"); end > 0; end = text.lastIndexOf("}", end - 1)) {
    let depth = 0;
    for (let start = end; start >= 0; start -= 1) {
      if (text[start] === "}") depth += 1;
      if (text[start] === "{") depth -= 1;
      if (depth > 0) continue;
      const value = parse(text.slice(start, end + 1));
      if (value && Object.keys(value).length > 0) return value;
      break;
    }
  }
  return null;
}

/** Examples leave things out: "…", trailing commas, bare words for values. */
function parse(text: string): Record<string, unknown> | null {
  const tidy = text
    .replace(/\/\/[^\n"]*$/gm, "")
    .replace(/,?\s*(?:…|\.{3})\s*(?=[\]}])/g, "")
    .replace(/:\s*(?:…|\.{3}|数字|整数|布尔)\s*(?=[,}])/g, ": 1")
    .replace(/,\s*(?=[\]}])/g, "");
  try {
    return JSON.parse(tidy);
  } catch {
    return null;
  }
}

function fill(value: unknown, name: string, topic: string, wanted: number): unknown {
  if (Array.isArray(value)) {
    if (value.length === 0 || typeof value[0] === "number") return value;
    const count =
      typeof value[0] === "object" ? wanted || Math.max(3, value.length) : Math.max(value.length, 2);
    return Array.from({ length: count }, (_, index) =>
      number(fill(value[index % value.length], name, topic, 0), index),
    );
  }
  if (typeof value === "object" && value !== null)
    return Object.fromEntries(
      Object.entries(value).map(([key, one]) => [key, fill(one, key, topic, wanted)]),
    );
  if (typeof value !== "string") return value;
  // "a|b|c" and short Latin words are choices of the program that asks.
  if (/^[\w-]+(?:\s*[|/]\s*[\w-]+)+$/.test(value)) return value.split(/[|/]/)[0].trim();
  if (/^[\w.:-]{1,24}$/.test(value)) return value;
  if (/title|name|label|header|标题|名称/i.test(name)) return topic.slice(0, 12);
  return `${topic}：从一个清楚的画面开始，动作具体，情绪自然递进`;
}

/** Tells the entries of a list apart. */
function number(entry: unknown, index: number): unknown {
  if (typeof entry === "string") return /^[\w.:-]{1,24}$/.test(entry) ? entry : `${entry}（${index + 1}）`;
  if (typeof entry !== "object" || entry === null || Array.isArray(entry)) return entry;
  return Object.fromEntries(
    Object.entries(entry).map(([key, value]) => {
      if (/^(?:index|no|order|序号)$/i.test(key)) return [key, index + 1];
      if (/title|name|label/i.test(key) && typeof value === "string") return [key, `${value} ${index + 1}`];
      return [key, value];
    }),
  );
}
