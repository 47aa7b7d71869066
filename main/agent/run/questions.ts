import type { QuestionAnswer } from "../../../common/records/agent";
import { fieldsOf } from "../../../common/values";
import { copiesOf } from "./attached";
import { openingMessage } from "./opening";
import { pausedFor } from "./pause";
import type { AskUserQuestion } from "./state";
import { normaliseAnswer } from "./texts";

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
  state.questions.push({
    id,
    question: question.question,
    answer,
    ...(question.slider && { slider: true as const }),
  });
  run.emit({ type: "agent:question_answered", id, answer });
  if (answer !== null && (!silent || attachments.length > 0)) {
    const text = typeof answer === "string" ? answer : JSON.stringify(answer);
    const told = `[question_answer] ${text}\n（这是用户对你上一条提问的回答，不是新任务。请继续执行。）`;
    run.conversation.push(
      { role: "assistant", content: JSON.stringify({ kind: "question", ...question }) },
      await openingMessage(run.services, told, attachments),
    );
  }
  return answer;
};
