import { asText, cutTo, type Fields, fieldsOf, listOf } from "../../../common/values";
import type { RequestedCall, StepAction } from "../types";
import { callOf, callsOf, countOthers, extractJsonObject } from "./calls";
import { isInsideObject, parseLeniently } from "./json";
import { extractXmlToolCalls, markupStart } from "./markup";
import { isProse } from "./prose";
import { normalizeQuestion } from "./question";

const ASKING = ["ask_user", "question", "ask_question"];
const DELEGATING = ["delegate_code_task", "task", "delegate"];
/** Names that stand for no tool: the text in such a call is the answer. */
const ANSWERING = /^(?:reply|answer|respond|final|final_answer|finish|none)$/i;

const BRIEF_MAX = 8000;
const PLUGIN_BRIEF_MAX = 4000;

const firstText = (...values: unknown[]): string => {
  const text = values.find((value) => typeof value === "string");
  return typeof text === "string" ? text : "";
};

type Envelope = Fields;

/** What a model's whole reply asks for. */
export function parseEnvelope(text: string): StepAction {
  const raw = asText(text).trim();
  const invalid = (error: string): StepAction => ({ action: "invalid", error, raw: cutTo(raw, 400) });

  function question(source: unknown, thought: string, missing: string): StepAction {
    const card = normalizeQuestion(source);
    return card.question ? { action: "question", question: card, thought } : invalid(missing);
  }

  function delegation(
    brief: string,
    agent: string,
    { workspace, acceptance }: Envelope,
    thought: string,
  ): StepAction {
    const wishes = (Array.isArray(acceptance) ? acceptance : []).filter((one) => typeof one === "string");
    return {
      action: "delegate",
      agent,
      brief: cutTo(brief, BRIEF_MAX),
      workspace: firstText(workspace).trim(),
      acceptance: wishes.slice(0, 6),
      thought,
    };
  }

  /** Some names are no tools but other ways to write a question or a delegation. */
  function single(call: RequestedCall, thought: string, beside?: unknown): StepAction {
    const { tool, args } = call;
    if (ASKING.includes(tool)) return question(args, thought, "ask_user 缺少 question");
    if (DELEGATING.includes(tool)) {
      const brief = firstText(args.brief, args.instruction, args.task);
      if (!brief.trim()) return invalid("delegate_code_task 缺少 brief");
      return delegation(brief, "code-agent", args, thought);
    }
    const reply = firstText(beside, args.reply, ...(ANSWERING.test(tool) ? [args.content, args.text] : []));
    return { action: "call", ...call, calls: [call], thought, parallel: false, ...(reply && { reply }) };
  }

  const several = (calls: RequestedCall[], thought: string): StepAction =>
    calls.length === 1
      ? single(calls[0], thought)
      : { action: "call", ...calls[0], calls, thought, parallel: true };

  function fromMarkup(): StepAction | null {
    const calls = extractXmlToolCalls(raw);
    if (calls.length === 0) return null;
    const action = several(calls, "");
    return action.action === "call" ? { ...action, recoveredFromXml: true } : action;
  }

  function fromObject(envelope: Envelope): StepAction {
    const thought = cutTo(firstText(envelope.thought), 400);
    const kind = firstText(envelope.kind).trim().toLowerCase();
    const brief = firstText(envelope.brief, envelope.instruction);

    if (kind === "question" || kind === "ask" || envelope.type === "question") {
      return question(envelope, thought, "question 缺少 question 字段");
    }
    if (kind === "delegate" || kind === "task" || envelope.type === "delegate") {
      if (!brief.trim()) return invalid("delegate 缺少 brief");
      return delegation(brief, firstText(envelope.agent).trim() || "code-agent", envelope, thought);
    }
    if (kind === "plugin_delegate" || kind === "plugin" || envelope.type === "plugin_delegate") {
      const plugin = firstText(envelope.plugin, envelope.plugin_id).trim();
      if (!plugin) return invalid("plugin_delegate 缺少 plugin");
      if (!brief.trim()) return invalid("plugin_delegate 缺少 brief");
      return { action: "plugin_delegate", plugin, brief: cutTo(brief, PLUGIN_BRIEF_MAX), thought };
    }

    const listed = [envelope.tools, envelope.tool_calls].find(
      (list) => Array.isArray(list) && list.length > 0,
    );
    const calls = callsOf(listOf(listed));
    if (calls.length > 0) return several(calls, thought);
    const call = callOf(envelope);
    if (call) return single(call, thought, envelope.reply);
    // A message of the chat protocol, which may hold an envelope.
    if (envelope.role === "assistant" && envelope.content) {
      const said = asText(envelope.content);
      return isProse(said)
        ? { action: "final", reply: said, canvasActions: [], thought }
        : parseEnvelope(said);
    }

    const { text, content } = fieldsOf(envelope.reply);
    const reply = firstText(
      envelope.reply,
      kind === "final" ? envelope.content : undefined,
      text,
      content,
      envelope.response,
    );
    const canvasActions = Array.isArray(envelope.canvas_actions) ? envelope.canvas_actions : [];
    if (reply || canvasActions.length > 0) return { action: "final", reply, canvasActions, thought };
    return invalid("既没有 tool 也没有 reply");
  }

  if (!raw) return invalid("模型没有返回内容");
  const start = markupStart(raw);
  // The braces in a tag's parameters must not pass for an envelope, nor the tags that an envelope quotes for calls.
  if (start >= 0 && !raw.startsWith("{") && !isInsideObject(raw, start)) {
    const action = fromMarkup();
    if (action) return action;
  }
  const envelope = extractJsonObject(raw);
  const action = envelope ? fromObject(envelope) : (fromMarkup() ?? invalid("输出不是合法的 JSON 对象"));
  if (action.action === "invalid") {
    const reply = quotingReply(raw);
    return reply ? { action: "final", reply, canvasActions: [], thought: "" } : action;
  }
  if (action.action !== "call" && action.action !== "final") return action;
  const others = countOthers(raw, action.action === "call" ? action.calls : []);
  return others > 0 ? { ...action, others } : action;
}

/** The text of a reply whose own quotation marks break the object. A call is never guessed at. */
function quotingReply(raw: string): string {
  const written = /"reply"\s*:\s*"([\s\S]*)"\s*,?\s*\}\s*(?:```)?$/.exec(raw)?.[1] ?? "";
  const isMore = /"(?:tool|tools|tool_calls|kind)"\s*:/.test(raw) || /"\s*,\s*"\w+"\s*:/.test(written);
  const text = written.replace(/\\[\s\S]|"/g, (one) => (one === '"' ? '\\"' : one));
  return isMore ? "" : asText(parseLeniently(`"${text}"`));
}

/** The reply written so far in a streamed envelope. */
export function partialReply(buffer: string): string {
  const written = asText(buffer).match(/"reply"\s*:\s*"((?:[^"\\]|\\[\s\S])*)(?:"|$)/)?.[1] ?? "";
  try {
    return JSON.parse(`"${written}"`);
  } catch {
    // Cut within an escape, or with real line breaks.
    return written.replaceAll("\\n", "\n").replaceAll('\\"', '"');
  }
}
