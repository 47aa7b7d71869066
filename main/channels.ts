import { topLevel } from "../common/channels";
import type { Call, Event, HandlerReply, HandlerRequest, Notice, PayloadOf } from "../common/channels/define";
import type { Host, Page } from "../host";

/** The main window's page; no other page may use its channels. */
export const MAIN_ORIGIN = "main";

export interface MainChannels {
  handle<M extends Call<never, unknown>>(
    member: M,
    handler: (request: HandlerRequest<M>, page: Page) => HandlerReply<M> | Promise<HandlerReply<M>>,
  ): void;
  listen<M extends Notice<never>>(member: M, listener: (payload: PayloadOf<M>, page: Page) => void): void;
  /** To every page of the main window; dropped when there is none. */
  send<M extends Event<never>>(member: M, payload: PayloadOf<M>): void;
  sendTo<M extends Event<never>>(page: Page, member: M, payload: PayloadOf<M>): void;
}

/** The host's channels, typed by the channel table. */
export function createMainChannels(host: Host): MainChannels {
  return {
    handle: (member, handler) => host.channels.handle(MAIN_ORIGIN, member.channel, handler),
    listen: (member, listener) => host.channels.handle(MAIN_ORIGIN, member.channel, listener),
    send(member, payload) {
      for (const page of host.channels.pages(MAIN_ORIGIN)) page.send(member.channel, payload);
    },
    sendTo: (page, member, payload) => page.send(member.channel, payload),
  };
}

export type { Page };
export { topLevel };
