import type { MiraboImageRequest, MiraboImageResult } from "../../../common/gateway";
import { failureOf } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { type BackoffOptions, runWithImageBackoff } from "./backoff";
import { isCutOff, RECONNECT_MS } from "./failures";

/*
 * The page's one way to buy a picture. The buyer names each purchase with a new ticket and saves that with its project
 * first. The program keeps what is paid for under the ticket until `pictureLanded`; whoever finds a ticket after a
 * reload asks `paidPicture`, which never sends anything.
 */

function withPicture(reply: MiraboImageResult): MiraboImageResult {
  if (reply?.files?.[0]?.mediaUrl) return reply;
  throw { message: "服务端没有返回图片文件", code: "EMPTY_RESULT", noRetrySameRequest: true };
}

export const NEVER_ANSWERED = "上次出图中断";

/** The answer to a question about a purchase, also when the way to the program breaks off meanwhile. */
async function answerTo(canvas: Canvas, ticket: string, question: Promise<MiraboImageResult>) {
  try {
    return withPicture(await question);
  } catch (error) {
    if (!isCutOff(error)) throw error;
    await new Promise((resolve) => setTimeout(resolve, RECONNECT_MS));
    return paidPicture(canvas, ticket);
  }
}

/** Waits out a busy gateway, and repeats only what it surely did not take. Nothing when cancelled in between. */
export const buyPicture = (
  canvas: Canvas,
  ticket: string,
  request: () => MiraboImageRequest | Promise<MiraboImageRequest>,
  options?: BackoffOptions,
): Promise<MiraboImageResult | undefined> =>
  runWithImageBackoff(async () => {
    const question = canvas.bridge!.mirabo.image({ ...(await request()), ticket });
    return answerTo(canvas, ticket, question).catch((error) => {
      throw wasNeverAnswered(error) ? { ...failureOf(error), message: NEVER_ANSWERED } : error;
    });
  }, options);

/** Waits for a purchase that is under way, or fetches one that is paid for. A failure's `recoveryId` is a ticket too. */
export const paidPicture = (canvas: Canvas, ticket: string): Promise<MiraboImageResult> =>
  answerTo(canvas, ticket, canvas.bridge!.mirabo.recoverImage(ticket));

/** `paidPicture` failed because the program knows no answer: it ended before one came. */
export function wasNeverAnswered(error: unknown): boolean {
  const { code, status } = failureOf(error);
  return code === "RECOVERY_EXPIRED" && !status;
}

/** For when the picture is on disk in its project. Should this not arrive, the program only keeps a note too long. */
export const pictureLanded = (canvas: Canvas, ticket: string) =>
  void canvas.bridge?.mirabo.imagesLanded(ticket).catch(() => undefined);
