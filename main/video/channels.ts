import { videoTools as table } from "../../common/channels/video-tools";
import type { MainChannels, Page } from "../channels";
import { answering } from "../media/errors";
import type { Work } from "../media/ffmpeg";
import type { VideoTools } from "./index";

/** What the page has done with films. */
export function registerVideoChannels({ handle, sendTo }: MainChannels, films: VideoTools) {
  const jobs = new Map<string, { page: Page; stop: AbortController }>();
  const followed = new WeakSet<Page>();

  /** Nobody is left who would put the result anywhere. */
  function follow(page: Page) {
    if (followed.has(page)) return;
    followed.add(page);
    page.onGone(() => {
      for (const job of jobs.values()) if (job.page === page) job.stop.abort();
    });
  }

  const working =
    <Request extends object, Made>(operation: (request: Request, work: Work) => Promise<Made>) =>
    async (request: Request & { jobId?: string }, page: Page) => {
      const { jobId } = request;
      if (!jobId) return answering((given: Request) => operation(given, {}))(request);
      const stop = new AbortController();
      follow(page);
      jobs.set(jobId, { page, stop });
      const onProgress = (share: number) => sendTo(page, table.onProgress, { jobId, share });
      try {
        return await answering((given: Request) => operation(given, { signal: stop.signal, onProgress }))(
          request,
        );
      } finally {
        jobs.delete(jobId);
      }
    };

  handle(table.audio, working(films.extractAudio));
  handle(table.frame, working(films.extractFrame));
  handle(table.secondFrames, working(films.extractSecondFrames));
  handle(table.crop, working(films.cropRatio));
  handle(table.color, working(films.colorAdjust));
  handle(table.watermark, working(films.watermark));
  handle(table.upscale, working(films.upscale));
  handle(table.extractVoices, working(films.extractDialogueVoices));
  handle(table.whiteModelRef, working(films.whiteModelRef));
  handle(table.cancel, ({ jobId }) => {
    const job = jobs.get(jobId);
    job?.stop.abort();
    return { cancelled: !!job };
  });
}
