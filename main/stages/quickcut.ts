/*
 * Answers the quick-cut editor's two requests, analysing media and exporting a timeline. Both use
 * the same materials, ffmpeg and picture host, and report failures through one shared mapping. An
 * export also runs as a film job tied to the requesting page, which gives it an abort signal and
 * lets it be cancelled with the other film jobs.
 */
import { randomUUID } from "node:crypto";
import { quickcut } from "../../common/channels/quickcut";
import { asText, fieldsOf } from "../../common/values";
import { enveloped } from "../base/enveloped";
import { createMediaAnalyzer } from "../quickcut/analyzer";
import { createTimelineExporter } from "../quickcut/exporter";
import { failureAs } from "../video/channels";
import type { MediaStage } from "./media";

const FAILING = { tag: "quickcut", code: "MEDIA_FAILED", message: "媒体操作失败", anyCode: true };

/** The quick-cut editor's work on files. */
export function startQuickCut({
  host,
  settings,
  log,
  channels,
  gateway,
  ffmpeg,
  mediaTools,
  filmJobs,
}: MediaStage) {
  const folder = gateway.core.media;
  const shared = { materials: mediaTools.filmMaterials, ffmpeg, pictures: host.pictures, log };
  const { exportTimeline } = createTimelineExporter({ ...shared, folder, debug: settings.quickCutDebug });
  const { analyzeMedia } = createMediaAnalyzer({ ...shared, mediaDir: folder.mediaDir });

  const failing = failureAs(FAILING, log);
  channels.handle(quickcut.analyze, enveloped(analyzeMedia, failing));
  channels.handle(quickcut.export, (request, page) => {
    // A missing or empty id is replaced by a random one, so every job has an id.
    const jobId = asText(fieldsOf(request).jobId) || randomUUID();
    // As a job of its page, it stops when nobody is left to take the film.
    const work = () =>
      filmJobs.run({ jobId, kind: "tool", page }, (signal) =>
        exportTimeline(request, {
          signal,
          // jobId is set after the spread, so progress carries the id used for the job whatever
          // the exporter reports.
          onProgress: (progress) => channels.sendTo(page, quickcut.onProgress, { ...progress, jobId }),
        }),
      );
    // Wrapped per request and called at once, because work holds this request's page and id.
    return enveloped(work, failing)();
  });
  return {};
}
