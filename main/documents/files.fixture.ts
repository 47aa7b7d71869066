import { deflateSync } from "node:zlib";

/** A PDF of the given streams, without a cross-reference table; a text is packed, bytes stay as they are. */
export const pdf = (...streams: (string | { dictionary: string; data: Buffer })[]): Buffer =>
  Buffer.concat([
    Buffer.from("%PDF-1.7\n"),
    ...streams.flatMap((stream, index) => {
      const { dictionary, data } =
        typeof stream === "string"
          ? { dictionary: "/Filter /FlateDecode", data: deflateSync(Buffer.from(stream, "latin1")) }
          : stream;
      return [
        Buffer.from(`${index + 1} 0 obj\n<< /Length ${data.length} ${dictionary} >>\nstream\r\n`),
        data,
        Buffer.from("\nendstream\nendobj\n"),
      ];
    }),
    Buffer.from("startxref\n99999999\n%%EOF"),
  ]);
