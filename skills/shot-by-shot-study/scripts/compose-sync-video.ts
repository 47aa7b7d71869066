/*
 * Composes a film and its prepared panels into one video. The study, the panel layout and the
 * presence of sound go into buildExpressionCompose, and its arguments are either encoded or saved
 * as JSON.
 */
import { writeFileSync } from "node:fs";
import { runAsProgram } from "../../_shared/front";
import { commandWords } from "../study/arguments";
import { shotsOf } from "../study/document";
import { readStudy } from "../study/files";
import { probe } from "../study/measure";
import { encode, refuseOwnSource } from "../sync/encode";
import { buildExpressionCompose, scrollExpression } from "../sync/expression";
import { panelFiles, readPanels } from "../sync/layout";

export { buildExpressionCompose, scrollExpression };

const USAGE =
  "用法: --shots shots.json --video source.mp4 --panels panels-dir --out result.mp4 [--args-only args.json]";

await runAsProgram(import.meta.url, async (args) => {
  if (args.includes("--help")) return console.log(USAGE);
  const words = commandWords(args);
  const [study, video, panels, out] = ["--shots", "--video", "--panels", "--out"].map(words.text);
  if (!study || !video || !panels || !out) throw new Error(USAGE);
  const doc = readStudy(study);
  // Comes before any output is written, since the result must not replace the film it is made
  // from.
  refuseOwnSource({ video, out });
  const { layout, rows, view, content } = readPanels(panels);
  const heard = () =>
    probe(video).then(
      (film) => film.hasAudio,
      () => undefined,
    );
  // A study that says false settles the matter without probing the film. If probing fails, the
  // value is undefined rather than an error, and composing goes on.
  const hasAudio = doc.meta?.hasAudio !== false && (await heard());
  const result = buildExpressionCompose({
    shots: shotsOf(doc),
    rows,
    view,
    content,
    layout,
    video,
    ...panelFiles(panels),
    out,
    hasAudio,
  });
  const argsFile = words.text("--args-only");
  // With --args-only the whole result is written to that file and no encoding takes place.
  if (argsFile) writeFileSync(argsFile, JSON.stringify(result, null, 2));
  else await encode(result.args, words.text("--ffmpeg"));
});
