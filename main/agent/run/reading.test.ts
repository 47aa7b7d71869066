/*
 * Feeds canned model replies through readMessage and whatIsLeft and checks what is read from them.
 * Replies come well formed, in the wrong case, wrapped in prose or reduced to one word; what names
 * several choices at once has to give undefined rather than a guess. One stub serves as both chat
 * and chatStream, so the results do not depend on which is called.
 */
import { expect, test } from "vitest";
import { readMessage, whatIsLeft } from "./reading";
import { testRun } from "./state.fixture";

const FILMS = ["《雨夜》：已经做好", "《账本 2》：已经做好"];

// Films count from 0 in the result: 2, B and 《账本 2》 all give 1. There is no film 3, which spoils
// change but not new, as a new film need not be named and gives 0. A lone word is taken for the
// answer, yet a sentence that happens to hold "new" is not.
test.each<[string, [film: number, wants: string] | undefined]>([
  ['{"film":2,"wants":"change"}', [1, "change"]],
  ['{"film":"B","wants":"Change"}', [1, "change"]],
  ['{"film":"《账本 2》","wants":"change"}', [1, "change"]],
  ['{"film":"雨夜","wants":"go on"}', [0, "go_on"]],
  ['{"film":"A. 《雨夜》","wants":"change：要改这部片子"}', [0, "change"]],
  ['用户是在夸片子。\n```json\n{"film":null,"wants":"other"}\n```', [0, "other"]],
  ['{"film":3,"wants":"new"}', [0, "new"]],
  ["change", [0, "change"]],
  ['{"film":3,"wants":"change"}', undefined],
  ['{"film":"雨天","wants":"change"}', undefined],
  ['{"film":1,"wants":"go_on|change|new"}', undefined],
  ["用户可能想改片子", undefined],
  ["The model is busy. Please start a new conversation.", undefined],
])("what a model says of a message: %s", async (content, expected) => {
  const chat = async () => ({ content, reasoning: "", model: "m", notice: "", credits: 0 });
  const run = testRun({ services: { mirabo: { chat, chatStream: chat } as any } });
  const reading = await readMessage(run, "第二段太长", FILMS);
  expect(reading && [reading.film, reading.wants]).toEqual(expected);
});

// Only a real true beside change counts; the string "false" must not pass for a truthy value.
test.each([
  ["change", "true", true],
  ["change", "false", false],
  ["change", '"false"', false],
  // Who praises the cards wants no others.
  ["go_on", "true", false],
])("other cards are wanted when the model says %s and %s", async (wants, cards, expected) => {
  const content = `{"film":1,"wants":"${wants}","cards":${cards}}`;
  const chat = async () => ({ content, reasoning: "", model: "m", notice: "", credits: 0 });
  const run = testRun({ services: { mirabo: { chat, chatStream: chat } as any } });
  expect((await readMessage(run, "换一批", FILMS, "", { cards: true }))?.wantsCards).toBe(expected);
});

// An empty string means that nothing was demanded, undefined that the answer cannot be read: 15秒
// and 30秒 exclude each other, as do 横屏 and 竖屏.
test.each([
  ['"30秒，竖屏"', "30秒，竖屏"],
  ['["横屏"]', "横屏"],
  ['""', ""],
  ['"15秒、30秒、横屏、竖屏"', undefined],
])("what a model says of a film's form: %s", async (form, expected) => {
  const chat = async () => ({
    content: `{"film":1,"wants":"new","form":${form}}`,
    reasoning: "",
    model: "m",
    notice: "",
    credits: 0,
  });
  const run = testRun({ services: { mirabo: { chat, chatStream: chat } as any } });
  expect((await readMessage(run, "做一条", [], "", { form: true }))?.form).toBe(expected);
});

// A reply without a text field counts as holding text; false turns that off, even when written as
// a string.
test.each([
  ['{"left":"work","text":"false"}', { left: "work", text: false }],
  ["`none`", { left: "none", text: true }],
  ['{"left":"picture|film"}', undefined],
  ["The model does not work. Please try again.", undefined],
])("what a model says of a reply: %s", async (content, expected) => {
  const chat = async () => ({ content, reasoning: "", model: "m", notice: "", credits: 0 });
  const run = testRun({ services: { mirabo: { chat, chatStream: chat } as any } });
  expect(await whatIsLeft(run, "改好了。", "")).toEqual(expected);
});

test("a model that is too slow to judge a reply goes on with the next step", async () => {
  const asked: { model: string; timeout?: number }[] = [];
  const chat = async (request: (typeof asked)[number]) => {
    asked.push(request);
    if (asked.length === 1) throw Object.assign(new Error("超时"), { code: "TIMEOUT" });
    return { content: "none", reasoning: "", model: request.model, notice: "", credits: 0 };
  };
  const run = testRun({ services: { mirabo: { chat, chatStream: chat } as any } });
  // The copy is deep, as a strike counted on the nested object would show in a shallow one too and
  // go unnoticed.
  const before = structuredClone(run.model);
  expect(await whatIsLeft(run, "改好了。", "")).toMatchObject({ left: "none" });
  expect(asked.map(({ timeout }) => timeout)).toEqual([30_000, 30_000]);
  expect(run.model).toEqual(before);
});
