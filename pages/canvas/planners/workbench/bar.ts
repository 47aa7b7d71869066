/*
 * Turns the state of a workbench into the markup of its bar: four numbered steps, the buttons for
 * what to do next with a hint, and a row of figures. Nothing is remembered between calls:
 * segments, slots, keyframes and master are counted afresh from the canvas each time. Those counts
 * then pass through a list of cases in which the first that fits wins, so the order of the cases
 * is itself a rule. Buttons are plain markup that carry a data attribute and an id; no handler is
 * bound here.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import type { IconName } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import { actionButton, type ButtonLook, chip, waitingButton, wizardBar } from "../bar";
import { groupWorkOf } from "../group-work";
import { isShotPending, isShotReady, isShotRunning } from "../shot-runs";
import { stitchButtonProgressMarkup } from "../stitch-progress";
import { keyframePrice } from "./keyframes";
import {
  audioStrategyOf,
  hasNewVoice,
  isPlevikKeyframeStale,
  isPlevikShotStale,
  needsKeyframes,
  plevikKeyframeOf,
  plevikMasterOf,
  plevikShots,
  plevikSlotSrc,
  plevikSlots,
  plevikVoices,
  type Workbench,
} from "./records";

/* The workbench's bar: four steps, and the one thing to do next. */

function figuresOf(canvas: Canvas, group: Workbench) {
  const { route, skippedSynth = false } = group.plevik;
  const [segments, slots] = [plevikShots(canvas, group), plevikSlots(canvas, group)];
  // Segments without a keyframe drop out, so the length of this list is the number of drawn
  // segments.
  const keyframes = segments.flatMap((segment) => plevikKeyframeOf(canvas, segment) ?? []);
  const master = plevikMasterOf(canvas, group);
  const count = segments.length;
  const ready = segments.filter(isShotReady).length;
  const replaced = slots.filter(plevikSlotSrc).length;
  const isRunning = segments.some((segment) => isShotRunning(canvas, segment));
  const isStitched = master !== undefined && isShotReady(master);
  const isAllReady = count > 0 && ready === count;
  // The check on the count matters: in a workbench without segments 0 === 0 would report
  // everything as done.
  const isAllDrawn = count > 0 && keyframes.length === count;
  const isStale = keyframes.some((keyframe) => isPlevikKeyframeStale(canvas, keyframe));
  // The script route keeps the original people, so it passes the first step without a replacement.
  const isCast = replaced > 0 || route === "script";
  // One ready or running segment is enough, even if keyframes are still missing elsewhere.
  const isShooting = ready > 0 || isRunning || isAllDrawn || skippedSynth;
  // The current step follows the furthest sign of progress, while each isDone is judged by itself.
  // With 5 segments, 2 of them ready and no keyframes, the current step is 3 although step 2 is
  // not done. Step 4 is current as soon as all segments are ready, before anything is stitched.
  return {
    count,
    ready,
    replaced,
    isRunning,
    isStitched,
    isAllReady,
    isAllDrawn,
    isStale,
    skippedSynth,
    slots: slots.length,
    drawn: keyframes.length,
    undrawn: segments.filter((segment) => needsKeyframes(canvas, group, segment)),
    pending: segments.filter((segment) => isShotPending(canvas, segment)).length,
    isFirstReady: count > 0 && isShotReady(segments[0]),
    /** Those that still have the old voice. */
    toVoice:
      count > 0 && isShotReady(segments[0]) && hasNewVoice(canvas, group)
        ? segments.slice(1).filter((one) => isShotPending(canvas, one) || isPlevikShotStale(one)).length
        : 0,
    current: isStitched || isAllReady ? 4 : isShooting ? 3 : isCast ? 2 : 1,
    steps: [
      { label: "替换资产", isDone: isCast || keyframes.length > 0 || ready > 0 },
      { label: "合成关键帧", isDone: (isAllDrawn && !isStale) || skippedSynth },
      { label: "逐段出片", isDone: isAllReady },
      { label: "缝合成片", isDone: isStitched },
    ],
  };
}

/**
 * Binds the group once: the action "stitch" becomes the attribute data-plevik-stitch with the
 * group's id as its value.
 */
const buttonsOf = (group: Workbench) => (action: string, label: string, look?: ButtonLook) =>
  actionButton(`data-plevik-${action}`, group.id, label, look);

/**
 * Answers from the first case that fits: work under way, then the voice relay, the finished film,
 * the keyframes, and last the shooting. The last return has no condition, so there is always an
 * answer.
 */
function nextStep(
  canvas: Canvas,
  group: Workbench,
  figures: ReturnType<typeof figuresOf>,
): [buttons: string[], hint: string] {
  const { count, ready, undrawn, pending, isStale } = figures;
  const toDraw = undrawn.length;
  const button = buttonsOf(group);
  const main = (action: string, label: string, icon: IconName, title = "") =>
    button(action, label, { icon, tone: "primary", title });
  const work = groupWorkOf(canvas, group);
  // The markup serves as the test too: when it is empty, no stitch has progress to show and the
  // cases below decide.
  const stitching = stitchButtonProgressMarkup(canvas, group, "data-plevik-stitch");

  if (work === "synthesizing")
    return [[waitingButton("合成关键帧中…")], "正在按原片构图合成干净单帧，会自动抹除原片大字与旧字幕"];
  if (work === "voices") return [[waitingButton("提取音色中…")], "正在从第 1 段里切出各角色的声音样本"];
  if (stitching) return [[stitching], "正在规整分段画幅并合成最终成片…"];
  // Stands before the cases that look at ready segments, so neither stitching nor a new voice is
  // offered while a segment still runs.
  if (figures.isRunning) {
    return [
      [waitingButton(`出片中 (${ready}/${count})…`)],
      "视频任务在后台并发运行，你也可以先修改其它未开始的分段",
    ];
  }
  // Must come before the two finished cases. With every segment ready they would offer the stitch,
  // though the later segments still speak with the old voice.
  if (audioStrategyOf(group) === "ai-voice" && figures.toVoice > 0) {
    return [
      [main("voice-rest", `③ 提音色并重出 ${figures.toVoice} 段`, "audio")],
      "第 1 段换过人了：从里面切出新的音色样本，供后续各段共同参考",
    ];
  }
  // Checked before isAllReady, which usually holds as well and would present the first stitch
  // again instead of the editor.
  if (figures.isStitched) {
    return [
      [button("stitch", "重新缝合"), main("open-editor", "打开剪辑台", "scissors")],
      "成片已落在右侧预览节点；可进剪辑台叠后期字幕/BGM，或单改某段再重新缝合",
    ];
  }
  if (figures.isAllReady) {
    const how =
      audioStrategyOf(group) === "original" ? "缝合时将贴回原片完整母带音轨" : "点击即可缝合为一条完整成片";
    return [[main("stitch", "④ 缝合成片（免费）", "film")], `全部段已出片，${how}`];
  }
  // Up to step 2 drawing is the main action; from step 3 on it is so only when a keyframe is
  // stale. With 2 of 5 segments ready, 3 undrawn and none stale, this case is passed over and the
  // 3 turn up in the catch-up button below.
  if (toDraw > 0 && (figures.current <= 2 || isStale)) {
    const draw = main(
      "synthesize",
      `② ${isStale && figures.isAllDrawn ? `更新 ${toDraw} 段关键帧` : "合成关键帧"}`,
      "image",
      `使用 ${keyframePrice(canvas, group, undrawn)}`,
    );
    if (isStale) return [[draw], `检测到替换槽或密度变更，有 ${toDraw} 段关键帧需要同步重绘`];
    // Skipping is offered only while no keyframe exists at all.
    return [
      [figures.drawn === 0 ? button("skip-synth", "跳过关键帧合成") : "", draw],
      figures.replaced > 0
        ? "已填入替换素材，先合成干净关键帧核对构图，再出视频最稳"
        : "先把新人物/商品/场景拖进泳道 ① 替换槽，或直接点击合成去字帧",
    ];
  }

  // Whoever has skipped the keyframes is not asked again; the empty string then also picks the
  // other hint in the relay case below.
  const catchUp =
    toDraw > 0 && !figures.skippedSynth
      ? button("synthesize", `② 补合成 ${toDraw} 段关键帧`, {
          title: `使用 ${keyframePrice(canvas, group, undrawn)}`,
        })
      : "";
  // The relay cuts voices from the first segment for the others, so a single segment has no use
  // for it.
  const isRelay = audioStrategyOf(group) === "ai-voice" && count > 1;
  if (isRelay && !figures.isFirstReady) {
    return [
      [catchUp, button("run-all", "全部并发"), main("run-first", "③ 先出第 1 段锁音色", "sparkles")],
      "首段出片后可提取声音样本，供后续各段共同参考",
    ];
  }
  // Applies only until one voice has a sample. After that the remaining segments can simply run
  // together, which is the last case.
  if (isRelay && pending > 0 && !plevikVoices(canvas, group).some(({ src }) => src)) {
    return [
      [
        catchUp,
        button("run-all", "直接出剩余段"),
        main("voice-rest", `③ 提音色并出剩余 ${pending} 段`, "audio"),
      ],
      catchUp
        ? "尚有分段未合成关键帧，建议先点左侧补合成关键帧；或直接提取音色出剩余段"
        : "第 1 段已出片！点主按钮将自动切出音色样本并并发生成剩余段",
    ];
  }
  // With 3 pending the label names the number; with 1 or none it only says to start.
  return [
    [catchUp, main("run-all", `③ ${pending > 1 ? `并发出片 ${pending} 段` : "开始出片"}`, "sparkles")],
    "逐段优化并审阅提示词，确认后再生成视频",
  ];
}

export function plevikGroupBarMarkup(canvas: Canvas, group: Workbench): string {
  const { route, density, total } = group.plevik;
  const figures = figuresOf(canvas, group);
  const { count, ready, replaced } = figures;
  const [buttons, hint] = nextStep(canvas, group, figures);
  const button = buttonsOf(group);
  // The two flags are taken by position, so the names on the left must keep the order of the
  // kinds.
  const [isSlicing, isRescanning] = ["slicing", "rescanning"].map(
    (kind) => groupWorkOf(canvas, group) === kind,
  );
  const [follows, isDense] = [route === "motion", density === "multi"];

  return wizardBar({
    steps: figures.steps,
    current: figures.current,
    hint,
    // A workbench is wider than the view, which shows its start: what to do next comes first.
    actions: [
      ...buttons,
      button("motion-mode", isSlicing ? "切动作参考…" : `动作参考: ${follows ? "开" : "关"}`, {
        pressed: follows,
        disabled: isSlicing,
        title: "是否将原片分段静音视频作为运镜与动作节奏参考（@视频1）",
      }),
      button("density", isDense ? "高保真 3帧/段" : "轻量 1帧/段", {
        pressed: isDense,
        title: "切换每段合成关键帧数量",
      }),
      button("audio-mode", "共用素材与口播"),
    ],
    figures: [
      chip(`${count} 段`, { icon: "film" }),
      total ? chip(replicateTimeLabel(total), { icon: "clock" }) : "",
      chip(`替换 ${replaced}/${figures.slots}`, { tone: replaced > 0 && "accent" }),
      chip(`${ready}/${count} 已出片`, { tone: ready > 0 && "accent" }),
      button("review", "逐段优化与预览", { tone: "quiet" }),
      button("rescan", isRescanning ? "识别中…" : "重新识别资产", {
        tone: "quiet",
        disabled: isRescanning,
        title: "按当前分镜帧与台词重新识别主角、配角与主推商品",
      }),
      button("variant", "+ 新建变体", { tone: "quiet", title: "基于原片再建一版复刻变体" }),
    ],
  });
}
