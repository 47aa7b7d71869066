/** What most handlers answer; where the bridge unwraps it, the page gets `data` or a thrown error record. */
export type Envelope<Data> = { ok: true; data: Data } | { ok: false; error: ErrorRecord; canceled?: boolean };

/** An error as it crosses the channel: a plain record, because only plain fields survive the way. */
export interface ErrorRecord {
  name?: string;
  message: string;
  code?: string | null;
  hint?: string;
  status?: number | null;
  [field: string]: unknown;
}

/** A request of the page, answered by the main process. */
export interface Call<Request, Reply> {
  readonly kind: "call";
  readonly channel: string;
  /** The bridge opens the envelope for the page; the text stands in for an error without a message. */
  readonly unwrap?: string;
  /** What travels in place of the page's request, and how the page reads the answer. */
  readonly pack?: (request: never) => unknown;
  readonly unpack?: (answer: never) => unknown;
  readonly types?: (request: Request) => Reply;
}

/** News from the main process to the page. */
export interface Event<Payload> {
  readonly kind: "event";
  readonly channel: string;
  readonly types?: (payload: Payload) => void;
}

/** A message of the page that expects no answer. */
export interface Notice<Payload> {
  readonly kind: "notice";
  readonly channel: string;
  readonly types?: (payload: Payload) => void;
}

export type Member = Call<never, unknown> | Event<never> | Notice<never>;
export type Group = Record<string, Member>;

/** The page gets the reply as the handler gave it. */
export const call = <Request = void, Reply = unknown>(channel: string): Call<Request, Reply> => ({
  kind: "call",
  channel,
});

/** The handler answers an envelope; the page gets its data, or the error record is thrown at it. */
export const unwrapped = <Request = void, Data = unknown>(
  channel: string,
  fallbackMessage = "操作失败",
): Call<Request, Data> & { readonly unwrap: string } => ({ kind: "call", channel, unwrap: fallbackMessage });

/** A large request that crosses the channel in a form of its own. */
export const packing = <Request, Sent, Reply>(
  channel: string,
  pack: (request: Request) => Sent,
): Call<Request, Reply> & { readonly pack: (request: Request) => Sent } => ({ kind: "call", channel, pack });

/** A large reply that crosses the channel in a form of its own. */
export const unpacking = <Request, Answer, Reply>(
  channel: string,
  unpack: (answer: Answer) => Reply,
): Call<Request, Reply> & { readonly unpack: (answer: Answer) => Reply } => ({
  kind: "call",
  channel,
  unpack,
});

export const event = <Payload>(channel: string): Event<Payload> => ({ kind: "event", channel });

export const notice = <Payload>(channel: string): Notice<Payload> => ({ kind: "notice", channel });

export type RequestOf<M> = M extends Call<infer Request, unknown> ? Request : never;
export type ReplyOf<M> = M extends Call<never, infer Reply> ? Reply : never;
export type PayloadOf<M> = M extends Event<infer Payload> | Notice<infer Payload> ? Payload : never;

/** What reaches a handler in the main process, and what it answers. */
export type HandlerRequest<M> = M extends { pack: (request: never) => infer Sent } ? Sent : RequestOf<M>;
export type HandlerReply<M> = M extends { unwrap: string }
  ? Envelope<ReplyOf<M>>
  : M extends { unpack: (answer: infer Answer) => unknown }
    ? Answer
    : ReplyOf<M>;

type Method<M> =
  M extends Call<infer Request, infer Reply>
    ? undefined extends Request
      ? (request?: Request) => Promise<Reply>
      : [Request] extends [void]
        ? () => Promise<Reply>
        : (request: Request) => Promise<Reply>
    : M extends Event<infer Payload>
      ? (listener: (payload: Payload) => void) => () => void
      : M extends Notice<infer Payload>
        ? (payload: Payload) => void
        : never;

export type BridgeGroup<G extends Group> = { [Name in keyof G]: Method<G[Name]> };
