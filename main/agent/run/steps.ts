import { parseLeniently } from "../../../common/lenient-json";
import type { QuestionCard } from "../../../common/records/agent";
import { withoutThoughts } from "../../../common/thoughts";
import { reasonOf } from "../../../common/values";
import { isProse } from "../protocol";
import type { OwnWord, StepAction } from "../types";
import { saveCheckpoint } from "./checkpoints";
import { delegate, delegateToPlugin } from "./delegation";
import { addNote } from "./hosting";
import { messageText } from "./messages";
import { callModel } from "./model-call";
import { isUnpaid, stepFailure } from "./model-errors";
import { correction, withKept } from "./nudges";
import { systemPrompt } from "./prompt";
import { askUserQuestion } from "./questions";
import type { Run, RunEnd } from "./state";
import { CUT_OFF, reasonWithHint, truncate } from "./texts";
import { runCalls } from "./tool-step";
import { STREAM_EXCLUDED } from "./vocabulary";

const RAW_CHARS = 4000;
/** What a tool should have sent that there is not. */
const NOT_SENT = "\n\n（提示：这段文字只写在这里，没有发给别人。）";
const TOO_LONG = "输出超过长度上限，被截断了，请分成几步，每步写短一些";

const supportsStream = (model: string) => !STREAM_EXCLUDED.has(model.trim());

/** Lets the model take step after step until it has answered, or must stop. */
export async function takeSteps(run: Run): Promise<RunEnd> {
  const { state, limit } = run;
  try {
    let end = await run.flow?.begin?.();
    while (!end && !state.cancelled && state.steps < limit.maxSteps) {
      state.steps += 1;
      run.emit({ type: "agent:step", step: state.steps });
      end = (await run.flow?.beforeStep?.()) ?? (await takeStep(run));
    }
    const isBroken = !state.cancelled && (!end || end.stopReason === "error");
    if (isBroken && run.kept && run.isTold) return { stopReason: "reply", reply: run.kept };
    return end ?? { stopReason: "max_steps" };
  } catch (error) {
    // What a flow has paid for must stay in a checkpoint.
    if (!run.flow?.leads()) throw error;
    run.services.log(`[agent] ${reasonOf(error)}`);
    return { stopReason: "error", error: reasonWithHint(error) };
  }
}

async function takeStep(run: Run): Promise<RunEnd | undefined> {
  const { state, services } = run;
  const id = `msg-${run.id}-${state.steps}`;
  const stream = run.input.stream !== false && run.settings.stream && supportsStream(run.model.preferred);
  if (stream) run.emit({ type: "agent:stream_start", id, step: state.steps });
  const own = run.flow?.ownStep?.();
  let content: string;
  let cutOff = false;
  try {
    const reply = await callModel(run, { system: own?.system ?? (await systemPrompt(run)), id, stream, own });
    state.modelCredits += reply.credits;
    content = withoutThoughts(reply.content).trim();
    cutOff = reply.cutOff === true;
  } catch (error) {
    return { stopReason: "error", error: stepFailure(error), isUnpaid: isUnpaid(error) };
  } finally {
    // The answer itself comes with the end of the run.
    if (stream) run.emit({ type: "agent:stream_end", id, keep: false });
  }
  if (state.cancelled) return undefined;
  if (own) return own.take(content);
  const action = services.protocol.parseEnvelope(content);
  // What a call lacks that breaks off is not known.
  if (cutOff && action.action === "call" && action.breaksOff) return askAgain(run, content, TOO_LONG);
  if (cutOff && action.action === "invalid") {
    const answer = isProse(content) ? content : services.protocol.partialReply(content);
    // Words beside calls are no answer yet.
    const begun = action.others ? "" : answer;
    return begun ? conclude(run, begun, content, 0, CUT_OFF) : askAgain(run, content, TOO_LONG);
  }
  if (isBareRecord(run, action, content)) return conclude(run, content, content);
  const problem = unreadable(action, content);
  if (problem) return askAgain(run, content, problem);
  state.invalid = 0;
  return act(run, action, content);
}

const CALLS = /"(?:tools?|tool_calls|function|args|arguments|parameters|kind|reply|thought)"\s*:/;
/** Who asks for JSON may get it without the form around it. */
function isBareRecord({ services, input }: Run, action: StepAction, content: string): boolean {
  const calls = action.action === "call" ? action.calls : [];
  if (!/json/i.test(input.message) || (calls.length === 0 && action.action !== "invalid")) return false;
  if (CALLS.test(content) || calls.some(({ tool }) => services.registry.get(tool))) return false;
  return parseLeniently(content) !== undefined;
}

async function act(run: Run, action: StepAction, content: string): Promise<RunEnd | undefined> {
  switch (action.action) {
    case "call": {
      const isKnown = action.calls.some(({ tool }) => run.services.registry.get(tool));
      // Many a record has a name; in the midst of prose it is quoted.
      if (!isKnown && isProse(content)) return conclude(run, content, content);
      // Some models answer with a call, too: of no tool that there is. Who was told so and calls it again has no other way.
      const isTold = messageText(run.conversation.at(-1)!).startsWith(`[tool:${action.tool}]`);
      if (!isKnown && action.reply && (isTold || !action.mayBeWork))
        return conclude(run, action.reply, content, action.others, action.mayBeWork ? NOT_SENT : "");
      run.isTold = false;
      return runCalls(run, action);
    }
    case "question":
      return ask(run, action.question, content);
    case "delegate": {
      const refusal = run.flow?.refuseDelegation?.();
      if (refusal) return tell(run, content, refusal);
      run.isTold = false;
      return delegate(run, action);
    }
    case "plugin_delegate":
      run.isTold = false;
      return delegateToPlugin(run, action);
    case "final": {
      run.chosen = action.chosen ?? run.chosen;
      const end = await conclude(run, action.reply, content, action.others, "", action);
      return end && { ...end, wordsOnly: action.wordsOnly };
    }
    case "invalid":
      return conclude(run, content, content);
  }
}

/** Why a reply can neither be carried out nor stand as an answer; empty when it can. */
function unreadable(action: StepAction, content: string): string {
  if (action.action === "final" && action.canvasActions.length > 0) {
    return "canvas_actions 不会被执行，请改用画布工具";
  }
  return action.action === "invalid" && !isProse(content) ? action.error : "";
}

function askAgain(run: Run, content: string, problem: string): RunEnd | undefined {
  const { state, settings } = run;
  state.invalid += 1;
  run.emit({ type: "agent:invalid", step: state.steps, error: problem, raw: truncate(content, 400) });
  if (state.invalid > settings.maxInvalidRetries) {
    return {
      stopReason: "error",
      error: `模型连续 ${state.invalid} 次没有给出能用的回答，可以换一个模型再继续`,
    };
  }
  tell(
    run,
    content,
    `上一条回复没有被执行：${problem}。请重新输出，只写一个合法的 JSON 对象：调用工具用 {"tool":"…","args":{…}}，结束用 {"reply":"…"}。`,
  );
  return undefined;
}

async function ask(run: Run, question: QuestionCard, content: string): Promise<RunEnd | undefined> {
  const refusal = run.flow?.refuseQuestion?.(question);
  if (refusal) return tell(run, content, refusal);
  const pause = run.flow?.turnsToUser?.(question.question);
  if (pause) return pause;
  const answer = await askUserQuestion(run, question);
  if (answer === null) return { stopReason: "question_timeout" };
  run.isTold = false;
  const end = await run.flow?.answered?.(question, answer);
  // What the user has said need not be asked again after a break.
  saveCheckpoint(run);
  return end;
}

/** `note`: what the program adds to the model's own words. */
async function conclude(
  run: Run,
  words: string,
  content: string,
  others = 0,
  note = "",
  own: OwnWord = {},
): Promise<RunEnd | undefined> {
  const reply = words + note;
  const pause = run.flow?.turnsToUser?.(reply);
  if (pause) return pause;
  if (others > 0) run.leftOut = others;
  const push = await correction(run, reply, others, own);
  if (!push) {
    const said = withKept(run, reply);
    const closing = await run.flow?.closes?.(said);
    return closing ? closing.end : { stopReason: "reply", reply: said };
  }
  run.state.nudges += 1;
  run.isTold = true;
  tell(run, content, push);
  return undefined;
}

function tell(run: Run, said: string, note: string): undefined {
  if (said.trim()) run.conversation.push({ role: "assistant", content: truncate(said, RAW_CHARS) });
  addNote(run, note);
}
