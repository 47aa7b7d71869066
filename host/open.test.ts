import { expect, test, vi } from "vitest";
import { createOpener } from "./open";

const CHROME = "/Applications/Google Chrome.app";
const PAGE = "http://main.kelvo.localhost:4000/?key=1";
const IN_CHROME = ["-n", "-a", CHROME, "--args", PAGE];

test.each([
  ["the browser that was found", CHROME, 0, [IN_CHROME]],
  ["the user's own where that one does not open", CHROME, 1, [IN_CHROME, [PAGE]]],
  ["the user's own where none was found", "", 0, [[PAGE]]],
])("on a Mac our tab opens in %s, and links in the user's own", async (_, app, refuses, expected) => {
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  const opened: string[][] = [];
  const run = async (_program: string, args: string[]) => {
    opened.push(args);
    return { code: args.length > 1 ? refuses : 0, stdout: Buffer.alloc(0), stderr: "" };
  };
  const opener = createOpener(run, undefined, app && `${app}/Contents/MacOS/Google Chrome`);
  await opener.tab(PAGE);
  expect(opened.splice(0)).toEqual(expected);
  await opener.external("https://example.com/");
  expect(opened).toEqual([["https://example.com/"]]);
});
