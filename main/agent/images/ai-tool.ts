/*
 * Turns one picture into an edited copy on a node of its own. A call checks the tool's name, reads
 * the source picture, then plans the request and its price; a price above the planned one ends it
 * there. Only then is the result node reserved, so a refusal up to that point leaves the canvas as
 * it was. The purchase helper runs the request and builds the answer from the delivered files, and
 * a failure is written on the reserved node. The same order object feeds both the node and the
 * purchase, so the two agree on prompt, model and origin.
 */
import type { MiraboImageRequest } from "../../../common/gateway";
import { AI_TOOL_TITLES } from "../../../common/image-tools/edit-texts";
import type { NodeView } from "../../../common/records/node-view";
import { trimmedText } from "../../../common/values";
import type { ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import { editModel } from "../agreed";
import { unlessStopped } from "../failures";
import { withAdvice } from "../generation/busy";
import { createPictureSender } from "../generation/picture-request";
import { dearerThanPlanned } from "../generation/prices";
import { createPurchases, type PurchaseOptions } from "../generation/purchase";
import { titled, withHand } from "../hand";
import { readPicture } from "../source";
import type { BuiltInArgs } from "../tools/declared";
import { buildAiToolPrompt, is4K } from "./edit-prompts";
import { isRatio, ratioOfNode, sizeFor } from "./shape";

const ATTEMPTS = 3;

/** What is asked of the gateway for an edit, and the shape that the result will have. */
function planEdit(args: BuiltInArgs<"image_ai_tool">, node: NodeView, imageUrl: string, model: string) {
  const { tool } = args;
  // Asking for 4K counts only when enlarging; on other tools the resolution is ignored and the
  // quality stays medium.
  const isFine = tool === "super-resolution" && is4K(args.resolution);
  // Becomes false or empty for other tools and for a ratio that does not parse, so the next line
  // falls back to the node's own shape. Outpainting a 1920x1080 picture to "3:2" asks for
  // 1536x1024.
  const wanted = tool === "outpaint" && isRatio(trimmedText(args.ratio)) && trimmedText(args.ratio);
  const ratio = tool === "six-view" ? "16:9" : wanted || ratioOfNode(node);
  // A picture that is to become finer must not come back smaller.
  const tier = tool === "super-resolution" ? (isFine ? "4K" : "2k") : undefined;
  // The background key is absent, not undefined, unless the background is being removed.
  const request: MiraboImageRequest = {
    prompt: buildAiToolPrompt(tool, args, node),
    refImages: [imageUrl],
    size: sizeFor(ratio, tier),
    quality: isFine ? "high" : "medium",
    n: 1,
    model,
    ...(tool === "remove-bg" && { background: "transparent" }),
  };
  return { request, ratio, tier };
}

export interface AiToolOptions extends PurchaseOptions {
  gateway: Pick<Gateway, "generateImage">;
}

/** Makes another version of a picture, on a node of its own beside it; the original stays as it is. */
export function createAiTool({ gateway, paidPictures, wait }: AiToolOptions) {
  const send = createPictureSender(gateway, wait);
  const buy = createPurchases({ paidPictures, wait });

  return withHand("image_ai_tool", "AI 图片处理失败", async (args, hand, context) => {
    const { tool } = args;
    // Checks own keys only, so a name such as "toString" is refused instead of being found on the
    // prototype.
    if (!Object.hasOwn(AI_TOOL_TITLES, tool)) return { ok: false, error: `未知 AI 图片工具：${tool}` };
    const name = AI_TOOL_TITLES[tool as keyof typeof AI_TOOL_TITLES];
    const { workspace, signal, generation, plannedCredits, mediaDir } = context;
    const { node, imageUrl } = await readPicture(hand, args.node_id, mediaDir);
    const model = editModel(args, context);
    const { request, ratio, tier } = planEdit(args, node, imageUrl, model);
    const price = await generation.creditsForImage({ model, refCount: 1, count: 1 });
    // With a plan of 1 credit and a price of 2, the call returns here, before anything is reserved
    // or sent.
    const dearer = dearerThanPlanned(price, plannedCredits);
    if (dearer) return dearer;

    const title = titled(args.title, `${node.title || "图片"} · ${name}`);
    const source = String(node.id);
    // Connected, since "@图1" must mean the same picture when the user has the node made again.
    const order = {
      title,
      ratio,
      modelId: model,
      prompt: request.prompt,
      reference_node_ids: [source],
      derivedFrom: source,
      derivedKind: tool,
      estimate: price,
    };
    // The estimate goes to the purchase but is kept off the node; the remaining fields are what
    // the node stores.
    const { estimate, ...fields } = order;
    const { quality, background } = request;
    const reserved = { kind: "image", ...fields, tier, quality, background, status: "generating" };
    const nodeId = await hand.reserve(reserved, "在画布创建结果图片节点失败");

    async function make(): Promise<ToolResult> {
      const result = await buy({
        order,
        workspace,
        canvas: context.canvas,
        runId: context.runId,
        nodeId,
        async request(ticket) {
          hand.tell(`正在执行「${name}」…`);
          const sent = await send(
            { ...request, ticket, signal },
            { ...context, attempts: ATTEMPTS },
            (_, message) => hand.tell(message),
          );
          // The gateway may hand back more files than the one asked for; the answer below takes
          // exactly one.
          return { ...sent, files: sent.files.slice(0, 1) };
        },
        // The node id comes from the purchase, not from the reservation: if the reserved node was
        // deleted or filled meanwhile, the picture lands on another node.
        answer({ files: [{ mediaUrl }], credits }, [node_id]) {
          // The charge that was reported wins, even when it is 0; the estimate stands in only when
          // none was given.
          const paid = credits ?? price ?? undefined;
          const facts = { tool, title, mediaUrl, model, ratio, credits: paid };
          return { ok: true, node_id, credits: paid, data: { node_id, source_node_id: source, ...facts } };
        },
      });
      // A purchase still under way is no failure, so its node must not be marked with an error.
      if (result.ok || result.code === "UNDER_WAY") return result;
      await hand.call("canvas_patch_node", { id: nodeId, status: "error", error: result.error });
      return withAdvice({ ...result, node_id: nodeId });
    }
    // The work has already begun when the stop signal is brought in, since make() is called to get
    // its promise.
    return unlessStopped(make(), signal, "图片");
  });
}
