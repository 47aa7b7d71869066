/*
 * Makes a short film that starts from a picture and packs the two as a motion photo. The price is
 * checked first, then a motion prompt is settled and a video node is written with all that the
 * film needs, and that node is submitted. Once the film is there, picture and film are encoded and
 * the outputs saved on the node. Failures before that point end the call, while a failed packing
 * still counts as success, because the film exists by then.
 */
import { LIVE_MOTIONS, LIVE_RATIOS } from "../../../common/image-tools/live-motions";
import { closestVideoRatioFromSize } from "../../../common/models/image-size";
import type { LivePhoto, LivePhotoRequest } from "../../../common/records/media";
import { asText, at, failureOf, trimmedText } from "../../../common/values";
import type { ToolArgs, ToolResult } from "../../base/tools/record";
import type { ChatServices } from "../../chat";
import { LIVE_FILM } from "../agreed";
import { unlessAborted } from "../failures";
import { dearerThanPlanned } from "../generation/prices";
import { titled, withHand } from "../hand";
import { readPicture } from "../source";
import type { AgentContext } from "../types";

export interface LivePhotoToolOptions {
  chat: Pick<ChatServices, "optimizeLivePrompt">;
  /** Has a video node made, and answers when its film is there. */
  submitVideoNode(args: ToolArgs, context: AgentContext): Promise<ToolResult>;
  encodeLivePhoto(request: LivePhotoRequest): Promise<LivePhoto>;
}

/**
 * Limits only the creation of the node on the canvas, not the making of the film.
 */
const CREATE_MS = 20_000;

/**
 * An unknown or missing motion becomes the automatic one; testing own keys keeps prototype names
 * out.
 */
const motionOf = (motion: unknown) =>
  Object.hasOwn(LIVE_MOTIONS, String(motion))
    ? LIVE_MOTIONS[motion as keyof typeof LIVE_MOTIONS]
    : LIVE_MOTIONS.auto;

/** Lets a picture move a little: a film that begins with it, and the photo for the phone that plays it. */
export function createLivePhotoTool({ chat, submitVideoNode, encodeLivePhoto }: LivePhotoToolOptions) {
  return withHand("image_live_photo", "Live 实况失败", async (args, hand, context) => {
    const { node, imageUrl } = await readPicture(hand, args.node_id, context.mediaDir);
    const { resolution = "768P", target = "google" } = args;
    const settings = { ...LIVE_FILM, resolution };
    // Covers the film alone; what the prompt writer costs is known only after it has answered.
    const price = await context.generation.creditsForVideo(settings);
    const dearer = dearerThanPlanned(price, context.plannedCredits);
    if (dearer) return dearer;

    // The last look at the stop signal before a model may be called for the prompt.
    unlessAborted(context.signal);
    // Stays 0 when the user gave a prompt, when writing is turned off, or when the writer failed.
    let writing = 0;
    async function written(): Promise<string> {
      if (args.auto_optimize === false) return "";
      hand.tell("正在看图编写微动描述…");
      // What comes to life by itself needs no writer.
      const answer = await chat.optimizeLivePrompt({ image: imageUrl }).catch(() => undefined);
      writing = answer?.credits ?? 0;
      return trimmedText(answer?.prompt);
    }
    // The user's words come first, then the writer's, then the preset motion. The writer is called
    // only if there are no words from the user, so a given prompt costs nothing extra.
    const prompt = trimmedText(args.prompt) || (await written()) || motionOf(args.motion);

    const source = String(node.id);
    const title = titled(args.title, `${node.title || "图片"} · Live 实况`);
    // The measured media size is preferred over the size on the canvas, and 0 stands in when
    // neither is known.
    const { mediaWidth, mediaHeight, width = 0, height = 0 } = node;
    const made = await hand.call(
      "canvas_write_node",
      {
        kind: "video",
        title,
        prompt,
        ...settings,
        livePhoto: true,
        ratio: closestVideoRatioFromSize(mediaWidth ?? width, mediaHeight ?? height, LIVE_RATIOS),
        reference_node_ids: [source],
        derivedFrom: source,
      },
      { durable: true, timeoutMs: CREATE_MS },
    );
    // The id may come at the top of the answer or inside its data; a failed call or an empty id
    // both lead to the refusal below.
    const node_id = made.ok && (made.node_id || asText(made.data?.node_id));
    if (!node_id) return { ok: false, error: made.error || "创建 Live 实况节点失败" };

    // Only the id is passed on, so prompt, settings and reference must already be on the node.
    const film = await submitVideoNode({ node_id }, context);
    const mediaUrl = asText(at(film.data, "mediaUrl"));
    // Refused, stopped, or still being made: its own words say which.
    if (!film.ok || !mediaUrl) return { node_id, ...film };
    // An unknown film price stays unknown, since the writer's share alone would look like the
    // total. A film of 10 with 0.5 for the writer gives 10.5.
    const credits = film.credits === undefined ? undefined : film.credits + writing;
    const data = { node_id, source_node_id: source, mediaUrl, prompt, credits };
    // From here on the film is made, so an error in packing or in saving the result must not turn
    // the answer into a failure.
    try {
      hand.tell("正在打包成手机动态照片…");
      const { outputs } = await encodeLivePhoto({ still: imageUrl, video: mediaUrl, target, name: title });
      const live = {
        stillSrc: imageUrl,
        videoSrc: mediaUrl,
        prompt,
        target,
        outputs,
        at: Date.now(),
      };
      await hand.call("canvas_patch_node", { id: node_id, live });
      return { ok: true, node_id, credits, data: { ...data, liveOutputs: outputs } };
    } catch (error) {
      const { message } = failureOf(error);
      context.log(`[agent-live] 打包失败，节点上是微动视频：${message}`);
      // The answer stays ok and carries this note, so the caller learns that there is a film but
      // no motion photo.
      const note = `微动视频已完成，但没能打包成手机动态照片：${message}`;
      return { ok: true, node_id, credits, data: { ...data, note } };
    }
  });
}
