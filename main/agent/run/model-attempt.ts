import type { ChatResult } from "../../../common/chat";
import { withoutThoughts } from "../../../common/thoughts";
import type { ChatCall } from "../../chat/types";
import { cancelled, MiraboError, throwIfUpstreamSoftError } from "../../gateway/errors";
import type { Run } from "./state";

const REASONING_CHARS = 20_000;
const REASONING_PAUSE_MS = 80;
/** Each time the whole text travels: at every piece of a long answer the page would fall behind by half a minute. */
const WRITING_PAUSE_MS = 50;

/** Some upstreams answer so when they have failed. */
const BOILERPLATE =
  /^(?:<noop>|I encountered an error doing what you asked\.?\s*Could you try again\??|Something went wrong\.?\s*Please try again\.?|我是一个语言模型[，,]?这超出了我的设计用途[。.]?)$/i;

/** As the model's answer to the program begins, when it is no plain text for the user. */
const ENVELOPE = /^(?:```[a-z]*\s*)?(?:\{|\[\s*\{|<[^\s>]*(?:tool|invoke|function|DSML))/i;

export const isStopped = ({ state, input }: Run) => state.cancelled || input.signal?.aborted === true;

/** What the user sees of a step while the model writes it; one for all its attempts. */
export function createStepScreen(run: Run, id: string) {
  let shown = "";
  let reasoning = "";
  let sentReasoning = "";
  let sentAt = 0;
  let written = "";
  let shownAt = 0;
  let due: NodeJS.Timeout | undefined;

  function sendReasoning() {
    if (reasoning === sentReasoning) return;
    sentReasoning = reasoning;
    sentAt = Date.now();
    run.emit({ type: "agent:reasoning", id, text: reasoning.slice(-REASONING_CHARS) });
  }

  /** Of an envelope only the reply is for the user. */
  function show() {
    due = undefined;
    shownAt = Date.now();
    const said = withoutThoughts(written, false).trimStart();
    const text = ENVELOPE.test(said) ? run.services.protocol.partialReply(said) : said;
    if (text === "" || text === shown) return;
    shown = text;
    run.emit({ type: "agent:delta", id, text });
  }

  return {
    /** What an attempt wrote that failed is no answer. */
    clear() {
      if (shown) run.emit({ type: "agent:delta", id, text: "" });
      shown = reasoning = sentReasoning = "";
    },
    write(whole: string) {
      written = whole;
      const wait = shownAt + WRITING_PAUSE_MS - Date.now();
      if (wait <= 0) show();
      else due ??= setTimeout(show, wait);
    },
    /** Nothing is shown after the attempt; what a whole answer still owes comes at once. */
    endWriting(isWhole: boolean) {
      if (!due) return;
      clearTimeout(due);
      due = undefined;
      if (isWhole) show();
    },
    /** Long thoughts would flood the page if each piece were sent. */
    think(whole: string) {
      if (whole) reasoning = whole;
      if (Date.now() - sentAt >= REASONING_PAUSE_MS) sendReasoning();
    },
    endThinking() {
      if (!reasoning.trim()) return;
      sendReasoning();
      run.emit({ type: "agent:reasoning_end", id, chars: reasoning.length });
    },
  };
}

export type StepScreen = ReturnType<typeof createStepScreen>;

/** One request; what is no answer of the model is thrown. */
export async function attemptStep(
  run: Run,
  request: ChatCall,
  screen: StepScreen,
  stream: boolean,
): Promise<ChatResult> {
  if (isStopped(run)) throw cancelled();
  const { mirabo } = run.services;
  screen.clear();
  let result: ChatResult | undefined;
  try {
    result = stream
      ? await mirabo.chatStream(
          request,
          (_, whole) => screen.write(whole),
          (_, whole) => screen.think(whole),
        )
      : await mirabo.chat(request);
  } finally {
    screen.endWriting(result !== undefined);
  }
  if (!stream) screen.think(result.reasoning ?? "");
  screen.endThinking();
  if (result.cancelled) return result;

  const content = result.content.trim();
  throwIfUpstreamSoftError(content);
  if (content === "") throw new MiraboError("模型没有返回正文", { code: "EMPTY_RESULT" });
  if (BOILERPLATE.test(content)) {
    const message = `上游模型返回瞬时异常提示：${content.slice(0, 80)}`;
    throw new MiraboError(message, { code: "EMPTY_CONTENT" });
  }
  return result;
}
