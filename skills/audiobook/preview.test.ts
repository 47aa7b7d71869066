import { existsSync, readFileSync } from "node:fs";
import { expect, onTestFinished, test } from "vitest";
import { runBuilt, testFolder } from "../_shared/folder.fixture";
import { makeMedia, testPage } from "../_shared/media.fixture";

test("voices are chosen by ear, survive a change of language, and arrive beside the data", async () => {
  const { root, at, write } = testFolder();
  const candidates = [
    { voiceId: "a", sampleUrl: "a.wav" },
    { voiceId: "b", description: "清亮" },
  ];
  write("voices.json", {
    bookName: "</script><b>$&",
    narrator: { selectedVoiceId: "unheard", candidates },
    characters: [
      { name: "阿明", label: "ming" },
      { name: "小雨", candidates },
    ],
  });
  write("voices.feedback.json", "the last round's");
  const start = () => runBuilt("audiobook/scripts/preview.mjs", ["voices.json"], { cwd: root });
  expect(await start()).toMatchObject({ code: 1, stderr: `no audio sample at ${at("a.wav")}\n` });
  await makeMedia(at("a.wav"), "sine=d=1");
  const { url, feedback, pid } = JSON.parse((await start()).stdout);
  const isUp = () =>
    fetch(url).then(
      (reply) => reply.ok,
      () => false,
    );
  onTestFinished(async () => void ((await isUp()) && process.kill(pid)));
  const foreign = {
    method: "POST",
    headers: { origin: "http://example.com" },
    body: '{"feedback":"x","settings":{}}',
  };
  expect([
    (await fetch(`${url}feedback`, foreign)).status,
    (await fetch(`${url}voices.json`)).status,
    existsSync(feedback),
  ]).toEqual([403, 404, false]);

  const { page, errors } = await testPage();
  await page.goto(url);
  await page.waitForFunction("document.getElementById('audio-char_1').duration === 1");
  await page.select("#select-char_1", "b");
  expect(await page.$eval("audio#audio-char_1", (audio) => audio.readyState)).toBe(0);
  const press = (selector: string) => page.$eval(selector, (button) => (button as HTMLElement).click());
  for (const button of [
    "#pause-group [value=dense]",
    "#vol-group-char_1 [value=louder]",
    "section .note-toggle",
  ])
    await press(button);
  await page.keyboard.type(" warmer ");
  await page.type("#feedbackText", "thanks");
  await press("nav [value=zh]");
  expect(await page.$eval("h1", (heading) => heading.textContent)).toBe("</script><b>$& — 有声书音色预览");
  expect(await page.$$eval(".dot:not([hidden])", (dots) => dots.map((dot) => dot.id))).toEqual([
    "dirty-char_1",
  ]);
  await press("#btn-submit");
  await page.waitForSelector("#done");

  const marks = { speed: "ok", volume: "ok" };
  expect(JSON.parse(readFileSync(feedback, "utf8"))).toEqual({
    feedback: "@旁白: warmer\nthanks",
    settings: {
      pauseDensity: "dense",
      narrator: { voiceId: "a", ...marks },
      characters: [
        { name: "阿明", label: "ming", voiceId: "", ...marks },
        { name: "小雨", label: "小雨", voiceId: "b", speed: "ok", volume: "louder" },
      ],
    },
  });
  await expect.poll(isUp).toBe(false);
  expect(errors).toEqual([]);
});
