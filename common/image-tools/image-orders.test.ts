/*
 * Pins the wording sent to image models, by pure string checks without any model call. Scene
 * detection from a prompt comes first, then the user's own choice over it, then the numbered
 * realism order built for a scene, and last the order that splits a picture into layers. Expected
 * texts are partly taken from the imported constants, so rewording those does not break the tests.
 */
import { expect, test } from "vitest";
import { layersOrder } from "./cutting-orders";
import { DEAI_BAN, DEAI_KEEP, DEAI_SCENES } from "./realism";
import { detectRealScene, realismOrder, resolveRealScene } from "./realism-order";

test.each([
  // The order of the scenes decides, not that of the words.
  ["在咖啡馆开派对", "party_gathering"],
  ["a latte in a barbershop", "cafe_selfie"],
  ["A girl walks barefoot on the beach at sunset", "daily_female"],
  ["Portrait of a young barista", "daily_female"],
  ["Birthday parties in two BARs", "party_gathering"],
  ["在KTV唱歌", "party_gathering"],
  ["Headshot Macro", "commercial_headshot"],
  ["今天的 ootd", "ootd_outfit"],
  ["一座山", "daily_female"],
  [undefined, "daily_female"],
])("a picture of %s is one of %s", (prompt, scene) => {
  expect(detectRealScene(prompt)).toBe(scene);
});

test("the user's scene counts before the prompt's, unless there is none of that name", () => {
  // Blank, padded "auto" and non-string choices fall through to the prompt, where 咖啡 gives the
  // café. The unknown name "gone" does not: it ends at the default scene.
  const choices = ["product_real", " auto ", "", "gone", 7];
  expect(choices.map((choice) => resolveRealScene(choice, "咖啡"))).toEqual([
    "product_real",
    "cafe_selfie",
    "cafe_selfie",
    "daily_female",
    "cafe_selfie",
  ]);
});

test.each([
  ["soft", 4, "只需在纹理层面"],
  ["normal", 6, "必须补齐"],
  ["strong", 8, "必须补齐"],
])("at the level %s the scene's details are point %i", (level, count, words) => {
  const order = realismOrder(level, "cafe_selfie");
  // Reads one digit before each ". ", so a tenth point would show up as 0.
  const points = [...order.matchAll(/(\d)\. /g)].map(([, point]) => Number(point));
  expect(points).toEqual(Array.from({ length: count }, (_, place) => place + 1));
  expect(order).toContain(`${count}. 本场景（${DEAI_SCENES.cafe_selfie.name}）${words}`);
  expect(order.startsWith(DEAI_KEEP) && order.endsWith(DEAI_BAN)).toBe(true);
});

test("layers are named with their places, in the models' notation", () => {
  const order = layersOrder(
    [
      { name: "人物", box: [120, 80, 560, 990] },
      { name: "标题", box: [40, 20, 960, 140] },
    ],
    "",
  );
  expect(order.split("\n")).toEqual([
    expect.stringContaining("2 个独立图层"),
    "1. 人物：<bbox>120 80 560 990</bbox>",
    "2. 标题：<bbox>40 20 960 140</bbox>",
    "除这些元素外不要额外拆出其它图层。",
  ]);
  // With no elements chosen the wish is the whole order, without heading or closing line.
  expect(layersOrder([], "只拆文字")).toBe("只拆文字");
});
