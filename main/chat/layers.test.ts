/*
 * Tests the parser on awkward lists first, then the whole scan with scripted answers. Each answer
 * costs 0.5, so the credits also tell how many calls were made.
 */
import { expect, test } from "vitest";
import { startChat, whole } from "./chat.fixture";
import { parseLayerCandidates } from "./layers";

const layer = (name: string, box: unknown = [0, 0, 100, 100], rest = {}) => ({ name, box, ...rest });
const json = (layers: unknown) => JSON.stringify({ layers });

// The first box becomes [0, 10, 999, 500] by rounding and clamping. The entries after it fall out
// for a narrow, reversed, short or incomplete box, an empty name, or for being no object. Ids
// count only what is kept, hence layer-1 for the last.
test("layers are taken as they can be cut out", () => {
  const answer = json([
    layer(" 面条 ", [-20, 10.4, 1200, "500"], { kind: "text", note: "一".repeat(70) }),
    layer("细条", [100, 100, 105, 300]),
    layer("反的", [300, 0, 100, 100]),
    layer("三个数", [0, 0, 100]),
    layer("空的", [0, 0, null, 100]),
    layer(""),
    "面条",
    layer("长".repeat(25), undefined, { kind: "person" }),
  ]);
  expect(parseLayerCandidates(`\`\`\`json\n${answer}\n\`\`\``)).toEqual([
    { id: "layer-0", name: "面条", kind: "text", box: [0, 10, 999, 500], note: "一".repeat(60) },
    { id: "layer-1", name: "长".repeat(20), kind: "subject", box: [0, 0, 100, 100], note: "" },
  ]);
  expect(parseLayerCandidates(json(Array.from({ length: 17 }, () => layer("甲"))))).toHaveLength(16);
});

const five = Array.from({ length: 6 }, (_, at) => layer(`第${at}层`));
/**
 * Cuts into the sixth entry before its box begins, which leaves five complete ones.
 */
const cutOff = json(five).slice(0, -20);

test.each<[string, string[], number]>([
  ["an answer that broke off keeps what was complete", [cutOff], 5],
  ["an empty list is an answer", ['{ "layers" : [ ] }'], 0],
  ["words are asked about once more", ["没有图层", json([layer("甲")])], 1],
  ["and then there are none", ["没有图层", "没有图层"], 0],
])("%s", async (_, answers, count) => {
  const rest = [...answers];
  const { scanImageLayers, chats } = await startChat(() =>
    whole({ content: rest.shift() }, { mirabo: { cost_credits: 0.5 } }),
  );
  const result = await scanImageLayers({ image: "data:image/jpeg;base64,/9j/AA==", model: "x" });
  // "x" is not an allowed model, so the default answers.
  expect(result).toMatchObject({ credits: answers.length / 2, model: "gemini-4-hydrogen" });
  expect([result.layers.length, chats().length]).toEqual([count, answers.length]);
});
