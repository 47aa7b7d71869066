/*
 * Runs the optimise handler without a real page or service. Registration puts its handlers into a
 * map by channel name, the test calls one directly, and a fake page records what is sent to it.
 */
import { expect, test } from "vitest";
import { createPaidAnswers } from "../base/paid-once";
import { registerChatChannels } from "./channels";

test("news of an optimisation goes to the page that asked, under its own id", async () => {
  const services: any = {
    async optimizePrompt(_: unknown, { emit }: any) {
      emit({ type: "reset", model: "m" });
      return { prompt: "p" };
    },
  };
  const handlers = new Map<string, (request: unknown, page: unknown) => unknown>();
  const handle = (member: any, handler: any) => void handlers.set(member.channel, handler);
  registerChatChannels({ handle } as any, services, createPaidAnswers());
  const sent: unknown[] = [];
  const page = { send: (channel: string, payload: unknown) => sent.push([channel, payload]) };
  const ask = async (request: unknown) => handlers.get("kelvo:mirabo:optimize")!(request, page);

  expect(await ask({ id: 5 })).toEqual({ ok: true, data: { prompt: "p" } });
  await ask({});
  // The number 5 arrives as text and a request without an id gets an empty one; the exact list
  // also shows that each request sends a single event.
  expect(sent).toEqual(
    ["5", ""].map((id) => ["kelvo:mirabo:optimize:event", { id, type: "reset", model: "m" }]),
  );
});
