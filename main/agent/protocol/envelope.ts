/*
 * Turns the whole reply of a model into one StepAction. The trimmed text is read as tags first
 * when markup begins in it and it doesn't start with a brace; otherwise an object is looked for,
 * with tags as the fallback. A record is then tried in a fixed order: question, delegation, plugin
 * delegation, calls, chat message, bare question, answer. What fits nothing becomes "invalid" with
 * the first 400 characters of the text. Calls and answers finally get the number of further calls
 * that stand in the text but are not carried out.
 */
import { objectAt } from "../../../common/lenient-json";
import { asText, cutTo, type Fields, fieldsOf, isGiven, isRecord, textsOf } from "../../../common/values";
import type { RequestedCall, StepAction } from "../types";
import { bareName, callOf, callsOf, countOthers, extractJsonObject, itemsOf, lacksArgs } from "./calls";
import { extractXmlToolCalls, markupStart } from "./markup";
import { isProse } from "./prose";
import { normalizeQuestion } from "./question";

const ASKING = ["ask_user", "question", "ask_question"];
const DELEGATING = ["delegate_code_task", "task", "delegate"];
/** What stands beside an answer and is none. */
const REMARKS = new Set([
  "thought",
  "type",
  "role",
  "status",
  "note",
  "reason",
  "words_only",
  "post_nodes",
  "done",
  "changed",
]);
/** How models name an answer, as a field or as a tool that there is not. */
const ANSWER =
  "(?:reply|answer|respon(?:d|se)|message|text|content|output|result|final|finish|none|say|chat)";
const ANSWERING = new RegExp(`(?:^|_)${ANSWER}$`, "i");
/** Of a tool the whole name: send_wechat_message may be work that nobody has done. */
const ANSWERING_TOOL = new RegExp(`^${ANSWER}(?:_${ANSWER})*$`, "i");

/** The answer in a record, by whatever name. Beside a further field it may be a part of what was asked for. */
function answerIn(record: unknown): string {
  // Remarks are dropped first, so of {"type":"text","text":"你好"} only text is left. A record of
  // nothing but remarks falls back to an empty name, which the pattern refuses.
  const [[name, answer] = ["", ""], ...more] = Object.entries(fieldsOf(record)).filter(
    ([key]) => !REMARKS.has(key),
  );
  if (more.length > 0 || !ANSWERING.test(name)) return "";
  // When textsOf finds no text, the value itself is searched by the same rule, so wrappers are
  // opened one inside the other. A list such as ["你好","再见"] becomes two lines.
  return typeof answer === "string" ? answer : textsOf(answer).join("\n") || answerIn(answer);
}

const BRIEF_MAX = 8000;
const PLUGIN_BRIEF_MAX = 4000;

/**
 * Takes the first string even when it is empty: an empty text hides those after it, while numbers,
 * records and missing values are passed over.
 */
const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === "string") ?? "";

type Envelope = Fields;

/** What a model's whole reply asks for. */
export function parseEnvelope(text: string): StepAction {
  const raw = asText(text).trim();
  const start = markupStart(raw);
  const invalid = (error: string): StepAction => ({ action: "invalid", error, raw: cutTo(raw, 400) });

  function question(source: unknown, thought: string, missing: string): StepAction {
    const { question: asked } = fieldsOf(source);
    // A nested question record is laid over the fields around it: its own fields win, and options
    // that stand outside it are kept.
    const card = normalizeQuestion(isRecord(asked) ? { ...fieldsOf(source), ...asked } : source);
    return card.question ? { action: "question", question: card, thought } : invalid(missing);
  }

  // Callers refuse a blank brief before they come here; a long one is cut, not refused.
  function delegation(
    brief: string,
    agent: string,
    { workspace, acceptance }: Envelope,
    thought: string,
  ): StepAction {
    // Entries that are no texts go before the first six are taken, so they use up no place.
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
    const { args } = call;
    const tool = bareName(call.tool);
    if (ASKING.includes(tool)) return question(args, thought, "ask_user 缺少 question");
    if (DELEGATING.includes(tool)) {
      // The agent named in the arguments is not read here; a delegation written as a tool goes to
      // code-agent.
      const brief = firstText(args.brief, args.instruction, args.task);
      if (!brief.trim()) return invalid("delegate_code_task 缺少 brief");
      return delegation(brief, "code-agent", args, thought);
    }
    const isAnswering = ANSWERING.test(tool);
    const reply = firstText(beside, args.reply) || (isAnswering ? answerIn(args) : "");
    // send_message ends in an answering word but is not made of such words alone, so it is marked
    // as possible work; final_answer is not.
    const mayBeWork = isAnswering && !ANSWERING_TOOL.test(tool);
    const said = { ...(reply && { reply }), ...(mayBeWork && { mayBeWork }) };
    return { action: "call", ...call, calls: [call], thought, parallel: false, ...said };
  }

  // Needs at least one call. Only a lone call may turn into a question or a delegation; within a
  // longer list ask_user stays a plain call. The first call also fills the action's own tool and
  // args.
  const several = (calls: RequestedCall[], thought: string): StepAction =>
    calls.length === 1
      ? single(calls[0], thought)
      : { action: "call", ...calls[0], calls, thought, parallel: true };

  function fromMarkup(): StepAction | null {
    // An object that quotes tags asks for nothing with them, even when it cannot be read itself.
    if (start >= 0 && objectAt(raw, start)) return null;
    const { calls, unread, breaksOff } = extractXmlToolCalls(raw);
    if (calls.length === 0) return null;
    const action = several(calls, "");
    // A question, a delegation or an error read from tags goes back without the marks that belong
    // to calls.
    if (action.action !== "call") return action;
    return {
      ...action,
      recoveredFromXml: true,
      ...(unread > 0 && { others: unread }),
      ...(breaksOff && { breaksOff }),
    };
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

    const listed = [envelope.tools, envelope.tool_calls].map(itemsOf).find((list) => list.length > 0) ?? [];
    // One item that lacks its arguments makes the whole list invalid, so the sound calls beside it
    // don't run either.
    if ([envelope, ...listed].some(lacksArgs)) return invalid("输出不是合法的 JSON 对象");
    const calls = callsOf(listed);
    if (calls.length > 0) return several(calls, thought);
    const call = callOf(envelope);
    // Calls are tried before any answer, so {"tool":"a","reply":"好了"} is a call that carries its
    // reply along.
    if (call) return single(call, thought, envelope.reply);
    // A message of the chat protocol, which may hold an envelope.
    if (envelope.role === "assistant" && envelope.content) {
      const said = asText(envelope.content);
      return isProse(said)
        ? { action: "final", reply: said, canvasActions: [], thought }
        : parseEnvelope(said);
    }

    if (envelope.question) return question(envelope, thought, "question 缺少 question 字段");

    const { reply: given, response, content } = envelope;
    // A plain text wins; then a reply given as a list or a record is opened; last, the envelope
    // may hold a single answer under another name. {"kind":"text","content":"猫"} fails, since kind
    // counts as a further field.
    const reply =
      firstText(given, kind === "final" ? content : undefined, response) ||
      answerIn({ reply: given }) ||
      answerIn(envelope);
    const canvasActions = Array.isArray(envelope.canvas_actions) ? envelope.canvas_actions : [];
    // Each mark is set only when its field says so. A missing changed leaves isClaim out, while ""
    // or [] sets it to false.
    const said = {
      ...(envelope.words_only === true && { wordsOnly: true }),
      ...(isGiven(envelope.post_nodes) && { chosen: textsOf([envelope.post_nodes].flat()) }),
      ...(envelope.done === false && { isPromise: true }),
      ...(envelope.changed !== undefined && { isClaim: [envelope.changed].flat().some(Boolean) }),
    };
    if (reply || canvasActions.length > 0) return { action: "final", reply, canvasActions, thought, ...said };
    return invalid("既没有 tool 也没有 reply");
  }

  if (!raw) return invalid("模型没有返回内容");
  // The braces in a tag's parameters must not pass for an envelope.
  if (start >= 0 && !raw.startsWith("{")) {
    const action = fromMarkup();
    if (action) return action;
  }
  const envelope = extractJsonObject(raw);
  const action = envelope ? fromObject(envelope) : (fromMarkup() ?? invalid("输出不是合法的 JSON 对象"));
  if (action.action !== "call" && action.action !== "final" && action.action !== "invalid") return action;
  // Tags are counted where they are read.
  if (action.action === "call" && action.recoveredFromXml) return action;
  // Calls being carried out are not counted again. An answer passes an empty list, so one call
  // below it gives others: 1.
  const others = countOthers(raw, action.action === "call" ? action.calls : []);
  return others > 0 ? { ...action, others } : action;
}
