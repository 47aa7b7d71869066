/*
 * Tells what a run of a long film or a reshoot will make and cost, and starts it only from the
 * button of its dialog. A click first settles who is in changed segments, with the group held
 * meanwhile, and then gathers the shots that are still pending. Notes on the way of working,
 * voices, sound, failures and old pictures are joined into one question, with a price for all that
 * is bought. The same list of shots is counted, priced and handed to the run, so the question and
 * the run agree. The video quota is looked up after the dialog has opened, and a shortfall is
 * added to it.
 */
import { audioSourceOf, type LongVideoRecord } from "../../../../../common/planning/long/records";
import { coveringSeconds } from "../../../../../common/seconds";
import { isFateOpen } from "../../../../../common/task-failures";
import { numberOrNull, sum } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import { CANCEL, openDialog, paragraph, priceLine } from "../../dialog";
import { holdGroup, refusesAsBusy, workOn } from "../../group-work";
import { isShotPending } from "../../shot-runs";
import {
  isLongFilm,
  isLongGroup,
  type LongNode,
  longfilmAnchorNode,
  longfilmSceneAnchorNode,
  longformFrameRows,
  longformShots,
  spanOf,
} from "../group";
import { othersAtBeginning, outdatedNote } from "../look";
import { ASKING } from "./asking";
import { adoptUsersPrompt, whoIsThere } from "./changed-card";
import { narrationToBuy } from "./narration";
import { picturesToBuy } from "./pictures";
import { runConfirmed } from "./run";
import { oldFilmsNote, storyboardQuestion } from "./storyboard";
import { lendersOf } from "./voice-cuts";
import { samplesOf, samplesToBuy } from "./voice-samples";
import { voicedPeople } from "./whose-voice";

/* What a run will make, told before anything is paid. */

function wayNote(canvas: Canvas, group: LongNode, count: number): string {
  // A group that names no mode counts as "hybrid", here as in filmQuestion: change both defaults
  // together, or the title and the text tell of different ways.
  const { source, mode = "hybrid" } = group.longform;
  if (source === "ref")
    return count === 1
      ? "整条参考视频当作一次生成，不用切片。"
      : "每段自带参考切片和切片首帧，照各自那一段重拍。";
  if (mode === "hybrid") return "硬切段落先并行生成首帧关键帧，连续镜头再用上段 2s 尾段 + 末帧顺序无缝续写。";
  if (mode === "chain") return "每段出片后抽取 2s 尾段与精确末帧并锁定主角定妆与音色，无缝往后接演。";
  // From here on the mode is neither hybrid nor chain, so the shots do not wait for each other;
  // the notes below differ only in what they share.
  if (source === "script")
    return count === 1 ? "整条共用同一张照片，一次出片。" : "所有段共用定妆与场景锚点，镜头并行推进。";
  const shared = [
    longfilmAnchorNode(canvas, group) && "定妆",
    longfilmSceneAnchorNode(canvas, group) && "统一场景空镜",
  ].filter(Boolean);
  const hasFrames = longformFrameRows(canvas, group).some(({ frame }) => frame);
  if (shared.length === 2 && hasFrames) return "所有段共用定妆、统一场景空镜与首帧关键帧并行出片。";
  // The pieces may each be missing, so the comma comes only after a shared part. With one anchor
  // and first frames it reads "所有段共用定妆，先出首帧关键帧，再并行出片。", with neither "所有段并行出片。".
  const common = shared.length > 0 ? `共用${shared.join("、")}` : "";
  return `所有段${common}${hasFrames ? `${common && "，"}先出首帧关键帧，再` : ""}并行出片。`;
}

/** Whose voices the shots will share. */
function voiceNote(canvas: Canvas, group: LongNode): string {
  const samples = samplesOf(canvas, group).map(({ fields }) => fields.longfilmVoiceAnchor.speaker);
  // Speakers with a sample count beside the people who are voiced, and somebody in both is looked
  // up once.
  const speakers = new Set([...voicedPeople(canvas, group), ...samples]);
  const notes = [
    samples.length > 0 && "多段音色锁定",
    lendersOf(canvas, group, speakers).length > 0 && "先出片的分段会听一遍，为后面的分段留音色，另用文本额度",
  ].filter(Boolean);
  return notes.length > 0 ? `（${notes.join("；")}）` : "";
}

/**
 * Of the three kinds of sound, only "segments" can bring the note on voices, because only there
 * the shots keep their own speech.
 */
function soundNote(canvas: Canvas, group: LongNode): string {
  const { longform: record } = group;
  const source = audioSourceOf(record);
  if (source === "original")
    return record.audioUrl ? "，并贴回参考视频的原声" : "，参考视频没有声音，成片只有画面";
  if (source === "segments") return `，保留每段原生对白与声场${voiceNote(canvas, group)}`;
  return record.narration ? "，并贴回 TTS 母带旁白" : "（保留原生声场）";
}

function filmQuestion(canvas: Canvas, group: LongNode, shots: LongNode[]) {
  const { longform: record } = group;
  const count = shots.length;
  // Each span goes through coveringSeconds before it is added, so the total is that of the single
  // shots and not of the whole film rounded once.
  const seconds = sum(shots.map((shot) => coveringSeconds(spanOf(shot))));
  const music = record.bgmUrl ? `，最后自动混入全局配乐「${record.bgmTitle || "BGM"}」（人声闪避）` : "";
  const text = `将生成 ${count} 段，合计 ${seconds} 秒，使用视频额度。${wayNote(canvas, group, count)}全部出片后自动微淡化缝合${soundNote(canvas, group)}${music}。`;
  const { mode = "hybrid" } = record;
  if (mode === "chain") return { title: "长片 · 尾段续写", text, label: "开始续写" };
  if (mode === "hybrid") return { title: "长片 · 混合智能", text, label: `开始混合生成 (${count} 段)` };
  return { title: "长片 · 关键帧并发", text, label: count === 1 ? "开始生成" : `并发生成 ${count} 段` };
}

function reshootQuestion(record: LongVideoRecord, shots: LongNode[]) {
  const own = record.audioUrl ? "，并把原片母带音轨贴回去" : "，原片没有声音，成片只有画面";
  const sound = audioSourceOf(record) === "original" ? own : "，并贴回 TTS 母带旁白";
  // Here the spans are added first and rounded once: 4.6 and 4.6 seconds are told as 9.
  return {
    title: "长视频并发生成",
    text: `将同时提交 ${shots.length} 段，合计 ${Math.round(sum(shots.map(spanOf)))} 秒，使用视频额度。全部出片后自动缝成一条长片${sound}。`,
    label: `并发生成 ${shots.length} 段`,
  };
}

/** Else the pictures are bought, too, before it shows that the film cannot be finished. */
async function tellShortfall({ bridge }: Canvas, shots: LongNode[], dialog: HTMLElement | undefined) {
  const seconds = sum(shots.map((shot) => coveringSeconds(spanOf(shot))));
  const answer = await bridge?.mirabo.quota();
  // Part seconds are cut off: 29.9 left for a film of 30 gives 29 and a warning. Where no number
  // comes back, the need itself stands in, so that an unknown quota is not told as an empty one.
  const left = Math.floor(numberOrNull(answer?.quota?.videoSeconds?.left) ?? seconds);
  if (left >= seconds) return;
  const note = `视频额度只剩 ${left} 秒，这次出不全；补充额度后可以接着出剩下的段`;
  // The dialog is already open when the answer arrives, so the note is put in above its buttons
  // instead of being part of its body.
  dialog
    ?.querySelector(".modal-actions")
    ?.insertAdjacentHTML("beforebegin", paragraph(note, "notice warning"));
}

/** Asks first who is in changed segments: what they need, and with whom they begin, is told before it is paid. */
export function runLongformGroup(canvas: Canvas, group: LongNode) {
  if (refusesAsBusy(canvas, group)) return;
  // Kept to notice a change of project while the question of who is there is still out.
  const project = canvas.projectMark();
  // This asking cannot be called off through its work and reports no progress, hence the constant
  // and the empty function.
  const work = workOn(canvas, group, { project, isOver: () => false, tell() {} });
  const ask = whoIsThere(canvas, group, work, (shot) => isShotPending(canvas, shot));
  // With nobody to ask about, the dialog opens at once, without holding the group.
  if (!ask) return askToRun(canvas, group);
  // Its source may be out of sight.
  canvas.toast(ASKING, "clock");
  const holding = { kind: "asking", label: ASKING, sourceId: group.longform.sourceId };
  return holdGroup(canvas, group, holding, ask).then(() => {
    if (canvas.projectMark() !== project)
      return canvas.toast("长片还没有开始生成：回到它的项目，再点一次", "alert");
    // The group is fetched again by its id: during the wait it may have been removed or taken up
    // by other work.
    const now = canvas.nodeById(group.id);
    if (isLongGroup(now) && !refusesAsBusy(canvas, now)) askToRun(canvas, now);
  });
}

function askToRun(canvas: Canvas, group: LongNode) {
  const all = longformShots(canvas, group);
  const isFilm = isLongFilm(group);
  if (all.length === 0)
    return canvas.toast(isFilm ? "这个分组里还没有分镜" : "这个分组里还没有分段", "alert");
  const shots = all.filter((shot) => isShotPending(canvas, shot));
  if (shots.length === 0) return canvas.toast("每一段都已经出片，可以直接点「缝合」");

  // Their user may still be typing.
  canvas.inStep(undefined, () => {
    // Comes before the question is put together, so that whatever the adopted words change in a
    // shot is in its notes and prices. Without a plan the loop has nothing to go through.
    for (const shot of group.longform.plan ? shots : [])
      canvas.aboutWords([shot], () => adoptUsersPrompt(canvas, group, shot));
  });

  const { title, text, label } = isFilm
    ? filmQuestion(canvas, group, shots)
    : reshootQuestion(group.longform, shots);
  const failed = shots.filter(({ status }) => status === "error");
  // Counted among the failed ones, so it is never more than those: of 3 failed shots with 1 open
  // it says 3 failed, 1 of them perhaps charged.
  const unclear = failed.filter(isFateOpen).length;
  const charged = unclear > 0 ? `（${unclear} 段没有等到回应，可能已经计费）` : "";
  const again =
    failed.length > 0
      ? `其中 ${failed.length} 段上次失败${charged}，只重投这些段，已出片的不会重复扣费。`
      : "";
  const others = shots.map((shot) => othersAtBeginning(canvas, group, shot, true)).join("");
  const isSpoken = audioSourceOf(group.longform) === "segments";
  // All that is paid for goes into one list for the price: pictures, then voice samples or
  // narration, depending on whose sound the film keeps, then the pending shots.
  const toBuy = [
    ...picturesToBuy(canvas, group),
    ...(isSpoken ? samplesToBuy(canvas, group) : narrationToBuy(canvas, group)),
    ...shots,
  ];
  const ask = () => {
    const dialog = openDialog(canvas, {
      title,
      icon: "sparkles",
      body:
        paragraph(again + text + others + outdatedNote(canvas, group) + oldFilmsNote(canvas, all)) +
        priceLine(canvas, toBuy),
      actions: [CANCEL, { label, run: () => runConfirmed(canvas, group, shots) }],
    });
    // Without an answer it shows when the first of it is bought.
    tellShortfall(canvas, shots, dialog).catch(() => undefined);
  };
  // A question about the storyboard, if there is one, comes first and gets the opening of the
  // dialog as what to go on with.
  const askFirst = storyboardQuestion(canvas, shots);
  if (askFirst) askFirst(ask);
  else ask();
}
