/*
 * Serves chat completions: checks the request, charges for it, finds an answer and sends it whole
 * or as a stream. The answer comes from the first source that has one: a reading, a scripted
 * answer, then `answerFor`. The script and the last request live in the closure of `createChat`,
 * shared by the route and the handles returned beside it. A bill is opened before the answer is
 * made, then settled when it is sent or refunded when making it fails.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Accounts } from "../accounts";
import { type Call, Refusal, type Routes } from "../http";
import { newId } from "../ids";
import type { Ledger } from "../ledger";
import { modelOf } from "../models";
import type { Bill, Store } from "../store";
import { answerFor } from "./answer";
import { type Answer, type Asked, readRequest } from "./asked";
import type { Eyes } from "./eyes";
import { readingAnswer } from "./reading";

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
  eyes: Eyes;
}

/** How long a streamed answer may take to be told, in milliseconds; short ones are told faster. */
const LONGEST_TALE = 1500;

export function createChat({ store, accounts, ledger, eyes }: Options) {
  const script: Answer[] = [];
  let last: Asked | undefined;

  /** The program asks this between the steps of a run, and no answer that a test has set is meant for it. */
  function read(asked: Asked): Answer | undefined {
    // Comes before the script and leaves `last` alone, so these requests neither use up a set
    // answer nor hide the request that a test wants to look at.
    const reading = readingAnswer(asked);
    return reading && { content: JSON.stringify(reading) };
  }

  function scripted({ bytes }: Call): Answer | undefined {
    // Takes the first entry whose text occurs in the raw request, and removes it, so it serves
    // once. An entry without `containing` fits whatever comes, so it belongs after the more
    // particular ones.
    const due = script.findIndex(({ containing = "" }) => bytes.includes(containing));
    return due >= 0 ? script.splice(due, 1)[0] : undefined;
  }

  async function complete(call: Call) {
    const { body, headers } = call;
    const key = accounts.keyOf(call);
    const model = modelOf("chat", body.model);
    // The checks stand before the charge, so a refused request opens no bill.
    if (!model) throw new Refusal(400, "model_not_found", `未知模型「${body.model}」`);
    if (!Array.isArray(body.messages) || body.messages.length === 0)
      throw new Refusal(400, "invalid_request", "消息不能为空");

    // An optimisation has paid one fee for all the calls that it makes.
    const fee = store.state.bills[String(headers["x-kelvo-optimize-charge"] ?? "")];
    // The header counts only if it names a bill of the same key that has a `requestId` and was not
    // refunded. Otherwise the call is charged as usual.
    const covered = fee?.requestId !== undefined && fee.keyId === key.id && fee.state !== "refunded";
    const units = model.pricing.calls_per_request!;
    const credits = covered ? 0 : model.pricing.credits_per_call!;
    const price = { bucket: "tokens", units, credits, model: model.id, kind: "chat" } as const;
    // A covered call has no bill at all, so there is nothing to settle or refund, and `billing`
    // reports 0 credits under a new id.
    const bill = covered ? undefined : ledger.charge(key, price);
    try {
      const asked = readRequest(body);
      const reading = read(asked);
      if (!reading) last = asked;
      const answer = reading ?? scripted(call) ?? (await answerFor(asked, eyes));
      return body.stream ? stream(call, model.id, answer, bill) : whole(model.id, answer, bill);
    } catch (failure) {
      // Gives the charge back and throws on, so the caller still gets the failure.
      if (bill) ledger.refund(bill);
      throw failure;
    }
  }

  const billing = (bill?: Bill) => ({
    cost_credits: bill?.credits ?? 0,
    request_id: bill?.id ?? newId("request"),
  });

  function whole(model: string, answer: Answer, bill?: Bill) {
    if (bill) ledger.settle(bill);
    const { content = "", reasoning, finish = "stop" } = answer;
    // The optional keys are left out entirely when there is nothing for them, since spreading
    // undefined adds nothing.
    const message = {
      role: "assistant",
      content,
      ...(reasoning && { reasoning_content: reasoning }),
      ...(answer.calls && { tool_calls: toolCalls(answer) }),
    };
    const choices = [{ index: 0, message, finish_reason: finish }];
    return {
      json: {
        id: newId("chat"),
        object: "chat.completion",
        model,
        choices,
        usage: usageOf(answer),
        mirabo: billing(bill),
      },
    };
  }

  function stream(call: Call, model: string, answer: Answer, bill?: Bill) {
    // One id for all chunks, by which a client knows that they belong together.
    const id = newId("chat");
    const event = (data: object) =>
      `data: ${JSON.stringify({ id, object: "chat.completion.chunk", model, ...data })}\n\n`;
    const delta = (piece: object, finish: string | null = null) =>
      event({ choices: [{ index: 0, delta: piece, finish_reason: finish }] });

    async function* events() {
      // A line that begins with a colon is a comment in an event stream: it gets bytes moving
      // without being an event.
      yield ": keepalive\n\n";
      // Reasoning is told before the content, and tool calls come last in a single piece, so their
      // arguments need no joining.
      const pieces = [
        ...split(answer.reasoning).map((text) => delta({ reasoning_content: text })),
        ...split(answer.content).map((text) => delta({ content: text })),
        ...(answer.calls ? [delta({ tool_calls: toolCalls(answer) })] : []),
      ];
      // Up to 75 pieces wait 20 ms each; beyond that the pause shrinks to keep the sum at 1500 ms,
      // as with 300 pieces at 5 ms. With no pieces the division gives Infinity, and 20 is taken.
      const pause = Math.min(20, LONGEST_TALE / pieces.length);
      for (const piece of pieces) {
        // Leaves only the loop, so the bill is still settled below.
        if (call.signal.aborted) break;
        yield piece;
        await sleep(pause);
      }
      if (bill) ledger.settle(bill);
      yield delta({}, answer.finish ?? "stop");
      // Usage and cost follow in an event of their own with no choices, after the one that carries
      // the finish reason.
      yield event({ choices: [], usage: usageOf(answer), mirabo: billing(bill) });
      yield "data: [DONE]\n\n";
    }
    return { events: events() };
  }

  return {
    routes: { "POST /v1/chat/completions": complete } satisfies Routes,
    /** The next requests get these answers, one each. */
    script: (answers: Answer | Answer[]) => void script.push(...[answers].flat()),
    last: () => last,
    clear: () => void script.splice(0),
  };
}

/**
 * The `u` flag keeps characters outside the basic plane, such as emoji, from being cut in half.
 * Empty text matches nothing and gives an empty list.
 */
const split = (text = "") => text.match(/[\s\S]{1,9}/gu) ?? [];

/**
 * The arguments travel as a JSON string, not as an object.
 */
const toolCalls = ({ calls = [] }: Answer) =>
  calls.map(({ tool, args }, index) => ({
    index,
    id: `call_${index}`,
    type: "function",
    function: { name: tool, arguments: JSON.stringify(args) },
  }));

/** About one token a Chinese character. */
function usageOf({ content = "", reasoning = "" }: Answer) {
  // Tool calls are not counted, so an answer made only of them reports 0 tokens.
  const tokens = content.length + reasoning.length;
  return { prompt_tokens: 0, completion_tokens: tokens, total_tokens: tokens };
}
