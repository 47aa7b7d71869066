import type { Asked, Call, Turn } from "./asked";
import { fieldOf, hasFailed, withoutYes } from "./results";

/** What a run of a skill has done so far, read from its conversation alone. */

export const isHostNote = (text: string) => /^\[(?:tool:|system[\]·]|question_answer\]|分步)/.test(text);
/** The film of the skill is done, and the user says something of it. */
export const isOfDoneFilm = (turns: Turn[]) =>
  turns.some(({ text }) => text.startsWith("[system] 这部片子已经在画布上"));
/** What the user says is about no film that could be made. */
export const isMereTalk = (turns: Turn[]) =>
  turns.at(-1)?.text.startsWith("[system] 用户的上一条消息不要你做片子") === true;
export const skillIn = (system: string) => system.match(/<skill name="([\w-]+)">/)?.[1] ?? "";

export const calling = (calls: Call[]) => (calls.length === 1 ? calls[0] : { tools: calls });
export const asking = (header: string, question: string, options: (string | object)[], more = {}) => ({
  kind: "question",
  header,
  question,
  options,
  ...more,
});

export function progressOf(turns: Turn[]) {
  const texts = turns.map(({ text }) => text);
  const results = (tool: string) =>
    texts.filter((text) => text.startsWith(`[tool:${tool}]`) && !hasFailed(text));
  // Whoever wants the work to go on wants what had failed, too.
  const lastCall = turns.findLastIndex(
    ({ role, text }) =>
      role === "assistant" || !isHostNote(text) || text.startsWith("[system] 用户请你接着做"),
  );
  const failure = texts
    .slice(lastCall + 1)
    .find((text) => (text.startsWith("[tool:") && hasFailed(text)) || text.startsWith("[system] 拦截"));
  return {
    texts,
    results,
    /** Why the last step was refused or failed; empty when it was not. */
    error: failure ? fieldOf(failure, "error") || failure.replace("[system] ", "") : "",
    /** The answers to the questions with such a header. */
    answers: (header: RegExp) =>
      texts.flatMap((text, index) => {
        const answer = text.match(/^\[question_answer\] (.*)/)?.[1];
        return answer && header.test(fieldOf(texts[index - 1], "header")) ? answer : [];
      }),
  };
}

export type Progress = ReturnType<typeof progressOf>;

export const givingUp = (error: string) => ({
  reply: withoutYes(error) ?? `这一步没有成功：${error}`,
});

/** Somebody else has the nodes made, and the user need not press anything. */
export const isFilmedLater = ({ system }: Pick<Asked, "system">) => system.includes("程序会自动提交生成");
export const nodesWait = (asked: Pick<Asked, "system">) => ({
  reply: isFilmedLater(asked)
    ? "视频节点已经建好。"
    : "视频节点已经建好，还没有生成。在每个节点上点「生成」就会开始。",
});
