import type { ErrorRecord } from "../common/channels/define";

type Answer<Data> = { ok: true; data: Data } | { ok: false; error?: ErrorRecord };

/** A failure as the main process tells it: the message for the user, the rest for whoever can help. */
export class Refused extends Error {
  readonly code: string;
  readonly hint: string;
  constructor({ message, code, hint }: ErrorRecord) {
    super(message);
    this.code = code ?? "";
    this.hint = hint ?? "";
  }
}

/** The data of an answer; a refusal, and a request that never arrived, are thrown. */
export async function dataOf<Data>(request: Promise<Answer<Data>>, otherwise: string): Promise<Data> {
  const answer = await request;
  if (answer?.ok) return answer.data;
  throw new Refused({ ...answer?.error, message: answer?.error?.message || otherwise });
}
