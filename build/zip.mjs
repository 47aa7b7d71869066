/*
 * Builds a zip in memory: each file's local header, name and deflated data, then the central
 * directory, then the end record. The offset grows with each entry, so the directory can point
 * back to its local header.
 */
import { crc32, deflateRawSync } from "node:zlib";

/** A zip archive of `files`, pairs of a name and its bytes. */
export function zip(files, comment = "") {
  const parts = [];
  const directory = [];
  let offset = 0;
  for (const [path, bytes] of files) {
    const name = Buffer.from(path);
    const data = deflateRawSync(bytes);
    const central = Buffer.alloc(46);
    central.writeUInt32LE(0x02014b50, 0);
    central.writeUInt16LE(20, 4);
    central.writeUInt16LE(20, 6);
    central.writeUInt16LE(0x0800, 8);
    central.writeUInt16LE(8, 10);
    // A fixed date keeps the build time out of the bytes.
    central.writeUInt16LE(0x21, 14);
    central.writeUInt32LE(crc32(bytes), 16);
    central.writeUInt32LE(data.length, 20);
    central.writeUInt32LE(Buffer.byteLength(bytes), 24);
    central.writeUInt16LE(name.length, 28);
    central.writeUInt32LE(offset, 42);
    const local = Buffer.alloc(30);
    local.writeUInt32LE(0x04034b50, 0);
    // Both headers share these 24 bytes, from the version needed to the name length.
    central.copy(local, 4, 6, 30);
    parts.push(local, name, data);
    directory.push(central, name);
    offset += local.length + name.length + data.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  // Each entry put two buffers in the directory, hence the half.
  end.writeUInt16LE(directory.length / 2, 8);
  end.writeUInt16LE(directory.length / 2, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(offset, 16);
  // Latin-1 takes one byte a character, so the length counts bytes.
  end.writeUInt16LE(comment.length, 20);
  return Buffer.concat([...parts, ...directory, end, Buffer.from(comment, "latin1")]);
}
