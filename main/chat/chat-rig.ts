/*
 * Builds the chat services for tests over a local gateway, with helpers that shape its replies.
 * Requests for credits are answered here with a full quota and the rest reach the test's own
 * `answer`, so a test describes only the model's side. The skill folder is made once, when the
 * module loads, and is shared by the rigs that use it.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { GatewayCoreOptions } from "../gateway/core";
import { type Answer, createTestCore, fullQuota, startGateway } from "../gateway/test-rig";
import { createMaterials } from "../media/material";
import { createSight } from "../media/sight";
import { type ChatOptions, createChat } from "./index";

/** A folder with one installed skill. */
export const skillsDir = mkdtempSync(join(tmpdir(), "kelvo-skills-"));
mkdirSync(join(skillsDir, "poster"));
writeFileSync(join(skillsDir, "poster/SKILL.md"), "# Poster");

/**
 * A complete reply in one body; `rest` can add fields beside the choices or replace them.
 */
export const whole = (message: object, rest: object = {}) => ({
  body: { choices: [{ message, finish_reason: "stop" }], ...rest },
});

/**
 * One streamed chunk. Without `finish` its reason is undefined, which JSON leaves out.
 */
export const delta = (piece: object, finish?: string) => ({
  choices: [{ delta: piece, finish_reason: finish }],
});

/** Sends events as a gateway does; a text goes out as it is, a number is a pause. */
export async function stream(response: ServerResponse, ...events: (object | string | number)[]) {
  // The head goes out before the first event, so with 200 as the first event the client has its
  // response and then waits 200 ms for data. The stream stays open afterwards; ending it is up to
  // the caller.
  response.writeHead(200, { "content-type": "text/event-stream" });
  response.flushHeaders();
  for (const event of events) {
    if (typeof event === "number") await new Promise((resolve) => setTimeout(resolve, event));
    else response.write(typeof event === "string" ? event : `data: ${JSON.stringify(event)}\n\n`);
  }
}

export type ChatRig = Awaited<ReturnType<typeof startChat>>;

/** The chat services over a small gateway whose text quota never ends; `answer` hears the chats only. */
export async function startChat(
  answer: Answer,
  options: Partial<ChatOptions> & { keys?: string[]; core?: any; gateway?: Partial<GatewayCoreOptions> } = {},
) {
  const server = await startGateway((request, response) =>
    request.path === "/v1/credits" ? { body: fullQuota } : answer(request, response),
  );
  const core = createTestCore(server.url, options.gateway);
  // The keys must be in the configuration before a chat is sent; a test passes several to see one
  // take over from another.
  core.config.writeConfig({ apiKeys: options.keys ?? ["k1"] });
  const materials = createMaterials({
    mediaDir: core.media.mediaDir,
    galleryFile: async () => {
      throw new Error("no gallery here");
    },
  });
  const sight = createSight({ materials, ffmpegPath: () => "ffmpeg", ffprobePath: () => "" });
  // The defaults come before the spread options, so a test can replace the account, settings or
  // log by naming them.
  const chat = createChat({
    account: {
      // Charging rejects by default, so a test that expects a fee has to bring its own account.
      chargePromptQuota: () => Promise.reject(new Error("nobody pays here")),
      refundPromptQuota: () => Promise.reject(new Error("nobody pays here")),
    },
    materials,
    sight,
    settings: { optimizeEfforts: {}, debugStream: false, debugReasoning: false },
    skillsDir,
    log: () => undefined,
    ...options,
    core,
  });
  // Filters anew at each call, so it also shows chats sent since the last one; requests by other
  // methods are left out.
  return { ...chat, core, server, chats: () => server.received.filter(({ method }) => method === "POST") };
}
