import { shotsOfFilm } from "../../../../common/planning/joined-films";
import { reviewBuild } from "../../../../common/planning/long/build-review";
import { audioSourceOf, musicOf } from "../../../../common/planning/long/records";
import { isVoice } from "../../../../common/records/node-view";
import type { StitchFacts, StitchRequest, TrackLine } from "../../../../common/records/stitch";
import { longformClock } from "../../../../common/seconds";
import { asNumber, asText, type Fields, hundredths, listOf, reasonOf, sum } from "../../../../common/values";
import { dataOf } from "../../../answer";
import type { Canvas } from "../../core/canvas";
import { refuse, type ToolResult } from "../../core/operations";
import type { CanvasNode } from "../../core/types";
import { fileNameOf, showResult } from "../../generation/landing";
import { asOneStep, groupWorkOf, holdGroup } from "../group-work";
import { videoToolsOf } from "../plan/source";
import { isShotReady, isShotRunning } from "../shot-runs";
import { startStitchProgress } from "../stitch-progress";
import { ensureLongformMaster, masterTitle } from "./grid";
import {
  isLongFilm,
  isLongGroup,
  type LongNode,
  type LongWork,
  longfilmNarrationNode,
  longformMasterOf,
  longformShots,
  numbersOf,
  shotHasDialogue,
  spanOf,
} from "./group";
import {
  ensureLongfilmNarration,
  hearNarration,
  isOldReading,
  linesRead,
  longfilmNarrationScript,
  narrationToBuy,
  narratorOf,
  readingDue,
  voiceOn,
  wordsRead,
} from "./run/narration";
import { oldClips } from "./run/storyboard";

/* Joins the shots, each trimmed to its span: so no error adds up, and the picture keeps step with one track. */

export const STITCH_BUTTON = "data-lf-stitch";
const STITCHING = "stitching";
const LONGFILM_TRANSITION = 0;

/** With and without a track in the film. */
const SOUND_NOTES = {
  original: ["已贴回原片音轨", "原片没有音轨，只出画面"],
  segments: ["已保留分段原声", "分段无可用音轨，只出画面"],
  narration: ["已贴回旁白", "没有旁白，只出画面"],
};

type Stitched = StitchFacts & { mediaUrl: string; durationSec: number };

/** Which segments are joined, and with which reading of the film's lines, where that is not its own. */
interface Cut {
  shots: LongNode[];
  another?: CanvasNode;
}

/** What another reading than the film's own says in each shot; nothing where it is another text. */
const linesOfAnother = (canvas: Canvas, group: LongNode, track: CanvasNode) =>
  isVoice(track) && track.prompt ? linesRead(canvas, group, {}, track.prompt) : undefined;

/** Each line of a narration is heard in its own shot, also with other words; another text plays as it was read. */
function trackLinesOf(canvas: Canvas, group: LongNode, cut: Cut): TrackLine[] | undefined {
  const known = longfilmNarrationNode(canvas, group);
  const track = cut.another ?? known;
  if (!track) return undefined;
  const { prompt, imported, durationSec = 0 } = track;
  const isScript = known?.longfilmScriptAudio !== undefined;
  const shots = longformShots(canvas, group);
  // One that lasts as long keeps step as it is, and no sentence that goes on over a cut is torn apart.
  const isInStep = Math.abs(durationSec - (shots.at(-1)?.longform.end ?? 0)) <= 1;
  // The user may have laid music under a reading of their own.
  const isRead = isScript
    ? (cut.another ?? known.longfilmNarration?.isAnother) && !imported && !isInStep
    : !imported || prompt?.trim() === longfilmNarrationScript(canvas, group);
  if (!isRead) return undefined;
  const ownLines = () =>
    isScript
      ? shots.map(({ longform }) => longform.dialogue)
      : linesRead(canvas, group, track, wordsRead(track));
  const texts = cut.another ? linesOfAnother(canvas, group, cut.another) : ownLines();
  return texts?.flatMap((text, index) => {
    const place = cut.shots.indexOf(shots[index]);
    const at = place < 0 ? undefined : hundredths(sum(cut.shots.slice(0, place).map(spanOf)));
    return text ? { text, at } : [];
  });
}

/** Undefined when only its prompt quotes something: that may also be read on a sign. */
const isSpokenIn = (shot: LongNode) =>
  shotHasDialogue(shot) && (Boolean(shot.longform.dialogue?.trim() || shot.dialogue) || undefined);

function requestFor(canvas: Canvas, group: LongNode, cut: Cut): StitchRequest {
  const { longform: record } = group;
  const source = audioSourceOf(record);
  const keepClipAudio = source === "segments";
  const isNarrated = source === "narration";
  const isScript = isNarrated && longfilmNarrationNode(canvas, group)?.longfilmScriptAudio !== undefined;
  // These tracks were there before the plan; they lose the stretch of a shot that has left it.
  const hasPlaces = source === "original" || isScript;
  const trackLines = isNarrated ? trackLinesOf(canvas, group, cut) : undefined;
  const isSilent = keepClipAudio || (trackLines?.length && trackLines.every(({ at }) => at === undefined));
  const { bgmTitle, ...music } = musicOf(record);
  const isChosen = isLongFilm(group) && record.transitionExplicit;
  return {
    clips: cut.shots.map((shot) => ({
      url: shot.src ?? "",
      span: spanOf(shot),
      ...(hasPlaces && { trackAt: shot.longform.start }),
      // What the user's own clip says is not known.
      ...(keepClipAudio && !shot.imported && { isSpoken: isSpokenIn(shot) }),
    })),
    audioUrl: isSilent ? "" : (cut.another?.src ?? record.audioUrl ?? ""),
    trackLines,
    keepClipAudio,
    audioCrossfadeMs: keepClipAudio ? 25 : 0,
    normalizeAudio: keepClipAudio,
    avoidFreezePad: true,
    ...music,
    transition: isChosen ? Math.max(0, asNumber(record.transition)) : LONGFILM_TRANSITION,
  };
}

/** What a film is joined from: its clips, their lengths, the narration and the music. */
function partsNow(canvas: Canvas, group: LongNode): string {
  const clips = longformShots(canvas, group).map((shot) => [shot.src, spanOf(shot)]);
  const isNarrated = audioSourceOf(group.longform) === "narration";
  const { bgmUrl, bgmVolume, bgmDucking } = musicOf(group.longform);
  return JSON.stringify([
    clips,
    (isNarrated && longfilmNarrationNode(canvas, group)?.src) || "",
    bgmUrl && [bgmUrl, bgmVolume, bgmDucking],
  ]);
}

/** Whether another film would be joined now. Nobody noted the parts of older ones, or all of them but the music. */
export function isOldFilm(canvas: Canvas, group: LongNode): boolean {
  const { parts } = longformMasterOf(canvas, group)?.longformMaster ?? {};
  return parts !== undefined && !partsNow(canvas, group).startsWith(parts.slice(0, -1));
}

function longformReview(canvas: Canvas, group: LongNode, result: Partial<Stitched>) {
  const { longform: record } = group;
  const { plan, total } = record;
  const shots = longformShots(canvas, group).map((shot) => ({ span: spanOf(shot) }));
  const review = reviewBuild({
    plan: plan?.shots.length ? { total: plan.total || total, shots: plan.shots } : { total, shots },
    result,
    audioExpected: Boolean(record.audioUrl || record.narration || record.audioSource === "segments"),
  });
  record.review = { ...review, at: Date.now() };
  return review;
}

/** Finished clips in the film's frame that are no segments, and neither a source of these nor joined from them. */
function leftOut(canvas: Canvas, group: LongNode): string {
  const { nodes, edges } = canvas.state;
  const children = canvas.groupChildren(group.id);
  const own = new Set([group, ...children].map(({ id }) => id));
  const isSource = (node: CanvasNode) =>
    node.imported && edges.some(({ from, to }) => from === node.id && own.has(to));
  const isJoined = (node: CanvasNode) => shotsOfFilm(nodes, node.id).some(({ id }) => own.has(id));
  return children
    .filter((node) => node.type === "video" && !node.longform && isShotReady(node))
    .flatMap((node) => (isSource(node) || isJoined(node) ? [] : `「${node.title}」`))
    .join("");
}

/** What else is told of the film that is joined now. */
function notesOn(canvas: Canvas, group: LongNode): string[] {
  const clips = oldClips(canvas, longformShots(canvas, group));
  const old = [clips, isOldReading(canvas, group) && "旁白"].filter(Boolean).join("和");
  const others = leftOut(canvas, group);
  return [old && `${old}还是改动之前的内容`, others && `${others}不是分段，没有拼进去`].filter(Boolean);
}

/** A film as it would be joined now. */
interface Joining {
  request: StitchRequest;
  notes: string[];
  parts: string;
}

const joiningOf = (canvas: Canvas, group: LongNode, cut: Cut): Joining => ({
  request: requestFor(canvas, group, cut),
  notes: notesOn(canvas, group),
  parts: partsNow(canvas, group),
});

function landFilm(canvas: Canvas, group: LongNode, film: Stitched, parts: string, title = "") {
  const master = ensureLongformMaster(canvas, group);
  const durationSec = film.durationSec || group.longform.total || 0;
  showResult(canvas, master, {
    src: film.mediaUrl,
    mediaKind: "video",
    model: "",
    durationSec,
    title: title || masterTitle(durationSec),
    // An undo that leaves the film leaves what it was joined from.
    longformMaster: { groupId: group.id, parts },
  });
  group.longform.stitchedAt = Date.now();
  return { master, review: longformReview(canvas, group, film) };
}

function landForUser(
  canvas: Canvas,
  group: LongNode,
  film: Stitched,
  soundProblem: string,
  { request, notes, parts }: Joining,
) {
  const { master, review } = landFilm(canvas, group, film, parts);
  if (canvas.page.backgroundToolContext) return;
  if (!canvas.handsOn()) canvas.revealNode(master);

  const { durationSec = 0 } = master;
  const source = audioSourceOf(group.longform);
  const note = SOUND_NOTES[source][film.audioMuxed ? 0 : 1];
  const told = `已缝合 ${film.segments} 段 · ${longformClock(durationSec)} · ${note}`;
  if (notes.length > 0) canvas.toast([told, ...notes].join(" · "), "alert");
  else canvas.toast(told);
  const later = (ms: number, message: string) => setTimeout(() => canvas.toast(message, "alert"), ms);
  // The pictures of a script were cut to its reading.
  const remedy = longfilmNarrationNode(canvas, group)?.longfilmScriptAudio
    ? "点「重新规划」，让画面跟上新的旁白"
    : "删几行台词，或把总时长调长一点";
  const excess = source === "narration" ? hundredths(film.audioSec - durationSec) : 0;
  // The end of a whole reading may be silent; lines that have their places leave no silence there.
  const isCut = request.trackLines?.length ? excess >= 0.3 : excess > 1;
  if (soundProblem) later(1800, `母带没准备好（${soundProblem}）：这条成片只有画面`);
  if (!review.ok) later(2400, `复看：${review.summary}，点标题栏的「复看」逐段对照`);
  if (isCut) later(2600, `旁白比成片长 ${Math.max(1, Math.round(excess))} 秒，念白尾巴被截了：${remedy}`);
}

/** For whoever holds the group. The master changes only when the new film is there. */
export async function stitchHeldGroup(canvas: Canvas, work: LongWork) {
  const begun = await work.read((group) => {
    const shots = longformShots(canvas, group);
    const missing = shots.filter((shot) => !isShotReady(shot));
    if (shots.length === 0) throw new Error("这个分组里还没有分段");
    if (missing.length > 0) throw new Error(`还有 ${missing.length} 段没出片：第 ${numbersOf(missing)} 段`);
    const joining = `合并 ${shots.length} 段镜头`;
    const progress = startStitchProgress(canvas, {
      group,
      master: canvas.inStep(work.step, () => ensureLongformMaster(canvas, group)),
      buttonAttr: STITCH_BUTTON,
      stage: "准备音轨",
      detail: `${joining} · 准备母带音轨…`,
      maxCap: 24,
    });
    return { joining, progress };
  });
  if (!begun) return;
  try {
    work.tell("准备音轨…");
    const soundProblem = await ensureLongfilmNarration(canvas, work).then(
      () => "",
      (error) => reasonOf(error) || "母带生成失败",
    );
    begun.progress.setStage("缝合中", `${begun.joining} · 规整画幅与音轨`);
    work.tell("缝合中…");
    const sent = await work.read((group) =>
      joiningOf(canvas, group, { shots: longformShots(canvas, group) }),
    );
    if (!sent) return;
    const film = await dataOf(videoToolsOf(canvas).stitch(sent.request), "缝合失败");
    begun.progress.finish();
    await work.land((group) => landForUser(canvas, group, film, soundProblem, sent));
  } finally {
    begun.progress.finish();
  }
}

export async function stitchLongform(canvas: Canvas, group: LongNode) {
  const { sourceId } = group.longform;
  const holder = groupWorkOf(canvas, group);
  if (holder === STITCHING) return canvas.toast("正在缝合成片中，请稍候…");
  if (holder || canvas.videoBusyEntryOf(canvas.nodeById(sourceId)))
    return canvas.toast("当前视频还有任务在处理，请稍候再点缝合", "alert");
  await holdGroup(canvas, group, { kind: STITCHING, label: "准备音轨…", sourceId }, (work) =>
    stitchHeldGroup(canvas, asOneStep(canvas, work, canvas.pushHistory())),
  );
}

/**
 * The planned film that an agent joins, and of what: its segments, all that are there in their order, or others where its
 * lines are named as the sound. Whoever wants other clips or another sound is not meant.
 */
function filmMeant(canvas: Canvas, { group_id, node_ids, audio_node_id }: Fields) {
  const ids = listOf(node_ids).map(String);
  const group = canvas.nodeById(asText(group_id) || canvas.nodeById(ids[0])?.parentId);
  // A short drama was planned on no node.
  if (!isLongGroup(group) || !group.longform.sourceId) return undefined;
  const all = longformShots(canvas, group);
  const there = all.filter(({ src }) => src);
  const named = ids.flatMap((id) => there.find((shot) => shot.id === id) ?? []);
  if (named.length < ids.length) return undefined;
  const shots = ids.length > 0 ? named : there;
  const isInOrder = shots.length === there.length && shots.every((shot, at) => shot === there[at]);
  const sound = canvas.nodeById(asText(audio_node_id));
  const isNarrated = audioSourceOf(group.longform) === "narration";
  const narration = isNarrated ? longfilmNarrationNode(canvas, group) : undefined;
  const another = sound === narration ? undefined : sound;
  const isOther = another ? !isNarrated || !linesOfAnother(canvas, group, another) : !sound && !isInOrder;
  if (isOther || (audio_node_id && !sound)) return undefined;
  const isWhole = isInOrder && shots.length === all.length && !another;
  return { group, cut: { shots, another }, reading: another ?? narration, isWhole };
}

function howToRead(card: Partial<CanvasNode>) {
  const { title, prompt, modelId: model } = card;
  return `用 generate_audio 念它，参数照抄：${JSON.stringify({ title, prompt, model, ...voiceOn(card) })}，念好后再拼`;
}

const ONLY_CLIPS = "只有各段原声；要这部长片自己的声音，就不写 keep_clip_audio";

/** What an agent joins is joined in the main process. This answers what the film's own button would send, and buys nothing. */
function planJoining(canvas: Canvas, args: Fields): ToolResult {
  const meant = filmMeant(canvas, args);
  if (!meant) return { ok: true };
  const { group, cut, reading, isWhole } = meant;
  if (args.keep_clip_audio && !args.audio_node_id && audioSourceOf(group.longform) !== "segments")
    return { ok: true, data: { notes: [ONLY_CLIPS] } };
  if (reading && isShotRunning(canvas, reading)) return { ok: true, data: { awaited: reading.id } };
  if (cut.another && !isShotReady(cut.another)) return { ok: true };
  const due = cut.another ? undefined : readingDue(canvas, group);
  if (due && narrationToBuy(canvas, group).length > 0)
    return refuse(
      `还没有拼，也没有花费积分：旁白还没有念，或者台词改过了。先${howToRead(due)}。不要旁白就写 keep_clip_audio: true`,
    );
  if (!cut.another) hearNarration(group, narratorOf(canvas, group));
  const { notes, ...joining } = joiningOf(canvas, group, cut);
  if (due) notes.push(`要换成卡上现在的旁白，就${howToRead(due)}一次`);
  const clips = cut.shots.map(({ id }) => id);
  return {
    ok: true,
    data: { group_id: group.id, clips, reading: reading?.id, isWhole, notes, ...joining },
  };
}

/** Puts what came of it on the film's card. */
function bringFilm(canvas: Canvas, { group_id, film, parts, title }: Fields): ToolResult {
  const group = canvas.nodeById(asText(group_id));
  if (!isLongGroup(group)) return refuse("这部长片的编组已经不在画布上了");
  const reused = Boolean(longformMasterOf(canvas, group));
  canvas.pushHistory();
  const { master, review } = landFilm(canvas, group, film as Stitched, asText(parts), asText(title));
  master.agentFile = fileNameOf(master.src);
  canvas.followResult(master.id);
  const note = review.ok ? undefined : `复看：${review.summary}`;
  return { ok: true, node_id: master.id, data: { title: master.title, reused, note } };
}

export const installJoining = (canvas: Canvas) =>
  canvas.operations.add({
    name: "canvas_join_film",
    changes: true,
    run: (args) => (args.film ? bringFilm : planJoining)(canvas, args),
  });
