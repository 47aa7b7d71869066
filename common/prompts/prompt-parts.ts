import type { PromptSegment } from "../records/reverse-prompt";

/* A film that is longer than one take is one text with a prompt for each part. */

export const joinPromptParts = (parts: PromptSegment[]): string =>
  parts
    .map(({ index, startSec, endSec, seconds, text }) =>
      parts.length === 1
        ? text
        : `【第 ${index} 段 · ${startSec.toFixed(1)}s–${endSec.toFixed(1)}s（${seconds}秒）】\n${text}`,
    )
    .join("\n\n");

/** None when the text is one prompt. */
export function promptPartsOf(text: string): Pick<PromptSegment, "seconds" | "text">[] {
  const headings = [...text.matchAll(/^【第 \d+ 段 · [^】\n]*（(\d+)秒）】/gm)];
  return headings.map((heading, at) => ({
    seconds: Number(heading[1]),
    text: text.slice(heading.index + heading[0].length, headings[at + 1]?.index).trim(),
  }));
}
