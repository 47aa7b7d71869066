import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { GatewayCoreOptions } from "../gateway/core";
import { type Answer, createTestCore, fullQuota, startGateway } from "../gateway/gateway.fixture";
import type { GatewayRequests } from "../gateway/types";
import { createMaterials } from "../media/material";
import { createSight } from "../media/sight";
import type { Clock } from "./clock";
import { type ChatOptions, createChat } from "./index";

/** A folder with one installed skill. */
export const skillsDir = mkdtempSync(join(tmpdir(), "kelvo-skills-"));
mkdirSync(join(skillsDir, "poster"));
writeFileSync(join(skillsDir, "poster/SKILL.md"), "# Poster");

export const whole = (message: object, rest: object = {}) => ({
  body: { choices: [{ message, finish_reason: "stop" }], ...rest },
});

export const delta = (piece: object, finish?: string) => ({
  choices: [{ delta: piece, finish_reason: finish }],
});

/** Part of a stream: an event's record, or any text as it is. */
type Sent = object | string;
const textOf = (event: Sent) => (typeof event === "string" ? event : `data: ${JSON.stringify(event)}\n\n`);

/** Sends events as a gateway does, and leaves the stream open. */
export function stream(response: ServerResponse, ...events: Sent[]) {
  response.writeHead(200, { "content-type": "text/event-stream" });
  response.write(events.map(textOf).join(""));
}

/** A gateway that streams these events to everybody. */
export const streaming =
  (...events: Sent[]): Answer =>
  (_, response) => {
    stream(response, ...events);
    response.end();
    return undefined;
  };

/** A clock that moves only when it is told to. */
export function testClock(): Clock & { pass(ms: number): void } {
  let time = 0;
  const alarms = new Set<{ at: number; ring: () => void }>();
  return {
    now: () => time,
    after(ms, ring) {
      const alarm = { at: time + ms, ring };
      alarms.add(alarm);
      return () => void alarms.delete(alarm);
    },
    pass(ms) {
      const end = time + ms;
      for (;;) {
        const [next] = [...alarms].sort((one, other) => one.at - other.at);
        if (!next || next.at > end) break;
        alarms.delete(next);
        time = next.at;
        next.ring();
      }
      time = end;
    },
  };
}

/** A reply whose numbers are seconds that pass before what follows; after an empty text its head has come. */
export function slowly(events: (Sent | number)[]) {
  const clock = testClock();
  const rest = [...events];
  const pass = (signal?: AbortSignal | null) => {
    while (typeof rest[0] === "number") clock.pass(1000 * (rest.shift() as number));
    signal?.throwIfAborted();
  };
  const fetch: GatewayRequests["resilientFetch"] = async (_, { signal } = {}) => {
    pass(signal);
    const body = new ReadableStream<Uint8Array>(
      {
        pull(controller) {
          pass(signal);
          const event = rest.shift() as Sent | undefined;
          if (event === undefined) controller.close();
          else controller.enqueue(new TextEncoder().encode(textOf(event)));
        },
      },
      // Nothing is read ahead, so that time passes between the events.
      { highWaterMark: 0 },
    );
    return new Response(body, { headers: { "content-type": "text/event-stream" } });
  };
  return { clock, fetch };
}

interface RigOptions extends Partial<Omit<ChatOptions, "core">> {
  keys?: string[];
  fetch?: GatewayRequests["resilientFetch"];
  gateway?: Partial<GatewayCoreOptions>;
}

/** The chat services over a small gateway whose text quota never ends; `answer` hears the chats only. */
export async function startChat(
  answer: Answer,
  { keys = ["k1"], fetch, gateway, ...options }: RigOptions = {},
) {
  const server = await startGateway((request, response) =>
    request.path === "/v1/credits" ? { body: fullQuota } : answer(request, response),
  );
  const core = createTestCore(server.url, gateway);
  core.config.writeConfig({ apiKeys: keys });
  const materials = createMaterials({
    mediaDir: core.media.mediaDir,
    galleryFile: async () => {
      throw new Error("no gallery here");
    },
  });
  const nobodyPays = async () => {
    throw new Error("nobody pays here");
  };
  const chat = createChat({
    core: { ...core, requests: { ...core.requests, ...(fetch && { resilientFetch: fetch }) } },
    account: { chargePromptQuota: nobodyPays, refundPromptQuota: nobodyPays },
    materials,
    sight: createSight({ materials, ffmpegPath: () => "ffmpeg", ffprobePath: () => "" }),
    settings: { optimizeEfforts: {}, debugStream: false, debugReasoning: false },
    skillsDirs: [skillsDir],
    userData: dirname(core.media.mediaDir()),
    log: () => undefined,
    ...options,
  });
  return { ...chat, core, chats: () => server.received.filter(({ method }) => method === "POST") };
}
