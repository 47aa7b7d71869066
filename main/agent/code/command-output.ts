/*
 * Gathers a program's stdout and stderr as redacted text, up to one byte limit that both draw on;
 * `end` flushes the decoders, so it comes after the last `take`.
 */
import { StringDecoder } from "node:string_decoder";
import { redactedOutput } from "../../base/redact";

/** Keeps the first bytes of two streams together; the rest is drained and forgotten. */
export function createCapture(limit: number) {
  const streams = {
    stdout: { decoder: new StringDecoder("utf8"), text: "" },
    stderr: { decoder: new StringDecoder("utf8"), text: "" },
  };
  let left = limit;
  let truncated = false;
  // Redacting the joined text keeps a match that spans two chunks in one piece.
  const whole = (name: keyof typeof streams) =>
    redactedOutput(streams[name].text + streams[name].decoder.end());

  return {
    take(name: keyof typeof streams, chunk: Buffer) {
      // With 10 bytes left, a chunk of 10 fits whole; one of 12 keeps 10 and marks the output as
      // truncated.
      if (chunk.length > left) truncated = true;
      const stream = streams[name];
      stream.text += stream.decoder.write(chunk.subarray(0, left));
      left = Math.max(0, left - chunk.length);
    },
    end: () => ({
      stdout: whole("stdout") + (truncated ? `\n…（输出已截断，超过 ${limit} 字节）` : ""),
      stderr: whole("stderr"),
      truncated,
    }),
  };
}
