/*
 * Reads nodes in three ways: one reports what is already stored, and two ask a model and store its
 * answer. The paid ways share a wrapper that handles a stop, and both follow the same order: read
 * the picture, check the signal, ask, patch the node. The first way then finds those results
 * without asking a model, so the field names written by one side must match those read by the
 * other.
 */
import { asNumber, isRecord, trimmedText } from "../../../common/values";
import type { ToolResult } from "../../base/tools/record";
import type { ChatServices } from "../../chat";
import { unlessAborted, unlessStopped } from "../failures";
import { type Hand, titled, withHand } from "../hand";
import { type ExtractFrame, readPicture } from "../source";
import type { BuiltInArgs } from "../tools/declared";
import type { AgentContext } from "../types";

export interface LookingOptions {
  chat: Pick<ChatServices, "reverseImagePrompt" | "scanImageLayers">;
  /**
   * Used for the reversed prompt only; scanning layers does not take it and so refuses films.
   */
  extractFrame: ExtractFrame;
}

/** Reading pictures. What a model has seen stays with the node, so that nobody has to pay for it twice. */
export function createLooking({ chat, extractFrame }: LookingOptions) {
  const inspect = withHand("image_inspect", "读取节点失败", async ({ node_id }, hand) => {
    // Reads the bare node and not its picture, so this also works for films and for nodes that
    // have no picture yet.
    const node = await hand.read(node_id);
    const { id, type, title = "", status, layerScanCache, camera } = node;
    // Each field is brought to a fixed form, so the caller gets an empty text or list where the
    // node has nothing. The prompt of an imported node is left out, as it is not reported as the
    // node's own.
    const data = {
      id,
      type,
      title,
      status,
      ownPrompt: node.imported ? "" : trimmedText(node.prompt),
      reversedPrompt: trimmedText(node.reversedPrompt),
      layers: Array.isArray(layerScanCache) ? layerScanCache : [],
      width: asNumber(node.mediaWidth ?? node.width),
      height: asNumber(node.mediaHeight ?? node.height),
      durationSec: asNumber(node.durationSec),
      modelId: trimmedText(node.modelId),
      livePhoto: Boolean(node.livePhoto),
      url: trimmedText(node.url),
      src: trimmedText(node.resolvedMediaUrl) || trimmedText(node.src),
      platform: trimmedText(node.platform),
      author: trimmedText(node.author),
      camera: isRecord(camera) ? camera : null,
    };
    // A picture that came with the document itself is no text for a model.
    return { ok: true, data: { ...data, src: data.src.startsWith("data:") ? "" : data.src } };
  });

  // The tool's name also fixes the type of the arguments, so each look is checked against its own
  // declaration.
  const paidLook = <Name extends string>(
    tool: Name,
    usual: string,
    look: (args: BuiltInArgs<Name>, hand: Hand, context: AgentContext) => Promise<ToolResult>,
  ) =>
    withHand(tool, usual, (args, hand, context) =>
      unlessStopped(look(args, hand, context), context.signal, "识别", "记在节点上"),
    );

  const reversePrompt = paidLook(
    "image_reverse_prompt",
    "反推提示词失败",
    async (args, hand, { mediaDir, signal }) => {
      // Passing the frame extractor is what lets a film through; fromVideo then tells the caller
      // that only one frame was seen.
      const { node, imageUrl, fromVideo } = await readPicture(hand, args.node_id, mediaDir, extractFrame);
      // Reading may take a while, above all for a film, so a stop is honoured here before the
      // model is asked.
      unlessAborted(signal);
      hand.tell("正在反推提示词…");
      const answer = await chat.reverseImagePrompt({ image: imageUrl, model: trimmedText(args.model) });
      const { credits, model } = answer;
      const prompt = trimmedText(answer.prompt);
      // An empty answer is refused before the patch, so it cannot overwrite an earlier prompt on
      // the node.
      if (!prompt) return { ok: false, error: "模型未返回反推提示词" };
      const id = String(node.id);
      // seen_src names the source as it was when the reading began, since the node may show
      // something else by the time the answer arrives.
      await hand.call("canvas_patch_node", { id, seen_src: node.src, reversedPrompt: prompt });

      const written =
        args.save_text_node === true &&
        (await hand.call("canvas_write_node", {
          kind: "text",
          title: titled("", `${node.title || "素材"} · 反推提示词`),
          content: prompt,
          derivedFrom: id,
        }));
      // If the text node could not be written, the reading still succeeds: the key is left out of
      // the data and the outer id falls back to the picture's.
      const text_node_id = written && written.ok && written.node_id;
      // An unknown price counts as 0 in the outer credits but stays as it came in the data.
      return {
        ok: true,
        node_id: text_node_id || id,
        credits: credits ?? 0,
        data: {
          node_id: id,
          ...(text_node_id && { text_node_id }),
          prompt,
          fromVideoFrame: fromVideo,
          model,
          credits,
        },
      };
    },
  );

  const scanLayers = paidLook(
    "image_scan_layers",
    "扫描图层失败",
    async (args, hand, { mediaDir, signal }) => {
      const { node, imageUrl } = await readPicture(hand, args.node_id, mediaDir);
      unlessAborted(signal);
      hand.tell("正在识别图层…");
      const { layers, credits, model } = await chat.scanImageLayers({
        image: imageUrl,
        model: trimmedText(args.model),
      });
      const id = String(node.id);
      // An empty list is stored too, so it replaces the layers of an earlier scan.
      await hand.call("canvas_patch_node", { id, seen_src: node.src, layerScanCache: layers });
      return {
        ok: true,
        node_id: id,
        credits: credits ?? 0,
        data: { node_id: id, count: layers.length, layers, model, credits },
      };
    },
  );

  return { inspect, reversePrompt, scanLayers };
}
