/*
 * Draws new pictures from a node's picture, either by a local edit or by looking into a panorama,
 * and registers both as canvas operations. Each run checks its node first and answers a refusal at
 * once; otherwise it returns `work`, which draws, and `land`, which takes the drawing and puts it
 * beside the source. Between the two only a snapshot of the source is relied on, since the canvas
 * may change meanwhile. Setting a panorama's camera draws nothing and is finished within the run.
 */
import { clamp, cutTo, type Fields } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { clonePlain } from "../core/clone";
import { refuse, type ToolRest, type ToolResult } from "../core/operations";
import type { Drawn } from "../core/pixels";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { fileNameOf } from "../generation/landing";
import { renderImageLocalEditPng } from "../image-tools/local/local-edits";
import {
  AGENT_CAMERA,
  type PanoramaCamera,
  panoramaAngles,
  panoramaCameraOf,
} from "../image-tools/panorama/camera";
import { renderPanoramaCaptureOffscreen } from "../image-tools/panorama/captures";

const radians = (degrees: number) => (degrees * Math.PI) / 180;
/**
 * Zero counts as given: a yaw of 0 turns the camera to 0, while an empty string leaves it as it
 * was.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== "";

/** The camera with the agent's wishes, which come in degrees. */
function aimedCamera(camera: PanoramaCamera, { yaw, pitch, fov }: Fields): PanoramaCamera {
  // Yaw and pitch are kept in radians, fov in degrees. A pitch of 120 is cut to 85 and stored as
  // about 1.48; a fov of 200 becomes 110, and one that is no number becomes 75.
  return {
    yaw: isGiven(yaw) ? radians(Number(yaw) || 0) : camera.yaw,
    pitch: isGiven(pitch) ? radians(clamp(Number(pitch) || 0, -85, 85)) : camera.pitch,
    fov: isGiven(fov) ? clamp(Number.isFinite(Number(fov)) ? Number(fov) : 75, 30, 110) : camera.fov,
  };
}

/** Edits and views that make a new picture beside the one they come from. */
export function installImageTools(canvas: Canvas) {
  const isShown = () => canvas.ownerProject() === canvas.state.projectName;

  /** The source may be gone by now; its place and name are not. */
  function landBeside(source: CanvasNode, drawn: Drawn, width: number, fields: Partial<CanvasNode>) {
    canvas.pushHistory();
    const made = { ...fields, agentFile: fileNameOf(drawn.src) };
    // The live node comes first, so that a source moved during the work gets its result at its
    // present place.
    const node = canvas.addDrawingBeside(canvas.nodeById(source.id) ?? source, drawn, made, width);
    canvas.presentResult(node.id);
    return node.id;
  }

  function snapshot(node: CanvasNode): CanvasNode {
    const copy = clonePlain(node);
    // An empty title or a width of 0 takes the default too, not only a missing one.
    return { ...copy, title: node.title || "图片", width: node.width || 280, height: node.height || 280 };
  }

  function edit(args: Fields): ToolResult | ToolRest<Awaited<ReturnType<typeof renderImageLocalEditPng>>> {
    const id = String(args.node_id ?? "");
    const node = canvas.nodeById(id);
    if (!node?.src) {
      if (isShown()) return refuse(`找不到带图片内容的节点 ${id}`);
      return refuse(node ? "节点还没有图片内容" : `找不到节点 ${id}`);
    }
    const source = snapshot(node);
    const action = String(args.action ?? "local").trim();
    return {
      work: () => renderImageLocalEditPng(canvas, { title: source.title, src: source.src ?? "" }, args),
      land(drawn) {
        const { src, width, height } = drawn;
        const title = cutTo(drawn.title, 80);
        const made = landBeside(source, drawn, source.width, { title, derivedKind: action });
        return { ok: true, node_id: made, data: { node_id: made, src, action, width, height } };
      },
    };
  }

  function panorama(args: Fields): ToolResult | ToolRest<Drawn & { count: number }> {
    const id = String(args.node_id ?? "");
    const node = canvas.nodeById(id);
    const action = String(args.action ?? "").trim();
    const shown = isShown();
    // On the shown canvas only panorama nodes pass; elsewhere another type may be captured, but
    // its camera cannot be set.
    if (!node || (node.type !== "panorama" && (shown || action === "set_camera"))) {
      return refuse(shown ? `找不到全景节点 ${id}` : `找不到节点 ${id}`);
    }
    const stored = shown ? panoramaCameraOf(node) : (node.camera ?? AGENT_CAMERA);
    const camera = aimedCamera(stored, args);
    if (action === "set_camera") {
      // The viewer takes its camera from the node at every drawing.
      setFields(node, { camera, panoramaCamera: { ...camera } });
      return { ok: true, node_id: node.id, data: { node_id: node.id, camera: { ...camera } } };
    }
    // Checked only now, because a camera can be set before there is a picture.
    if (!node.src) return refuse(shown ? "该全景节点还没有生成全景图片，无法截图" : "节点还没有图片内容");

    const count = action === "capture4" ? 4 : action === "capture12" ? 12 : 1;
    // Grids take their angles from the count alone, so the yaw, pitch and fov asked for affect
    // only a single capture.
    const cameras = count === 1 ? [camera] : panoramaAngles(count);
    const source = snapshot(node);
    return {
      work: () => renderPanoramaCaptureOffscreen(canvas, source.src ?? "", cameras),
      land(drawn) {
        // Goes by what was really drawn, not by what was ordered.
        const isGrid = drawn.count > 1;
        const made = landBeside(source, drawn, isGrid ? 420 : 320, {
          title: `${source.title} ${isGrid ? `${drawn.count} 视角宫格` : "视角"}`,
          derivedKind: isGrid ? "panorama-grid" : "panorama-capture",
        });
        return { ok: true, node_id: made, data: { node_id: made, src: drawn.src, count: drawn.count } };
      },
    };
  }

  canvas.operations.add(
    { name: "image_local_edit", changes: true, run: edit },
    { name: "canvas_panorama_op", changes: true, run: panorama },
  );
}
