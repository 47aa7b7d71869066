/*
 * Types, rewrites, records and copies on the canvas's generation card, and checks the outcome in
 * the stored node as well as on the screen. One program and one signed-in page serve all tests;
 * each shows projects under names of its own, so no nodes of another test are in the way. Usually
 * `openCard` places two pictures and a node, `write` types into the open card, and `becomes` polls
 * the node until it holds what is expected.
 */
import type { Page } from "puppeteer-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { CanvasNode } from "../pages/canvas/core/types";
import { signIn } from "./support/account";
import { toast } from "./support/hands";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  // The microphone as a test sees it: `openTracks` is what listens, `microphoneAsks` holds back the user's answer.
  await page.evaluate(() => {
    const devices = navigator.mediaDevices;
    // `getUserMedia` works only when called on its own object, so the original is bound before it
    // is replaced.
    const open = devices.getUserMedia.bind(devices);
    const tracks: MediaStreamTrack[] = [];
    // Tracks are noted before the wait, so they count as open while the user's answer is
    // outstanding. If no test has set `microphoneAsks`, awaiting `undefined` holds nothing back.
    devices.getUserMedia = async (wish) => {
      const stream = await open(wish);
      tracks.push(...stream.getTracks());
      await (window as any).microphoneAsks;
      return stream;
    };
    // A stopped track changes to "ended" and drops out of the count.
    (window as any).openTracks = () => tracks.filter((track) => track.readyState === "live").length;
  });
  await signIn(program, page);
  await page.evaluate(() => window.replica!.navigate("canvas"));
});
// A failure that was prepared but not used up would otherwise strike the next test.
afterEach(() => program.practice.clear());
afterAll(() => program?.dispose());

const show = (project: string) => page.evaluate((name) => window.canvasDemo!.setProject(name), project);
const nodeOf = (id: string): Promise<CanvasNode | undefined> =>
  page.evaluate((id) => window.canvasDemo!.getState().nodes.find((node) => node.id === id), id);
/**
 * Names only the fields that matter, as `toMatchObject` ignores other fields of the node. Arrays
 * are compared in full length, so `references: []` demands that there are none.
 */
const becomes = (id: string, expected: object) =>
  expect.poll(() => nodeOf(id), { interval: 100 }).toMatchObject(expected);
const press = (action: string) =>
  page.locator(`#generationOverlay [data-generation-action="${action}"]`).click();
/** The card may still be on its way to its place. */
const write = async (text: string) => {
  // A locator clicks only when its target has stopped moving, and the click puts the caret into
  // the prompt for the typing that follows.
  await page.locator("#generationPrompt").click();
  await page.keyboard.type(text);
};
const saysPrompt = (text: string) =>
  page.waitForFunction(
    (text) => document.querySelector("#generationPrompt")?.textContent?.includes(text),
    {},
    text,
  );

/** Two pictures beside a node of which the card is open. */
async function openCard(type: string, fields: object = {}): Promise<string[]> {
  const ids = await page.evaluate(
    (type, fields) => {
      const canvas = window.canvasDemo!;
      const surface = document.createElement("canvas");
      const picture = (title: string, x: number) => {
        // With `x` at 0 and 400 the pictures are 100 and 500 wide, so their data addresses differ.
        surface.width = 100 + x;
        return canvas.addNode("image", { title, src: surface.toDataURL(), x, y: 0 })!.id;
      };
      const pictures = [picture("湖.png", 0), picture("Harbour.png", 400)];
      // `fields` comes last and may override the position. The node's id is returned first, then
      // those of the lake and the harbour.
      const { id } = canvas.addNode(type, { x: 800, y: 0, ...fields })!;
      canvas.fit();
      return [id, ...pictures];
    },
    type,
    fields,
  );
  await page.waitForSelector("#generationOverlay:not([hidden]) #generationPrompt");
  return ids;
}

test("an @ finds a picture, which stays a reference as long as its name stands in the prompt", async () => {
  await show("提到");
  const [id, , harbour] = await openCard("image");
  await write("像 @HARB");
  await page.keyboard.press("Enter");
  const token = `@<ref:${harbour}>`;
  // The stored prompt names the picture by its id, followed by a space. The status "empty" shows
  // that Enter chose the picture and did not send the prompt.
  await becomes(id, { prompt: `像 ${token} `, references: [{ id: harbour }], status: "empty" });
  // Half a mention is never sent.
  await page.keyboard.type("@nichts");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  await becomes(id, { prompt: `像 ${token} @nichts`, status: "empty" });
  for (let letter = 0; letter < "@nichts".length + 2; letter += 1) await page.keyboard.press("Backspace");
  await becomes(id, { references: [] });
});

test("a prompt goes on being rewritten while another project is shown", async () => {
  await show("甲");
  const [id, lake] = await openCard("image");
  // Choosing a picture sets a space after the mention, but the kept earlier prompt is expected
  // without it.
  const before = `一只猫在 @<ref:${lake}>`;
  await write("一只猫在 @湖");
  await page.keyboard.press("Enter");
  await program.practice.answer({ content: `橘猫蜷在窗边，${"光线柔和，".repeat(70)}窗外是@图1。` });
  await press("optimize");
  await saysPrompt("橘猫蜷在窗边");
  await show("乙");
  await toast(page, "提示词已优化");
  // The finished rewrite must not land in the project that happens to be shown.
  expect(await page.evaluate(() => window.canvasDemo!.getState().nodes)).toEqual([]);
  await show("甲");
  await becomes(id, {
    prompt: expect.stringMatching(new RegExp(`^橘猫蜷在窗边，.*窗外是@<ref:${lake}>。$`)),
    previousPrompt: before,
  });
  expect((await program.practice.paid()).prompt).toBe(1);
});

test("a rewrite that breaks off leaves the prompt as it was, whatever was typed meanwhile", async () => {
  await show("丙");
  const [id] = await openCard("image", { prompt: "一只猫" });
  const path = "/v1/chat/completions";
  // Some 4200 characters, long enough to be cut off partway by the failure set next.
  await program.practice.answer({ content: "橘猫蜷在窗边，".repeat(600) });
  await program.practice.fail({ path, cut: 30_000 });
  // The next model is in no hurry to refuse.
  await program.practice.fail({ path, status: 403, delay: PATIENCE });
  await press("optimize");
  // The button's title tells that another model has taken over. Its slow refusal leaves a gap in
  // which to type.
  await page.waitForSelector("[data-generation-action='optimize'][title*='已切到']");
  await write("abc");
  await program.practice.clear();
  // The editor takes text again only when the attempt is over; read earlier, it could still show a
  // partial rewrite.
  await page.waitForSelector("#generationPrompt[contenteditable='plaintext-only']");
  const { prompt, previousPrompt } = (await nodeOf(id))!;
  // A missing earlier prompt and an empty one count as the same here.
  expect([prompt, previousPrompt ?? ""]).toEqual(["一只猫", ""]);
  expect(await page.$eval("#generationPrompt", (editor) => editor.textContent)).toBe("一只猫");
  await write("，");
  await becomes(id, { prompt: expect.stringContaining("，") });
});

test("a voice is recorded and cloned, and the microphone never stays open", async () => {
  await show("声音");
  const openTracks = () => page.evaluate(() => (window as any).openTracks());
  // A clock at zero has no digit from 1 to 9, so this waits until something has been recorded.
  const hasRecorded = () =>
    page.waitForFunction(() =>
      /[1-9]/.test(document.querySelector("[data-recording-clock]")?.textContent ?? ""),
    );

  // The user closes the card before allowing the microphone.
  await openCard("audio");
  // Must stand before the recording begins. Once resolved the promise stays so, and the later
  // recordings in this test are not held back.
  await page.evaluate(() => {
    const world = window as any;
    world.microphoneAsks = new Promise((resolve) => (world.allowMicrophone = resolve));
  });
  await press("record");
  // The track is already open while the answer is held back, so closing the card falls into that
  // gap. The late answer must then lead from one open track to none.
  await expect.poll(openTracks).toBe(1);
  await press("close");
  await page.evaluate(() => (window as any).allowMicrophone());
  await expect.poll(openTracks).toBe(0);

  const [id] = await openCard("audio", { modelId: "indextts2-v1" });
  await press("record");
  await page.waitForSelector("[data-recording-wave]");
  await hasRecorded();
  await press("record-stop");
  await page.waitForSelector("[data-recording-peaks]");
  // Not polled: when the finished recording is shown, the microphone has to be closed already.
  expect(await openTracks()).toBe(0);
  await page.locator("[data-recording-use='voice']").click();
  await becomes(id, { references: [{ name: "录音 1.wav", src: expect.stringMatching(/^data:audio\/wav/) }] });

  await press("params");
  await page.type("#audioVoiceName", "旁白");
  await press("clone-voice");
  const { references } = (await nodeOf(id))!;
  await becomes(id, { audioVoiceName: "旁白", audioVoiceReferenceId: references[0].id });
  const voices = await page.evaluate(() => window.kelvoDesktop!.mirabo.audioVoices());
  expect(voices).toEqual([expect.objectContaining({ id: (await nodeOf(id))!.audioVoiceId, name: "旁白" })]);

  // Paid for, although the answer was lost: it can be chosen.
  await program.practice.fail({ path: "/v1/audio/voices", method: "POST", lose: "reply" });
  await press("clone-voice");
  await page.waitForFunction(() => document.querySelectorAll("#audioVoiceSelect option").length === 3);

  // Inside the project, some of them would make it too large to be saved.
  await press("record");
  await hasRecorded();
  await press("record-stop");
  await page.locator("[data-recording-use='asset']").click();
  // Gives `undefined` until the node exists. Unlike the first recording, which stayed in its node
  // as a `data:` address, this one is kept under a media address.
  const recorded = () =>
    page.evaluate(() => window.canvasDemo!.getState().nodes.find(({ title }) => title === "录音 2.wav")?.src);
  await expect.poll(recorded).toMatch(/^kelvo-media:/);
});

test.each([
  ["雨夜的港口", false, "雨夜的港口"],
  ["像 @HARB", true, /^像 @<ref:[^>]+> +$/],
])(
  "the prompt %j that is copied in a browser's tab can be pasted into another",
  async (typed, named, pasted) => {
    // The typed text is part of both project names, so the two runs do not share nodes.
    await show(`抄写${typed}`);
    await openCard("image");
    await write(typed);
    if (named) await page.keyboard.press("Enter");
    // Browsers let a page use the clipboard only while it has the focus.
    await page.bringToFront();
    await press("copy-prompt");
    await toast(page, "已复制提示词");
    await show(`照抄${typed}`);
    const [id] = await openCard("image");
    await page.locator("#generationPrompt").click();
    await page.keyboard.down("Control");
    await page.keyboard.press("v");
    await page.keyboard.up("Control");
    // The second project has pictures of its own, so the pattern accepts any id. A pasted mention
    // has to bring its reference along, marked as coming from the prompt.
    await becomes(id, {
      prompt: expect.stringMatching(pasted),
      references: named ? [{ viaPrompt: true }] : [],
    });
  },
);
