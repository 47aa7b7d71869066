/*
 * Puts a question to the user and writes the outcome back into the run. The wait goes through
 * pausedFor, so failure, stop and timeout all come back as null; what was given then updates the
 * context, the recorded questions and the events, and lastly the conversation. Question and answer
 * stand there as neighbouring messages with fixed marks, which answersIn reads back, so writer and
 * reader must change together.
 */
import { outermostObject } from "../../../common/lenient-json";
import type { QuestionAnswer } from "../../../common/records/agent";
import { nodesIn } from "../../../common/records/node-view";
import { type Fields, fieldsOf, listOf } from "../../../common/values";
import { copiesOf } from "./attached";
import { pressedLine } from "./earlier";
import { messageText } from "./messages";
import { openingMessage } from "./opening";
import { pausedFor } from "./pause";
import type { AskUserQuestion, Message, Run } from "./state";
import { normaliseAnswer } from "./texts";

/** To whoever is asked 哪一张 and answers 这张 that is the answer. */
async function pressedNow({ context }: Run, ids: string[]): Promise<string> {
  if (ids.length === 0) return "";
  // A rejected canvas call is swallowed: the answer is already recorded by now, and would
  // otherwise never reach the conversation.
  const nodes = nodesIn(await context.canvas.call("canvas_list_nodes", {}).catch(() => undefined));
  const line = pressedLine(nodes.filter(({ id }) => ids.includes(id)));
  return line && `\n回答时在画布上：\n${line}`;
}

/**
 * Matches the start of the JSON that askUserQuestion writes, so kind has to stay its first key.
 */
const QUESTION = '{"kind":"question"';
const ANSWER = "[question_answer] ";
const NO_TASK = "\n（这是用户对你上一条提问的回答，不是新任务。请继续执行。）";

/** The answers that the model was told, each with its question, unless that is no longer there. */
export function answersIn(conversation: readonly Message[]): { question?: Fields; answer: string }[] {
  const texts = conversation.map(messageText);
  return texts.flatMap((text, index) => {
    if (!text.startsWith(ANSWER)) return [];
    const asked = texts[index - 1] ?? "";
    const question = asked.startsWith(QUESTION) ? fieldsOf(outermostObject(asked)) : undefined;
    return { question, answer: text.slice(ANSWER.length).split(NO_TASK)[0]! };
  });
}

export const askUserQuestion: AskUserQuestion = async (run, question, { silent = false } = {}) => {
  const { state, input, settings, skillId } = run;
  const { askQuestion } = input;
  if (!askQuestion) return null;
  const id = `q-${state.steps}-${state.questions.length}-${Date.now().toString(36)}`;
  const request = { ...question, id, runId: run.id, skillId };
  run.emit({ type: "agent:question", ...question, id, skillId, step: state.steps });
  const given = await pausedFor<QuestionAnswer>(
    run,
    () => askQuestion(request),
    null,
    settings.questionTimeoutMs,
  );

  const answer = normaliseAnswer(given);
  const attachments = copiesOf(fieldsOf(given).attachments);
  run.context.attachments.push(...attachments);
  const pressed = listOf(fieldsOf(given).pressed).map(String);
  if (pressed.length > 0) run.context.selected = pressed;
  state.questions.push({
    id,
    question: question.question,
    answer,
    ...(question.slider && { slider: true as const }),
  });
  run.emit({ type: "agent:question_answered", id, answer });
  // A null answer is recorded and emitted above but not told to the model; a silent one is told
  // only when material came with it.
  if (answer !== null && (!silent || attachments.length > 0)) {
    const text = typeof answer === "string" ? answer : JSON.stringify(answer);
    // The pressed nodes stand after NO_TASK, where answersIn cuts, so 这张 is read back as 这张 alone.
    const told = `${ANSWER}${text}${NO_TASK}${await pressedNow(run, pressed)}`;
    // Both messages are ready before either is added, so a rejected openingMessage leaves no
    // question without its answer.
    run.conversation.push(
      { role: "assistant", content: JSON.stringify({ kind: "question", ...question }) },
      await openingMessage(run.services, told, attachments),
    );
  }
  return answer;
};
