/*
 * Checks the prices derived for the local video models, the merging of a gateway's lists into the
 * catalogue, the models offered before and after the gateway answers, and the quote of a render.
 * The first three run against the real KELVO_CATALOG, so a changed rate, length, name or order
 * there has to be matched by the figures here.
 */
import { describe, expect, it } from "vitest";
import { KELVO_CATALOG } from "./catalogue";
import { mergeCatalog, mergeVideoCatalog, modelListFor } from "./catalogue-rules";
import { quoteVideoCredits } from "./prices";
import type { CatalogEntry } from "./types";

const sold = (id: string, fields: Partial<CatalogEntry> = {}): CatalogEntry => ({
  id,
  displayName: `gateway ${id}`,
  ...fields,
});

describe("the local video models", () => {
  it("cost what the tiers and lengths say", () => {
    const limits = KELVO_CATALOG.video.map(({ displayName, pricing }) => [
      displayName,
      pricing?.credits_min,
      pricing?.credits_max,
      pricing?.seconds_range,
    ]);
    // The least is the lowest rate times the shortest length, the most the highest rate times the
    // longest, both rounded up: 0.3 × 4 = 1.2 gives 2, and 1.2 × 30 gives 36. The tier of 角色迁移 has
    // no rate, hence no figures.
    expect(limits).toEqual([
      ["短视频专用", 2, 12, [4, 15]],
      ["质量版", 2, 21, [4, 15]],
      ["角色迁移", undefined, undefined, [5, 25]],
      ["加速版", 2, 12, [4, 15]],
      ["极速版 Flex", 2, 18, [4, 15]],
      ["首尾帧 Frames", 2, 18, [4, 15]],
      ["性价比版", 2, 36, [4, 30]],
      ["动作版", 2, 36, [4, 30]],
    ]);
  });

  it("keep their order, names and prices when the gateway answers, and take its rows by their own tiers", () => {
    // Only the first two name tiers of video-short, which has 480p and 768p.
    const rows = ["480P", "768p竖", "720P", "auto", "1440P"].map((value) => ({ value }));
    const merged = mergeVideoCatalog([
      sold("minimax-h3-short", {
        resolutions: rows,
        pricing: { credits_min: 99, max_ref_images: 7, note: "x" },
      }),
      sold("somebody-else"),
    ]);

    expect(merged.map((entry) => entry.id)).toEqual(KELVO_CATALOG.video.map((entry) => entry.id));
    // The gateway row is matched through the upstreamId of video-short, the first local model.
    const short = merged[0];
    expect(short.displayName).toBe("短视频专用");
    expect(short.pricing).toMatchObject({ credits_min: 2, note: "x" });
    expect(short.resolutions).toEqual([{ value: "480P" }, { value: "768p竖" }]);
    expect(short.maxRefImages).toBe(7);
    expect(merged.slice(1)).toEqual(KELVO_CATALOG.video.slice(1));
  });
});

it("offers built-in models until the gateway has answered, and never speech that another model would speak", () => {
  const empty = { catalog: { image: [], video: [], audio: [] } };
  expect(modelListFor(empty, "audio").map((entry) => entry.id)).toEqual([
    "qwen-audio-3.1-tts-next",
    "indextts2-v1",
  ]);
  expect(modelListFor(empty, "text").map((entry) => entry.id)).toEqual(["gpt-image-2.6-sunburst"]);

  const catalog = mergeCatalog({
    image: [sold("new-image")],
    audio: [sold("speech-2.8-hd"), sold("seed-audio-1.0"), sold("unknown")],
  });
  // The first is known locally but is MiniMax speech, and "unknown" has no local entry, so both
  // drop out.
  expect(modelListFor({ catalog }, "audio").map((entry) => entry.id)).toEqual(["seed-audio-1.0"]);
  expect(catalog.image.map((entry) => entry.id)).toEqual(["new-image", "doubao-seedream-5-5-261028"]);
});

describe("the quote of a render", () => {
  // With these rates 0.3 × 4 = 1.2 is rounded up to 2, and the cap cuts 1.2 × 30 = 36 to 18. In
  // the row with its own floor, 0.5 × 4 = 2 is lifted to 6.
  const rates = { "480P": 0.3, "768P": 0.5, "1080P": 1.2 };
  it.each([
    ["a fraction is rounded up", { credits_per_second: rates }, "480p竖", 4, 2],
    ["an unlisted tier costs the default tier", { credits_per_second: rates }, "1440p", 10, 5],
    ["the cap holds", { credits_per_second: rates, credits_max: 18 }, "1080P", 30, 18],
    [
      "older rows with their own floor",
      { resolutions: [{ value: "720P", credits_per_sec: 0.5, floor_credits: 6 }] },
      "720p",
      4,
      6,
    ],
    ["only a floor is known", { credits_min: 3 }, "720p", 4, 3],
    ["nothing is known", {}, "720p", 4, null],
  ])("%s", (_, pricing, resolution, seconds, credits) => {
    expect(quoteVideoCredits({ pricing }, resolution, seconds)).toBe(credits);
  });
});
