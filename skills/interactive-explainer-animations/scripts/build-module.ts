/*
 * Imports a figure's build script by path and hands back its exports, once the scene T is known to
 * carry turn data. P and follow stay optional in the answer, so a caller that needs one must test
 * for it.
 */
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { CommandError } from "../../_shared/front";
import type { SceneRecord } from "../kit/compiler/records";
import type { Projection } from "../kit/geometry/camera";
import type { TurnData, Values } from "../kit/turning/data";

export type BuiltScene = Pick<SceneRecord, "groups" | "parts" | "routes"> & { data: TurnData };

export interface BuildModule {
  T: BuiltScene;
  P?: Projection;
  follow?: (values: Values) => Values;
}

/** Runs a figure's build script for what it exports. */
export async function loadBuild(path: string): Promise<BuildModule> {
  // A relative specifier would resolve against this module, so the path is first made absolute
  // from the working directory.
  const build: Partial<BuildModule> = await import(pathToFileURL(resolve(path)).href);
  if (!build.T?.data) throw new CommandError(`${path} must export T, a turning scene that is built`);
  return { ...build, T: build.T };
}
