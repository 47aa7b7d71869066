/*
 * Stores the editor's timeline in the project's cut, has the desktop bridge encode it and puts the
 * film on the canvas as a video node. The timeline is stored before encoding starts, and the
 * project is entered again through landIn once the film is there. The cut's outputNodeId ties
 * successive exports together: while it names a video node, that node takes the new film. Progress
 * and the outcome go back through the send function the caller passed in.
 */
import { ratioOf } from "../../../common/quickcut/clips";
import type { Timeline, ToEditor } from "../../../common/quickcut/messages";
import { clipsOf, normalizeQuickCutTracks } from "../../../common/quickcut/timeline";
import { asNumber, failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import type { Canvas } from "../core/canvas";
import { revealMedium } from "../generation/landing";
import { nameNodes } from "./pool";

export type Send = <Type extends keyof ToEditor>(type: Type, payload: ToEditor[Type]) => void;

const GAP = 60;

export function storeTimeline(canvas: Canvas, { tracks, duration, ratio }: Partial<Timeline>): void {
  const cut = canvas.ensureQuickCutState();
  // The page does not know the nodes, of which one may have another take by now.
  const known = new Map(clipsOf(cut).map(({ id, nodeId }) => [id, nodeId]));
  // The map above has to be filled first, since this replaces the clips it reads.
  cut.tracks = normalizeQuickCutTracks(tracks);
  // A node id that comes with the clip wins; the remembered one only fills a gap.
  for (const clip of clipsOf(cut)) clip.nodeId ??= known.get(clip.id);
  nameNodes(canvas, cut);
  cut.quickcutDuration = asNumber(duration);
  cut.exportRatio = ratioOf(ratio);
  canvas.scheduleProjectSave("edit");
}

/** One node shows the cut's latest film. */
function deliverEditorOutput(canvas: Canvas, { tracks }: Timeline, src: string, durationSec: number): void {
  const cut = canvas.ensureQuickCutState();
  // Clips and nodes are matched by equal src, so a clip whose source no node shows adds nothing,
  // and two clips of one source name its node twice.
  const joinedFrom = clipsOf({ tracks: normalizeQuickCutTracks(tracks) }).flatMap(
    (clip) => canvas.state.nodes.find((node) => node.src && node.src === clip.src)?.id ?? [],
  );
  const film = { title: `${cut.title} · 成片`, status: "ready", src, durationSec, joinedFrom } as const;
  const known = canvas.nodeById(cut.outputNodeId);
  canvas.pushHistory();
  if (known?.type === "video") {
    // The replaced film goes in front, which keeps the versions newest first: after exports A, B
    // and C the node shows C and holds B, A.
    const replaced = { src: known.src ?? "", durationSec: known.durationSec ?? 0, at: Date.now() };
    canvas.putMedium(known, { ...film, versions: [replaced, ...(known.versions ?? [])] });
    revealMedium(known);
    return;
  }
  const others = canvas.state.nodes.filter(canvas.isContent);
  // Right of everything, level with the topmost node: nodes at x 0 and 400, widths 300 and 200,
  // give 600 + 60 = 660. On an empty canvas this is false, and spreading it passes no position.
  const place = others.length > 0 && {
    x: Math.round(
      Math.max(...others.map(({ x, width }) => x + (width || canvas.kinds.get("video").width))) + GAP,
    ),
    y: Math.round(Math.min(...others.map(({ y }) => y))),
  };
  const node = canvas.addNode("video", {
    ...film,
    ...place,
    mediaKind: "video",
    versions: [],
    within: true,
  })!;
  cut.outputNodeId = node.id;
  canvas.state.selected = new Set();
  if (canvas.ownerProject() === canvas.state.projectName) canvas.revealNode(node);
}

/** An export outlives its editor and lands in its own project; its reports go to the editor that asked. */
export function createExports(canvas: Canvas) {
  /** The projects whose film is being made. */
  const running = new Set<string>();

  async function run(project: string, timeline: Timeline, send: Send): Promise<string> {
    const quickcut = canvas.bridge?.quickcut;
    if (!quickcut) throw new Error("导出需要在桌面端使用");
    const jobId = crypto.randomUUID();
    // Exports of several projects may run at once, so reports are told apart by job id.
    const stopListening = quickcut.onProgress(({ percent, seconds, total, ...told }) => {
      if (told.jobId !== jobId) return;
      const note = `正在编码 ${Math.round(percent)}% · ${seconds.toFixed(1)}s / ${total.toFixed(1)}s`;
      send("quickcut:export-progress", { percent, note });
    });
    const { mediaUrl, seconds, encoder, bytes } = await dataOf(
      quickcut.export({ timeline, jobId }),
      "导出失败",
    ).finally(stopListening);
    const hasLanded = await canvas.landIn(project, "generation", () => {
      deliverEditorOutput(canvas, timeline, mediaUrl, seconds);
      return true;
    });
    if (!hasLanded) throw new Error("项目已被删除，成片没有放上画布");
    canvas.toast(`导出完成 · ${encoder}`);
    return `成片已加入画布 · ${encoder} · ${(bytes / 1_048_576).toFixed(1)}MB`;
  }

  return async function exportQuickCut(project: string, timeline: Timeline | undefined, send: Send) {
    const end = (ok: boolean, note: string) => send("quickcut:export-done", { ok, note });
    if (!Array.isArray(timeline?.tracks)) return end(false, "时间线数据无效");
    // Nothing is awaited between this check and the add below, so two calls for one project cannot
    // both pass. A refused call leaves the stored cut untouched.
    if (running.has(project)) return end(false, "已经有一个导出在跑了");
    storeTimeline(canvas, timeline);
    running.add(project);
    try {
      end(true, await run(project, timeline, send));
    } catch (error) {
      const note = failureOf(error).message || "导出失败";
      end(false, note);
      canvas.toast(note, "alert");
    } finally {
      // Needed after a failure too, or the project would refuse every later export.
      running.delete(project);
    }
  };
}
