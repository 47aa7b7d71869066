/*
 * Starts without consent, declines once and accepts once, with a restart after each. The order
 * matters, because the last check needs the stored acceptance.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram({}, { consented: false });
});
afterAll(() => program?.dispose());

test("the terms are asked for until they are accepted, and refusing them ends the program", async () => {
  let page = await program.page();
  await page.locator("#legalDecline").click();
  await program.ended();

  await program.restart();
  page = await program.page();
  await page.locator("#legalAgree").click();
  await page.locator("#legalAccept").click();
  await page.waitForSelector("#legalAgree", { hidden: true });

  await program.restart();
  page = await program.page();
  // Runs the consent check to its end, so a missing dialog means that none is wanted and not that
  // it is still to come.
  await page.evaluate(() => window.replica!.initLegalConsent());
  expect(await page.$("#legalAgree")).toBeNull();
});
