/*
 * Tests how a model's loose answer is turned into a cast, and how recognition behaves around the
 * model calls. The first group feeds answers through parseCast, with or without counted faces, and
 * compares the cleaned result; it also maps boxes from the sheet back to a frame. The second group
 * runs createRecognition against fakes for the model, the face check and the media files, so no
 * picture is really looked at.
 */
import { describe, expect, it, vi } from "vitest";
import type { Box, ShotFaces } from "../../../common/records/shots";
import { parseCast } from "./cast-answer";
import { mapSheetBboxToFrame } from "./cast-corrections";
import { createRecognition } from "./recognition";

/**
 * Puts shot and person into the first two numbers, so that an expected box shows which face in
 * which shot was taken.
 */
const portrait = (shot: number, person: number): Box => [shot, person, 900, 900];
/**
 * Face evidence from bare counts: [3, 1, 0] means three faces in shot 1, one in shot 2 and none in
 * shot 3, on a sheet of a single row.
 */
const counted = (counts: number[], area = 0.12) => ({
  cols: counts.length,
  rows: 1,
  shots: counts.map(
    (faceCount, index): ShotFaces => ({
      shot: index + 1,
      faceCount,
      maxFaceArea: faceCount && area,
      persons: Array.from({ length: faceCount }, (_, place) => ({
        id: `P${place + 1}`,
        pos: "中",
        area,
        portraitBbox: portrait(index + 1, place + 1),
      })),
    }),
  ),
});
/**
 * The JSON sits between chatter, a code fence and a stray pair of braces, so every case here also
 * checks that the object is found inside other text. The listed address is the one media address
 * that a preview may name.
 */
const read = (answer: object, evidence: ReturnType<typeof counted> | null = null) =>
  parseCast(`好的：\n\`\`\`JSON\n${JSON.stringify(answer)}\n\`\`\` {完}`, evidence, [
    "kelvo-media://media/a.png",
  ])!;

describe("a model's cast", () => {
  it("is overruled by the faces that were counted", () => {
    const cast = read(
      {
        roles: [
          { name: "B", frames: [1, 3], bestPersonId: "p3" },
          { name: "A", tier: "Lead", frames: [1, 2, 3] },
          { name: "C", frames: [3] },
        ],
        products: [{ name: "X", frames: [1], bestFrame: 1, bbox: [100, 50, 900, 300] }],
        scenes: [{ name: "S", frames: [1, 2], bestFrame: 2, bbox: [0, 0, 500, 500] }],
      },
      counted([3, 1, 0]),
    );
    // Shot 3 has no face, so A and B lose it and C, which named nothing else, lands on shot 1. A
    // is shown in shot 2, where it is alone. The product gains the faceless shot 3 as its best
    // frame and loses the box that was meant for shot 1. The scene moves from the single face in
    // shot 2 to the group in shot 1.
    expect(cast).toEqual({
      roles: [
        { name: "A", tier: "lead", frames: [1, 2], bestFrame: 2, bbox: portrait(2, 1) },
        { name: "B", tier: "supporting", frames: [1], bestFrame: 1, bbox: portrait(1, 3) },
        { name: "C", tier: "supporting", frames: [1], bestFrame: 1, bbox: portrait(1, 1) },
      ],
      products: [{ name: "X", tier: "hero", frames: [1, 3], bestFrame: 3 }],
      scenes: [{ name: "S", frames: [1, 2], bestFrame: 1 }],
      analysis: null,
    });
  });

  it("may be wrapped in something", () =>
    expect(read({ data: { scenes: [{ name: "S", frames: [1] }] } }).scenes[0].name).toBe("S"));

  it("is read in other names and numbers", () => {
    const { roles, products, analysis } = read({
      roles: [
        { name: "A", frames: ["SHOT #1", "第2段"], best_frame: "SHOT #2" },
        { name: "B", frames: 3 },
      ],
      products: [{ name: "无商品", frames: [1] }],
      analysis: { shot_dialogues: ["你好"] },
    });
    expect(roles).toMatchObject([{ frames: [1, 2], bestFrame: 2 }, { frames: [3] }]);
    // A product whose name says that there is none is left out.
    expect(products).toEqual([]);
    expect(analysis).toMatchObject({ shotDialogues: ["你好"] });
  });

  it("without faces shows each where it is alone", () => {
    const bbox = [0, 0, 500, 500];
    const { roles } = read({
      roles: [
        { name: "A", frames: [1, 2], bestFrame: 1, bbox },
        { name: "B", tier: "co-lead", frames: [1], bestFrame: 1, bbox },
      ],
    });
    // Both roles chose shot 1, but A also appears in shot 2 without B and moves there, without the
    // box that was drawn for shot 1. With no lead in the answer, the co-lead is raised and comes
    // first.
    expect(roles).toEqual([
      { name: "B", tier: "lead", frames: [1], bestFrame: 1, bbox },
      { name: "A", tier: "supporting", frames: [1, 2], bestFrame: 2 },
    ]);
  });

  it("of a film of hands has its boxes on the frame, not on the sheet", () => {
    const products = [{ name: "X", frames: [2], bestFrame: 2, bbox: [200, 600, 800, 900] }];
    // Two shots side by side give shot 2 the right half of the sheet, from 500 to 1000 across. So
    // 600 becomes (600 - 500) * 2 = 200 and 900 becomes 800, while the heights stay as they are in
    // a single row.
    expect(read({ products }, counted([0, 0])).products[0].bbox).toEqual([200, 200, 800, 800]);
  });

  it("is cleaned field by field", () => {
    const { scenes, analysis } = read({
      scenes: [
        "店里",
        {
          name: " ",
          frames: [2.4, 2, 0, "x"],
          bestFrame: 2,
          bbox: [-5, 0, 1200, 500],
          preview: "https://a.example/",
        },
        { name: "街 \n 上", bestFrame: 1, bbox: [10, 10, 40, 900], preview: "kelvo-media://media/a.png" },
      ],
      analysis: {
        shotRoles: ["", "收尾"],
        shotVisuals: ["", " "],
        shotDialogues: ["（无台词）", "甲： 好\r\n\r\n乙：行", [{ speaker: "甲", text: "走" }]],
      },
    });
    // The bare string is dropped and the blank name is replaced by a numbered one. Of the frames,
    // 2.4 and 2 merge into 2, while 0 and "x" go. Box sides are held within 0 to 1000, and the box
    // that is only 30 high disappears. A preview stays only if it is among the known addresses.
    expect(scenes).toEqual([
      { name: "场景 2", frames: [2], bestFrame: 2, bbox: [0, 0, 1000, 500] },
      { name: "街 上", frames: [], bestFrame: 1, preview: "kelvo-media://media/a.png" },
    ]);
    // Blank entries keep their place, because the position in the list is the number of the shot.
    expect(analysis).toMatchObject({ shotRoles: ["", "收尾"], shotDialogues: ["", "甲： 好\n乙：行", "走"] });
    expect(analysis).not.toHaveProperty("shotVisuals");
    // Null stands both for text without JSON and for an object that holds nothing of use;
    // recognition takes it as a reason to ask the next model.
    expect([parseCast("没有", null), read({ roles: [], analysis: {} })]).toEqual([null, null]);
  });

  // On three columns by two rows, shot 5 fills 333 to 667 across and 500 to 1000 down, so 400 to
  // 600 across becomes (400 - 333.3) * 3 = 200 to 800. The others give null: a box that runs past
  // its cell, one in another shot's cell, one only 120 wide once mapped, and a shot beyond the six
  // cells.
  it.each<[Box, number, Box | null]>([
    [[600, 400, 900, 600], 5, [200, 200, 800, 800]],
    [[100, 100, 900, 300], 1, null],
    [[600, 400, 900, 600], 4, null],
    [[600, 480, 900, 520], 5, null],
    [[600, 400, 900, 600], 8, null],
  ])("%j of shot %i on the sheet is %j", (box, shot, mapped) => {
    expect(mapSheetBboxToFrame(box, shot, { shots: [], cols: 3, rows: 2 })).toEqual(mapped);
  });
});

describe("recognition", () => {
  const frames = [{ mediaUrl: "a" }, { mediaUrl: "b" }];
  // Each call to the fake model takes the next answer, and an empty text once they run out. All
  // frames resolve to the one file given, so a path that exists lets the face check run and any
  // other path skips it.
  function looking(file: string, ...answers: string[]) {
    const describeFrames = vi.fn(async ({ model }: any) => ({
      text: answers.shift() ?? "",
      model,
      credits: 2,
    }));
    const checkFaces = async () => ({
      ...counted([1, 0]),
      contactSheetDataUrl: "sheet",
      cvMs: 7,
      detector: "D",
    });
    const materials = { localMediaPath: () => file };
    return { describeFrames, ...createRecognition({ describeFrames, checkFaces, materials }) };
  }

  it("shows one sheet with its evidence, and asks a second model when the first is of no use", async () => {
    const { describeShots, describeFrames } = looking(process.execPath, "?", '{"roles":[{"name":"甲"}]}');
    const seen = await describeShots({ frames, shots: [{ shot: 3, start: 0, end: 2, text: "你  好" }] });
    // Both calls cost 2 credits, and the useless first answer is still counted, hence 4.
    expect(seen).toMatchObject({
      model: "gemini-4-hydrogen",
      credits: 4,
      note: "已识别 1 个角色 · 0 个场景（主角：甲） · D(7ms)",
    });
    const { images, prompt } = describeFrames.mock.calls[0][0];
    expect(images).toEqual(["sheet"]);
    expect(prompt).toContain("SHOT #2 (段2): D 检测到 0 张人脸");
    expect(prompt).toContain("SHOT #1（对应 SHOT #3 / 段 3，0.0–2.0s）台词：你 好");
  });

  it("shows the frames when one has no file, and numbers the cast when nobody answers", async () => {
    const { describeShots, describeFrames } = looking("/gone");
    // The model asked for is also the fallback, so it is called once and not twice.
    const seen = await describeShots({ frames, model: "gemini-4-hydrogen" });
    expect(describeFrames.mock.calls.map(([{ images }]) => images)).toEqual([["a", "b"]]);
    expect(seen.note).toBe("画面识别失败（gemini-4-hydrogen 返回内容无法解析），角色/场景按镜头编号命名");
    expect(seen.cast.scenes.map(({ name }) => name)).toEqual(["场景 1", "场景 2"]);
  });

  it("pays nothing after a stop", async () => {
    const { describeShots, describeFrames } = looking(process.execPath);
    // The files exist, so the face check still runs; the stop is noticed after it and before the
    // first model call.
    await expect(describeShots({ frames }, { signal: AbortSignal.abort() })).rejects.toMatchObject({
      code: "CANCELLED",
    });
    expect(describeFrames).not.toHaveBeenCalled();
  });
});
