/** What phones look for in a JPEG that has a film. */

const PHOTOS = "http://ns.google.com/photos/1.0";

/** By this a gallery knows that a film of so many bytes hangs behind the picture. */
export const motionMark = (bytes: number) =>
  `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about="" xmlns:Camera="${PHOTOS}/camera/" xmlns:Container="${PHOTOS}/container/" xmlns:Item="${PHOTOS}/container/item/" Camera:MotionPhoto="1" Camera:MotionPhotoVersion="1" Camera:MotionPhotoPresentationTimestampUs="0"><Container:Directory><rdf:Seq><rdf:li rdf:parseType="Resource"><Container:Item Item:Mime="image/jpeg" Item:Semantic="Primary"/></rdf:li><rdf:li rdf:parseType="Resource"><Container:Item Item:Mime="video/mp4" Item:Semantic="MotionPhoto" Item:Length="${bytes}"/></rdf:li></rdf:Seq></Container:Directory></rdf:Description></rdf:RDF></x:xmpmeta>`;

const [ASCII, LONG, UNDEFINED] = [2, 4, 7];
const EXIF_FOLDER = 0x8769;
const MAKER_NOTE = 0x927c;
const PAIR = 0x0011;
/** A list of one entry: its count, the entry, and no further list. */
const LIST_BYTES = 18;

function list(tag: number, type: number, count: number, value: number): Buffer {
  const bytes = Buffer.alloc(LIST_BYTES);
  bytes.writeUInt16BE(1, 0);
  bytes.writeUInt16BE(tag, 2);
  bytes.writeUInt16BE(type, 4);
  bytes.writeUInt32BE(count, 6);
  bytes.writeUInt32BE(value, 10);
  return bytes;
}

/** Writes the identifier that a picture shares with its film into the maker's note, where phones look for it. */
export function withPairMark(jpeg: Buffer, identifier: string): Buffer {
  const head = Buffer.from("Apple iOS\0\0\x01MM", "latin1");
  const text = Buffer.from(`${identifier}\0`, "latin1");
  // Places inside the note count from its beginning, all others from that of the block.
  const note = Buffer.concat([head, list(PAIR, ASCII, text.length, head.length + LIST_BYTES), text]);
  const start = Buffer.from("MM\0\x2a\0\0\0\x08", "latin1");
  const noteAt = start.length + 2 * LIST_BYTES;
  const block = Buffer.concat([
    Buffer.from("Exif\0\0", "latin1"),
    start,
    list(EXIF_FOLDER, LONG, 1, start.length + LIST_BYTES),
    list(MAKER_NOTE, UNDEFINED, note.length, noteAt),
    note,
  ]);
  const marker = Buffer.from([0xff, 0xe1, 0, 0]);
  marker.writeUInt16BE(block.length + 2, 2);
  return Buffer.concat([jpeg.subarray(0, 2), marker, block, jpeg.subarray(2)]);
}
