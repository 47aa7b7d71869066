import type { Page } from "puppeteer-core";
import type { CanvasNode } from "../../pages/canvas/core/types";
import { openProject } from "./hands";
import { ffmpeg, handsOn } from "./recreation";
import type { Program } from "./rig";

/** The hands that plan, run and stitch a long video. */
export function longHands(program: Program, page: Page) {
  const hands = handsOn(page);
  const marked = async (mark: keyof CanvasNode, type?: string) =>
    (await hands.nodes()).filter((node) => node[mark] && (!type || node.type === type));
  return {
    ...hands,
    marked,
    shots: () => marked("longform", "video"),
    group: async () => (await marked("longform", "group"))[0],
    master: async () => (await marked("longformMaster")).at(-1)!,
    /** A project with one empty video node, whose card is open. */
    async write(project: string, fields: Partial<CanvasNode>) {
      await openProject(page, project);
      return page.evaluate(
        (fields) => window.canvasDemo!.addNode("video", { videoTier: "480p", ...fields })!.id,
        fields,
      );
    },
    /** Answers a reader of what has been paid for since. */
    async tally() {
      const before = await program.practice.paid();
      return async () => {
        const now = Object.entries(await program.practice.paid());
        return Object.fromEntries(
          now.map(([kind, count]) => [kind, count - (before[kind] ?? 0)]).filter(([, count]) => count),
        );
      };
    },
    /** Presses 缝合 and waits for the new film. */
    async stitch(): Promise<string> {
      const film = async () => (await marked("longformMaster")).at(-1)?.src;
      const before = await film();
      await hands.press("[data-lf-stitch]");
      await page.waitForFunction(
        (before) =>
          window.canvasDemo!.getState().nodes.findLast((node) => node.longformMaster)?.src !== before,
        {},
        before,
      );
      return (await film())!;
    },
  };
}

/** How loud one pitch is in half a second of a film. */
export function levelAt(file: string, time: number, hertz: number): number {
  const RATE = 16_000;
  const raw = ffmpeg(
    "-ss",
    String(time),
    "-t",
    "0.5",
    "-i",
    file,
    "-ac",
    "1",
    "-ar",
    String(RATE),
    "-f",
    "f32le",
    "-",
  );
  let [real, imaginary] = [0, 0];
  for (let at = 0; at < raw.length / 4; at++) {
    const angle = (2 * Math.PI * hertz * at) / RATE;
    real += raw.readFloatLE(at * 4) * Math.cos(angle);
    imaginary += raw.readFloatLE(at * 4) * Math.sin(angle);
  }
  return Math.hypot(real, imaginary) / (raw.length / 8);
}
