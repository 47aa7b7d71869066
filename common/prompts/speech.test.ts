/*
 * Checks isScreenplay against short texts, each with the verdict it must get and a label for the
 * test's name. Scripts in several layouts stand first, then everyday texts that resemble them.
 */
import { expect, test } from "vitest";
import { isScreenplay } from "./speech";

// Many of the false rows stop just short of a rule. The recipe has one stretch of seconds where
// two lines are needed, and 问 and 答 are passed over as topics. In the dialogue with 阿明, three
// lines by two names suffice, because a name recurs.
test.each([
  [true, "numbered scenes", "老街糖水铺\n\n第1场 老街糖水铺 日 内\n阿明擦着桌子。"],
  [true, "places with their time", "老街糖水铺 内 夜\n阿明擦着桌子。"],
  [true, "people who speak in turn", "阿明：你来了。\n小雨（笑）：路过。\n阿明：坐。"],
  [true, "people with longer names", "Elizabeth: You came.\nOld Man: I did.\nElizabeth: Sit down."],
  [true, "people with numbers", "路人1：你来了。\n路人2：路过。\n路人1：坐。"],
  [true, "numbered shots", "镜头一（0-5秒）全景，清晨的海边。\n镜头二（5-10秒）近景，浪花。"],
  [true, "English shots", "Shot 1: Wide, the beach.\nShot 2: Close, her hands."],
  [true, "stretches of time", "0-5秒：全景，清晨的海边\n5-10秒：近景，浪花"],
  [true, "a film's clock", "00:00-00:05 全景\n00:05-00:10 近景"],
  [false, "an essay of that name", "第一场雪\n\n第一场雪下在夜里。\n内外都白了。"],
  [false, "the points of a speech", "开场：大家好。\n价格：只要九块九。\n地址：老街一号。"],
  [false, "the hours of a day", "7:00 起床。\n7:30 出门。\n8:00 挤地铁。\n8:45 打卡。"],
  [
    false,
    "the plan of a day",
    "7:00-7:30 起床\n7:30-8:00 出门\n早上8:10 到公司\n早上8:30 开会\n早上9:00 见客",
  ],
  [
    false,
    "goods",
    "第1款耳机，音质好。\n优点：轻。\n缺点：贵。\n第2款耳机，续航长。\n优点：稳。\n缺点：重。",
  ],
  [false, "questions", "问：几点开门？\n答：九点。\n问：有停车位吗？\n答：有。"],
  [false, "a recipe", "红烧肉的做法很简单。\n10-15秒焯水就够了。\n然后小火炖一个小时。"],
  [false, "links", "https://a.com/1\nhttps://a.com/2\nhttps://a.com/3"],
  [false, "a turn of phrase", "镜头一转，天黑了。\n镜头一转，天亮了。"],
  [false, "one who is quoted", "他说：我回来了。\n街上没有人，日头很大，屋内也热。"],
])("%s: %s", (isPlayed, _, text) => {
  expect(isScreenplay(text)).toBe(isPlayed);
});
