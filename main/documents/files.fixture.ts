import { deflateRawSync, deflateSync } from "node:zlib";

/** A zip archive of the given parts. */
export function zip(parts: Record<string, string | Buffer>, comment = ""): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [name, content] of Object.entries(parts)) {
    const data = deflateRawSync(content);
    const header = Buffer.alloc(46);
    header.writeUInt32LE(0x02014b50);
    header.writeUInt16LE(8, 10);
    header.writeUInt32LE(data.length, 20);
    header.writeUInt32LE(Buffer.byteLength(content), 24);
    header.writeUInt16LE(Buffer.byteLength(name), 28);
    header.writeUInt32LE(offset, 42);
    const local = Buffer.alloc(30);
    local.writeUInt32LE(0x04034b50);
    header.copy(local, 8, 10, 30);
    files.push(local, Buffer.from(name), data);
    directory.push(header, Buffer.from(name));
    offset += 30 + Buffer.byteLength(name) + data.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  end.writeUInt16LE(directory.length / 2, 8);
  end.writeUInt16LE(directory.length / 2, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(offset, 16);
  end.writeUInt16LE(comment.length, 20);
  return Buffer.concat([...files, ...directory, end, Buffer.from(comment)]);
}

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
