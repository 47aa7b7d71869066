/*
 * Lets agents order a panorama and open a picture's tool panel for the user. An order puts a
 * visible panorama card and a hidden source picture on the canvas, starts the generation without
 * waiting for it, and answers while the card is still generating. The picture's `derivedFor` holds
 * the card's id; the change hook, the retry button and its click handler find the picture through
 * it. What fails on the hidden picture is written onto the card, where the user can see it and try
 * again.
 */
import { panoramaPrompt } from "../../../common/image-tools/orders";
import type { Fields } from "../../../common/values";
import { cutTo } from "../../../common/values";
import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import { refuse, type ToolRest, type ToolResult } from "../core/operations";
import { setFields } from "../core/set-fields";
import type { CanvasNode, Step } from "../core/types";
import { handoffDerivedResult } from "../generation/derived";
import { AGENT_RUN } from "../generation/landing";

const BOX = { width: 420, height: 236 };
const text = (value: unknown) => String(value ?? "").trim();

/** Agents have panoramas made, and open the tools of a picture for the user. */
export function installPanoramaTools(canvas: Canvas) {
  const { state } = canvas;

  /** A hidden picture is generated for the panorama; if nothing comes of it, the panorama must say so. */
  async function generate(project: string, pictureId: string, panoramaId: string, step?: Step) {
    try {
      const picture = await canvas.workIn(project, () => canvas.nodeById(pictureId));
      // A picture with a `recoveryId` is fetched again instead of being submitted, so a retry does
      // not pay for it twice.
      if (picture && picture.recoveryId) await canvas.recoverFailedImageNode(picture);
      else if (picture) await canvas.submitGeneration(picture, { originProject: project, step });
    } catch (error) {
      console.error("[panorama]", error);
    } finally {
      canvas.endFollow(panoramaId);
      // The callers do not await `generate`, so a failed landing is caught here too; otherwise it
      // would end as an unhandled rejection.
      await canvas
        .landIn(project, "generation", () => {
          const panorama = canvas.nodeById(panoramaId);
          // A card that was deleted, or has left "generating" because its result arrived, must not
          // be turned into an error.
          if (panorama?.status !== "generating") return;
          const reason = canvas.nodeById(pictureId)?.error;
          setFields(panorama, { status: "error", error: reason || "这次没有提交生成，可以重试" });
        })
        .catch((error) => console.error("[panorama]", error));
    }
  }

  function create(args: Fields): ToolResult {
    // `node_id` wins; otherwise the first reference counts, whether one id or a list was given:
    // both "a" and ["a", "b"] give "a".
    const sourceId = text(args.node_id || [args.reference_node_ids].flat()[0]);
    const source = canvas.nodeById(sourceId);
    const scene = text(args.prompt);
    if (sourceId && !source?.src) return refuse(`找不到带图片内容的节点 ${sourceId}`);
    if (!source && !scene) return refuse("请描述全景里的场景，或指定一张参考图片");

    // Taken after the refusals, so a refused order leaves no step in the history, and before the
    // first node changes.
    const step = canvas.pushHistory();
    const place = source
      ? canvas.derivedPlacement(source, BOX.width, BOX.height)
      : canvas.autoPlacement("panorama", "", BOX);
    const fields: Partial<CanvasNode> = {
      status: "generating",
      panoramaCamera: { yaw: 0, pitch: 0, fov: 90 },
      derivedFrom: source?.id,
    };
    const waiting = canvas.nodeById(text(args.panorama_id));
    // A card that has its picture, is still generating or is no panorama is left alone, and a new
    // card is made.
    const isWaiting = waiting?.type === "panorama" && !waiting.src && waiting.status !== "generating";
    // Only the user orders one into a card that is there.
    if (isWaiting) canvas.beginRun(waiting, { ...fields, taskId: "" });
    const panorama = isWaiting
      ? waiting
      : (canvas.addNode("panorama", {
          ...BOX,
          x: place.x,
          y: place.y,
          title: cutTo(text(args.title), 80) || "全景图",
          ...fields,
          taskId: AGENT_RUN + Date.now().toString(36),
          within: true,
        }) as CanvasNode);
    const reference = source && { id: `ref-${source.id}`, name: source.title, src: source.src ?? "" };
    // Even when a waiting card is reused, a fresh picture is added for it. Its 420 by 210 matches
    // the 2:1 that is ordered.
    const picture = canvas.addNode("image", {
      title: "全景源图",
      prompt: panoramaPrompt(scene),
      x: place.x,
      y: place.y,
      width: 420,
      height: 210,
      modelId: text(args.modelId) || undefined,
      imageRatio: "2:1",
      imageTier: "2k",
      imageQuality: "low",
      references: reference ? [{ ...reference, kind: "image" }] : [],
      hidden: true,
      derivedFrom: source?.id,
      derivedKind: "panorama-reference",
      derivedFor: panorama.id,
      within: true,
    }) as CanvasNode;
    canvas.ensureGeneration(picture);
    canvas.followElsewhere(panorama.id);
    // The owner project is read now, since the user may show another one before the generation
    // ends.
    void generate(canvas.ownerProject(), picture.id, panorama.id, step);
    canvas.presentResult(panorama.id);
    return {
      ok: true,
      node_id: panorama.id,
      data: { node_id: panorama.id, source_node_id: picture.id, status: "generating" },
    };
  }

  // The picture is hidden, so its panorama offers the second try.
  const pictureFor = (panorama: CanvasNode) =>
    state.nodes.findLast((node) => node.derivedFor === panorama.id);
  // A panorama that was deleted meanwhile comes back with an undo; what was paid for it is there.
  canvas.hooks.changed.add(() => {
    // Both must hold: the card still waits, and its picture is ready with a source. Finished cards
    // are thus not handed their result again.
    const waiting = state.nodes.filter(({ type, status }) => type === "panorama" && status === "generating");
    const made = waiting.map(pictureFor).filter((picture) => picture?.src && picture.status === "ready");
    for (const picture of made) if (picture) handoffDerivedResult(canvas, picture);
    if (made.length > 0) canvas.renderAll();
  });
  canvas.hooks.errorActions.add((node) => {
    const picture = node.type === "panorama" && pictureFor(node);
    if (!picture) return undefined;
    return html`<button type="button" class="button small" data-retry-panorama>${picture.recoveryId ? "重新下载（不扣费）" : "重试"}</button>`;
  });
  canvas.controls.add({
    on: "click",
    attribute: "data-retry-panorama",
    stop: true,
    run({ node }) {
      const picture = node && pictureFor(node);
      if (!picture) return;
      // The status must be back at "generating" before the run starts, or `generate` would not
      // record a second failure on the card.
      setFields(node, { status: "generating", error: "" });
      canvas.followElsewhere(node.id);
      canvas.renderAll();
      void generate(state.projectName, picture.id, node.id);
    },
  });

  function openImageTool(args: Fields): ToolResult | ToolRest<unknown> {
    const id = text(args.node_id);
    const tool = text(args.tool);
    const node = canvas.nodeById(id);
    // The panel opens on the user's screen, so a request working in a project that is not shown is
    // refused.
    if (canvas.ownerProject() !== state.projectName) {
      return refuse("打开图片工具仅支持在当前显示的项目中使用");
    }
    if (!node?.src) return refuse(`找不到带图片内容的节点 ${id}`);
    // Those without a panel would set to work.
    if (!canvas.toolbarTools.get(tool)?.panel) {
      const known = canvas.toolbarTools.all().map((one) => `${one.id}（${one.label}）`);
      return refuse(`没有图片工具「${tool}」，可用：${known.join("、")}`);
    }
    const refusal = canvas.toolRefusal(node, tool);
    if (refusal) return refuse(refusal);
    if (canvas.handsOn()) return refuse("用户正在画布上操作，等用户停下再打开");
    return {
      async work() {
        // The node is looked up again, since it may have changed or gone between the checks and
        // this step.
        canvas.openImageTool(tool, canvas.nodeById(id), "agent");
      },
      land: () => ({ ok: true, node_id: id, data: { node_id: id, tool } }),
    };
  }

  canvas.operations.add(
    { name: "canvas_create_panorama", changes: true, run: create },
    { name: "canvas_open_image_tool", run: openImageTool },
  );
}
