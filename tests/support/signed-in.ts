import type { Page } from "puppeteer-core";
import { afterAll, beforeAll } from "vitest";
import { signIn } from "./account";
import { type Program, startProgram } from "./rig";

/** For all tests of the file that imports them: the program, and its page with somebody signed in. */
export let program: Program;
export let page: Page;

beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page);
});
afterAll(() => program?.dispose());
