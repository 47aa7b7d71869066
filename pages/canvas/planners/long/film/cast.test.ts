// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { withLead } from "../../../../../common/planning/long/segment-pictures";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { installOperations } from "../../../core/operations";
import type { CanvasNode } from "../../../core/types";
import { installImport } from "../../../import/import";
import { installNodeTools } from "../../../operations/nodes";
import { edit } from "../../laying";
import { longformGroupBarMarkup } from "../bar";
import { longfilmAnchorNode, longformFrameRows } from "../group";
import { bibleOf, laidFilm, order, photosOf, speaks } from "../long.fixture";
import { outdatedShots } from "../look";
import { compileLongfilmShotNodePrompt } from "../run/references";

// 甲, who comes first in the story bible, is the lead here. Her portrait is ordered first and then
// sent as a reference with the first frame of shot 1 alone. 乙 has no picture, so his looks must
// travel as words in both his frame and his clip; without that, nothing would tell the model how
// he looks.
test("only the shots with the lead get the lead's face; the others are told who is in them", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，灰色风衣。", 乙: "高个男人，蓝色毛衣" });
  const { run, sent, films, shots } = await laidFilm(speaks("甲", "乙"), {
    storyBible,
    keyframesFirst: true,
  });
  // Only the picture text of the second card is edited. The looks stand right before it when the
  // clip is ordered, so the user's own words must survive while the description is put in front of
  // them.
  const second = () => shots()[1];
  second().prompt = second().prompt!.replace("画面1", "改过的画面");
  await run();
  const told = (words: string) => sent.filter(({ prompt }) => prompt.includes(words));
  // Orders with a size are the pictures, those without are clips. The portrait leads the list
  // because the first frames need it as their reference.
  const [look, ...frames] = sent.filter(({ size }) => size);
  expect([look.prompt, ...frames.map(({ refImages }) => refImages.length)]).toEqual([
    expect.stringContaining("Character reference"),
    1,
    0,
  ]);
  // The reference count shows who gets the portrait: the clip with the lead carries two images,
  // the other just one, and the label for a subject's portrait stands in the prompt of the first
  // alone.
  expect(films().map(({ prompt, refImages }) => [refImages.length, /主体形象参考/.test(prompt)])).toEqual([
    [2, true],
    [1, false],
  ]);
  expect(told("乙：高个男人，蓝色毛衣。")).toEqual([frames[1], films()[1]]);
  expect(films()[1].prompt).toContain("乙：高个男人，蓝色毛衣。改过的画面");
  // Three orders describe 甲 in words. The frame and the clip of shot 2 are not expected among
  // them, since they describe 乙 instead.
  expect(told("甲：短发女人，灰色风衣。")).toHaveLength(3);
});

// The six beats each name 林夏 in another way. She counts as shown when she acts in the text (1), is
// listed with a camera note in brackets (2) or speaks in a later row of the dialogue (5). She does
// not when she merely qualifies somebody else, as in 林夏的妈妈 (3), is talked about by a narrator (4)
// or is heard from off screen (6). The bible's name has a bracketed note as well, which must not
// hinder the match.
test("a shot that shows the lead has her face, whether its list, its text or her own line names her", async () => {
  const storyBible = bibleOf({ "林夏（女主，25岁）": "短发女人", 妈妈: "卷发" });
  const beat = (character: string, prompt: string, line = "") => ({ ...speaks(character)[0], prompt, line });
  const { run, films } = await laidFilm(
    [
      beat("妈妈", "妈妈从背后抱住林夏"),
      beat("林夏（特写）", "她抬头"),
      beat("妈妈（中景）", "林夏的妈妈在厨房", "林夏怎么还不回来？"),
      beat("邻居", "邻居敲门", "旁白：那年林夏离开了小镇。"),
      beat("邻居", "门开了", "邻居：你好。\n林夏：请进。"),
      { ...beat("", "空房间", "林夏（画外音）：我走了。"), characters: [] },
    ],
    { storyBible, keyframesFirst: true },
  );
  await run();
  // Each row of the result reads as: has the lead's portrait, tells the lead's looks, tells the
  // mother's looks. The third beat gives false, false, true: the mother is there, and the lead's
  // name inside her designation brings nothing.
  const shows = (text: string, ...words: string[]) => words.map((word) => text.includes(word));
  expect(films().map(({ prompt }) => shows(prompt, "主体形象参考", "短发女人", "卷发"))).toEqual([
    [true, true, true],
    [true, true, false],
    [false, false, true],
    [false, false, false],
    [true, true, false],
    [false, false, false],
  ]);
});

// All cards are laid before the second is edited. Shot 2 was planned for 乙, so the portrait must
// follow the text as it stands when the film is run. Shot 3, which still belongs to 乙, is the
// control: it must not get the portrait from its neighbour.
test("who is written into a shot on its card is drawn there, too", async () => {
  const storyBible = bibleOf({ 甲: "短发女人", 乙: "高个男人" });
  const { run, films, shots, frames } = await laidFilm(speaks("甲", "乙", "乙"), {
    storyBible,
    keyframesFirst: true,
  });
  shots()[1].prompt = shots()[1].prompt!.replace("画面1", "甲从门外走进来");
  await run();
  expect(films().map(({ prompt }) => prompt.includes("主体形象参考"))).toEqual([true, true, false]);
  // The voice reference follows the people on the card as well. If it stayed with the plan, the
  // clip would show 甲 and sound like 乙.
  expect(films()[1].prompt, "whose line it is now").toContain("角色音色与语气参考（甲）");
  expect(frames()[1].prompt).toContain("甲从门外走进来");
});

// The text says just 妈妈, while the bible knows her as 小雅妈妈. Once 老周 has taken her place, the short
// form must still lead back to the full name, although the cast stored on the shot no longer holds
// her by then.
test("who is given back to a shot under the end of their name is who was planned there", async () => {
  const storyBible = bibleOf({ 小雅: "短发", 小雅妈妈: "卷发", 老周: "白胡子" });
  const beats = [{ seconds: 10, prompt: "小雅靠着妈妈", line: "", characters: ["小雅", "小雅妈妈"] }];
  const { canvas, group, shots } = await laidFilm(beats, { storyBible });
  // Both calls work on the same shot and build on each other: the first turns 妈妈 into 老周, the
  // second starts from that text. They have to run in this order, which the array literal
  // guarantees by evaluating from left to right.
  const castWith = (from: string, to: string) => {
    const [shot] = shots();
    shot.prompt = shot.prompt!.replace(`靠着${from}`, `靠着${to}`);
    compileLongfilmShotNodePrompt(canvas, group, shot);
    return shot.longform.characters;
  };
  expect([castWith("妈妈", "老周"), castWith("老周", "妈妈")]).toEqual([
    ["小雅", "老周"],
    ["小雅", "小雅妈妈"],
  ]);
});

test("a shot has a style and a sound of its own also when somebody else takes a place in it", async () => {
  const storyBible = { ...bibleOf({ 甲: "短发女人", 乙: "高个男人" }), styleBible: "暖色胶片" };
  // Swaps the film's style for another and rewrites the sound. The lookbehind keeps the field
  // name, and the dot stops at the line break, so the fields after it are untouched.
  const own = (text: string) =>
    text.replace("暖色胶片", "黑白纪录片").replace(/(?<=overall_soundscape: ).*/, "雷声");
  // Lays a fresh film for each variant. The first compile writes the film's style and sound onto
  // the card, so that there is something to change; the second has to read the changed card back.
  // The shot's id is cut out at the end because the two films would otherwise differ by it.
  async function toldAs(change: (text: string) => string) {
    const { canvas, group, shots } = await laidFilm(speaks("甲", "乙"), { storyBible });
    const [, shot] = shots();
    compileLongfilmShotNodePrompt(canvas, group, shot);
    shot.prompt = change(shot.prompt!).replaceAll("乙", "甲");
    compileLongfilmShotNodePrompt(canvas, group, shot);
    return shot.prompt.replaceAll(shot.id, "");
  }
  const [other, both] = [await toldAs((text) => text), await toldAs(own)];
  expect(both).toContain("黑白纪录片");
  // Editing before the cast changes must give the same card as editing after it. If the second
  // compile took the style or the sound from the film again, the left side would lose the edit and
  // the two would differ.
  expect(both).toBe(own(other));
});

// 乙's looks consist of two sentences, and only the first is changed on the card. The second, 草帽,
// has to stay behind it, and later 丙 has to be appended with the film's words without resetting
// what was edited for 乙.
test("looks that were changed on a shot's card stay its own when somebody joins there", async () => {
  const storyBible = bibleOf({ 甲: "短发女人", 乙: "高个男人。草帽", 丙: "白胡子" });
  const film = await laidFilm(speaks("甲", "乙", "丙"), { storyBible, keyframesFirst: true });
  const [, shot] = film.shots();
  function told(from: string, to: string) {
    shot.prompt = shot.prompt!.replace(from, to);
    compileLongfilmShotNodePrompt(film.canvas, film.group, shot);
    // Cuts out the looks, from 乙： up to the picture text, on the card and on its first frame. The
    // s flag lets the match run over line breaks. Both are compared because a change on the shot's
    // card has to reach its frame too.
    return [shot.prompt, film.frames()[1].prompt].map((text) => /乙：.*?(?=\s*画面)/s.exec(text!)?.[0]);
  }
  expect(told("高个男人", "驼背男人")).toEqual(Array(2).fill("乙：驼背男人。草帽。"));
  expect(told("画面1", "画面1，丙走过来")).toEqual(Array(2).fill("乙：驼背男人。草帽。丙：白胡子。"));
});

// The calls share one shot, so each starts from what the last compile left. The expected list has
// a single entry each time: a description added beside one that already stands there would appear
// as a second match.
test("who takes another's place with the looks that the film tells of them is told of once, and so is the next", async () => {
  const storyBible = bibleOf({ 甲: "短发女人", 乙: "高个男人", 丙: "白胡子" });
  const { canvas, group, shots } = await laidFilm(speaks("甲", "乙", "丙"), { storyBible });
  const [, shot] = shots();
  function told(...changes: [from: string, to: string][]) {
    for (const [from, to] of changes) shot.prompt = shot.prompt!.replaceAll(from, to);
    compileLongfilmShotNodePrompt(canvas, group, shot);
    return shot.prompt!.match(/.：(?:短发女人|高个男人|白胡子)/g);
  }
  expect(told(["高个男人", "白胡子"], ["乙", "丙"])).toEqual(["丙：白胡子"]);
  expect(told(["丙", "甲"])).toEqual(["甲：短发女人"]);
  // The pairs are applied in turn, so 甲 becomes 乙 and then 丙 within one call. The card now says 丙
  // with the looks of 乙, which are the film's words for somebody else. They are therefore replaced
  // by 丙's own, 白胡子.
  expect(told(["短发女人", "高个男人"], ["甲", "乙"], ["乙", "丙"])).toEqual(["丙：白胡子"]);
  // Here the name stays and just the looks change. The same kind of text, looks known from another
  // person, now counts as the user's wish and is kept, because nobody's place was taken.
  expect(told(["白胡子", "短发女人"]), "who only looks like another").toEqual(["丙：短发女人"]);
});

test("a clip whose lead has left it does not show an earlier lead", async () => {
  const storyBible = bibleOf({ 甲: "短发女人", 乙: "高个男人" });
  const film = await laidFilm(speaks("甲", "乙"), { storyBible, keyframesFirst: true });
  const { canvas, group, run, shots } = film;
  await run();
  // A new picture on the lead's card makes clips outdated that were made with the old one. That is
  // segment 1 alone, since segment 2 shows 乙 and was sent without the portrait.
  edit(canvas, () =>
    canvas.putMedium(longfilmAnchorNode(canvas, group)!, { src: "new.png", imported: true }),
  );
  expect(outdatedShots(canvas, group)).toBe("第 1 段");
  const [shot] = shots();
  shot.prompt = shot.prompt!.replaceAll("甲", "乙");
  // The first frame is drawn anew before the clip because the clip is sent with it as a reference;
  // the other way round it would be filmed from a frame that still shows 甲. After both orders the
  // segment no longer depends on the lead's picture, so the notice has to go.
  await order(film, film.frames()[0].id);
  await order(film, shot.id);
  expect(outdatedShots(canvas, group)).toBe("");
});

// The whole card of shot 2 is overwritten, with its looks and its old text. What remains to tell
// who is in it is the description itself, where 甲 opens the door, although the plan had 乙 there.
test("who is in a segment that was written anew in its model's fields is drawn and filmed there", async () => {
  const storyBible = bibleOf({ 甲: "短发女人", 乙: "高个男人" });
  const { canvas, group, run, films, shots, frames } = await laidFilm(speaks("甲", "乙", "乙"), {
    storyBible,
    keyframesFirst: true,
  });
  const sounds = "overall_soundscape: 雨声。\n\nnon_diegetic_music: N/A";
  shots()[1].prompt = `integrated_multimodal_description: [Shot 1] 甲推开门，说：「下雨了。」\n\n${sounds}`;
  await run();
  const [, clip, other] = films();
  const { src } = longfilmAnchorNode(canvas, group)!;
  // The portrait's address must be among the images of clip 2 and absent from clip 3, whose card
  // was not touched.
  expect([clip, other].map(({ refImages }) => refImages.includes(src))).toEqual([true, false]);
  // Frame and clip are held to the same rule: the looks of 甲 come before the description, and
  // neither 乙's looks nor the replaced picture text are left over from the plan.
  for (const { prompt } of [clip, frames()[1]]) {
    expect(prompt).toMatch(/甲：短发女人。[\s\S]*甲推开门/);
    expect(prompt).not.toMatch(/高个男人|画面1/);
  }
  expect(clip.prompt).toContain("「下雨了。」");
});

// Only 乙 has a photo, tied to him through materials, and is therefore not described in words. When
// somebody else takes his place, the photo has to leave the shot and that person's description has
// to come, or the clip would show 乙's face under another name.
test("who takes the place of somebody whom only their photo or their looks name brings their own", async () => {
  const people = { 甲: "短发女人", 乙: "高个男人", 丙: "白胡子" };
  const materials = { p: "乙" };
  const { canvas, group, shots } = await laidFilm(speaks("甲", "乙", "丙"), {
    storyBible: { ...bibleOf(people), materials },
    ...withLead(photosOf("p"), Object.keys(people), materials),
  });
  // Returns how many nodes are wired to the shot and whose looks stand directly before the picture
  // text. An example of a match is 丙：白胡子。画面, built from an entry of people.
  function changed(at: number, from: string, to: string) {
    const shot = shots()[at];
    shot.prompt = shot.prompt!.replaceAll(from, to);
    compileLongfilmShotNodePrompt(canvas, group, shot);
    const named = Object.entries(people).filter((told) => shot.prompt!.includes(`${told.join("：")}。画面`));
    return [canvas.connectedNodes(shot).length, named.map(([name]) => name).join()];
  }
  expect(changed(2, "丙", "甲"), "on a card as it was laid").toEqual([0, "甲"]);
  // Replacing an empty string by an empty string leaves the text as it is, so the first call
  // merely compiles the card: one photo, nobody described. The second starts from that compiled
  // card and must end with no photo and the looks of 丙.
  expect([changed(1, "", ""), changed(1, "乙", "丙")]).toEqual([
    [1, ""],
    [0, "丙"],
  ]);
});

// In both pairs the mother is written as 晓雨妈妈, which contains the lead's name or its short form. A
// plain search for 晓雨 would find the lead in each of the mother's shots.
test.each([
  ["林晓雨", "妈妈"],
  ["晓雨", "晓雨妈妈"],
])(
  "%s has no part in the clips of %s, whatever is written there, until she is written into one",
  async (lead, other) => {
    const film = await laidFilm(
      ["晓雨妈妈端来热汤", "晓雨妈妈端来面条", "她看着窗外"].map((prompt) => ({
        ...speaks(other)[0],
        prompt,
      })),
      { storyBible: bibleOf({ [lead]: "短发", [other]: "卷发" }), keyframesFirst: true },
    );
    const [, second, third] = film.shots();
    // The second card is edited without bringing the lead in, so that a changed text is tested for
    // the same mix-up as one that was left as laid. In the third, 晓雨推门进来 names her as a person of
    // her own, in the first pair by her short name.
    second.prompt = second.prompt!.replace("面条", "鸡汤");
    third.prompt = third.prompt!.replace("她看着窗外", "她看着窗外，晓雨推门进来");
    await film.run();
    const hasLead = ({ prompt }: any) => prompt.includes("主体形象参考");
    expect(film.films().map(hasLead)).toEqual([false, false, true]);
  },
);

// Each row gives the titles of the wired pictures, then the names expected in the three clips,
// where an empty string means no picture at all. A title can name its person directly, with a file
// ending or with a prefix such as 角色·. An entry in materials settles it where the title does not,
// as with IMG_2. A picture that nothing explains goes to 小美, the lead, if it is the first, while
// one of a thing goes to all three clips.
test.each([
  ["hers", ["小美"], ["小美", "", "小美"]],
  ["his", ["小刚.png"], ["", "小刚", "小刚"]],
  ["both", ["小美", "小刚"], ["小美", "小刚", "小美、小刚"]],
  ["one without a name", ["IMG_1"], ["小美", "", "小美"]],
  ["in which the director knows them", ["IMG_2"], ["", "小刚", "小刚"], { IMG_2: "小刚" }],
  [
    "hers and one that tells nothing",
    ["香水.png", "小美_特写"],
    ["小美、香水.png", "香水.png", "小美、香水.png"],
    { 小美_特写: "小美" },
  ],
  ["one of a thing", ["产品_白底"], ["小美、产品_白底", "产品_白底", "小美、产品_白底"]],
  ["hers and a thing", ["小美", "产品"], ["小美、产品", "产品", "小美、产品"]],
  ["a thing and hers", ["产品", "角色·小美"], ["小美、产品", "产品", "小美、产品"]],
] as [string, string[], string[], Record<string, string>?][])(
  "a wired portrait goes to the shots of its person: %s",
  async (_, titles, shown, materials) => {
    const pictures = titles.map((title) => ({ id: title, title, src: `kelvo-media://media/${title}.png` }));
    // The first picture is handed over as the anchor image and the rest as character images. The
    // rows his and a thing and hers therefore check that the anchor's place alone does not make a
    // picture the lead's.
    const [anchorImage, ...characterImages] = pictures;
    const beats = speaks("小美", "小刚", "小刚");
    // The third shot has both people, listed in the reverse order of the bible.
    beats[2].characters = ["小刚", "小美"];
    const wishes = { storyBible: { ...bibleOf({ 小美: "", 小刚: "" }), materials }, keyframesFirst: true };
    const { run, films, sent } = await laidFilm(beats, { ...wishes, anchorImage, characterImages });
    await run();
    const people = ({ prompt }: any) =>
      [...prompt.matchAll(/(?:主体形象参考|产品实物参考|参考图)（(.*?)）/g)].map(([, name]) => name);
    // Both sides are sorted alike, because the rows state which pictures a clip gets and not in
    // which order.
    expect(films().map((film) => people(film).sort().reverse().join("、"))).toEqual(
      shown.map((names: string) => names.split("、").sort().reverse().join("、")),
    );
    const frames = sent.filter(({ size, prompt }) => size && prompt.includes("第 0 帧"));
    // Counts the images of each first frame against the same names. Splitting an empty string
    // gives one empty entry, which the filter drops, so that a shot without a picture counts as 0.
    expect(frames.map(({ refImages }) => refImages.length)).toEqual(
      shown.map((names: string) => names.split("、").filter(Boolean).length),
    );
    expect(films()[1].prompt).not.toContain("主体形象参考（香水");
    if (titles[1] === "小刚") expect(frames[2].prompt).toMatch(/@图1 是小美。 ?@图2 是小刚。/);
  },
);

// The three clips are an empty shot, one with 小林 and one with 妈妈. A thing or a place goes to all
// three, and 小林 still has a subject's portrait beside it. A picture of 小林 goes to his clip alone,
// and one of both people goes to both clips as a plain reference. With nothing told, the picture
// serves as his portrait where he is and as a plain reference in the empty shot.
test.each([
  ["保温杯.png", "thing", ["产品实物", "产品实物 主体形象", "产品实物"]],
  ["操场.jpg", "place", ["统一场景空镜", "统一场景空镜 主体形象", "统一场景空镜"]],
  ["IMG_2034.jpg", "小林", ["", "主体形象", ""]],
  ["合影.jpg", "小林、妈妈", ["", "参考图", "参考图"]],
  ["IMG_2034.jpg", "", ["参考图", "主体形象", ""]],
])("%s, of which the director says %j, goes to the shots as what it is", async (title, told, shown) => {
  const picture = { id: "p", title, src: "kelvo-media://media/p.png" };
  const nobody = { seconds: 10, prompt: "空镜", characters: [] };
  const { run, films } = await laidFilm([nobody, ...speaks("小林", "妈妈")], {
    storyBible: { ...bibleOf({ 小林: "短发", 妈妈: "卷发" }), materials: { p: told } },
    keyframesFirst: true,
    characterImages: [picture],
  });
  await run();
  // Collects the roles by their labels. The second 参考 is optional because 参考图 is followed directly
  // by the bracket, while the other labels carry that word before it.
  const roles = ({ prompt }: any) =>
    [...prompt.matchAll(/(产品实物|统一场景空镜|主体形象|参考图)(?:参考)?（/g)].map(([, role]) => role);
  expect(films().map((film) => roles(film).sort().join(" "))).toEqual(
    shown.map((names) => names.split(" ").sort().join(" ")),
  );
});

// The columns are the speakers, the voice description, the line, the written dialogue and whether
// the cooker counts as a thing. The line marks it as a person if it stands under the cooker's
// name. A list of speakers takes precedence over the voice: with 小林 listed, the cooker stays a
// thing in spite of its 童声, while the same voice without a list makes it a person.
test.each([
  ["says nothing is in all clips", [], "", "", "", true],
  ["speaks is one of the people", ["电饭煲"], "", "饭好啦", "", false],
  ["speaks in a line is one of them, too", [], "", "电饭煲：饭好啦", "", false],
  ["speaks in a written shot is one of them, too", [], "", "饭好啦", "电饭煲：饭好啦", false],
  ["speaks alone with a voice of its own is one of them, too", undefined, "童声", "饭好啦", "", false],
  ["has no voice is in all clips, also where a line is spoken", undefined, "", "饭好啦", "", true],
  ["is none of the speakers is so, too", ["小林"], "童声", "饭好啦", "", true],
] as [string, string[] | undefined, string, string, string, boolean][])(
  "a thing that the director lists among the people and that %s",
  async (_, speakers, voiceDesc, line, said, isThing) => {
    const photo = { id: "p", title: "电饭煲.png", src: "kelvo-media://media/p.png" };
    const storyBible = { ...bibleOf({ 电饭煲: "银色", 小林: "短发" }), materials: { p: "thing" }, speakers };
    // Both fields are set by hand so that the row alone decides whether the cooker has a voice.
    Object.assign(storyBible.characters[0], { voiceDesc, sampleLine: "" });
    const [cook, steam] = speaks("小林", "电饭煲");
    const wishes = { storyBible, keyframesFirst: true, characterImages: [photo] };
    const { run, films, sent } = await laidFilm([cook, { ...steam, line, said }], wishes);
    await run();
    // Keys the clips by whether they hold the first beat's line: true is 小林's clip, false is the
    // cooker's. The cooker's own clip has its photo in each row; whether 小林's has it too tells
    // thing from person.
    const shown = Object.fromEntries(
      films().map(({ prompt, refImages }) => [/台词0/.test(prompt), refImages.includes(photo.src)]),
    );
    expect(shown).toEqual({ true: isThing, false: true });
    const portrait = sent.find(({ prompt }) => prompt.includes("Character reference"));
    // As a thing the cooker cannot be the lead, so a portrait of 小林 is drawn. As a person it
    // already has its photo and no portrait is ordered. In that case exec gets undefined, which it
    // reads as the text "undefined"; that has no full-width colon, so the result is undefined and
    // not an exception.
    expect(/(\S+)：/.exec(portrait?.prompt)?.[1]).toBe(isThing ? "小林" : undefined);
  },
);

test("who speaks beside a product that the director lists before them has their own voice", async () => {
  const storyBible = { ...bibleOf({ 电饭煲: "", 小林: "", 老周: "" }), materials: { "电饭煲.png": "thing" } };
  const beats = speaks("小林", "老周");
  // Puts the product at the head of each beat's own list, in place. Taking the first name of the
  // list as the speaker would give both clips the voice of a rice cooker.
  for (const { characters = [] } of beats) characters.unshift("电饭煲");
  const characterImages = photosOf("电饭煲.png");
  const { run, films } = await laidFilm(beats, { storyBible, keyframesFirst: true, characterImages });
  await run();
  // Reads the name of the voice reference, but only if the prompt then also ties the person to
  // <Audio 1>. A clip without that tie gives undefined and fails the comparison.
  const voices = films().map(({ prompt }) => /语气参考（(.*?)）.*人物按 <Audio 1>/s.exec(prompt)?.[1]);
  expect(voices).toEqual(["小林", "老周"]);
});

test("no scene is drawn for a film whose place the user's own picture shows", async () => {
  const picture = { id: "p", title: "店.jpg", src: "kelvo-media://media/p.png" };
  // The film is merely laid and not run, as the scene's card is already among the nodes by then.
  // The same picture is used twice: told of as a thing, it leaves the place 旧书店 to be drawn, and
  // told of as a place, it makes that card needless.
  const sceneOf = async (told: string) => {
    const storyBible = { ...bibleOf({ 甲: "短发" }, "旧书店"), materials: { p: told } };
    const { canvas } = await laidFilm(speaks("甲"), {
      storyBible,
      keyframesFirst: true,
      characterImages: [picture],
    });
    return canvas.state.nodes.some(({ longfilmSceneAnchor }) => longfilmSceneAnchor);
  };
  expect([await sceneOf("thing"), await sceneOf("place")]).toEqual([true, false]);
});

test("a narrator is heard in their own voice, and never seen", async () => {
  const [street, leaving] = speaks("旁白", "旁白");
  // The second beat is spoken by the narrator while 林夏 is on screen. It tells apart who is heard
  // from who is seen, which the other two beats, with one name each, cannot do.
  leaving.characters = ["旁白", "林夏"];
  const { run, films, sent } = await laidFilm([street, leaving, ...speaks("林夏")], {
    storyBible: bibleOf({ 林夏: "短发", 旁白: "" }),
    keyframesFirst: true,
  });
  await run();
  expect(sent.filter(({ prompt }) => /Character reference/.test(prompt)).map(({ prompt }) => prompt)).toEqual(
    [expect.stringContaining("林夏：短发")],
  );
  // The columns are the portrait, the narrator's voice from off screen and the rustle of clothes
  // that goes with a visible speaker. The first clip has just the voice, the second the voice over
  // 林夏's portrait, and the third 林夏 speaking for herself.
  const told = ["主体形象参考", "画外旁白按 <Audio 1> 的音色", "衣物摩擦"];
  expect(films().map(({ prompt }) => told.map((words) => prompt.includes(words)))).toEqual([
    [false, true, false],
    [true, true, true],
    [true, false, true],
  ]);
  expect(films()[0].prompt).toContain("角色音色与语气参考（旁白）");
  const frames = sent.filter(({ size, prompt }) => size && prompt.includes("第 0 帧"));
  // The sentence about people at the start of their movement must be missing from the first frame
  // of the narrator's street, or it would ask for somebody to be drawn there.
  expect(frames.map(({ prompt }) => prompt.includes("人物处于动作起始瞬间"))).toEqual([false, true, true]);
});

// Written looks and a picture of the lead exclude each other only if the picture is known to be
// hers, by its title or through materials. IMG_1 does serve as her portrait, but nothing says that
// it shows her, so the words are kept.
test.each([
  ["without a picture", [], true],
  ["beside a picture of a thing", ["商品白底图"], true],
  ["whose picture has no name", ["IMG_1"], true],
  ["whose picture bears the name", ["林夏"], false],
  ["whom the director knows on a picture", ["商品白底图", "女主角"], false],
])("a lead %s is described where nobody shows them", async (_, titles, isDescribed) => {
  const characterImages = titles.map((title) => ({
    id: title,
    title,
    src: `kelvo-media://media/${title}.png`,
  }));
  const storyBible = { ...bibleOf({ 林夏: "黑色长发" }), materials: { 女主角: "林夏" } };
  const wishes = { storyBible, keyframesFirst: true, characterImages };
  const { run, films, sent } = await laidFilm(speaks("林夏"), wishes);
  await run();
  const frame = sent.find(({ prompt }) => prompt.includes("第 0 帧"));
  expect([frame, films()[0]].map(({ prompt }) => prompt.includes("黑色长发"))).toEqual([
    isDescribed,
    isDescribed,
  ]);
  // In each row the clip has exactly one subject's portrait, be it the drawn one or the user's.
  // Two would give the model two faces for one person.
  expect(films()[0].prompt.match(/主体形象参考/g)).toHaveLength(1);
});

test("a film without people draws none, and an empty street has no lead", async () => {
  const nobody = { seconds: 10, prompt: "清晨的山谷", characters: [] };
  const wishes = (looks: Record<string, string>) => ({ storyBible: bibleOf(looks), keyframesFirst: true });
  // Two orders are expected, one frame and one clip, so the exact comparison also proves that no
  // portrait was asked for.
  const empty = await laidFilm([nobody], { ...wishes({}), storyBible: { ...bibleOf({}), hasNobody: true } });
  await empty.run();
  expect(empty.sent.map(({ prompt }) => /Character reference|主体形象参考|人物处于/.test(prompt))).toEqual([
    false,
    false,
  ]);
  // The third beat lists nobody, but its text says 林夏走远. It therefore gets the portrait, while the
  // valley, which names nobody, stays without one.
  const street = await laidFilm(
    [nobody, ...speaks("林夏"), { ...nobody, prompt: "林夏走远" }],
    wishes({ 林夏: "" }),
  );
  await street.run();
  expect(street.films().map(({ prompt }) => prompt.includes("主体形象参考"))).toEqual([false, true, true]);
  const frames = street.sent.filter(({ size, prompt }) => size && prompt.includes("第 0 帧"));
  expect(frames.map(({ prompt }) => prompt.includes("人物处于动作起始瞬间"))).toEqual([false, true, true]);
});

test("the lead looks as their card says, also in what is drawn beside it", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，米色毛衣", 乙: "高个男人，米色毛衣" });
  const film = await laidFilm(speaks("甲", "乙", "甲"), { storyBible, keyframesFirst: true });
  const { canvas, group, run, sent, shots, settled } = film;
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  // Runs the changed hook after the edit, since writing to the prompt alone does not tell the film
  // of it.
  const dress = (from: string, to: string) => {
    card.prompt = card.prompt!.replace(from, to);
    canvas.hooks.changed.run(canvas.state);
  };
  // No shot has been made yet, so the new dress is passed on to the lead's shots at once. 乙 wears
  // the same 米色毛衣 in the bible; his card must keep it, which rules out a plain replacement over
  // all cards.
  dress("米色毛衣", "红色长裙");
  const { prompt } = shots()[1];
  shots()[2].prompt += "她转身。";
  await run();
  const lead = sent.filter(({ prompt }) => prompt?.includes("短发女人"));
  // The five orders are the portrait and the frame and clip of shots 1 and 3. Shot 3 had a
  // sentence added by hand and has to follow the card all the same. The four dots take in exactly
  // the four characters of the dress.
  expect(lead.map(({ prompt }) => /短发女人，(....)/.exec(prompt)![1])).toEqual(Array(5).fill("红色长裙"));
  expect(prompt).toContain("高个男人，米色毛衣");
  expect(longformGroupBarMarkup(canvas, group)).not.toContain("旧定妆");

  // Now that clips exist, they show the red dress. The shots keep its words until the card has
  // been drawn again, so that text and portrait do not contradict each other; only then does the
  // bar call segments 1 and 3 outdated.
  dress("红色长裙", "蓝色衬衫");
  expect(shots()[0].prompt).not.toContain("蓝色衬衫");
  await settled(canvas.submitGeneration(card) as Promise<void>);
  expect(longformGroupBarMarkup(canvas, group)).toContain("第 1、3 段是旧定妆");
  // What the bar advises.
  for (const node of [film.frames()[0], shots()[0]]) {
    await settled(canvas.submitGeneration(node) as Promise<void>);
    expect(sent.at(-1).prompt).toContain("短发女人，蓝色衬衫");
  }
});

test("what the lead's card shows by another picture, the shots are told by its name", async () => {
  const wishes = { storyBible: bibleOf({ 甲: "短发女人" }), keyframesFirst: true };
  const { canvas, shots, settled } = await laidFilm(speaks("甲"), wishes);
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  const src = "kelvo-media://media/coat.png";
  // The coat is wired to the lead's card alone. Its marker would point to nothing in a shot that
  // has no such picture, so the shot gets the title 红风衣 in its place.
  const coat = canvas.addNode("image", { title: "红风衣", src, status: "ready" })!;
  canvas.state.edges.push({ id: "e", from: coat.id, to: card.id });
  card.prompt = card.prompt!.replace("短发女人", `短发女人，穿${promptMarker(coat.id)}`);
  await settled(canvas.submitGeneration(card) as Promise<void>);
  expect(shots()[0].prompt).toContain("甲：短发女人，穿红风衣。");
});

test("a photo of the user's own on the lead's card speaks for itself, until they write on the card", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，灰色风衣", 乙: "高个男人" });
  const film = await laidFilm(speaks("甲", "乙"), { storyBible, keyframesFirst: true });
  const { canvas, run, sent, shots, films } = film;
  const card = () => canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  const looks = () => shots().map(({ longform }) => longform.looks);
  installImport(canvas);
  const own = { ok: true, kind: "image", mediaUrl: "kelvo-media://media/own.png" };
  window.kelvoDesktop!.media.importFiles = async () => ({ ok: true, data: { items: [own] } }) as any;
  await film.settled(
    canvas.importDroppedFiles([{ name: "own.png", path: "/own.png" }], { intoNodeId: card().id }),
  );
  canvas.hooks.changed.run(canvas.state);
  // The own photo has emptied the lead's looks on her shot, as the drawn description no longer
  // fits it. 乙 has no photo, and his words stay.
  const seen = [looks()];
  await run();
  expect(sent.filter(({ prompt }) => prompt.includes("灰色风衣"))).toEqual([]);
  expect(JSON.stringify(films()[0].refImages)).toContain("own.png");
  // Writing on the card is what brings the words back, and they come as now written, with the red
  // dress, and again just in the lead's shot.
  card().prompt = card().prompt!.replace("灰色风衣", "红色长裙");
  canvas.hooks.changed.run(canvas.state);
  seen.push(looks());
  expect(seen).toEqual([
    ["", "乙：高个男人。"],
    ["甲：短发女人，红色长裙。", "乙：高个男人。"],
  ]);
  expect(shots()[0].prompt).toContain("甲：短发女人，红色长裙。");
  expect(shots()[1].prompt).not.toContain("红色长裙");
});

test("who takes back a redrawn lead has the old look in the shots again; one that was being made is told of the new", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，米色毛衣" }, "旧书店");
  const { canvas, run, shots, settled } = await laidFilm(speaks("甲", "甲"), {
    storyBible,
    keyframesFirst: true,
  });
  await run();
  // Looked up anew at each use, so that no node object is held on to over undo and redo.
  const card = () => canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  const looks = () => shots().map(({ prompt }) => /短发女人，(....)/.exec(prompt!)![1]);
  // As in a project of an older version.
  delete card().longfilmTold;
  card().prompt = card().prompt!.replace("米色毛衣", "红色长裙");
  // The hook runs twice, once as after typing and once as after any other change. Neither may
  // carry the new words into the shots, whose clips were made with the old portrait.
  for (const _ of ["typed", "moved"]) canvas.hooks.changed.run(canvas.state);
  const seen = [looks()];
  // Its order has left with the old picture.
  shots()[1].status = "queued";
  await settled(canvas.submitGeneration(card()) as Promise<void>);
  canvas.hooks.changed.run(canvas.state);
  // The second shot was queued while the lead was redrawn. It must note the same portrait as the
  // first, so that a clip on its way is still compared with the picture it was ordered with.
  expect(shots()[1].longform.leadSrc).toBe(shots()[0].longform.leadSrc);
  seen.push(looks());
  for (const press of [canvas.undo, canvas.redo]) {
    press();
    seen.push(looks());
  }
  // The four states are before the redraw, after it, after undo and after redo. Both shots change
  // together each time, so one step covers the card and the words that were passed on to them.
  expect(seen).toEqual(["米色毛衣", "红色长裙", "米色毛衣", "红色长裙"].map((look) => [look, look]));
});

test("a picture that the agent draws under a card's title stands on that card, and the film says so", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，米色毛衣" }, "旧书店");
  const film = await laidFilm(speaks("甲"), { storyBible, keyframesFirst: true });
  const { canvas, run, shots, lay } = film;
  // The node tools need these two members of the canvas, which are put there by hand before they
  // are installed.
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 9000 }) });
  installOperations(canvas);
  installNodeTools(canvas);
  await run();
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  // Writes a picture under the card's own title, with the two characters before 毛衣 exchanged for
  // the colour. Without references the title alone has to lead to the card.
  const draw = (colour: string, references: string[] = []) =>
    canvas.applyTool("canvas_write_node", {
      kind: "image",
      title: card.title,
      prompt: card.prompt!.replace(/..毛衣/, `${colour}毛衣`),
      src: `kelvo-media://media/${colour}.png`,
      reference_node_ids: references,
    }) as any;
  // The returned id is the card's, so no second node was made, and the shot already tells of the
  // red sweater without an order from the card itself.
  expect(draw("红色").node_id).toBe(card.id);
  expect([card.status, shots()[0].prompt]).toEqual(["ready", expect.stringContaining("短发女人，红色毛衣")]);
  const { id } = shots()[0];
  // The agent reports a clip in steps: started, queued under a task, ready. At the end the shot
  // must hold the picture that the lead's card has now, or the clip would count as one with an old
  // lead.
  for (const news of [
    { status: "generating", awaitingTask: true },
    { status: "queued", remoteTaskId: "t2", awaitingTask: false },
    { status: "ready" },
  ])
    canvas.applyTool("canvas_patch_node", { id, ...news });
  expect(shots()[0].longform.leadSrc).toBe(card.src);

  // A single undo takes back the agent's picture with the words it brought to the shot. The
  // reports patched in between must not use up that step.
  canvas.undo();
  expect([canvas.nodeById(card.id)!.prompt, shots()[0].prompt]).toEqual(
    Array(2).fill(expect.stringContaining("米色毛衣")),
  );

  const [{ id: shot }, frame] = [shots()[0], film.frames()[0]];
  // As the batch of first frames lays it.
  const copy = { id: `lf-frame-${frame.id}`, kind: "image", name: frame.title, src: frame.src };
  canvas.nodeById(shot)!.references = [copy as any];
  const src = "kelvo-media://media/frame-new.png";
  canvas.applyTool("canvas_write_node", { kind: "image", title: frame.title, src });
  // The shot holds a copy of the frame, not a link to it. The copy's address has to be exchanged
  // when the frame gets a new picture, and the list must still have one entry.
  expect(canvas.nodeById(shot)!.references).toMatchObject([{ src }]);

  // Who drops a picture on the card wants that one, and no other beside it.
  installImport(canvas);
  const own = { ok: true, kind: "image", mediaUrl: "kelvo-media://media/own.png" };
  window.kelvoDesktop!.media.importFiles = async () => ({ ok: true, data: { items: [own] } }) as any;
  const drop = [{ name: "own.png", path: "/own.png" }];
  await film.settled(canvas.importDroppedFiles(drop, { intoNodeId: frame.id }));
  expect(canvas.nodeById(shot)!.references).toMatchObject([{ src: own.mediaUrl }]);
  // A dropped file replaces the picture but not the title, by which the card is found again, and
  // it is marked as imported.
  expect(canvas.nodeById(frame.id)).toMatchObject({ title: frame.title, imported: true });

  // Of two films only a reference tells which is meant.
  const other = canvas.addNode("video", { prompt: "另一条" })!;
  await lay(speaks("甲"), { storyBible, keyframesFirst: true, node: other });
  // With a second film on the canvas the title no longer settles which card is meant, and the
  // picture gets a node of its own. Naming the first film's card as a reference settles it.
  expect(draw("蓝色").node_id).not.toBe(card.id);
  expect(draw("绿色", [card.id]).node_id).toBe(card.id);
});

test("a clip that was made without the lead's picture is told of as one with an old lead", async () => {
  const { canvas, group, run, shots, settled } = await laidFilm(speaks("甲", "甲"), {
    storyBible: bibleOf({ 甲: "短发" }),
    keyframesFirst: true,
  });
  // The first clip is ordered by itself before the portrait has been drawn. The run that follows
  // makes the portrait and the rest, and leaves clip 1 to be reported.
  await settled(canvas.submitGeneration(shots()[0], { isPrepared: true }) as Promise<void>);
  await run();
  expect(longformGroupBarMarkup(canvas, group)).toContain("第 1 段是旧定妆");
});

test("a film that is shot anew from a source says which segments show an earlier person", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { keyframesFirst: true, audioSource: "original" });
  const { canvas, group, run, settled } = film;
  group.longform.kind = undefined;
  await run();
  expect(longformGroupBarMarkup(canvas, group)).not.toContain("旧定妆");
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  await settled(canvas.submitGeneration(card) as Promise<void>);
  // Two notices are expected, in this order: that the character reference has changed and that
  // both segments have the old look. Before the card was drawn again, the bar had neither of them
  // for a fresh film.
  expect(longformGroupBarMarkup(canvas, group)).toMatch(
    /角色参考换过了，第 1、2 段的成片[\s\S]*第 1、2 段是旧定妆/,
  );
});

test("a film plays where the card of its scene says, before its shots are made and after", async () => {
  const storyBible = bibleOf({ 甲: "短发" }, "旧书店");
  const film = await laidFilm(speaks("甲", ""), { storyBible, keyframesFirst: true });
  const { canvas, run, sent, shots, settled } = film;
  const card = canvas.state.nodes.find(({ longfilmSceneAnchor }) => longfilmSceneAnchor)!;
  const move = (from: string, to: string) => {
    card.prompt = card.prompt!.replace(from, to);
    canvas.hooks.changed.run(canvas.state);
  };
  const placesSince = (count: number) =>
    sent.slice(count).map(({ prompt }) => /以场景空镜为准：(.*?)。/.exec(prompt)?.[1]);
  // The place is changed in two steps, and the second name contains the first, as happens while
  // typing. The shots have to end with the full new name.
  move("旧书店", "海边");
  move("海边", "海边咖啡馆");
  await run();
  const orders = sent.filter(({ prompt }) => /画面\d/.test(prompt));
  // Splitting at the name gives two parts if it occurs exactly once. Checked over two frames and
  // two clips, this catches both a missing place and one told twice.
  expect(orders.map(({ prompt }) => prompt.split("海边咖啡馆").length)).toEqual(Array(4).fill(2));

  const { length } = sent;
  move("海边咖啡馆", "山顶");
  for (const node of [card, film.frames()[1], ...shots()])
    await settled(canvas.submitGeneration(node) as Promise<void>);
  // The scene's own order has no such sentence, hence undefined. The frame and the two clips
  // ordered after it tell of 山顶, which the bible does not know, and the last clip is also sent the
  // newly drawn scene.
  expect(placesSince(length)).toEqual([undefined, "山顶", "山顶", "山顶"]);
  expect(JSON.stringify(sent.at(-1).refImages)).toContain(card.src);

  card.prompt = "海边，黄昏的光。\n画面里没有人物，没有任何文字。";
  await settled(canvas.submitGeneration(card) as Promise<void>);
  // The card was rewritten freely. Its first sentences are passed on as the place, while the
  // demand for a picture without people is meant for the empty scene and would drive the people
  // out of the clip.
  expect(shots()[0].prompt).toContain("以场景空镜为准：海边，黄昏的光。后面");

  // Once the card again says what the bible says, the correction is needless and has to vanish
  // from the shot.
  card.prompt = "旧书店";
  await settled(canvas.submitGeneration(card) as Promise<void>);
  expect(shots()[0].prompt).not.toContain("以场景空镜为准");
});

test("a film that is laid shows its people as their photos are now, and says which clips show an earlier one", async () => {
  const storyBible = bibleOf({ 小雅: "", 老周: "" });
  const { canvas, group, lay, run, films } = await laidFilm(speaks("小雅", "老周"), { storyBible });
  const photos = ["小雅", "老周"].map(
    (title) => canvas.addNode("image", { title, src: `kelvo-media://media/old-${title}`, status: "ready" })!,
  );
  // The photos are wired to the film's source, so the film laid before does not have them. Laying
  // it again in place of the old group takes them in.
  for (const { id } of photos) canvas.state.edges.push({ id, from: id, to: group.longform.sourceId! });
  const film = await lay(speaks("小雅", "老周"), { storyBible, replacesGroupId: group.id });
  const renew = (look: string) => {
    for (const photo of photos)
      edit(canvas, () => canvas.putMedium(photo, { src: `kelvo-media://media/${look}-${photo.title}` }));
  };
  renew("new");
  await run(film);
  // The photos were exchanged after laying and before the run, so the clips must be sent the
  // address each photo has at the time of the order. The list has one entry per clip: no old
  // address stays beside the new one, and nobody gets the other's photo.
  expect(films().map(({ refImages }) => JSON.stringify(refImages).match(/(?:old|new)-../g))).toEqual([
    ["new-小雅"],
    ["new-老周"],
  ]);
  expect(outdatedShots(canvas, film)).toBe("");
  renew("newer");
  expect(outdatedShots(canvas, film)).toBe("第 1、2 段");
  // A dropped photo changes nothing else.
  canvas.putMedium(photos[0], { src: "kelvo-media://media/last" });
  // The lead's anchor is the photo itself here, so it shows the new address at once.
  expect(longfilmAnchorNode(canvas, film)!.src).toBe(photos[0].src);
});

test("a first frame that shows somebody's earlier photo is named before it is filmed", async () => {
  const storyBible = bibleOf({ 小雅: "", 老周: "" });
  const { canvas, group, lay, fails, settled } = await laidFilm(speaks("小雅", "老周"), { storyBible });
  const [, his] = ["小雅", "老周"].map((title) => {
    const photo = canvas.addNode("image", { title, src: `kelvo-media://media/${title}`, status: "ready" })!;
    canvas.state.edges.push({ id: photo.id, from: photo.id, to: group.longform.sourceId! });
    return photo;
  });
  const wishes = { storyBible, keyframesFirst: true, replacesGroupId: group.id };
  const film = await lay(speaks("小雅", "老周"), wishes);
  const renew = (look: string) =>
    edit(canvas, () => canvas.putMedium(his, { src: `kelvo-media://media/${look}` }));
  // Orders every first frame and returns what counts as outdated then. No clip is made in this
  // test; the notices rest on the frames alone.
  const draw = async () => {
    for (const { frame } of longformFrameRows(canvas, film))
      await settled(canvas.submitGeneration(frame!) as Promise<void>);
    return outdatedShots(canvas, film);
  };
  expect(await draw()).toBe("");
  renew("短发");
  expect(outdatedShots(canvas, film)).toBe("第 2 段");
  expect(await draw()).toBe("");
  // While it is being drawn.
  fails.image = ({ refImages }) => void (JSON.stringify(refImages).includes("短发") && renew("光头"));
  expect(await draw()).toBe("第 2 段");
});

test("an agent that draws a first frame anew sees the photos of all who are on it", async () => {
  const storyBible = bibleOf({ 小雅: "", 老周: "" });
  const { canvas, group, lay, sent, settled } = await laidFilm(speaks("小雅"), { storyBible });
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 9000 }) });
  installOperations(canvas);
  installNodeTools(canvas);
  const [her, his] = ["小雅", "老周"].map((title) => {
    const photo = canvas.addNode("image", { title, src: `kelvo-media://media/${title}`, status: "ready" })!;
    canvas.state.edges.push({ id: photo.id, from: photo.id, to: group.longform.sourceId! });
    return photo;
  });
  const [beat] = speaks("小雅");
  const both = [{ ...beat, characters: ["小雅", "老周"] }];
  const film = await lay(both, { storyBible, keyframesFirst: true, replacesGroupId: group.id });
  const { id } = longformFrameRows(canvas, film)[0].frame!;
  const read = () => (canvas.applyTool("canvas_get_node", { id }) as any).data;
  const { prompt, upstream, title } = read();
  const shown = upstream.map((source: CanvasNode) => canvas.nodeById(source.id)!.src);
  expect(shown).toEqual([her.src, his.src]);
  expect(prompt).toContain("@图1 是小雅。@图2 是老周。");
  const reference_node_ids = upstream.map((source: CanvasNode) => source.id);
  const drawn = { kind: "image", title, prompt, src: "kelvo-media://media/new", reference_node_ids };
  expect((canvas.applyTool("canvas_write_node", drawn) as any).node_id).toBe(id);
  // Reading and writing back must not alter the prompt. If the numbers were turned into text or
  // added a second time, each round by the agent would change the card further.
  expect(read().prompt).toBe(prompt);
  edit(canvas, () => canvas.putMedium(his, { src: "kelvo-media://media/短发" }));
  expect(outdatedShots(canvas, film)).toBe("第 1 段");
  await settled(canvas.submitGeneration(canvas.nodeById(id)!) as Promise<void>);
  // The photo of 老周 was exchanged after the agent had drawn the frame. Ordering the frame again
  // still sends both photos, his with the new address, under the same numbers.
  expect(sent.at(-1)).toMatchObject({
    refImages: [her.src, his.src],
    prompt: expect.stringContaining("@图1 是小雅。@图2 是老周。"),
  });
});

test.each(["segments", "narration"] as const)(
  "a film without people has nobody who speaks, and the wired music under it: %s",
  async (audioSource) => {
    const storyBible = { ...bibleOf({}), hasNobody: true as const, materials: { song: "music" } };
    const references = [
      { id: "song", kind: "audio" as const, name: "古琴曲.mp3", src: "kelvo-media://media/a" },
    ];
    // The lines have no speaker before them and the beats list nobody, so no name can be taken
    // from them for a person on screen.
    const beats = [1, 2].map((at) => ({ seconds: 10, prompt: `瀑布${at}`, line: "水从天上落下来。" }));
    const { run, films, group } = await laidFilm(beats, { storyBible, audioSource }, { references });
    expect(group.longform).toMatchObject({ bgmTitle: "古琴曲.mp3", bgmUrl: "kelvo-media://media/a" });
    await run();
    expect(films().filter(({ prompt }) => /人物(?:清晰|保持)/.test(prompt))).toEqual([]);
  },
);

// One song alone becomes the music under the film, whether a shot names it or not; if one does,
// the clips are sent it as well. With two songs neither can be chosen for the whole film, so both
// go to the clips and no title is set.
test.each([
  ["that stands in no shot", ["片尾的歌"], "", [], "片尾的歌"],
  ["that a shot names", ["片尾的歌"], "，跟着 @<ref:片尾的歌> 跳舞", ["片尾的歌"], "片尾的歌"],
  ["beside another", ["片尾的歌", "开场的歌"], "", ["片尾的歌", "开场的歌"], undefined],
])(
  "with written shots a song %s goes to the clips that need it",
  async (_, songs, named, sentWith, under) => {
    const references = songs.map((id) => ({
      id,
      kind: "audio" as const,
      name: id,
      src: `kelvo-media://${id}`,
    }));
    const prompt = `[Shot 1] 小雅说「早」${named}。[Shot 2] At 00:10.000, 小雅出门。`;
    const materials = Object.fromEntries(songs.map((id) => [id, "music"]));
    // The lookahead splits before the second marker without removing it, so each row keeps its own
    // [Shot n].
    const rows = prompt.split(/(?=\[Shot 2)/).map((row) => ({ seconds: 10, prompt: row, said: "小雅：早" }));
    const storyBible = { ...bibleOf({ 小雅: "短发" }), materials };
    const { shots, group } = await laidFilm(rows, { storyBible }, { prompt, references });
    const heard = shots().map((shot) => shot.references.filter(({ kind }) => kind === "audio"));
    expect(heard.map((sounds) => sounds.map(({ name }) => name))).toEqual([sentWith, sentWith]);
    expect(group.longform.bgmTitle).toBe(under);
  },
);

const AT_HOME = { prompt: "爷爷抹眼泪", line: "爷爷：慢点！", firstFramePrompt: "厨房里，@图1 站着" };
// The bible knows the girl as 孙女, while 朵朵 is just the title of her photo. If the shot says 朵朵,
// the prompt has to tie both names together; if it says 孙女, her name there is enough. The last row
// keeps the planned person and changes only the picture text.
test.each([
  ["朵朵骑远了", "朵朵：走啦！", "朵朵", "孙女，即朵朵"],
  ["孙女骑远了", "朵朵：走啦！", "朵朵", "孙女"],
  ["院子里，爷爷抹眼泪", "爷爷：慢点！", "爷爷", "爷爷"],
])(
  "in the table and on each kind of card %s has its people's photos, and says %s",
  async (prompt, line, photo, told) => {
    const references = photosOf("爷爷.jpg", "朵朵.jpg");
    const storyBible = {
      ...bibleOf({ 爷爷: "", 孙女: "" }),
      materials: { "爷爷.jpg": "爷爷", "朵朵.jpg": "孙女" },
    };
    const rows = [
      { ...AT_HOME, seconds: 10, characters: ["爷爷"] },
      { seconds: 10, prompt: "孙女笑了", line: "孙女：好！", characters: ["孙女"] },
    ];
    // The same change is made in three places, on a fresh film each time, and has to lead to the
    // same orders.
    for (const where of ["table", "card", "compiled card"]) {
      const film = await laidFilm(rows, { storyBible, keyframesFirst: true }, { references });
      const { canvas, group, lay, shots, sent, run } = film;
      const isTable = where === "table";
      if (isTable) {
        const written = rows.map((row) => ({ prompt: row.prompt, line: row.line, beats: undefined }));
        // In the table the film is laid again with the changed row and replaces the old group; the
        // rows as first written are handed over beside it.
        await run(await lay([{ ...rows[0], prompt, line }, rows[1]], { written, replacesGroupId: group.id }));
      } else {
        const [shot] = shots();
        const [who, words] = line.split("：");
        // A card as laid holds the line as 爷爷：慢点！ and can have it replaced whole. Once compiled,
        // the speaker and the quoted words stand apart, so the chain below changes each by itself;
        // a replacement that finds nothing leaves the text as it is.
        if (where === "card") shot.prompt = shot.prompt!.replace(AT_HOME.line, line);
        else compileLongfilmShotNodePrompt(canvas, group, shot);
        shot.prompt = shot
          .prompt!.replace(AT_HOME.prompt, prompt)
          .replace("爷爷清晰", `${who}清晰`)
          .replace("「慢点！」", `「${words}」`);
        await run();
      }
      const frame = sent.find((one) => one.prompt.includes("第 0 帧"));
      const [clip] = film.films();
      const own = `kelvo-media://media/${photo}.jpg`;
      // Both the frame and the clip have just the photo of the person who is there now; the clip's
      // first image is left out of the comparison.
      expect([frame.refImages, clip.refImages.slice(1)], where).toEqual([[own], [own]]);
      // The new picture text follows directly on the names. The planned frame text, which begins
      // with 厨房里, would otherwise keep the scene in the kitchen.
      expect(frame.prompt, where).toContain(`@图1 是${told}。\n\n${prompt}`);
      expect(clip.prompt, where).toMatch(
        new RegExp(`（${told}）[^]*${line.replace("朵朵", "孙女").replace("：", ".*「")}」`),
      );
    }
  },
);

test("on a compiled card it stands before a line how it is said, and is not read out", async () => {
  const storyBible = bibleOf({ 爷爷: "" });
  const film = await laidFilm([{ ...AT_HOME, seconds: 10, characters: ["爷爷"] }], { storyBible });
  const [shot] = film.shots();
  compileLongfilmShotNodePrompt(film.canvas, film.group, shot);
  // 笑着 is written between the speaker and the words for how he talks. It has to stay outside the
  // quotation marks, for what stands inside them is spoken.
  shot.prompt = shot.prompt!.replace("爷爷清晰", "爷爷笑着清晰");
  await film.run();
  expect(film.films()[0].prompt).toMatch(/爷爷笑着清晰.*「慢点！」/);
});
