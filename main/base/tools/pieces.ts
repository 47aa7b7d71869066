/**
 * Reads as much of a text as a result can bring to the model. Quotes and line breaks grow in JSON, and what the model
 * does not get must not count as read: it would take what it has for the whole, and write that back.
 */
export function readPiece<Result>(length: number, limit: number, read: (length: number) => Result): Result {
  for (let wanted = length; ; ) {
    const result = read(wanted);
    const size = JSON.stringify(result).length;
    if (size <= limit || wanted <= 1) return result;
    wanted = Math.max(1, Math.floor((wanted * limit * 0.95) / size));
  }
}
