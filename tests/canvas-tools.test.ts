/*
 * Drives a running program through two channels at once: the page, by mouse and script, and canvas
 * calls that name the project they are meant for. Results are checked in the answers, in the page
 * state and in the JSON documents on disk. One program and one page are shared by the tests, so a
 * test that closes the page or restarts the program must assign a new page for those after it.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { mediaFile, openProject } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram({}, { canvasCalls: true });
  page = await program.page();
});
// The program is undefined when startup throws, so disposal is optional.
afterAll(() => program?.dispose());

/** The stored document of a project. */
function stored(name: string): any {
  const folder = join(program.userData, "projects");
  // Names with a further dot, such as a.tmp.json, fail the pattern because nothing before the
  // extension may contain one.
  const files = readdirSync(folder).filter((file) => /^[^.]+\.json$/.test(file) && file !== "index.json");
  return files
    .map((file) => JSON.parse(readFileSync(join(folder, file), "utf8")))
    .find((record) => record.projectName === name);
}
/**
 * A project without a document yields an empty list instead of throwing.
 */
const texts = (name: string): string[] =>
  (stored(name)?.doc.nodes ?? []).filter((node: any) => node.type === "text").map((node: any) => node.text);

test("agents work on the shown project and on another while the user drags, and nothing is lost", async () => {
  await openProject(page, "湖");
  const dragged = await page.evaluate(() => {
    const canvas = window.canvasDemo!;
    canvas.addNode("text", { x: 0, y: 0, text: "手里的" });
    return canvas.getState().nodes[0].id;
  });
  // Gives the point where the heading is grabbed, in viewport pixels: its horizontal middle, 8
  // below its top. Measuring the same point later shows how far the node has moved.
  const place = () =>
    page.evaluate((id) => {
      const { x, y, width } = document
        .querySelector(`[data-node-id="${id}"] .node-heading`)!
        .getBoundingClientRect();
      return { x: x + width / 2, y: y + 8 };
    }, dragged);
  // The grab point is measured after the last is-new mark has gone, so that the press lands on the
  // heading.
  await page.waitForFunction(() => !document.querySelector(".is-new"));
  const start = await place();
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(start.x + 40, start.y + 30, { steps: 4 });

  const made: string[] = [];
  // The button stays down during all four writes, and the pointer moves on after each: 50, 60, 70,
  // then 80 pixels right of the start. The first two nodes land in 湖, the last two in 山, as the
  // grouping below confirms.
  for (const workspace of ["", "", "山", "山"]) {
    const answer = await program.canvas(
      "canvas_write_node",
      { kind: "text", content: "写入" },
      { workspace },
    );
    expect(answer).toMatchObject({ ok: true });
    made.push(answer.node_id);
    await page.mouse.move(start.x + 40 + made.length * 10, start.y + 30);
  }
  const [first, second, third, fourth] = made;
  expect(
    await program.canvas("canvas_patch_node", { id: third, title: "山脚" }, { workspace: "山" }),
  ).toMatchObject({
    ok: true,
  });
  const list = await program.canvas("canvas_list_nodes", {}, { workspace: "山" });
  expect(list.data).toMatchObject({ count: 2, nodes: [{ id: third, title: "山脚" }, { id: fourth }] });
  for (const [node_ids, workspace] of [
    [[first, second], "湖"],
    [[third, fourth], "山"],
  ]) {
    const group = await program.canvas("canvas_graph_op", { action: "group", node_ids }, { workspace });
    expect(group).toMatchObject({ ok: true, data: { childCount: 2 } });
  }
  await page.mouse.move(start.x + 200, start.y + 100);
  // The node must sit exactly under the pointer, so no write in between may have reset or shifted
  // the drag.
  expect(await place()).toEqual({ x: start.x + 200, y: start.y + 100 });
  await page.mouse.up();
  const state = await page.evaluate(() => window.canvasDemo!.getState());
  // Neither the dragged node nor the group itself has a parent, which leaves the two grouped
  // nodes.
  expect(state.nodes.filter((node) => node.parentId).map((node) => node.id)).toEqual([first, second]);

  const saved = (name: string) => stored(name)?.doc.nodes.length;
  // 湖 holds the dragged node, two written ones and a group, which makes 4; 山 has no dragged node,
  // hence 3. Saving lags behind the answers, so the disk is polled.
  await expect.poll(() => [saved("湖"), saved("山")]).toEqual([4, 3]);
  await page.close();
  await program.restart();
  page = await program.page();
  const groups = () => program.canvas("canvas_list_nodes", { type: "group" }, { workspace: "山" });
  await expect.poll(async () => (await groups()).data).toMatchObject({ count: 1 });
});

test("a request that comes while the page is still being read is answered, not lost", async () => {
  await page.close();
  const list = (options = {}) => program.canvas("canvas_list_nodes", {}, { workspace: "湖", ...options });
  const gone = "画布窗口不可用";
  // A short timeout keeps each attempt brief until calls report that the window is gone. Without
  // this wait, the next request could still reach the old page.
  await expect.poll(async () => (await list({ timeoutMs: 100 })).error).toBe(gone);
  // Not awaited, so that the requests below run while the page is opening.
  const opening = program.page();
  let answer = await list();
  // Asks again for as long as the window counts as gone. The first different answer must already
  // be a success; a timeout or another error fails the test.
  while (answer.error === gone) answer = await list();
  expect(answer).toMatchObject({ ok: true });
  page = await opening;
});

test("pictures are edited and panoramas captured from their pixels, in the project that was meant", async () => {
  // Red on the left, blue on the right: all around the viewer, red is to the left.
  const halves = await sharp({ create: { width: 512, height: 512, channels: 3, background: "red" } })
    .extend({ right: 512, background: "blue" })
    .png()
    .toBuffer();
  // Arguments to evaluate must be serialisable, so the picture travels as base64 text.
  const src = await page.evaluate(async (data) => {
    const saved = await window.kelvoDesktop!.media.save({ data, prefix: "halves", ext: ".png" });
    return saved.ok ? saved.data.mediaUrl : "";
  }, halves.toString("base64"));
  const colour = async (address: string) => {
    const { dominant } = await sharp(mediaFile(program, address)).removeAlpha().stats();
    return dominant.r > dominant.b ? "red" : "blue";
  };

  await openProject(page, "画");
  const [picture, panorama] = await page.evaluate((src) => {
    const add = (type: string) => window.canvasDemo!.addNode(type, { src, status: "ready" })!.id;
    return [add("image"), add("panorama")];
  }, src);
  // The picture is 1024 wide with blue starting at 512. The crop starts near 614 and is 0.25 ×
  // 1024 = 256 wide, so it lies wholly in the blue half; the height stays 512.
  const edit = { node_id: picture, action: "crop", crop_x: 0.6, crop_w: 0.25 };
  // Left pending while another project is opened. The result must still belong to 画, and awaiting
  // the same promise twice below does not send a second request.
  const crop = program.canvas("image_local_edit", edit, { workspace: "画" });
  await openProject(page, "别处");
  expect((await crop).data).toMatchObject({ width: 256, height: 512 });
  expect(await colour((await crop).data.src)).toBe("blue");

  const capture = (yaw: number) =>
    program.canvas("canvas_panorama_op", { node_id: panorama, yaw, fov: 60 }, { workspace: "画" });
  expect(await colour((await capture(90)).data.src)).toBe("red");
  expect(await colour((await capture(-90)).data.src)).toBe("blue");
  const made = async (workspace: string) =>
    (await program.canvas("canvas_list_nodes", { type: "image" }, { workspace })).data.count;
  // The original picture, the crop and two captures make 4. The panorama has its own type and is
  // not counted.
  expect([await made("画"), await made("别处")]).toEqual([4, 0]);
});

test("a program outside that repeats its request makes one node, which is on disk before it hears of it", async () => {
  await openProject(page, "海");
  await page.evaluate(async () => {
    window.canvasDemo!.addNode("text", { text: "底稿" });
    // The document must be on disk before its projectId is read from there.
    await window.canvasDemo!.flushSaveFor("海");
  });
  const { projectId } = stored("海");
  const write = (content: string, mutationFingerprint: string) =>
    program.canvas(
      "canvas_write_node",
      { kind: "text", content },
      {
        workspace: "海",
        workspaceId: projectId,
        durable: true,
        mutationKey: "mcp-text:1",
        mutationFingerprint,
      },
    );
  // Both requests carry the same key and fingerprint and are under way together. The second must
  // return the node of the first, marked as reused.
  const [one, two] = await Promise.all([write("浪", "a"), write("浪", "a")]);
  // Read without polling, since a durable write has to be stored by the time it is answered.
  expect(texts("海")).toEqual(["底稿", "浪"]);
  expect(two).toMatchObject({ ok: true, node_id: one.node_id, data: { reused: true } });
  // The key is the same but the fingerprint differs, so this is a conflict and neither a repeat
  // nor a new node.
  expect(await write("礁石", "b")).toMatchObject({ ok: false, code: "REQUEST_CONFLICT" });

  await openProject(page, "湖");
  // The repeat is still recognised when another project is shown.
  expect(await write("浪", "a")).toMatchObject({ ok: true, node_id: one.node_id });
  await program.kill();
  expect(texts("海")).toEqual(["底稿", "浪"]);
});
