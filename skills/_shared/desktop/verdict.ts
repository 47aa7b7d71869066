import { basename } from "node:path";
import { printJson, runAsProgram } from "../front";

export const usageOf = (moduleUrl: string, options: string) =>
  `Usage: node ${basename(moduleUrl)} ${options}`;

/** The front of a script that prints one verdict, and ends with 2 when that is not `ok`. */
export const runVerdict = (
  moduleUrl: string,
  help: string[],
  judge: (options: { args: string[] }) => Promise<{ ok: boolean }>,
  wantsHelp = (args: string[]) => args.length === 1 && args[0] === "--help",
) =>
  runAsProgram(moduleUrl, async (args) => {
    if (wantsHelp(args)) return console.log(help.join("\n"));
    const verdict = await judge({ args });
    printJson(verdict);
    return verdict.ok ? 0 : 2;
  });
