import { LONGFORM_SHOT_MAX_SECONDS } from "../../../../common/models/catalogue";
import { heardLines, toldSpeakers } from "../../../../common/planning/replicate/dialogue";
import { evenlyChosen, onPlan } from "../../../../common/planning/replicate/recognition";
import { type ScheduledShot, shotFrameTime } from "../../../../common/planning/shot-schedule";
import type { CastEntry, ShotCast } from "../../../../common/records/shots";
import { reasonOf } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { holdSource } from "../group-work";
import { showGroup } from "../laying";
import { draftOf } from "../plan/flow";
import { openPlanPanel } from "../plan/panel";
import {
  grabFrames,
  paidOnce,
  readSource,
  replicateDialogueParts,
  replicateListen,
  scheduleFor,
  sourceModelOf,
  videoToolsOf,
} from "../plan/source";
import { buildPlevikWorkbench } from "./build";
import { type Choices, choiceRows } from "./choices";
import { type Recognised, recogniseCast } from "./recognise";
import { plevikGroupsOf } from "./records";

/* From the first press to the plan: cuts, lines, cast. Whatever of them fails becomes a note, and the plan still opens. */

const NOBODY: ShotCast = { roles: [], products: [], scenes: [], analysis: null };

async function recogniseSource(
  canvas: Canvas,
  url: string,
  shots: ScheduledShot[],
  transcript: string,
  tell: (label: string) => void,
): Promise<Recognised> {
  async function look(once: string) {
    const chosen = evenlyChosen(shots);
    tell("抽取分镜参考帧…");
    const frames = await grabFrames(canvas, url, chosen.map(shotFrameTime));
    tell("分析主角、配角与主推商品…");
    return recogniseCast(
      canvas,
      chosen.map((shot, at) => ({ ...shot, frameSrc: frames[at] })),
      transcript,
      once,
    );
  }
  return paidOnce(canvas, `cast ${url}`, look, ({ isReal }) => isReal).catch((error) => ({
    cast: NOBODY,
    shots: [],
    isReal: false,
    note: `画面识别失败（${reasonOf(error)}）`,
  }));
}

export async function startPlevikReplicate(canvas: Canvas, source: CanvasNode, { forceNew = false } = {}) {
  if (!source.src || !canvas.isVideoSource(source)) return;
  const [known] = forceNew ? [] : plevikGroupsOf(canvas, source.id);
  if (known) {
    showGroup(canvas, known);
    return canvas.toast("这条视频已展开复刻工作台；可直接改图改词，或点顶栏「+ 新建变体」");
  }
  await holdSource(canvas, source, "分析原片…", async ({ project, tell }) => {
    const { sourceUrl: url, info } = await readSource(canvas, source, project);
    tell("检测镜头切换…");
    const scan = await videoToolsOf(canvas).shots({ url });
    const { transcript, note } = await replicateListen(canvas, url, { tell });
    const schedule = scheduleFor(canvas, sourceModelOf(source), {
      duration: info.duration,
      transcript,
      maxSecondsCap: LONGFORM_SHOT_MAX_SECONDS,
      preferCuts: scan.ok ? scan.data.cuts : [],
    });
    const { shots } = schedule;
    const spoken = transcript?.text ?? "";
    const recognised = await recogniseSource(canvas, url, shots, spoken, tell);

    const { analysis, shotsOf, shotOf } = onPlan(recognised, shots);
    const written = await replicateDialogueParts(canvas, source, shots.length, { tell });
    const speakers = [...written.speakers, ...toldSpeakers(analysis?.shotDialogues, spoken)];
    const heard = heardLines(
      shots.map(({ text }) => text),
      analysis?.shotDialogues,
      speakers,
    );
    const renumbered = <Entry extends CastEntry>(entry: Entry): Entry => ({
      ...entry,
      frames: shotsOf(entry.frames),
      bestFrame: entry.bestFrame && shotOf(entry.bestFrame),
    });
    const { cast } = recognised;
    const choices: Choices = {
      route: "motion",
      audioStrategy: "text-voice",
      language: "original",
      voiceDescription: "",
    };
    openPlanPanel(canvas, project, {
      title: "视频复刻 · 定界与分镜",
      icon: "copy",
      unit: "段",
      cost: "铺工作台 · 不扣视频额度",
      ...choiceRows(choices, {
        ...cast,
        roles: cast.roles.map(renumbered),
        products: cast.products.map(renumbered),
      }),
      film: url,
      choices,
      draft: draftOf(schedule, written.lines.length > 0 ? written.lines : heard),
      note: [recognised.note, note].filter(Boolean).join(" · "),
      build: (confirmed) =>
        buildPlevikWorkbench(canvas, {
          ...confirmed,
          source,
          url,
          info,
          recognised,
          heard: spoken,
          speakers,
          choices,
        }),
    });
  });
}
