import type { MiraboImageFile, MiraboImageRequest, MiraboImageResult } from "../../../common/gateway";
import type { Canvas } from "../core/canvas";
import type { MediaSize } from "../core/media-size";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import type { Pause } from "./backoff";
import { buyPicture, paidPicture, pictureLanded } from "./buy-picture";
import { handoffDerivedResult } from "./derived";
import { playGenerationDoneSound } from "./done-sound";
import { showResult } from "./landing";
import { noteSent } from "./made-from";
import { startProgressTicker } from "./progress";
import { PROJECT_GONE, type Run } from "./runs";

/** The request as the node stands now, so that edits made while it waited count. */
export const imageRequest = (node: CanvasNode, canvas: Canvas): MiraboImageRequest => ({
  prompt: canvas.generationPromptFor(node),
  model: node.modelId,
  size: node.imageSize,
  quality: node.imageQuality || "high",
  background: node.imageBackground || "auto",
  n: node.count || 1,
  layerDecomposition: Boolean(node.layerDecomposition),
  refImages: canvas.referenceImagesFor(node).map((reference) => reference.src),
});

/** The ticket of the picture that the node waits for. Every submission gives it a new `taskId`. */
export const ticketOf = ({ id, taskId, recoveryId }: CanvasNode) => recoveryId || `${id}:${taskId}`;

/** Makes the node's picture; with the ticket of one that is bought already, it only brings that. */
export async function runImageGeneration(canvas: Canvas, run: Run, bought = ""): Promise<void> {
  const progress = run.node()?.recoveryId ? 72 : 6;
  // On disk before it is paid for: after a crash the node must not look as if nothing had been sent.
  await run.land("generating", (node) => setFields(node, { status: "generating", progress }));
  const ticket = bought || `${run.nodeId}:${run.id}`;
  const stopTicker = startProgressTicker(run, { from: progress });
  try {
    const reply = await (bought ? paidPicture(canvas, ticket) : submitImageWithRetry(canvas, run, ticket));
    if (reply && run.isCurrent()) await landImages(canvas, run, reply, ticket);
  } finally {
    stopTicker();
  }
}

function submitImageWithRetry(
  canvas: Canvas,
  run: Run,
  ticket: string,
): Promise<MiraboImageResult | undefined> {
  return buyPicture(
    canvas,
    ticket,
    async () => {
      const request = await run.read((node, present) => {
        noteSent(present, node);
        node.sentPrompt = node.prompt;
        return imageRequest(node, present);
      });
      if (!request) throw PROJECT_GONE;
      return request;
    },
    {
      isCancelled: () => !run.isCurrent(),
      waitSlice: run.wait,
      onWait: (pause) => showPause(canvas, run, pause),
      onResume: () =>
        run.show({ status: "generating", progress: Math.max(6, run.node()?.progress ?? 0), error: "" }),
    },
  );
}

function showPause(canvas: Canvas, run: Run, { kind, count, max }: Pause) {
  if (!run.node()) return;
  if (kind === "rate") {
    run.show({ status: "queued", progress: 1, error: "" });
    if (count === 1) canvas.toast("生图并发或速率受限，正在自动排队等待重试…", "clock");
    return;
  }
  run.show({ status: "generating", progress: 6, error: "" });
  canvas.toast(`生图出现网络/服务波动，正在第 ${count}/${max} 次自动重试…`, "clock");
}

async function landImages(
  canvas: Canvas,
  run: Run,
  { files, model, credits }: MiraboImageResult,
  ticket: string,
) {
  const [picture, ...layers] = files;
  // The node is looked up after this wait, or an undo in between would lose the paid picture.
  const isTransparent = run.node()?.expectTransparent
    ? await canvas.imageHasAlpha(picture.mediaUrl).catch(() => false)
    : undefined;
  const sizes = layers.length > 0 ? await sizesOf(canvas, files) : undefined;
  const put = (node: CanvasNode) => {
    node.recoveryId = "";
    canvas.landResult(node, () => place(node));
    playGenerationDoneSound("image");
    return { isLayered: isTakenApart(node, layers) };
  };
  const place = (node: CanvasNode) => {
    showResult(canvas, node, { src: picture.mediaUrl, mediaKind: "image", title: picture.name, credits });
    if (isTransparent !== undefined)
      setFields(node, { transparent: isTransparent, expectTransparent: false });
    handoffDerivedResult(canvas, node);
    if (sizes) addLayers(canvas, node, picture, layers, sizes);
  };
  const landed = await run.land("generation", put, () => pictureLanded(canvas, ticket));
  if (!landed) return;
  if (isTransparent === false) {
    canvas.toast("上游没有返回透明背景，结果已按普通图片落盘；换一个模型或重试一次", "alert");
  }
  const more = landed.value.isLayered ? ` · 拆出 ${files.length} 个图层` : ` · 共 ${files.length} 张`;
  const name = canvas.modelListFor("image").find(({ id }) => id === model)?.displayName ?? model;
  canvas.toast(`已生成 ${name}${layers.length > 0 ? more : ""}`);
}

const isTakenApart = (node: CanvasNode, layers: MiraboImageFile[]) =>
  Boolean(node.layerDecomposition) || layers.some((layer) => layer.layerName);

type Sizes = Map<MiraboImageFile, MediaSize | null | undefined>;

const sizesOf = async (canvas: Canvas, files: MiraboImageFile[]): Promise<Sizes> =>
  new Map(
    await Promise.all(
      files.map(async (file) => [file, await canvas.probeMediaSize(file.mediaUrl, false)] as const),
    ),
  );

/** Every further layer becomes a picture of its own beside the node, the lowest first. */
function addLayers(
  canvas: Canvas,
  node: CanvasNode,
  own: MiraboImageFile,
  layers: MiraboImageFile[],
  sizes: Sizes,
) {
  /** The next one stands clear of what this one really takes. */
  const shape = (card: CanvasNode, file: MiraboImageFile): CanvasNode => {
    const { width = 0, height = 0 } = sizes.get(file) ?? {};
    canvas.setMediaNodeDisplaySize(card, width, height);
    return card;
  };
  shape(node, own);
  const depth = new Map(layers.map((layer, place) => [layer, layer.zIndex ?? place]));
  const sorted = [...layers].sort((a, b) => (depth.get(a) ?? 0) - (depth.get(b) ?? 0));
  const add = (layer: MiraboImageFile) => {
    const box = shape({ width: node.width, height: node.height } as CanvasNode, layer);
    canvas.addNode("image", {
      within: true,
      ...box,
      ...canvas.derivedPlacement(node, box.width, box.height),
      title: layer.layerName || layer.name,
      src: layer.mediaUrl,
      status: "ready",
      mediaKind: "image",
      derivedFrom: node.derivedFrom || node.id,
      derivedKind: "layer",
      layerIndex: layer.zIndex,
    });
  };
  // They are paid for, and replace nothing.
  canvas.inStep(undefined, () => sorted.forEach(add));
  if (isTakenApart(node, layers)) node.title = own.layerName || own.name;
}
