/*
 * Takes requests for films and motion transfers, checks and prices them, and submits them as tasks
 * whose clips are drawn later. `generate` and `transferMotion` each build a `Film`, which `submit`
 * passes to the task queue together with its price. The queue keeps it on disk as JSON and gives
 * it back to the worker from `createFilmer`, so a `Film` can hold only what survives JSON. The
 * latest film and the newest submissions are also kept in memory for callers to read.
 */
import type { Accounts } from "./accounts";
import { remember } from "./audio";
import { drawClip } from "./drawing/clip";
import { type Call, Refusal, type Routes } from "./http";
import { newId, randomText } from "./ids";
import { type Model, modelOf } from "./models";
import { readReference, readReferences } from "./references";
import { lineIn } from "./sound/soundtrack";
import type { Store } from "./store";
import type { Tasks, Worker } from "./tasks";

const REMEMBERED = 200;
/** Whoever runs tests waits for every picture of a film. */
const SCALE = process.env.KELVO_PRACTICE_SMALL_FILMS === "1" ? 0.5 : 1;

/** What is kept of a request until its film is made. */
interface Film {
  prompt: string;
  seed: string;
  model: string;
  details: string;
  width: number;
  height: number;
  seconds: number;
  images: unknown[];
  video?: unknown;
}

/** What a submission carried; of its references, how many. */
export interface SubmittedFilm {
  prompt: string;
  seconds: number;
  images: number;
  videos: number;
  audios: number;
  /** All else that it said. */
  settings: Record<string, unknown>;
}

/** Its reference video is what came before it, and is not played again. */
const isContinuation = ({ prompt }: Film) => /\[连续续写\]|无缝向后延续/.test(prompt);

/**
 * References are read here and not at submission, so an error in one fails the task, which refunds
 * its bill, and not the HTTP request.
 */
export const createFilmer =
  (store: Store): Worker =>
  async (_task, film: Film) => {
    // A task that begins again after a restart gets a new name, and so does not write over a
    // half-made clip.
    const name = `${newId("video")}.mp4`;
    const line = lineIn(film.prompt, film.seconds);
    if (line) remember(store, line.text, line.speed);
    const request = {
      ...film,
      frameRate: 24,
      line,
      references: await readReferences(film.images),
      video: isContinuation(film) ? undefined : ((await readReference(film.video)) ?? undefined),
      frames: film.model === "h3-frames",
    };
    // The name is returned after drawing ends, so the task gets its `file` when the clip is
    // complete.
    await drawClip(request, store.file(name));
    return { file: name, durationSec: film.seconds };
  };

export function createVideos({ accounts, tasks }: { accounts: Accounts; tasks: Tasks }) {
  let lastFilm = "";
  const films: SubmittedFilm[] = [];

  function submit(call: Call, film: Film, credits: number) {
    const { seconds, model } = film;
    const price = { bucket: "videoSeconds", units: seconds, credits, model, kind: "video", seconds } as const;
    const task = tasks.submit(accounts.keyOf(call), { kind: "video", price, seconds, request: film });
    lastFilm = `${model} · ${film.details}`;
    const { prompt, ref_images, ref_videos, ref_audios, ...settings } = call.body;
    // `listOf` turns a missing or malformed list into an empty one, which counts as 0.
    const [videos, audios] = [ref_videos, ref_audios].map((list) => listOf(list).length);
    const submitted = { prompt: film.prompt, seconds, images: film.images.length, videos, audios, settings };
    // `push` returns the new length, so the 201st submission drops the oldest.
    if (films.push(submitted) > REMEMBERED) films.shift();
    const mirabo = { reserved_credits: credits, quote_reason: film.details, request_id: task.billId };
    return { json: { id: task.id, state: task.state, model: task.model, mirabo } };
  }

  function generate(call: Call) {
    // The result is not used, as `submit` asks for the key again. Asking first puts a refusal of
    // the key ahead of complaints about the body.
    accounts.keyOf(call);
    const { body } = call;
    const model = modelOf("video", body.model);
    if (!model) throw new Refusal(400, "model_not_found", `未知视频模型「${body.model}」`);
    const prompt = String(body.prompt ?? "").trim();
    const images = listOf(body.ref_images);
    const [video] = listOf(body.ref_videos);
    // This model may come without a prompt, which is then filled in below, but it needs both an
    // image and a video.
    const transfer = model.id === "minimax_h3_zm_titim";
    if (!prompt && !transfer) throw new Refusal(400, "invalid_request", "提示词不能为空");
    if (transfer && !(images.length > 0 && video))
      throw new Refusal(400, "invalid_request", "角色迁移需要参考图和一段参考视频");
    if (model.id === "h3-frames" && images.length === 0)
      throw new Refusal(400, "invalid_request", "首尾帧模型需要一张首帧图");
    const [least, most] = model.pricing.seconds_range!;
    const seconds = Number(body.seconds);
    // Put as a negation so that NaN is refused too: without `seconds` in the body both comparisons
    // are false.
    if (!(seconds >= least && seconds <= most))
      throw new Refusal(400, "invalid_seconds", `时长须在 ${least}–${most} 秒之间`);

    const tier = tierOf(model, body.resolution ?? body.resolution_tier);
    // With `||`, an empty `ratio` also falls back to the orientation, and anything but landscape
    // becomes 9:16.
    const ratio = String(body.ratio || (body.orientation === "landscape" ? "16:9" : "9:16"));
    const film = {
      prompt: prompt || "角色迁移",
      seed: String(body.seed ?? randomText(8)),
      model: model.id,
      details: [model.display_name, tier, ratio, `${seconds} 秒`].join(" · "),
      ...sizeOf(tier, ratio),
      seconds,
      images,
      video,
    };
    return submit(call, film, priceOf(model, tier, seconds));
  }

  function transferMotion(call: Call) {
    const { ref_image, ref_video, resolution, seed } = call.body;
    if (!ref_image || !ref_video) throw new Refusal(400, "invalid_request", "动作迁移需要一张图和一段视频");
    // Zero and anything that is not a number become 6; the rest is held between 1 and 30, so 45
    // gives 30 and -3 gives 1.
    const seconds = Math.min(30, Math.max(1, Number(call.body.seconds) || 6));
    const landscape = resolution === "landscape";
    const film = {
      prompt: "动作迁移",
      seed: String(seed ?? randomText(8)),
      model: "motion",
      details: `动作迁移 · ${seconds} 秒`,
      width: landscape ? 832 : 464,
      height: landscape ? 464 : 832,
      seconds,
      images: [ref_image],
      video: ref_video,
    };
    // Half a credit a second, rounded up: 6 s cost 3 and 7 s cost 4.
    return submit(call, film, Math.ceil(seconds * 0.5));
  }

  const routes: Routes = {
    "POST /v1/videos/generations": generate,
    "POST /v1/videos/motion": transferMotion,
  };
  // `lastFilm` is a function because the string is replaced at each submission; `films` hands out
  // the live array, not a copy.
  return { routes, lastFilm: () => lastFilm, films: () => films };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** A tier that the model does not have is made, and billed, at the usual one. */
function tierOf({ pricing }: Model, value: unknown): string {
  const tiers = Object.keys(pricing.credits_per_second!);
  const wanted = String(value ?? "").toUpperCase();
  // Case does not matter, as the wish is put in capitals above. A model without 768P falls back to
  // the first tier it lists.
  return tiers.find((tier) => tier === wanted) ?? tiers.find((tier) => tier === "768P") ?? tiers[0];
}

/** The client quotes by the same rule before it submits. */
function priceOf({ pricing }: Model, tier: string, seconds: number): number {
  // Rounded up first, then held within the model's limits: at 1.5 credits a second, 5 s make 7.5,
  // so 8, and a minimum of 10 would raise that to 10.
  const credits = Math.ceil(pricing.credits_per_second![tier] * seconds);
  return Math.min(pricing.credits_max!, Math.max(pricing.credits_min!, credits));
}

/** The tier counts the lines of the shorter side. */
function sizeOf(tier: string, ratio: string) {
  // A ratio not of the form `16:9` is taken as 9:16. At full scale, 768P in 16:9 has a short side
  // of 768 and a long one of 1365.3, which `even` rounds to 1368, the nearest multiple of 8.
  const [, wide, high] = ratio.match(/^(\d+):(\d+)$/)?.map(Number) ?? [0, 9, 16];
  const short = Number.parseInt(tier, 10) * SCALE;
  const even = (side: number) => Math.round(side / 8) * 8;
  const long = even((short * Math.max(wide, high)) / Math.min(wide, high));
  return wide >= high ? { width: long, height: even(short) } : { width: even(short), height: long };
}
