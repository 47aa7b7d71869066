import { StringDecoder } from "node:string_decoder";

const REDACT_RULES: [RegExp, string][] = [
  [/sk-[A-Za-z0-9]{16,}/g, "[REDACTED]"],
  [/Bearer\s+[\w.-]{20,}/g, "Bearer [REDACTED]"],
  // In JSON the key's own quote stands before the colon.
  [
    /(api[_-]?key|access[_-]?token|token|password|passwd|secret)["']?\s*[:=]\s*["']?[^\s"',;]{6,}/gi,
    "$1=[REDACTED]",
  ],
];

/** What looks like a credential never reaches a model. */
export const redacted = (text: string) =>
  REDACT_RULES.reduce((rest, [pattern, by]) => rest.replace(pattern, by), text);

/** Keeps the first bytes of two streams together; the rest is drained and forgotten. */
export function createCapture(limit: number) {
  const streams = {
    stdout: { decoder: new StringDecoder("utf8"), text: "" },
    stderr: { decoder: new StringDecoder("utf8"), text: "" },
  };
  let left = limit;
  let truncated = false;
  const whole = (name: keyof typeof streams) => redacted(streams[name].text + streams[name].decoder.end());

  return {
    take(name: keyof typeof streams, chunk: Buffer) {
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
