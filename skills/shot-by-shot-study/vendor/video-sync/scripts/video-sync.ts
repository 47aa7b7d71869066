/*
 * Dispatches the four commands that turn a film and its shots document into a video with a
 * scrolling shot table. `plan` only prints the layout as JSON; `panels` and `compose` pass the raw
 * arguments on to their own modules, and `export` runs these two in turn. The helpers of those
 * modules are exported again for importers.
 */
import { printJson, runAsProgram } from "../../../../_shared/front";
import { commandWords } from "../../../study/arguments";
import { readStudy } from "../../../study/files";
import { cmdCompose } from "../../../sync/compose";
import { cmdPanels, geometryOf } from "../../../sync/panels";

export { probe } from "../../../study/measure";
export { composeArgs } from "../../../sync/compose";
export { DEFAULT_PARAMS, layoutFromPanels, paramsOf, plan } from "../../../sync/layout";
export { commandFile, motionPlan, ramp } from "../../../sync/motion";
export { panelData, panelHtml } from "../../../sync/panel-data";
export { findChrome, frameCtx } from "../../../sync/panels";
export { cmdCompose, cmdPanels, geometryOf };

const USAGE = `video-sync — 原片和镜头表同屏的视频：表跟着片子滚，当前镜头高亮

  plan <shots.json> [--video <片>] [尺寸选项]
      打印版式（stdout）

  panels <shots.json> --video <片> [--out panels] [--frames frames] [--lang zh|en] [--chrome <路径>] [尺寸选项]
      用无头浏览器把镜头表渲成图片，量好每一行

  compose <shots.json> --video <片> [--panels panels] [-o <片名>-sync.mp4] [--ease 0.45] [--anchor 1]
      合成视频

  export <shots.json> --video <片> [--panels panels] [-o <文件>] [以上各选项]
      先 panels，再 compose

  尺寸选项：--panel <面板占画面的比例> --width <px> --height <px> --scale <倍数> --crf <n>`;

export async function main([command, ...args]: string[]): Promise<number> {
  // Parsed here only for what `plan` needs and to see whether `-o` is given; the other commands
  // receive `args` unparsed.
  const words = commandWords(args);
  if (command === "plan")
    printJson((await geometryOf(args, readStudy(words.file), words.text("--video"))).layout);
  else if (command === "panels") await cmdPanels(args);
  else if (command === "compose") await cmdCompose(args);
  else if (command === "export") {
    // Here `--out` is the film, never the panels' folder.
    const both = args
      .map((arg) => (arg === "--out" && !words.has("-o") ? "-o" : arg))
      .filter((arg) => arg !== "--out");
    // `--out film.mp4` has become `-o film.mp4` by now, so this step does not take the film's name
    // for its folder. Composing waits until the panels are finished.
    await cmdPanels(both);
    await cmdCompose(both);
  } else {
    console.log(USAGE);
    return [undefined, "--help", "-h"].includes(command) ? 0 : 1;
  }
  return 0;
}

await runAsProgram(import.meta.url, main);
