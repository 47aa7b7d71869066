/*
 * Compares the quotes found in a video prompt with the declared lines of the clip, then checks
 * their pace and repetition. Missing and undeclared lines are errors, while haste and repeats are
 * warnings; all go to the report passed in, and no finding stops the later checks.
 */
import { trimmedText } from "../../../../common/values";
import type { GuardRequest } from ".";
import { cjkCount, normalizeForMatch, type Quote } from "./reading";
import { clipText, type Report } from "./report";

/** Nobody speaks faster. */
const MAX_RATE = 5.8;
/** Shorter quotes are signs and names. */
const SHORTEST_LINE = 4;

/** "门铃响" may stand where a storyboard has its lines. */
const NO_LINE =
  "。分镜表里这句如果没有人说，只是说明谁沉默、有什么声音，就在 dialogue_lines 里只写真正要说的台词，都没有就传 []";

/** The lines that must be spoken are, and no others; and there is time for them. */
export function checkDialogue(
  request: GuardRequest & { prompt: string; quotes: Quote[] },
  { error, warn }: Report,
) {
  const { prompt, quotes, dialogueLines, inferredDialogue } = request;
  const spoken = quotes.map(({ text }) => ({ text, key: normalizeForMatch(text) }));
  // An empty array is still a declaration: it says that nobody speaks, so a quote of four or more
  // characters becomes an error. Without an array both comparisons are skipped.
  if (Array.isArray(dialogueLines)) {
    const lines = dialogueLines.map(trimmedText).filter(Boolean);
    const whole = normalizeForMatch(prompt);
    for (const line of lines) {
      if (whole.includes(normalizeForMatch(line))) continue;
      error(
        "D01",
        `本段台词「${clipText(line)}」没有出现在提示词里`,
        `台词必须逐字写进对应镜头的表演描述（含标点），否则 H3 会自己编词${inferredDialogue ? NO_LINE : ""}`,
      );
    }
    // Empty keys must go, because every string includes the empty string and one such key would
    // make all quotes count as declared.
    const keys = lines.map(normalizeForMatch).filter(Boolean);
    for (const { text, key } of inferredDialogue ? [] : spoken) {
      // Containment is tried both ways, so a declared line with its speaker in front, such as
      // 林夏：你来了啊, covers the bare quote.
      const isDeclared = keys.some((line) => line.includes(key) || key.includes(line));
      if (key.length < SHORTEST_LINE || isDeclared) continue;
      error(
        "D02",
        `提示词里的台词「${clipText(text)}」不在本段台词清单里`,
        "要么把 dialogue_lines 补全，要么按分镜表逐字回填；禁止私自改词",
      );
    }
  }

  // A missing length becomes NaN, which fails the comparison below and skips the check. In 5
  // seconds 29 characters make exactly 5.8 and pass, while 30 make 6.0 and warn.
  const seconds = Number(request.seconds);
  const chars = spoken.reduce((sum, { text }) => sum + cjkCount(text), 0);
  if (seconds > 0 && chars / seconds > MAX_RATE) {
    const rate = (chars / seconds).toFixed(1);
    const message = `本段 ${chars} 字 / ${seconds}s ≈ ${rate} 字/秒，超过 ${MAX_RATE} 硬上限`;
    warn("D03", message, "拆段或删字，否则尾句会被截断");
  }
  for (const [index, { text, key }] of spoken.entries()) {
    // Only a quote with an earlier twin is reported, so a line that occurs three times gives two
    // warnings.
    if (!key || spoken.findIndex((other) => other.key === key) === index) continue;
    warn("D04", `台词「${clipText(text)}」在同一段里出现了两次`, "确认不是复制粘贴造成的重复");
  }
}
