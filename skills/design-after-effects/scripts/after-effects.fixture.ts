import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createContext, runInContext } from "node:vm";
import { parse } from "acorn";

export interface HostState {
  permission?: number;
  rendering?: boolean;
  /** Whether a saved preference is still there when it is read back. */
  keepsChanges?: boolean;
}

/** A scripting host that knows the old dialect alone, and has no JSON. */
export function afterEffects(
  { permission, rendering = false, keepsChanges = true }: HostState = { permission: 1 },
) {
  const did: string[] = [];
  class File {
    constructor(readonly path: string) {}
    get exists() {
      return existsSync(this.path);
    }
    open = () => permission === 1;
    write = (text: string) => writeFileSync(this.path, text);
    close() {}
  }
  const preferences = {
    havePref: () => permission !== undefined,
    // The older section always says yes, and must not be believed.
    getPrefAsLong: (section: string) => (section.endsWith("v2") ? permission : 1),
    savePrefAsLong(_section: string, _key: string, value: number) {
      if (keepsChanges) permission = value;
    },
    saveToDisk: () => did.push("saved"),
  };
  const app = {
    version: "26.0",
    isoLanguage: "zh_CN",
    project: { renderQueue: { rendering } },
    preferences,
    set exitAfterLaunchAndEval(exits: boolean) {
      did.push(exits ? "quits" : "stays");
    },
  };
  const $ = {
    evalFile({ path }: File) {
      evaluate(readFileSync(path, "utf8"));
      did.push("loaded");
    },
  };
  const context = createContext({ app, File, $, JSON: undefined });
  function evaluate(script: string) {
    parse(script, { ecmaVersion: 3, allowReserved: "never" });
    return runInContext(script, context);
  }
  return { did, evaluate };
}
