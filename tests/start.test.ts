/*
 * Starts one program for the file and checks its door and its memory: a request to the same host
 * and port without the rest of the printed address gets 403, and a localStorage value is still
 * there in a page opened after a restart.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("only the printed address opens the page, and its storage outlives a restart", async () => {
  const page = await program.page();
  expect(await page.title()).toContain("Kelvo Design");
  expect(await page.evaluate(() => window.kelvoDesktop?.isDesktop)).toBe(true);
  await page.evaluate(() => localStorage.setItem("probe", "kept"));

  const [, address] = program.output().match(/open (\S+)/)!;
  const { hostname, port } = new URL(address);
  const bare = await fetch(`http://127.0.0.1:${port}/`, { headers: { host: `${hostname}:${port}` } });
  expect(bare.status).toBe(403);

  await program.restart();
  const again = await program.page();
  expect(await again.evaluate(() => localStorage.getItem("probe"))).toBe("kept");
});
