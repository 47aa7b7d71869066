import type { Envelope, ErrorRecord } from "../../common/channels/define";

/** A failure of the media services: a message for the user, a code for programs, a hint what to do. */
export class MediaError extends Error {
  override readonly name = "MediaError";
  constructor(
    message: string,
    readonly code = "MEDIA_FAILED",
    readonly hint = "",
  ) {
    super(message);
  }
}

export const toPlainError = (error: any): ErrorRecord => ({
  code: typeof error?.code === "string" && error.code ? error.code : "MEDIA_FAILED",
  message: error?.message || "媒体操作失败",
  hint: typeof error?.hint === "string" ? error.hint : "",
});

/** Pages read the answer as an envelope, also that of a failure. */
export const answering =
  <Request, Data>(operation: (request: Request) => Data | Promise<Data>) =>
  async (request: Request): Promise<Envelope<Data>> => {
    try {
      return { ok: true, data: await operation(request) };
    } catch (error) {
      return { ok: false, error: toPlainError(error) };
    }
  };
