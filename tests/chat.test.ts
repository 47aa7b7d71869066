/*
 * Drives the model-backed calls of the desktop bridge and checks both what they answer and what
 * they cost. The first two tests share one program and one page and run in order: the first signs
 * in, and the second depends on that. Calls run inside the page through `window.kelvoDesktop`,
 * while failures and payment counts go through `program.practice` from outside. The last test
 * leaves the program aside and joins `startChat` to a gateway of its own, so its payments are
 * counted apart from the others.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { OptimizeRequest } from "../common/chat";
import { startChat } from "../main/chat/chat.fixture";
import { startGateway } from "../practice/server";
import { signIn } from "./support/account";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
});
// The optional call matters when `startProgram` failed: `program` is then unset, and the first
// error should be the one that is reported.
afterAll(() => program?.dispose());

/**
 * The balance is compared only with an earlier reading, so the tests do not depend on how much a
 * new account is given.
 */
const textLeft = () =>
  page.evaluate(async () => (await window.kelvoDesktop!.mirabo.credits()).quota!.tokens.left);

/** Asks for a rewrite as the generation card does, and hears its news. */
const optimize = (request: OptimizeRequest) =>
  page.evaluate(async (request) => {
    const { mirabo } = window.kelvoDesktop!;
    const events: any[] = [];
    const stop = mirabo.onOptimizeEvent((event) => events.push(event));
    // A rejection becomes the result instead of ending the evaluation, so `stop` runs either way
    // and the events heard until then are still returned.
    const result: any = await mirabo.optimize(request).catch((error) => error);
    stop();
    return { result, events };
  }, request);

test("a page chats, and a rewrite costs one fee, which comes back when nobody can write", async () => {
  // Only the three plain fields of a rejection are handed back, so the test can compare `code` and
  // `status` as data. A rejected evaluation would reach it as an error of the browser driver.
  const chat = () =>
    page.evaluate((): Promise<any> => {
      const answer = window.kelvoDesktop!.mirabo.chat({ message: "你好" });
      return answer.catch(({ code, status, message }) => ({ code, status, message }));
    });
  const signedOut = { code: "LOGIN_REQUIRED", status: 401, message: "请先使用手机号登录后再使用 AI 模型" };
  expect(await chat()).toEqual(signedOut);
  await signIn(program, page);
  expect(JSON.parse((await chat()).content)).toMatchObject({ reply: expect.stringContaining("你好") });

  // Read after the chat above, so that only the rewrite lies between the two balances.
  const before = await textLeft();
  const { result, events } = await optimize({ id: "opt-1", prompt: "雨夜的小店" });
  expect(result).toMatchObject({ model: "gemini-4-hydrogen", quotaCharge: { units: 1 } });
  const written = events.filter(({ type }) => type === "delta").map(({ text }) => text);
  // The deltas must add up to the final prompt exactly, and the next check demands at least four
  // of them, so an answer that arrives in one piece fails.
  expect(written.join("")).toBe(result.prompt);
  expect(written.length).toBeGreaterThan(3);
  expect(new Set(events.map(({ id }) => id))).toEqual(new Set(["opt-1"]));
  // The calls that the fee covers cost nothing more.
  expect(await textLeft()).toBe(before - 1);

  await program.practice.fail({ path: "/v1/chat/completions", status: 500, times: 0 });
  const failed = await optimize({ prompt: "雨夜的小店" });
  // Cleared before the assertions, so that a failing one does not leave the shared program with a
  // broken route for the next test.
  await program.practice.clear();
  expect(failed.result).toMatchObject({ status: 500 });
  // Both rewrites are counted here, also the failed one, while the balance below is still only one
  // lower than at the start. The chat refused before signing in is not counted: two were asked for
  // and one was paid.
  expect(await program.practice.paid()).toEqual({ chat: 1, prompt: 2 });
  expect(await textLeft()).toBe(before - 1);
});

test("a picture is read back into its prompt, moved, taken apart and told in nine shots", async () => {
  const prompt = "窗台上的橘猫，午后的阳光，安静的街道";
  // The calls share one evaluation because each later one needs something from here: `image` is
  // the address of the picture just made. The awaits in the returned object run one after another,
  // in the order in which they are written.
  const answers = await page.evaluate(async (prompt) => {
    const { mirabo } = window.kelvoDesktop!;
    const { files } = await mirabo.image({ prompt });
    const image = files[0].mediaUrl;
    return {
      reverse: await mirabo.reversePrompt({ image }),
      live: await mirabo.optimizeLive({ image, prompt: "微笑" }),
      layers: await mirabo.scanLayers({ image }),
      shots: await mirabo.storyboardShots({ story: "猫找鱼", images: [image], roles: ["人物A"] }),
      video: await mirabo.optimize({
        kind: "video",
        prompt: "让 @图1 动起来",
        seconds: 8,
        references: [{ label: "图1", kind: "image", src: image }],
      }),
      plan: await mirabo.planChat({ message: "规划三段" }),
    };
  }, prompt);
  expect(answers).toMatchObject({
    reverse: { ok: true, data: { prompt: expect.stringContaining(prompt) } },
    live: { ok: true, data: { prompt: expect.stringContaining("微笑") } },
    layers: {
      ok: true,
      data: { layers: expect.arrayContaining([expect.objectContaining({ kind: "text" })]) },
    },
    shots: { ok: true, data: { shots: { length: 9 }, usedImage: true } },
    video: { prompt: expect.stringMatching(/^subject_definitions: .*@图1/) },
    plan: { content: expect.stringMatching(/./) },
  });
});

test("a streamed answer can be stopped at any word", async () => {
  // A fresh folder keeps this gateway's accounts and counts apart from those of the shared
  // program.
  const gateway = await startGateway({ dir: mkdtempSync(join(tmpdir(), "kelvo-practice-")) });
  const phone = "13800000009";
  const post = async (path: string, body: object) => {
    const headers = { "content-type": "application/json" };
    const reply = await fetch(gateway.origin + path, { method: "POST", headers, body: JSON.stringify(body) });
    return (await reply.json()) as any;
  };
  // The code must be sent before it can be verified. `gateway.control.code` stands in for reading
  // the message on the phone, and the key that comes back is what `startChat` signs its requests
  // with.
  await post("/api/image/auth/sms/send", { phone });
  const { imageApiKey } = await post("/api/image/auth/sms/verify", {
    phone,
    code: gateway.control.code(phone),
  });
  const { chatStream } = await startChat(() => undefined, {
    keys: [imageApiKey],
    gateway: { gatewayUrl: gateway.origin },
  });

  const request = { message: "写一个关于灯塔的分镜脚本", system: "你是编剧" };
  const pieces: string[] = [];
  // The pieces must join up to exactly the content of the finished answer. `void` drops the number
  // that `push` returns.
  const whole = await chatStream(request, (piece) => void pieces.push(piece));
  expect(pieces.join("")).toBe(whole.content);
  expect(whole.credits).toBeGreaterThan(0);

  const stop = new AbortController();
  // The stop comes from inside the callback, as soon as more than 20 characters have arrived, so
  // it falls in the middle of the answer.
  const part = await chatStream({ ...request, signal: stop.signal }, (_, soFar) => {
    if (soFar.length > 20) stop.abort();
  });
  // What was written until the stop is kept and must be a prefix of the full answer: with 24
  // characters received, they are compared with the first 24 of `whole`. This works only while the
  // same request is answered with the same text.
  expect(part).toMatchObject({ cancelled: true, content: whole.content.slice(0, part.content.length) });
  expect(part.content.length).toBeLessThan(whole.content.length / 2);
  // The stopped answer is paid for like the finished one, hence two.
  expect(gateway.control.paid()).toEqual({ chat: 2 });
  await gateway.close();
});
