/*
 * Tests speaking into a prompt by holding the send key, with a real mouse press and a replaced
 * microphone. Before the tests the program itself turns `WORDS` into a sound file, which is then
 * played in a loop to whoever asks the page for a microphone. Each test presses, waits for the
 * phases of the voice input and reads the text field. The replacement lives in the page's
 * `window`, so a reload would lose it. The last test leaves the home page and must stay last.
 */
import { readFileSync } from "node:fs";
import type { Page } from "puppeteer-core";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { page, program } from "./support/signed-in";

const WORDS = "一只猫在雨中的石板路上慢慢散步。";

/** The microphone hears the words again and again; `liveTracks` tells what still listens. */
function speakInto(page: Page, file: string) {
  // The sound travels as base64, because arguments of `evaluate` have to be serializable.
  return page.evaluate(
    async (sound) => {
      const context = new AudioContext();
      const buffer = await context.decodeAudioData(
        Uint8Array.from(atob(sound), (letter) => letter.charCodeAt(0)).buffer,
      );
      const tracks: MediaStreamTrack[] = [];
      navigator.mediaDevices.getUserMedia = async () => {
        // Normally undefined, so the request goes on at once; a test can put a promise here to
        // keep the question of permission open.
        await (window as any).microphoneAsks;
        const microphone = context.createMediaStreamDestination();
        const speaker = new AudioBufferSourceNode(context, { buffer, loop: true });
        speaker.connect(microphone);
        speaker.start();
        // Tracks of all requests are kept, so one left running by an earlier attempt is still
        // counted.
        tracks.push(...microphone.stream.getTracks());
        return microphone.stream;
      };
      Object.assign(window, {
        // The clock of the sound itself, which on a busy computer can fall behind the time of day.
        secondsSpoken: () => context.currentTime,
        liveTracks: () => tracks.filter(({ readyState }) => readyState === "live").length,
      });
    },
    readFileSync(file, "base64"),
  );
}

const liveTracks = () => page.evaluate(() => (window as any).liveTracks());
const phaseIs = (phase: string) =>
  page.waitForFunction((phase) => (window as any).kelvoVoiceInput.phase === phase, {}, phase);
const text = () => page.$eval("#homePrompt", (input) => (input as HTMLTextAreaElement).value);
const isAtHome = () => page.$eval("#homePage", (home) => !(home as HTMLElement).hidden);
/**
 * The entry may be absent as long as nothing has been transcribed.
 */
const paid = async () => (await program.practice.paid()).transcription ?? 0;

/**
 * Leaves the mouse button down, so each caller has to release it. Returns the middle of the key as
 * the point from which to slide.
 */
async function pressSend(key = "#homeSend") {
  // It may still move to its place.
  await page.locator(key).hover();
  const { x, y, width, height } = (await (await page.$(key))!.boundingBox())!;
  await page.mouse.down();
  return { x: x + width / 2, y: y + height / 2 };
}

/** On a busy computer sound comes slowly and with gaps: one of the repetitions is whole. */
async function speakWhole() {
  const spoken = (): Promise<number> => page.evaluate(() => (window as any).secondsSpoken());
  const start = await spoken();
  // Measured in seconds of sound: begun at 3, it waits until the clock is past 15.
  await expect.poll(spoken).toBeGreaterThan(start + 12);
}

beforeAll(async () => {
  const file = await page.evaluate(async (prompt) => {
    const { mirabo } = window.kelvoDesktop!;
    const { pollUrl } = await mirabo.audio({ prompt });
    // Asks every 200 milliseconds and ends only when there is a file or a request fails.
    for (;;) {
      const { files } = await mirabo.audioTask(pollUrl);
      if (files?.length > 0) return files[0].filePath;
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }, WORDS);
  await speakInto(page, file);
});
beforeEach(() =>
  page.$eval("#homePrompt", (input) => {
    // The caret goes to position 3, behind the colon and before the comma, so that spoken words
    // must land in the middle of the text.
    (input as HTMLTextAreaElement).value = "画面：, neon";
    (input as HTMLTextAreaElement).setSelectionRange(3, 3);
  }),
);

test("who holds the send key speaks, and finds the words at the caret; nothing is sent", async () => {
  await pressSend();
  await phaseIs("recording");
  expect(await liveTracks()).toBe(1);
  await speakWhole();
  await page.mouse.up();
  await phaseIs("idle");
  expect(await text()).toContain("散步");
  // Both ends of the old text must be intact around the inserted words.
  expect(await text()).toMatch(/^画面： ?一?.*, neon$/);
  expect([await liveTracks(), await isAtHome()]).toEqual([0, true]);
});

test("nothing listens, is written, paid for or sent after an attempt that was given up", async () => {
  const before = await paid();
  const ways: Record<string, (at: { x: number; y: number }) => Promise<unknown>> = {
    "sliding up": async ({ x, y }) => {
      // The button is released only once the page shows that letting go will cancel.
      await page.mouse.move(x, y - 61);
      await page.waitForSelector("::-p-text(松开手取消)");
      await page.mouse.up();
    },
    Escape: async () => {
      // The attempt ends with the key; the release that follows must not count as a short press
      // and send.
      await page.keyboard.press("Escape");
      await page.mouse.up();
    },
    "another window": async () => {
      await page.evaluate(() => window.dispatchEvent(new Event("blur")));
      await page.mouse.up();
    },
  };
  for (const [way, giveUp] of Object.entries(ways)) {
    const at = await pressSend();
    await phaseIs("recording");
    await giveUp(at);
    await phaseIs("idle");
    // `way` is part of the comparison so that a failure names the way that caused it.
    expect([way, await liveTracks(), await text(), await isAtHome()]).toEqual([way, 0, "画面：, neon", true]);
  }

  // Let go before the user has allowed the microphone.
  await page.evaluate(() => {
    // Holds the microphone request open until `allowMicrophone` is called.
    const world = window as any;
    world.microphoneAsks = new Promise((resolve) => (world.allowMicrophone = resolve));
  });
  await pressSend();
  await phaseIs("requesting");
  await page.mouse.up();
  await phaseIs("idle");
  // Permission comes after the attempt is over, so the track it brings has to be stopped at once.
  await page.evaluate(() => (window as any).allowMicrophone());
  await expect.poll(liveTracks).toBe(0);
  // The payments are compared over all the attempts of this test together.
  expect([await text(), await isAtHome(), await paid()]).toEqual(["画面：, neon", true, before]);
});

test("words belong to the project in which they were spoken", async () => {
  const newProject = () =>
    page.evaluate(() => {
      window.replica!.startNewCreation("");
      return window.canvasDemo!.getProjectName();
    });
  const draft = () => page.$eval("#chatInput", (input) => (input as HTMLTextAreaElement).value);
  const first = await newProject();
  await page.type("#chatInput", "画面：");
  await pressSend("#chatComposer .composer-send[type='submit']");
  await phaseIs("recording");
  await speakWhole();
  // The project changes while the key is still held, so recording starts in one project and ends
  // in another.
  await newProject();
  await page.mouse.up();
  await phaseIs("idle");
  expect(await draft()).toBe("");
  await page.evaluate((name) => window.canvasDemo!.setProject(name), first);
  // The words come after the release and join the draft of the first project behind what was typed
  // there.
  await expect.poll(draft).toMatch(/^画面：.*散步/);
  // The next test presses the send key of the home page.
  await page.evaluate(() => window.replica!.navigate("home"));
});

test("a short press sends", async () => {
  // Both halves of the press are sent at once: a busy computer would make it a long one.
  await page.locator("#homeSend").click();
  // Leaving for the canvas is the sign that the prompt was sent and not taken for speech.
  await page.waitForSelector("#canvasPage:not([hidden])");
});
