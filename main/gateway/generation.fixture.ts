/*
 * Starts a test gateway and puts a test core and the generation services on top of it, then hands
 * everything back as one flat object. Requests travel from a service through the core to the
 * gateway, where the test's answer function decides the reply. Accepted tasks are collected
 * through the submission hook, and posts are read off what the gateway received.
 */
import { dirname } from "node:path";
import { expect } from "vitest";
import { createSecretStore } from "../base/secret-store";
import { settings } from "../settings";
import type { GatewayCoreOptions } from "./core";
import { type Answer, createTestCore, fullQuota, startGateway, testBox } from "./gateway.fixture";
import { createGeneration } from "./generation";
import type { GenerationSubmission } from "./types";

/** The generation services over a small gateway whose quota never ends, with what they submitted there. */
export async function startGeneration(
  answer: Answer,
  apiKeys = ["k1"],
  options: Partial<GatewayCoreOptions> = {},
) {
  // The quota is answered here, so a test's own answer function never has to deal with it.
  const gateway = await startGateway((request, response) =>
    request.path === "/v1/credits" ? { body: fullQuota } : answer(request, response),
  );
  const core = createTestCore(gateway.url, options);
  core.config.writeConfig({ apiKeys });
  const submitted: GenerationSubmission[] = [];
  core.hooks.setGenerationHooks({ onSubmitted: (submission) => void submitted.push(submission) });
  const generation = createGeneration({
    core,
    settings: options.settings ?? settings,
    userData: dirname(core.media.mediaDir()),
    secrets: createSecretStore(testBox),
    appDir: core.media.mediaDir(),
    ffmpegPath: () => "ffmpeg",
    galleryFile: async () => expect.fail("no gallery here"),
    // Submissions leave without waiting; a test of the spacing builds its own waiter.
    pace: async () => {},
    now: options.now,
  });
  return {
    ...core,
    ...generation,
    gateway,
    /** The ledger's view of the accepted tasks. */
    ledger: submitted,
    /** What may have cost something. */
    posts: () => gateway.received.filter(({ method }) => method === "POST"),
  };
}

/**
 * Turns a rejection into a value that can be matched. Both handlers sit in one then, so the
 * failure raised for an unexpected success is not swallowed by the second.
 */
export const failure = (promise: Promise<unknown>): Promise<any> =>
  promise.then(
    () => expect.fail("it should have failed"),
    (error) => error,
  );
