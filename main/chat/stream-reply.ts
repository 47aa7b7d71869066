import { asText, at, type Fields, fieldsOf, isRecord, listOf, recordsOf } from "../../common/values";
import { isFirstTokenTimeoutMessage } from "../base/model-retry";
import type { Clock } from "./clock";
import { createPageHold } from "./page-hold";
import { creditsOf, isCutOff, packetOf, pieceOf, reasoningOf } from "./reply-fields";
import type { StreamWatch } from "./stream-watch";
import type { ChatTiming } from "./timing";
import { answerOf } from "./tool-calls";

/** Hears each new piece, and all that has come so far. */
export type OnPiece = (piece: string, whole: string) => void;

export interface StreamReplyOptions {
  watch: StreamWatch;
  /** In the storyboard step only what belongs to an answer counts as one. */
  storyboard: boolean;
  takesCalls?: boolean;
  /** How long and how much a model may think before it answers; 0 is without end. */
  thinkingMs: number;
  thinkingChars: number;
  timing?: ChatTiming;
  onDelta: OnPiece;
  onReasoning: OnPiece;
  clock: Clock;
}

interface ToolPiece {
  index?: unknown;
  id?: unknown;
  name?: unknown;
  arguments?: unknown;
  function?: { name?: unknown; arguments?: unknown };
}

const FIRST_TOKEN_TEXT_MAX = 160;

const textsOf = (piece: ToolPiece, field: "name" | "arguments") =>
  [piece.function?.[field], piece[field]].filter((text) => typeof text === "string").join("");

/** Puts the events of one streamed answer together, and hands them on as they come. */
export function createStreamReply(options: StreamReplyOptions) {
  const { watch, storyboard, takesCalls, thinkingMs, thinkingChars, timing, onDelta, onReasoning, clock } =
    options;
  const hold = createPageHold(onDelta);
  const slots: { index: number; id: unknown; name: string; arguments: string }[] = [];
  const fields = new Set<string>();
  let content = "";
  let reasoning = "";
  let credits: number | null = null;
  let failure: Fields | undefined;
  let answering = false;
  let cutOff = false;
  let thinkingSince: number | undefined;

  function addToolPiece(piece: ToolPiece) {
    const index = Number.isInteger(piece.index) ? (piece.index as number) : 0;
    const name = textsOf(piece, "name");
    const known = slots.findLast((slot) => slot.index === index);
    // Some upstreams number none of their calls.
    const isNext = known && name && piece.id && known.id && piece.id !== known.id;
    const slot = known && !isNext ? known : { index, id: piece.id, name: "", arguments: "" };
    if (slot !== known) slots.push(slot);
    slot.name += name;
    slot.arguments += textsOf(piece, "arguments");
  }

  /** Answers false when the model has only been thinking for too long. */
  function addReasoning(piece: string): boolean {
    thinkingSince ??= clock.now();
    reasoning += piece;
    onReasoning(piece, reasoning);
    if (answering) return true;
    const tooMuch = thinkingChars > 0 && reasoning.length >= thinkingChars;
    const tooLong = thinkingMs > 0 && clock.now() - thinkingSince >= thinkingMs;
    if (tooMuch || tooLong) watch.strike("reasoning_loop", tooMuch ? "reasoning_chars" : "no_content");
    return !tooMuch && !tooLong;
  }

  /** Answers false when nothing that follows is wanted. */
  function add(event: Fields): boolean {
    const packet = packetOf(event);
    timing?.packet(packet);
    const error = event.error || at(event.errors, 0);
    if (error) {
      failure = isRecord(error) ? error : { message: asText(error) };
      if (storyboard) return false;
    }

    const delta = fieldsOf(at(event.choices, 0, "delta"));
    const piece = pieceOf(event);
    const thought = reasoningOf(delta);
    const tools: ToolPiece[] = recordsOf(delta.tool_calls);
    const toolChars = tools.reduce(
      (sum, tool) => sum + textsOf(tool, "name").length + textsOf(tool, "arguments").length,
      0,
    );
    for (const field of Object.keys(delta ?? {})) fields.add(field);

    const soFar = content + piece;
    if (storyboard && soFar.length < FIRST_TOKEN_TEXT_MAX && isFirstTokenTimeoutMessage(soFar)) {
      timing?.timeout("upstream_first_token");
      failure = { message: soFar.trim() };
      return false;
    }
    const filled = (text: string) => (text.trim() ? text.length : 0);
    timing?.progress(filled(thought), filled(piece) + toolChars);
    credits = creditsOf(event) ?? credits;
    cutOff ||= isCutOff(event);

    const meaningful = storyboard
      ? piece.trim() !== "" || toolChars > 0
      : piece !== "" || listOf(delta.tool_calls).length > 0;
    if (meaningful && !answering) {
      answering = true;
      watch.answerBegan();
    }
    // A model that goes on thinking is alive; how long it may is a limit of its own.
    const thinks = storyboard ? !answering && thought.trim() !== "" : thought !== "";
    if (meaningful || thinks) watch.heard();

    tools.forEach(addToolPiece);
    if (thought && !addReasoning(thought)) return false;
    if (piece) {
      content = soFar;
      hold.add(piece, content);
    }
    return !(storyboard && answering && packet.finishReason === "length");
  }

  return {
    add,
    /** An error that the stream reported. */
    failure: () => failure,
    /** All that has come, released to the caller or not. */
    soFar: () => ({ content, reasoning, credits, cutOff }),
    answer() {
      const calls = slots.toSorted((one, other) => one.index - other.index);
      return answerOf(content, calls, takesCalls);
    },
    releaseRest: () => hold.end(content),
    fields: () => [...fields],
  };
}
