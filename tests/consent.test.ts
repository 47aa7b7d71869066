import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram({}, { consented: false });
});
afterAll(() => program?.dispose());

test("the terms are asked for until they are accepted, and refusing them ends the program", async () => {
  let page = await program.page();
  await page.waitForSelector("#legalDecline");
  await page.click("#legalDecline");
  await program.ended();

  await program.restart();
  page = await program.page();
  await page.waitForSelector("#legalAgree");
  await page.click("#legalAgree");
  await page.click("#legalAccept");
  await page.waitForSelector("#legalAgree", { hidden: true });

  await program.restart();
  page = await program.page();
  await page.evaluate(() => window.replica!.initLegalConsent());
  expect(await page.$("#legalAgree")).toBeNull();
});
