// The agent's runner has no redirection, and a shell's would empty the file even when the command is refused.

import { replaceFile } from "../../_shared/files";
import { runAsProgram } from "../../_shared/front";
import { runProcess } from "../../_shared/process";
import { isSameFile, skillFile } from "../study/files";

await runAsProgram(import.meta.url, async ([file, ...args]) => {
  if (!file || !["seed", "recut", "render"].includes(args[0])) {
    console.log("node save.mjs <file> seed|recut|render <video-shots arguments>");
    return !file || file === "--help" ? 0 : 1;
  }
  if (args[0] !== "recut" && args[1] && isSameFile(file, args[1]))
    throw new Error(`${file} 是输入文件，不能覆盖`);
  const tool = skillFile("vendor/video-shots/scripts/video-shots.mjs");
  const { code, bytes, stderr, error } = await runProcess(process.execPath, [tool, ...args]);
  if (error) throw error;
  process.stderr.write(stderr);
  if (code !== 0) return code ?? 1;
  replaceFile(file, bytes);
  console.error(`[save] → ${file}`);
  return 0;
});
