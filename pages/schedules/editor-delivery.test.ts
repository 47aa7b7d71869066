/*
 * Checks which chat recipients a task is offered, comparing them by the keys that join channel and
 * target.
 */
import { expect, test } from "vitest";
import type { ChatBotsSnapshot } from "../../common/records/chat-bots";
import { keyOfChannel, recipientsFor } from "./editor-delivery";

test("only bots that are in use offer recipients, but a task keeps those that it has", () => {
  const bots = {
    qqbot: { enabled: false, knownTargets: ["a", "b"] },
    weixin: { enabled: true, knownTargets: ["c", "d"] },
  } as unknown as ChatBotsSnapshot;
  const keysFor = (task: Parameters<typeof recipientsFor>[0]) => recipientsFor(task, bots).map(keyOfChannel);
  // The enabled bot gives its default recipient, with an empty target, and then both known ones;
  // the disabled bot gives none.
  expect(keysFor({})).toEqual(["weixin:", "weixin:c", "weixin:d"]);
  const notify = { channels: [{ channel: "qqbot", targetKey: "a" }] };
  expect(keysFor({ notify } as any)).toContain("qqbot:a");
});
