/*
 * Measures the recreation plan: the frame time while a cut is dragged among 75 shots, beside the
 * same movement over a plain modal, and the time from confirming a plan of 12 segments to the
 * toast that says it is laid out, beside the bare ffmpeg work. Each plan starts from a generated
 * film, whose length in seconds over 8 gives the number of segments expected.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { mediaFile } from "../support/hands";
import { ffmpeg, handsOn } from "../support/recreation";
import { startProgram } from "../support/rig";
import { frameTime } from "./canvas";
import { type Row, timed } from "./rows";

/** To and fro, within the room that a cut has. */
async function wiggle(page: Page, { x, y }: { x: number; y: number }) {
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The sine keeps the mouse within 24 px of its start. Over 120 steps it makes almost five
  // swings.
  for (let step = 1; step <= 120; step++) await page.mouse.move(x + Math.sin(step / 4) * 24, y);
  await page.mouse.up();
}

/** Nobody is signed in, so nothing is heard or recognised: the plans are cut evenly, at 8 s. */
export async function measureRecreation(): Promise<Row[]> {
  const program = await startProgram({ KELVO_FACE_TIMEOUT_MS: "1" });
  try {
    const page = await program.page();
    const hands = handsOn(page);
    const file = (name: string) => mediaFile(program, name);
    mkdirSync(join(program.userData, "media"), { recursive: true });
    // Waiting for the label proves that the plan is ready and cut as expected: 600 s give 75
    // segments and 96 s give 12. A change of the film's length needs a new label.
    async function plan(name: string, picture: string, label: string) {
      ffmpeg("-f", "lavfi", "-i", picture, "-preset", "ultrafast", "-pix_fmt", "yuv420p", file(name));
      await hands.openSource(name, `kelvo-media://media/${name}`);
      await hands.useTool("ref-recreate", "bar");
      await hands.says("[data-plan-confirm]", label);
    }

    // Two small frames a second keep ten minutes of film cheap to make; the number of cuts depends
    // on the length alone.
    await plan("long.mp4", "color=gray:size=90x160:rate=2:duration=600", "75 段");
    const cut = (await (await page.$("[data-plan-cut='5']"))!.boundingBox())!;
    const point = { x: cut.x + cut.width / 2, y: cut.y + cut.height / 2 };
    const dragged = await frameTime(page, () => wiggle(page, point));
    // `void` keeps the modal's result from being sent back out of the page. The same wiggle at the
    // same point then shows what the mouse costs over a modal without a plan.
    await page.evaluate(
      () => void window.replica!.openModal('<div style="height:900px"></div>', { wide: true }),
    );
    const empty = await frameTime(page, () => wiggle(page, point));
    await page.keyboard.press("Escape");

    await plan("film.mp4", "testsrc2=size=540x960:rate=24:duration=96", "12 段");
    const laid = await timed(async () => {
      await page.click("[data-plan-confirm]");
      await hands.toast("已铺好");
    });
    const bare = await timed(() => {
      // One still and one encoded piece of 8 s for each segment, 24 runs of ffmpeg in a row. `-ss`
      // stands before `-i`, so ffmpeg seeks in the input instead of decoding all that comes
      // before.
      for (let start = 0; start < 96; start += 8) {
        const from = ["-ss", String(start), "-i", file("film.mp4")];
        ffmpeg(...from, "-frames:v", "1", file("bare.jpg"));
        ffmpeg(...from, "-t", "8", "-c:v", "libx264", "-preset", "veryfast", "-crf", "20", file("bare.mp4"));
      }
    });
    return [
      {
        name: "recreation: frame while a cut of 75 shots is dragged (95th)",
        value: dragged,
        beside: empty,
        unit: "ms",
      },
      {
        name: "recreation: from confirming to a workbench of 12 segments",
        value: laid,
        beside: bare,
        unit: "ms",
      },
    ];
  } finally {
    await program.dispose();
  }
}
