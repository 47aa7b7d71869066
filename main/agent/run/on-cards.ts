import { nodeIn } from "../../../common/records/node-view";
import type { Run } from "./state";
import { nodesOfCalls } from "./truth";

const bare = (text: string) => text.replace(/^\s*\d+[.、)）]|[^\p{L}\p{N}]/gmu, "");
/** A list may be written again as a line, and a slogan in quotes. */
export const wordsOf = (text: string) => bare(text) || text.trim();

/** A heading stands with what it announces; 「#露营 #周末」 is none. */
const BETWEEN_PARAGRAPHS = /(?<!(?:^#[# ].*|[：:]\**)\s*)\n\s*\n/m;
/** 「优化后的提示词：」 */
const HEADING = /^(?:#[# ].*|.*[：:](?=\**\n)|[^\n，。！？；]*?[：:])/;
/** Stands where a card's words were. */
const GONE = "\0";

/** Takes a part out of these words; undefined when it is not there as a whole. */
function without(words: string, part: string): string | undefined {
  const own = bare(part);
  return words.includes(own) ? words.replace(own, GONE.repeat(own.length)) : undefined;
}

/**
 * The paragraphs of a text that went back which lie on none of the cards that were written since, and are not said again either.
 * One that lies there in part is left whole: a list would have a hole. Undefined when no card holds a part of the text as it was
 * written.
 */
export async function leftOffCards({ state, context, keptAfter }: Run, kept: string, reply: string) {
  const changes = state.toolCalls.slice(keptAfter);
  const written = nodesOfCalls(changes.filter(({ ok, sideEffect }) => ok && sideEffect === "canvas"));
  const paragraphs = kept.split(BETWEEN_PARAGRAPHS);
  const all = paragraphs.map(bare).join("");
  let words = all;
  for (const { id } of written) {
    const card = nodeIn(await context.canvas.call("canvas_get_node", { id }).catch(() => undefined));
    const parts = card?.rows?.map((row) => row.join()) ?? [card?.text || card?.prompt || ""];
    const rest = parts.reduce<string | undefined>((left, part) => left && without(left, part), words);
    if (!rest || rest === words) continue;
    const names = [card?.columns?.join() ?? "", card?.title ?? ""];
    words = names.reduce((left, name) => without(left, name) ?? left, rest);
  }
  if (words === all) return undefined;
  let end = 0;
  const isLeft = (paragraph: string) => {
    const own = words.slice(end, (end += bare(paragraph).length));
    const heading = bare(HEADING.exec(paragraph)?.[0] ?? "");
    return !wordsOf(reply).includes(own.slice(heading.length).replaceAll(GONE, ""));
  };
  return paragraphs.filter(isLeft).join("\n\n");
}
