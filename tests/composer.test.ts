/*
 * Sends a picture and a document from the home page together with a skill, and follows both into
 * the conversation and through a restart. The input files are made in a temporary folder, one of
 * them unreadable on purpose. The message is examined in the page's state while its answer is held
 * back. Then the project is saved, the program restarted, and the small preview compared with the
 * file kept on disk.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ElementHandle, Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { mediaFile, toast } from "./support/hands";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";

let program: Program;
const folder = mkdtempSync(join(tmpdir(), "composer-"));
beforeAll(async () => {
  program = await startProgram();
});
// The program goes first, so that nothing is using the folder when it is removed.
afterAll(async () => {
  await program?.dispose();
  rmSync(folder, { recursive: true, force: true });
});

const attach = async (page: Page, picker: string, files: string[]) =>
  ((await page.$(picker)) as ElementHandle<HTMLInputElement>).uploadFile(...files);

test("a large picture goes out small, with its document and its skill, and is still seen after a restart", async () => {
  const page = await program.page();
  await signIn(program, page);
  // The space and the `#` in the name have to survive being part of an address. An unescaped `#`
  // would start the fragment and cut the path short.
  const [picture, text, broken] = ["雨夜 #1.png", "剧本.md", "坏.png"].map((name) => join(folder, name));
  const noise = { type: "gaussian", mean: 120, sigma: 40 } as const;
  const clear = { r: 0, g: 0, b: 0, alpha: 0 };
  // Noise hardly compresses, which keeps the file large. It covers only 800 by 400 in the middle
  // of the transparent 3000 by 1000 ground, so the corners stay fully transparent for the check
  // below.
  const inner = await sharp({ create: { width: 800, height: 400, channels: 3, background: "#fff", noise } })
    .png()
    .toBuffer();
  await sharp({ create: { width: 3000, height: 1000, channels: 4, background: clear } })
    .composite([{ input: inner }])
    .png()
    .toFile(picture);
  writeFileSync(text, "第一幕");
  writeFileSync(broken, "不是图片");
  // The unreadable file comes first, so the other two are added only if one failure does not end
  // the whole batch.
  await attach(page, "#homeFileInput", [broken, picture, text]);
  await toast(page, "已添加 2 个附件，1 个没有添加：无法读取文件：坏.png");

  // The run that is looked at must not be over by then.
  await program.practice.fail({ path: "/v1/chat", delay: PATIENCE });
  await page.type("#homePrompt", "/三镜");
  // Enter must not be pressed before the picker's cursor is on this skill, or it would act on
  // something else.
  await page.waitForSelector("#composerPicker .cursor[data-skill-id='three-shot-film']");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.waitForSelector("#chatMessages .chat-attachments img");

  const sent = await page.evaluate(async () => {
    const { state } = window.replica!;
    // Takes the first session, which is the only one expected in a program just started. Entries
    // with a `kind` are passed over to find the plain message of the user.
    const [[name, entries]] = Object.entries(state.chatSessions);
    const { content, attachments } = entries.find((entry) => !entry.kind && entry.role === "user") as any;
    const seen = new Image();
    seen.src = attachments[0].src;
    await seen.decode();
    const surface = document.createElement("canvas").getContext("2d")!;
    // Shifts the picture so that its bottom right pixel falls on the only one that is read. At
    // 2048 by 683 the offsets are -2047 and -682, which brings pixel (2047, 682) to (0, 0).
    surface.drawImage(seen, 1 - seen.naturalWidth, 1 - seen.naturalHeight);
    return {
      content,
      skill: state.runs[name].skillId,
      mime: attachments[0].mime,
      size: [seen.naturalWidth, seen.naturalHeight],
      corner: [...surface.getImageData(0, 0, 1, 1).data],
      text: attachments[1].text,
    };
  });
  // The longer side is brought down to 2048 and the other follows: 1000 × 2048 / 3000 is 682.67,
  // rounded to 683. An alpha of 0 in the corner shows that the transparency survived the
  // conversion.
  expect(sent).toEqual({
    content: expect.stringMatching(/^用三个镜头/),
    skill: "three-shot-film",
    // On a ground of any colour a drawing of that colour would be lost.
    mime: "image/webp",
    size: [2048, 683],
    corner: [0, 0, 0, 0],
    text: "第一幕",
  });

  const name = await page.evaluate(() => window.canvasDemo!.getProjectName());
  // Saves at once instead of leaving it to chance whether the conversation is stored before the
  // page closes.
  await page.evaluate((name) => window.canvasDemo!.flushSaveFor(name, "manual"), name);
  await page.close();
  await program.restart();
  const again = await program.page();
  await again.evaluate((name) => window.replica!.openWorkspace(name), name);
  const chip = await again.waitForSelector("#chatMessages .chat-attachments img");
  // `naturalWidth` is 0 until the picture has loaded, hence the poll. The chip shows a preview 256
  // pixels wide.
  await expect.poll(() => chip!.evaluate(({ naturalWidth }) => naturalWidth)).toBe(256);
  // `pathname` leaves out any query, so this leads to the stored file itself. It still has its
  // full width of 3000, although the message carried only 2048.
  const kept = mediaFile(program, new URL(await chip!.evaluate(({ src }) => src)).pathname);
  expect(await sharp(kept).metadata()).toMatchObject({ width: 3000 });
});
