import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "./rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("a project that the page saved opens after the program was killed", async () => {
  const page = await program.page();
  const saved = await page.evaluate(() =>
    window.kelvoDesktop!.projects.save({ projectName: "短片", doc: { nodes: [{ id: "n1", text: "猫" }] } }),
  );
  expect(saved).toMatchObject({ ok: true });
  await program.restart();
  const again = await program.page();
  const opened = await again.evaluate(() => window.kelvoDesktop!.projects.load({}));
  expect(opened).toMatchObject({
    ok: true,
    doc: { projectName: "短片", doc: { nodes: [{ id: "n1", text: "猫" }], edges: [] } },
  });
});
