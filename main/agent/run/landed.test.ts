import { expect, test } from "vitest";
import { landedPictures } from "./landed";
import type { Run } from "./state";

test("a picture that is paid for is known again when somebody on it has got another look meanwhile", async () => {
  const nodes = [{ id: "n9", type: "image", title: "合影", prompt: "@图1 挽着 @图3", hasSrc: true }];
  const canvas = { call: async () => ({ ok: true, data: { nodes } }) };
  const run = { context: { canvas }, services: { registry: new Map() } } as unknown as Run;
  const landed = await landedPictures(run, [{ title: "合影", prompt: "@图1 挽着 @图2" }], () => false);
  expect(landed).toMatchObject([{ result: { ok: true, node_id: "n9" } }]);
});
