/*
 * Makes a project by running the built new_project.mjs in a fresh test folder, and hands back
 * helpers tied to it. Paths, writes and child processes all start from the project's own folder,
 * so a test names files as a user standing there would.
 */
import { readFileSync } from "node:fs";
import { runBuilt, testFolder } from "../../_shared/folder.fixture";
import { runProcess } from "../../_shared/process";

export const newProject = (cwd: string, folder = ".") =>
  runBuilt("watercolor-ink-animation/scripts/new_project.mjs", [folder], { cwd });

/** A project with the demo, in a folder whose name ffmpeg could take for a pattern. */
export async function testProject() {
  const outer = testFolder();
  const name = "100%d 片";
  await newProject(outer.root, name);
  const at = (file: string) => outer.at(`${name}/${file}`);
  const write = (file: string, content: string | Buffer) => outer.write(`${name}/${file}`, content);
  async function node(...args: string[]) {
    const { code, stdout, stderr } = await runProcess(process.execPath, args, { cwd: at(".") });
    return { code, stdout, stderr: stderr.trim() };
  }
  return {
    at,
    write,
    node,
    // Splits at spaces, so no argument can hold one; an empty line runs the script without
    // arguments.
    render: (line: string) => node("render.mjs", ...line.split(" ").filter(Boolean)),
    // Replaces the first match only, and leaves the text as it was when `from` is not found.
    edit: (file: string, from: string, to: string) =>
      write(file, readFileSync(at(file), "utf8").replace(from, to)),
  };
}
