/*
 * Measures the plugin panels in two ways: from the click to a panel whose action can be pressed,
 * beside loading a bare frame from the plugin's origin, and the frame time while a light is
 * dragged, beside the same panel at rest. The openings alternate with the bare frames over five
 * rounds, so a slow spell of the machine touches both.
 */
import { frameIn, openPanel, projectWithPicture, topLightOf } from "../support/panels";
import { startProgram } from "../support/rig";
import { frameTime } from "./canvas";
import { type Row, timed, usual } from "./rows";

export async function measurePanels(): Promise<Row[]> {
  const program = await startProgram();
  try {
    const page = await program.page();
    await projectWithPicture(page, "面板");
    // Clicks through the DOM, so a button needs no place on the screen and no mouse travel enters
    // the timing.
    const press = (selector: string) => page.$eval(selector, (button) => (button as HTMLElement).click());
    const emptyFrame = () =>
      page.evaluate(async () => {
        // Swaps the host name and keeps the rest of the origin. The manifest is a small document
        // without a panel, which leaves the cost of the frame itself.
        const src = `${location.origin.replace("main", "multi-shot.kelvo-plugin")}/manifest.json`;
        const frame = Object.assign(document.createElement("iframe"), { src });
        await new Promise((loaded) => document.body.append(Object.assign(frame, { onload: loaded })));
        frame.remove();
      });
    const opened: number[] = [];
    const empty: number[] = [];
    for (let round = 0; round < 5; round += 1) {
      await press("[data-toolbar-more]");
      opened.push(
        await timed(async () => {
          // The menu is already open when the clock starts. It stops when the action is enabled,
          // not when the frame first appears.
          await press('[data-image-tool="plugin-multi-shot"]');
          await (await frameIn(page)).waitForSelector("[data-run-action]:enabled");
        }),
      );
      await press("#pluginPaneExit");
      empty.push(await timed(emptyFrame));
    }

    const frame = await openPanel(page, "relight");
    const { centre, radius, handle } = await topLightOf(frame);
    // Taken before the button goes down, while nothing moves. Frames are counted inside the panel,
    // but the mouse belongs to the page, so the handle's place has to be in page coordinates.
    const idle = await frameTime(frame, () => new Promise((resolve) => setTimeout(resolve, 1500)));
    await page.mouse.move(handle.x, handle.y);
    await page.mouse.down();
    const dragging = await frameTime(frame, () =>
      page.mouse.move(centre.x + radius / 2, centre.y, { steps: 60 }),
    );
    return [
      {
        name: "panels: click to a usable multi-angle panel",
        value: usual(opened),
        beside: usual(empty),
        unit: "ms",
      },
      { name: "panels: a frame while a light is dragged", value: dragging, beside: idle, unit: "ms" },
    ];
  } finally {
    await program.dispose();
  }
}
