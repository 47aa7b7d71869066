/*
 * Pins the wording that the prompt builders produce for camera angle, light, six views and nine
 * cells, along with the role and beat defaults of the nine-grid sheet. Most checks look for a
 * telling phrase instead of the whole prompt, so other sentences can change freely. Patterns with
 * ".*" between two phrases also fix their order, and they match only while no line break stands
 * between them.
 */
import { expect, test } from "vitest";
import { multiAngleAzimuth, multiAngleElevation, multiAnglePrompt } from "./angle-prompt";
import { CAMERA_PRESETS } from "./camera-presets";
import { LIGHT_PRESETS } from "./light-presets";
import { type NineGridDraft, nineGridBeats, nineGridPrompt, nineNextRole } from "./nine-grid-prompt";
import { kelvinColor, relightPrompt } from "./relight-prompt";
import { type SixViewDraft, sixViewPrompt } from "./six-view-prompt";

// Angles are rounded and brought into the range from -180 up to, but not including, 180: 270
// becomes -90 and 180 becomes -180. What is not a number counts as straight ahead.
test.each([
  [4, 4, "正前方，和原图几乎同一机位"],
  [19.4, 19, "主体正面偏右约 19° 的位置"],
  [-20, -20, "主体左前方的 3/4 机位（约 20°）"],
  [270, -90, "与主体几乎成 90° 的正左侧机位"],
  [180, -180, "主体的正后方（背影机位）"],
  [Number.NaN, 0, "正前方，和原图几乎同一机位"],
])("a camera at %s° stands at %s°: %s", (h, deg, text) => {
  const found = multiAngleAzimuth(h);
  expect(found.text).toBe(text);
  expect(found.deg).toBe(deg);
});

// Height is held between 30° from below and 60° from above, so -45 is told as 30° and 75 as 60°.
test.each([
  [-45, "机位明显低于主体视线（仰拍 30°）"],
  [-7, "机位略低于主体视线（仰拍 7°）"],
  [6.4, "机位与主体视线齐平"],
  [10, "机位略高于主体视线（俯拍 10°）"],
  [75, "机位接近主体正上方（鸟瞰，约 60°）"],
])("a camera %s° above is told as %s", (v, text) => expect(multiAngleElevation(v)).toBe(text));

test("a camera that moves is told what must be seen from there; one that stays only frames anew", () => {
  const at = (h: number, v: number, more = {}) => multiAnglePrompt({ h, v, zoom: 5, presetId: "", ...more });
  expect(at(5, 7)).toContain("机位基本没有变化");
  expect(at(5, 7)).not.toContain("三不要：");
  expect(at(40, 10)).toMatch(/3\/4 侧脸.*相机高度与主体视线齐平.*三不要：/);
  expect(at(180, 0)).toContain("看不到脸");
  const back = CAMERA_PRESETS.find(({ id }) => id === "back")!;
  expect(at(0, 0, { presetId: back.id, zoom: 7 })).toMatch(/预设「背面」，相机在主体的正后方.*景别 中景。/);
  // A preset id that no longer exists must change nothing compared with having none.
  expect(at(40, 0, { presetId: "gone" })).toBe(at(40, 0));
});

test("light is told as it was set, or lamp by lamp as in the chosen style", () => {
  const light = { h: 30, v: 45, intensity: 60, temp: 3200, bg: "black", presetId: "" };
  expect(relightPrompt(light)).toContain(
    "主光：水平角 30°，垂直角 45°，强度 60，色温 3200K。背景：纯黑影棚。",
  );
  const { title, effect } = LIGHT_PRESETS.find(({ id }) => id === "butterfly")!;
  // The values set by hand stay in the draft, which shows that the preset wins over them.
  // "default" is no known background, so the original one is kept.
  const styled = relightPrompt({ ...light, presetId: "butterfly", bg: "default" });
  // Straight ahead is no direction worth a word.
  expect(styled).toContain(
    `「${title}」（${effect}）。第 1 盏：聚光灯、色温 5600、俯仰 55、强度 80；第 2 盏：`,
  );
  expect(styled).toContain("背景：保持原背景。");
  expect(styled).not.toContain("主光");
});

// Zero stands for no usable value and gives the colour of 6500 K; 20,000 is capped at 12,000
// before the colour is worked out.
test.each([
  [1000, "rgb(255, 68, 0)"],
  [6500, "rgb(255, 254, 250)"],
  [0, "rgb(255, 254, 250)"],
  [20_000, "rgb(191, 212, 255)"],
])("light of %s K is %s", (kelvin, color) => expect(kelvinColor(kelvin)).toBe(color));

test("each six-view plan says what its kind of subject needs", () => {
  const say = (subject: SixViewDraft["subject"], plan: string) =>
    sixViewPrompt({ subject, plan, ratio: "1:1", tier: "2k" });
  expect(say("person", "turn")).toMatch(/^生成一张人物的转面设定板：.*1 正面全身站姿；2 左侧 3\/4 机位/);
  expect(say("person", "full")).toMatch(/^生成一张人物的全身六向设定板：/);
  expect(say("person", "face")).toContain("六种表情");
  expect(say("garment", "flat")).toMatch(/平铺在白色台面上.*整体画幅 1:1/);
  expect(say("garment", "worn")).toContain("模特只当衣架");
  expect(say("accessory", "wear")).toContain("指甲整洁");
  expect(say("accessory", "mainshot")).not.toContain("指甲整洁");
  expect(say("object", "around")).toContain("六格是同一个产品的六个展示角度");
});

test("a nine-grid sheet keeps its people apart and its places to the references that stand for them", () => {
  // The picture's name must not be empty, or the reference would be dropped before it gets a role;
  // map hands in the index that tells two of a kind apart.
  const reference = (role: string, index = 0) => ({
    id: `${index}`,
    name: "",
    src: `${role}${index}.png`,
    role,
  });
  const say = (roles: string[], more: Partial<NineGridDraft> = {}) =>
    nineGridPrompt({
      scheme: "story",
      style: "cinematic",
      ratio: "9:16",
      tier: "2k",
      story: "",
      frame: true,
      beats: [],
      refs: roles.map(reference),
      ...more,
    });
  // This holds because the default style here is "cinematic"; the text of "original" itself
  // contains 参考图.
  expect(say([])).not.toMatch(/参考图|自查/);
  expect(say(["characterA"])).toMatch(/图1 = 人物A（.*好几个人，他们全部保留.*自查/);
  const pair = say(["characterA", "characterB"], { scheme: "dialogue" });
  expect(pair).toMatch(/人物A、人物B是不同的人.*左右位置和视线方向也不能互换/);
  // The unknown role "nobody" stands third, where "mood" expects characterA, so 图3 becomes 人物A.
  // Both scenes remain in the list but share one lock.
  const rooms = say(["scene", "scene", "nobody", "product"], { scheme: "mood", story: "起风了" });
  expect(rooms.match(/场景锁定/g)).toHaveLength(1);
  expect(rooms).toMatch(/故事：起风了.*图3 = 人物A.*产品锁定：图4/);
});

test("added references take free roles, and empty cells the scheme's own shots", () => {
  const roles = (scheme: string, many: number) => {
    const refs: NineGridDraft["refs"] = [];
    // Each role is asked for with the earlier references already in place, as when a user adds
    // them one by one. The src "0" is a non-empty string and therefore counts as a picture.
    for (let index = 0; index < many; index += 1)
      refs.push({ id: "", name: "", src: `${index}`, role: nineNextRole({ scheme, refs }) });
    return refs.map(({ role }) => role);
  };
  expect(roles("product", 2)).toEqual(["product", "characterA"]);
  expect(roles("story", 4)).toEqual(["characterA", "characterB", "scene", "style"]);
  // Five entries for an unknown scheme still give nine beats: blanks fall back to the story
  // scheme, and the one real entry is trimmed.
  const beats = nineGridBeats({ scheme: "?", beats: ["", " ", "", "", " 茶洒了 "] });
  expect(beats).toHaveLength(9);
  expect([beats[4], beats[0]]).toEqual(["茶洒了", expect.stringContaining("建置镜头")]);
});
