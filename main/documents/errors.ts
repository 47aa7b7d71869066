/** Why a document could not be read, in words a user understands. */
export class DocError extends Error {
  override readonly name = "DocError";
  constructor(
    message: string,
    readonly code = "DOC_FAILED",
    readonly hint = "",
  ) {
    super(message);
  }
}

export const tooLarge = () => new DocError("文档展开后的内容太大，暂不支持", "TOO_LARGE");

/**
 * How much a document may still unfold. A few kilobytes can name gigabytes, so everything that is unpacked or
 * repeated is counted before it is kept.
 */
export function createBudget(total = 64 * 1024 ** 2) {
  let left = total;
  return {
    /** Fails when the document asks for more than there is. */
    spend(amount: number) {
      left -= amount;
      if (left < 0) throw tooLarge();
    },
  };
}

export type Budget = ReturnType<typeof createBudget>;
