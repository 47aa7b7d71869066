/*
 * Connects film analysis and the prompt workshop to the services the media stage has built. The
 * engine, the results and the decomposition are made first, since the channel handlers and the
 * reverse-prompt job are given the decomposition's members. The returned object is empty, so no
 * later stage receives anything from here.
 */
import { dirname, join } from "node:path";
import { registerAnalysisChannels } from "../analysis/channels";
import { createDecomposition } from "../analysis/decomposition";
import { createEngines } from "../analysis/engines";
import { createReversePrompt } from "../analysis/prompts/job";
import { createResults } from "../analysis/results";
import { registerWorkshopChannels } from "../viral";
import type { MediaStage } from "./media";

/** Films are read back into shots, prompts and templates. */
export function startAnalysis(earlier: MediaStage) {
  const { host, settings, userData, appRoot, log, channels, runtimes, gateway } = earlier;
  const { materials, ffmpeg, videoTools, filmJobs, sight, chat } = earlier;
  const { media } = gateway.core;
  const { describeFrames } = chat;
  // The folder beside the archive comes first and is listed only when settings name an archive;
  // the copy under appRoot follows in either case. With the archive at /opt/kit/app.asar, the
  // first entry is /opt/kit/diz-ozodo.
  const readyEngine = createEngines({
    ...settings,
    runtimes,
    script: join(appRoot, "main/analysis-engine.js"),
    pythonSources: [
      ...(settings.archive ? [join(dirname(settings.archive), "diz-ozodo")] : []),
      join(appRoot, "vendor/diz-ozodo"),
    ],
  });
  const results = createResults(media);
  const decomposition = createDecomposition({ readyEngine, results, materials, describeFrames });
  registerAnalysisChannels(channels, {
    ...decomposition,
    results,
    log,
    reverseVideoPrompt: createReversePrompt({
      ...decomposition,
      ffmpeg,
      media,
      materials,
      videoTools,
      describeFrames,
      log,
    }),
    jobs: filmJobs,
    openPath: host.open.path,
  });
  registerWorkshopChannels(channels, {
    userData,
    log,
    libraryFile: join(appRoot, "pages/assets/viral-prompts/library.json"),
    chat: chat.chat,
    readImage: (address) => materials.withMaterial(address, sight.imageDataUrl),
    openExternal: host.open.external,
  });
  return {};
}
