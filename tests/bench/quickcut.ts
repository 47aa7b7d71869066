/*
 * Measures the quick-cut editor: exporting twelve clips beside a plain ffmpeg join of the same
 * source, then the frame time while a clip is dragged and while the ruler is scrubbed, beside the
 * editor at rest. The export needs no project, as its timeline goes along in the call. The frames
 * need a saved one, which has to be opened before its editor.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { mediaFile, openProject } from "../support/hands";
import { openEditor } from "../support/quickcut";
import { startProgram } from "../support/rig";
import { frameTime } from "./canvas";
import { type Row, timed } from "./rows";

const SECONDS = 3;
const src = "kelvo-media://media/take.mp4";
const ffmpeg = (...args: string[]) => execFileSync("ffmpeg", ["-v", "error", ...args]);

const tracksOf = (count: number) => [
  {
    id: "v1",
    kind: "video",
    clips: Array.from({ length: count }, (_, index) => {
      // Clips lie end to end without gaps: clip 2 starts at 6 s. Each plays the whole source,
      // which is generated with the same `SECONDS`, so 200 of them fill ten minutes.
      return { id: `clip-${index}`, src, kind: "video", start: index * SECONDS, in: 0, out: SECONDS };
    }),
  },
];

export async function measureQuickCut(): Promise<Row[]> {
  const program = await startProgram();
  try {
    const page = await program.page();
    const [take, list, joined] = [src, "list.txt", "joined.mp4"].map((name) => mediaFile(program, name));
    mkdirSync(join(program.userData, "media"), { recursive: true });
    const sources = [`testsrc2=s=1280x720:r=30:d=${SECONDS}`, `sine=d=${SECONDS}`];
    ffmpeg(...sources.flatMap((source) => ["-f", "lavfi", "-i", source]), "-pix_fmt", "yuv420p", take);
    writeFileSync(list, "file take.mp4\n".repeat(12));
    const concat = await timed(() =>
      ffmpeg("-f", "concat", "-i", list, "-crf", "20", "-b:a", "192k", joined),
    );
    const exporting = await timed(async () => {
      const answer = await page.evaluate(
        (tracks) => window.kelvoDesktop!.quickcut.export({ timeline: { tracks } } as never),
        tracksOf(12),
      );
      if (!answer.ok) throw new Error(JSON.stringify(answer));
    });
    const rows: Row[] = [
      { name: "quick-cut: export twelve 720p clips", value: exporting, unit: "ms", beside: concat },
    ];

    // All 200 clips point to the one file made above, so the length of the timeline grows and the
    // media does not.
    const doc = { nodes: [], edges: [], quickcut: { tracks: tracksOf(200), mediaSeeded: true } };
    await page.evaluate(
      (doc) => window.kelvoDesktop!.projects.save({ projectName: "长片", doc } as never),
      doc,
    );
    await openProject(page, "长片");
    const editor = await openEditor(page);
    const beside = await frameTime(editor, () => new Promise((done) => setTimeout(done, 1000)));
    // The markup of the timeline serves as a fingerprint. If it is the same after the drag, the
    // mouse missed its target, and the times would be those of an idle editor.
    const where = () => editor.$eval("#timelineContent", (content) => content.innerHTML);
    for (const [what, selector] of [
      ["dragging a clip among 200", ".clip"],
      ["scrubbing", "#ruler"],
    ]) {
      const { x, y } = (await (await editor.$(selector))!.boundingBox())!;
      const before = await where();
      const value = await frameTime(editor, async () => {
        // Takes hold 140 px right of the left edge, so the target has to be wider than that. The
        // way to 600 is 460 px in 90 steps, about 5 px each.
        await page.mouse.move(x + 140, y + 12);
        await page.mouse.down();
        await page.mouse.move(x + 600, y + 12, { steps: 90 });
        await page.mouse.up();
      });
      if ((await where()) === before) throw new Error(`${what} moved nothing`);
      rows.push({ name: `quick-cut: frame while ${what} (95th percentile)`, value, unit: "ms", beside });
    }
    return rows;
  } finally {
    await program.dispose();
  }
}
