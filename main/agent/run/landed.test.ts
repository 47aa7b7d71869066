/*
 * Checks how landedPictures pairs an arrived canvas node with the call that paid for it, first by
 * exact title and prompt, then with the picture numbers ignored.
 */
import { expect, test } from "vitest";
import { landedPictures } from "./landed";
import type { Run } from "./state";

test.each([
  ["somebody on it has got another look meanwhile", "@图1 挽着 @图3", ["@图1 挽着 @图2"]],
  ["another of its title shows somebody else", "@图1 的特写", ["@图1 的特写", "@图2 的特写"]],
])("a picture that is paid for is known again when %s", async (_, prompt, ordered) => {
  const nodes = [{ id: "n9", type: "image", title: "合影", prompt, hasSrc: true }];
  const canvas = { call: async () => ({ ok: true, data: { nodes } }) };
  const run = { context: { canvas }, services: { registry: new Map() } } as unknown as Run;
  const awaited = ordered.map((words) => ({ title: "合影", prompt: words }));
  const landed = await landedPictures(run, awaited, () => false);
  expect(landed).toMatchObject([{ args: awaited[0], result: { ok: true, node_id: "n9" } }]);
});
