/*
 * Reads the renderer's command line, picks one mode and runs it. render settles what can fail
 * cheaply first: options, ffmpeg, the project folder, the driver and Chrome, and only then starts
 * a browser. A mode called with the arguments reads its options at once and answers with the work,
 * which withBrowser then supplies with a way to open studio pages. Encoding leaves before that,
 * since its frames lie on disk.
 */
import { isFile } from "../../_shared/files";
import { withBrowser } from "../../_shared/film/browser";
import { CommandError, messageOf } from "../../_shared/front";
import { readArguments, refusal } from "./arguments";
import { clip, encode, sampleStretch } from "./films";
import { HELP } from "./help";
import { frames, png, sheet, stills } from "./pictures";
import { openStudio, STUDIO } from "./studio-page";
import { chromeFor, ffmpegFor, GPU_ANGLES, launchFlags, projectDriver } from "./tools";

/** In the order in which they exclude each other. */
const PICTURE_MODES = { sheet, strip: sheet, stills, png, frames };
const FILM_MODES = ["encode", "clip", "sample"];

/**
 * Prints only the first line of a message, on stderr.
 */
export const tell = (error: unknown) => console.error(messageOf(error).split("\n")[0]);

export async function render(tokens: string[], scriptUrl: string): Promise<number | void> {
  const args = readArguments(tokens);
  // Takes the first match in the order above: --sheet with --png makes a sheet. Any picture mode
  // also goes before --clip and --sample.
  const pictures = Object.entries(PICTURE_MODES).find(([name]) => args.has(name))?.[1];
  const [wantsHelp, wantsFilm] = [["help", "h"].some(args.has), FILM_MODES.some(args.has)];
  if (wantsHelp || !(pictures || wantsFilm)) {
    console.log(HELP);
    // Asking for help, or giving nothing at all, is no error; arguments without a known mode are.
    return wantsHelp || tokens.length === 0 ? 0 : 1;
  }

  // Read before ffmpeg is sought, so a mistyped stretch is reported as such even where ffmpeg is
  // missing.
  const sample = args.has("sample") ? sampleStretch(args) : undefined;
  const ffmpeg = wantsFilm ? ffmpegFor(args.text("ffmpeg")) : "";
  if (!isFile(STUDIO)) {
    throw refusal(
      `no studio.html in ${process.cwd()}: run this from a project folder (create one with scripts/new_project.mjs <dir>).`,
    );
  }
  const fps = () => args.positive("fps") ?? 24;
  if (args.has("encode")) return encode(args, fps(), ffmpeg);

  const driver = await projectDriver(scriptUrl);
  const executable = chromeFor(args.text("chrome"));
  const angle = args.text("gpu-angle");
  // A bare flag becomes "" and is refused too. launchFlags looks the name up unchecked and relies
  // on this.
  if (args.has("gpu-angle") && !Object.hasOwn(GPU_ANGLES, angle ?? "")) {
    throw new CommandError(`--gpu-angle must be one of ${Object.keys(GPU_ANGLES)}`);
  }
  const loop = args.name("loop");
  const work = pictures ? pictures(args, fps()) : clip(args, fps(), ffmpeg, sample);
  const flags = launchFlags({ softGl: args.has("soft-gl"), angle });
  await withBrowser(driver, { executable, flags }, (browser) =>
    work((tag) => openStudio(browser, loop, tag)),
  );
}
