import { nodeIn } from "../../../common/records/node-view";
import type { Run } from "./state";
import { nodesOfCalls } from "./truth";

/** Stands where a card's text was. */
const GONE = "\0";
/** 「优化后的提示词：」 before what is gone. */
const ANNOUNCES = /[^\n，。！？；]*[：:][^\p{L}\p{N}\0]*(?=\0)/gu;
const WORD = /[\p{L}\p{N}]/gu;

/** A list may be written again as a line, and a slogan in quotes. */
export const wordsOf = (text: string) => text.replace(/^\s*\d+[.、)）]|[^\p{L}\p{N}]/gmu, "") || text.trim();

/** Takes a part out of a text, whatever its marks; undefined when it is not there as a whole. */
function without(text: string, part: string): string | undefined {
  const places = [...text.matchAll(WORD)].flatMap(({ 0: word, index }) =>
    Array.from(word.split(""), (_, at) => index + at),
  );
  const words = (part.match(WORD) ?? []).join("");
  const at = places
    .map((place) => text[place])
    .join("")
    .indexOf(words);
  if (!words || at < 0) return undefined;
  return text.slice(0, places[at]) + GONE + text.slice(places[at + words.length - 1]! + 1);
}

/**
 * What of a text that went back lies on none of the cards that were written since, and is not said again either. Undefined when
 * no card holds a part of it as it was written.
 */
export async function leftOffCards({ state, context, keptAfter }: Run, kept: string, reply: string) {
  const changes = state.toolCalls.slice(keptAfter);
  const written = nodesOfCalls(changes.filter(({ ok, sideEffect }) => ok && sideEffect === "canvas"));
  let left = kept;
  for (const { id } of written) {
    const card = nodeIn(await context.canvas.call("canvas_get_node", { id }).catch(() => undefined));
    const parts = card?.rows?.map((row) => row.join()) ?? [card?.text || card?.prompt || ""];
    const rest = parts.reduce<string | undefined>((text, part) => text && without(text, part), left);
    left = (rest && without(rest, card?.columns?.join() ?? "")) || rest || left;
  }
  if (left === kept) return undefined;
  const isNews = (line: string) => line.match(WORD) !== null && !wordsOf(reply).includes(wordsOf(line));
  return left
    .replace(ANNOUNCES, "")
    .split(/[\n\0]/)
    .filter(isNews)
    .join("\n");
}
