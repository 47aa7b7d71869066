import type { Envelope, ErrorRecord } from "../../common/channels/define";

/**
 * The same operation for a page, which reads a failure from the answer. What a page is told of it is each service's own
 * business.
 */
export const enveloped =
  <Args extends unknown[], Data>(
    operation: (...args: Args) => Data | Promise<Data>,
    toRecord: (error: unknown) => ErrorRecord,
  ) =>
  async (...args: Args): Promise<Envelope<Data>> => {
    try {
      return { ok: true, data: await operation(...args) };
    } catch (error) {
      return { ok: false, error: toRecord(error) };
    }
  };
