import { replicateTimeLabel } from "../../../../common/models/duration-control";
import type { StitchClip } from "../../../../common/records/stitch";
import { dataOf } from "../../../answer";
import type { Canvas } from "../../core/canvas";
import { showResult } from "../../generation/landing";
import { groupWorkOf, holdGroup } from "../group-work";
import { videoToolsOf } from "../plan/source";
import { isShotReady } from "../shot-runs";
import { startStitchProgress } from "../stitch-progress";
import { layMaster } from "./layout";
import {
  audioStrategyOf,
  numberOf,
  plevikMasterOf,
  plevikShots,
  type Segment,
  type Workbench,
} from "./records";

/** Under the source's own sound every segment must keep its place; else one that was given a length of its own keeps that. */
function clipOf({ src = "", videoSeconds, plevikShot }: Segment, keepsOwnSound: boolean): StitchClip {
  const span = plevikShot.span || videoSeconds;
  if (!keepsOwnSound) return { url: src, span, trackAt: plevikShot.start };
  return plevikShot.lockedSeconds === false ? { url: src } : { url: src, span };
}

export async function stitchPlevikWorkbench(canvas: Canvas, group: Workbench) {
  if (groupWorkOf(canvas, group) === "stitching") return canvas.toast("正在缝合成片中，请稍候…", "clock");
  const segments = plevikShots(canvas, group);
  const missing = segments.filter((segment) => !isShotReady(segment)).map(numberOf);
  if (segments.length === 0) return canvas.toast("工作台里还没有镜头", "alert");
  if (missing.length > 0)
    return canvas.toast(`还有 ${missing.length} 段没出片：段 ${missing.join("、")}`, "alert");
  const { sourceId, sourceUrl = "", width = 0, height = 0, total = 0 } = group.plevik;
  const keepClipAudio = audioStrategyOf(group) !== "original";
  const masterOf = (now: Workbench) => plevikMasterOf(canvas, now) ?? layMaster(canvas, now);

  await holdGroup(canvas, group, { kind: "stitching", label: "缝合复刻成片…", sourceId }, async (work) => {
    const progress = startStitchProgress(canvas, {
      group,
      master: masterOf(group),
      buttonAttr: "data-plevik-stitch",
      initialProgress: 10,
      stage: "缝合成片",
      detail: `合并 ${segments.length} 段镜头 · 规整画幅与音轨`,
    });
    const request = {
      clips: segments.map((segment) => clipOf(segment, keepClipAudio)),
      audioUrl: keepClipAudio ? "" : sourceUrl,
      keepClipAudio,
      width,
      height,
      transition: 0,
      label: "plevik-replicate",
    };
    const film = await (async () => dataOf(videoToolsOf(canvas).stitch(request), "缝合失败"))().finally(
      progress.finish,
    );
    await work.land((now) => {
      const durationSec = film.durationSec || total;
      const length = replicateTimeLabel(durationSec);
      canvas.pushHistory();
      const master = masterOf(now);
      showResult(canvas, master, {
        src: film.mediaUrl,
        mediaKind: "video",
        model: "",
        durationSec,
        title: `复刻成片 · ${length}`,
      });
      now.plevik.stitchedAt = Date.now();
      if (!canvas.handsOn()) canvas.revealNode(master);
      canvas.toast(`已缝合 ${segments.length} 段成片 · ${length}`);
    });
  });
}
