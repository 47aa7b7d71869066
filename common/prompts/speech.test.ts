import { expect, test } from "vitest";
import { isScreenplay } from "./speech";

test.each([
  [true, "numbered scenes", "老街糖水铺\n\n第1场 老街糖水铺 日 内\n阿明擦着桌子。"],
  [true, "places with their time", "老街糖水铺 内 夜\n阿明擦着桌子。"],
  [true, "people who speak in turn", "阿明：你来了。\n小雨（笑）：路过。\n阿明：坐。"],
  [false, "an essay of that name", "第一场雪\n\n第一场雪下在夜里。\n内外都白了。"],
  [false, "the points of a speech", "开场：大家好。\n价格：只要九块九。\n地址：老街一号。"],
  [false, "the hours of a day", "7:00 起床。\n7:30 出门。\n8:00 挤地铁。\n8:45 打卡。"],
  [false, "one who is quoted", "他说：我回来了。\n街上没有人，日头很大，屋内也热。"],
])("%s: %s", (isPlayed, _, text) => {
  expect(isScreenplay(text)).toBe(isPlayed);
});
