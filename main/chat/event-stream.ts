import { type Fields, isRecord } from "../../common/values";
import { MiraboError } from "../gateway/errors";
import { networkReason } from "../gateway/network";

export interface EventStreamReader {
  /** Hears the JSON record of each event; a false answer ends the reading. */
  onEvent(event: Fields): unknown;
  /** Hears of any bytes at all, keep-alive comments too. */
  onBytes?(): void;
  /** "[DONE]" ends the reading; otherwise only the server does. */
  endsAtDone?: boolean;
}

/** Reads server-sent events line by line, each as soon as it is complete. */
export async function readEventStream(body: ReadableStream<Uint8Array>, options: EventStreamReader) {
  const { onEvent, onBytes, endsAtDone } = options;
  const reader = body.getReader();
  const decoder = new TextDecoder();

  function goesOn(line: string): boolean {
    const data = /^\s*data:\s*(.*)/s.exec(line)?.[1].trim();
    if (!data) return true;
    if (data === "[DONE]") return !endsAtDone;
    let event: unknown;
    try {
      event = JSON.parse(data);
    } catch {
      return true;
    }
    return !isRecord(event) || onEvent(event) !== false;
  }

  try {
    let rest = "";
    for (;;) {
      const { done, value } = await reader.read();
      if (value?.length) onBytes?.();
      const lines = (rest + decoder.decode(value, { stream: !done })).split("\n");
      // The last line has no end yet, unless the stream has ended.
      rest = done ? "" : lines.pop()!;
      if (!lines.every(goesOn) || done) return;
    }
  } finally {
    reader.cancel().catch(() => undefined);
  }
}

/** A connection that broke in the middle of an answer, in the words of a request that broke. */
export function brokenStream(error: unknown): unknown {
  if (error instanceof MiraboError) return error;
  const failure = new MiraboError(`读取响应失败${networkReason(error)}`, {
    code: "NETWORK",
    hint: "上游连接中断，已支持自动重试",
  });
  return Object.assign(failure, { cause: error });
}
