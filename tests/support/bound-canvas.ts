import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect } from "vitest";
import { choosePath } from "./boxes";
import { newCanvas } from "./hands";
import type { Program } from "./rig";

/** A new canvas that is bound to a folder of its own; answers the folder. */
export async function openBoundCanvas(program: Program, page: Page, name: string): Promise<string> {
  const folder = join(program.userData, name);
  mkdirSync(folder, { recursive: true });
  await newCanvas(page);
  const picked = page.evaluate(() => window.replica!.pickAgentWorkspace!());
  await choosePath(page, folder, "添加此文件夹");
  expect(await picked).toBe(folder);
  return folder;
}
