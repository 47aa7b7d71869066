/*
 * Checks the practice gateway that the program brings along: its address, which is read from the
 * program's output, and its list of models. The first test kills the program and starts it again;
 * the second needs no running program and compares two lists.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { KELVO_CATALOG, KELVO_CHAT_MODELS, KELVO_VIDEO_CAPS } from "../common/models/catalogue";
import { MODELS } from "../practice/models";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

const address = async () => (await program.waitForOutput(/练习网关 (\S+)/))[1];

test("the practice gateway ends with a killed program and comes back at the same address", async () => {
  const first = await address();
  const body = JSON.stringify({ phone: "13800000000" });
  const headers = { "content-type": "application/json" };
  const sent = await fetch(`${first}/api/image/auth/sms/send`, { method: "POST", headers, body });
  expect(sent.status).toBe(200);
  const [, code] = await program.waitForOutput(/\[practice\] 验证码 (\d{6})（13800000000）/);
  // The code printed for a reader and the one handed to tests have to be the same.
  expect(await program.practice.code("13800000000")).toBe(code);

  await program.kill();
  // An answer with any status is a response and not "gone", so this waits until the connection
  // itself fails.
  await expect.poll(() => fetch(first).catch(() => "gone")).toBe("gone");

  await program.restart();
  expect(await address()).toBe(first);
});

test("the practice gateway sells every model that the program offers", () => {
  const { image, video, audio } = KELVO_CATALOG;
  const offered = [
    ...[...image, ...audio, ...KELVO_CHAT_MODELS].map((model) => model.id),
    ...video.map((model) => KELVO_VIDEO_CAPS[model.id]?.upstreamId ?? model.id),
  ];
  const sold = MODELS.map((model) => model.id);
  // Comparing the missing ids with an empty list makes a failure name them.
  expect(offered.filter((id) => !sold.includes(id))).toEqual([]);
});
