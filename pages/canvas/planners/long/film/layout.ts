/*
 * Turns a confirmed film plan into a group on the canvas, with one video card per shot,
 * first-frame cards where the plan calls for them, shared anchor and scene cards, and a record of
 * the plan on the group itself. Cutting the reference video is awaited first; the rest runs in a
 * single synchronous callback. There the plan is adjusted step by step, the old group is read and
 * then removed, and the new one is laid and refilled with clips that are kept. Shots, kept clips,
 * reference slices and laid rows are matched by position, so their order has to stay the same
 * throughout.
 */
import { videoAudioLimit } from "../../../../../common/models/references";
import { buildExecutionSchedule, withMarks } from "../../../../../common/planning/long/director-plan";
import { isNarrated } from "../../../../../common/planning/long/people";
import type { PlanCheck } from "../../../../../common/planning/long/plan-check";
import {
  type LongfilmPlanShot,
  type LongVideoRecord,
  type Music,
  recordedCuts,
} from "../../../../../common/planning/long/records";
import { asRewritten } from "../../../../../common/planning/long/rewritten";
import { picturesInOrder, shownOn } from "../../../../../common/planning/long/segment-pictures";
import { withPeople } from "../../../../../common/planning/long/segment-texts";
import { longfilmKeyframePrompt, longfilmShotPrompt } from "../../../../../common/planning/long/shot-prompts";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { isLaidOut, SHOT_MARK } from "../../../../../common/prompts/structured-prompt";
import { isNarrator, spokenLine } from "../../../../../common/prompts/turns";
import { longformClock } from "../../../../../common/seconds";
import type { Canvas } from "../../../core/canvas";
import { timeMark } from "../../../core/lookups";
import type { CanvasEdge, CanvasNode, Reference } from "../../../core/types";
import { shortTitle } from "../../../video-tools/jobs";
import { holdSource } from "../../group-work";
import { layEdge, layGroup, layNode, shotShape } from "../../laying";
import { isShotReady } from "../../shot-runs";
import { arrangeStoryboard, clipFit } from "../grid";
import {
  frameTitle,
  isFilmCard,
  type LongNode,
  longfilmAnchorNode,
  longformFrameRows,
  peopleListed,
  peopleSeen,
  removeLongformGroupDeep,
  writePrompt,
} from "../group";
import { replacedGroup, replacementRefusal } from "../planning";
import { wordsRead } from "../run/narration";
import { recast } from "../run/recast";
import { keepOrder, wouldDiffer } from "../run/storyboard";
import { cutSlices, grabStartFrames, layStartFrame, shotTitle, sliceReference, wireInto } from "../slices";
import { dressShot, frameFit, layAnchors, layPicture, musicAmong, soundsFor, withPicturedLead } from "./cast";
import { ideaOf, longfilmPlanRecord, type PlannedFilm, totalOf } from "./draft";
import { keptClips, reuseClips } from "./kept-clips";
import { withKnownPeople } from "./known-people";
import { isPlainIdea } from "./options";
import { type TakenOver, takeOver } from "./taken-over";

/* A confirmed long film becomes a group. Nothing is generated here. */

export const LAID_ALREADY = "这条片子已经展开过长片分镜，直接改段或重跑就行";

/** What follows a reference has its shape, unless the user has chosen another. */
function withShape(canvas: Canvas, film: PlannedFilm): PlannedFilm {
  const { node, mode, source, reference } = film;
  const { videoRatio } = canvas.ensureGeneration({ type: "video", modelId: node.modelId });
  // A ratio that differs from the one ensureGeneration gives for this model also leaves the film
  // as it is, even where videoShapeChosen is not set.
  if (!reference || node.videoShapeChosen || node.videoRatio !== videoRatio) return film;
  const { modelId } = canvas.longfilmShotModel(node, mode, source);
  // The shape goes on a copy of the node, so later steps have to read it from film.node and not
  // from the card on the canvas.
  return { ...film, node: { ...node, ...shotShape(node, modelId, reference.info) } };
}

/** A song that is wired in since the last plan lies under a film without music; else what the user has chosen there stays. */
function musicUnder(canvas: Canvas, film: PlannedFilm, old?: LongVideoRecord): Music {
  const song = musicAmong(canvas.referenceAudiosFor(film.node), film);
  // An id that the old materials already list was there at the last plan, so an empty bgmUrl is
  // then left empty. Without an old record the lookup gives undefined, and a wired song counts as
  // new.
  const isNew = song && !film.music?.bgmUrl && old?.storyBible?.materials?.[song.id] === undefined;
  return { ...film.music, ...(isNew && { bgmUrl: song.src, bgmTitle: song.name }) };
}

/**
 * What the group remembers of its film. The old record supplies the earlier plan versions, to
 * which its own last plan is appended, so the list runs from oldest to newest; a first plan starts
 * with an empty list.
 */
function recordOf(
  canvas: Canvas,
  film: PlannedFilm,
  preflight: PlanCheck | null,
  old?: LongVideoRecord,
): LongVideoRecord {
  const { node, source, mode, audioSource, storyBible = null, reference } = film;
  const total = totalOf(film);
  const own = reference?.info.hasAudio ? reference.url : "";
  // With "original" sound the track is the reference's URL, or an empty string if the reference is
  // silent or absent; any other source takes what the audio node holds, and a missing node ends as
  // an empty audioUrl.
  const track = audioSource === "original" ? own : canvas.nodeById(film.audioNodeId)?.src;
  return {
    kind: "prompt",
    source,
    mode,
    audioSource,
    storyBible,
    total,
    targetSeconds: total,
    askedSeconds: canvas.longfilmDurationRequest(node),
    idea: ideaOf(film),
    script: source === "script" ? film.told : undefined,
    ...musicUnder(canvas, film, old),
    sourceId: node.id,
    refSourceId: film.refNode?.id,
    shotCount: film.shots.length,
    narration: audioSource === "narration",
    audioUrl: track ?? "",
    keyframesFirst: film.keyframesFirst !== false,
    keyReady: film.keyReady !== false,
    ratio: node.videoRatio,
    plan: longfilmPlanRecord(canvas, film, preflight),
    planVersions: [...(old?.planVersions ?? []), ...(old?.plan ? [old.plan] : [])],
  };
}

/** Of a reference, for each shot. */
type Followed = { slice: Pick<Reference, "src" | "durationSec">; frame: string }[];

/**
 * Gives one slice and one start frame per shot, in shot order. Without a reference the list is
 * empty, so looking up a shot's entry later gives undefined, which is how layShots tells that
 * there is nothing to follow.
 */
async function takeFromReference(
  canvas: Canvas,
  { reference, shots }: PlannedFilm,
  work: { tell(label: string): void },
) {
  if (!reference) return [];
  const { url, info } = reference;
  // A single shot covers the whole reference, so it is used uncut and with its full duration.
  const slices =
    shots.length > 1 ? await cutSlices(canvas, url, shots, work) : [{ src: url, durationSec: info.duration }];
  return (await grabStartFrames(canvas, url, shots, work)).map((frame, at) => ({ frame, slice: slices[at] }));
}

/**
 * Lays the cards shot by shot: the shot is dressed with its people and references, its first frame
 * is laid, then the video card, then the prompt is written and the wires are drawn. The returned
 * rows keep the order of film.shots, which reuseClips and the loops after it depend on.
 */
function layShots(
  canvas: Canvas,
  group: LongNode,
  film: PlannedFilm,
  followed: Followed,
  known: Omit<TakenOver, "sounds">,
) {
  const { node, source, mode, audioSource, reference, storyBible } = film;
  const { anchor, scene } = layAnchors(canvas, group, film, known);
  const { modelId } = canvas.longfilmShotModel(node, mode, source);
  const { videoRatio, videoOrientation, videoStyleMode } = node;
  const videoTier = canvas.videoTierOf({ ...node, modelId });
  const stamp = timeMark();
  // A model that accepts no audio gets an empty list here, so no sound ends up among a shot's
  // references.
  const sounds = videoAudioLimit({ modelId }) > 0 ? canvas.referenceAudiosFor(node) : [];
  // The first shot of each run in the schedule starts afresh; the others continue from the shot
  // before. With runs [0, 1] and [2], the openers are 0 and 2, and shot 1 is chained.
  const openers = buildExecutionSchedule(film.shots, mode).map(([first]) => first);

  const rows = film.shots.map((given) => {
    // 无台词 is also what users write into the plan.
    const row = { ...given, line: spokenLine(given.line) };
    const { index, start, end, span, line, characters, said, sfx, transitionType = "hard_cut" } = row;
    const dressed = dressShot(film, row, anchor, group.longform.place);
    const { looks, people, present, useAnchor, charRefs, rewritePromptTokens: rebound } = dressed;
    // Prompt and beats go through the same rebound as the first-frame text further down; a text
    // that skipped it would be laid just as the plan has it.
    const planned = {
      ...row,
      prompt: rebound(row.prompt),
      beats: row.beats?.map((beat) => ({ ...beat, prompt: rebound(beat.prompt) })),
    };
    // A shot counts as empty if the story has nobody at all, or if its present list is known and
    // empty, its listed characters are all narrators and its line is narration. A missing
    // characters list makes the second test fail, so an unknown cast is not taken for an empty
    // picture.
    const isEmpty =
      storyBible?.hasNobody ||
      (present?.length === 0 &&
        characters?.every(isNarrator) === true &&
        isNarrated(line.trim(), characters, people));
    const [chain, own] = [!openers.includes(index), followed.at(index)];

    // The card keeps the plan's own material beside the final prompt: the dialogue is stored here
    // whatever the audio source, even where the prompt leaves it out.
    const longform: LongNode["longform"] = {
      kind: "prompt",
      audioSource,
      index,
      start,
      end,
      span,
      characters,
      isRead: row.isRead,
      changedFrom: row.changedFrom,
      said,
      looks,
      sfx,
      transitionType,
      dialogue: line.trim(),
      cuts: recordedCuts(row.cuts),
      beats: planned.beats,
      rawPrompt: planned.prompt,
      structured: isLaidOut(row.prompt),
      usesAnchor: useAnchor,
    };
    // Makes fresh copies on each call, because the frame and the shot both take them and must not
    // share objects.
    const later = () => dressed.later.map((one) => ({ ...one, notWith: true }));

    /** A frame of the reference, the end of the shot before, or one that is to be drawn. */
    function layFirstFrame(): CanvasNode | undefined {
      // A reference wins over chaining: even a shot that continues another starts from its own
      // frame of the reference.
      if (own && reference) return layStartFrame(canvas, group.id, row, own.frame, reference.info);
      if (!isPlainIdea(film) || !film.keyframesFirst) return undefined;
      const [title, ofFrame] = [frameTitle(index), { groupId: group.id, index, isTailBridge: chain }];
      // A chained frame gets no prompt or references, since it is not drawn from text.
      if (chain) return layPicture(canvas, group, { title, longfilmFrame: ofFrame });
      // An empty first-frame text falls back to the shot's prompt too, which is why this is || and
      // not ??.
      const text = rebound(row.firstFramePrompt ?? "") || planned.prompt;
      const shown = { ...planned, firstFramePrompt: text };
      const prompt = longfilmKeyframePrompt(shown, storyBible, dressed.told, isEmpty);
      // The video card is not laid yet, so peopleSeen gets a bare object with the same longform.
      const seen = peopleSeen(group, { longform }, peopleListed(canvas, group));
      const frame = layPicture(canvas, group, {
        title,
        longfilmFrame: { ...ofFrame, told: { text, people: seen } },
        prompt,
        longfilmWritten: prompt,
        references: [...charRefs.map((one) => ({ ...one })), ...later()],
      });
      wireInto(canvas, frame, useAnchor && anchor, scene);
      return frame;
    }
    const frame = layFirstFrame();

    const shot = layNode(canvas, "video", {
      title: shotTitle(row),
      parentId: group.id,
      modelId,
      videoSeconds: row.seconds,
      videoRatio,
      videoOrientation,
      videoTier,
      videoStyleMode,
      references: [
        ...charRefs,
        ...(own ? [sliceReference(`lf-clip-${stamp}-${index}`, row, own.slice)] : []),
        // Who speaks in a shot without a list is not known.
        ...soundsFor(sounds, film, characters?.length ? dressed.heard : undefined, said).map(
          ({ id, name = "", src }): Reference => ({ id, kind: "audio", name, src }),
        ),
      ],
      longform,
    }) as LongNode;
    const told = isLaidOut(row.prompt) ? withPeople(planned.prompt, looks, dressed.lead) : planned.prompt;
    // The line enters the prompt only if the segments speak for themselves; with narration, for
    // example, it is blanked here while longform.dialogue still holds it.
    const spoken = { ...planned, prompt: told, line: audioSource === "segments" ? line : "" };
    const has = {
      hasAnchor: useAnchor,
      hasRef: Boolean(own),
      // Beside a reference only portraits are spoken of.
      hasCharacter: charRefs.some(({ role }) => !own || !role),
    };
    writePrompt(shot, longfilmShotPrompt(spoken, { ...has, chain, refEntries: dressed.refEntries, looks }));
    // Appended after the prompt is written, so these references come behind the portraits, the
    // slice and the sounds in the list.
    shot.references.push(...later());
    // The scene card is wired to a drawn opening frame and not to the shot itself.
    wireInto(canvas, shot, frame, useAnchor && anchor);
    return { frame, shot };
  });
  return { rows, shared: [anchor, scene].filter((one) => one !== undefined) };
}

/** The people, lines and first frames of the rows that the user has changed follow their text. */
function withOwnWords(film: PlannedFilm): PlannedFilm {
  const { written, shots, storyBible } = film;
  if (!written) return film;
  const names = storyBible?.characters.map(({ name }) => name) ?? [];
  const pictures = picturesInOrder(film).filter(({ src }) => src);
  // In the table a picture stands for whoever is on it, and that of a thing or a place for nobody.
  const shown = pictures.flatMap((picture, at) => {
    const { people: seen, role } = shownOn(picture, names, storyBible?.materials);
    const [people, isNobody] = [seen.join("、"), role === "product" || role === "scene"];
    return people || isNobody ? [`@图${at + 1}`, promptMarker(picture.id)].map((mark) => [mark, people]) : [];
  });
  const called = { ...storyBible?.called, ...Object.fromEntries(shown) };
  const own = (row: LongfilmPlanShot) => {
    const before = written[row.index];
    // Only a changed prompt has its marks converted. If the result equals the old text after all,
    // the row counts as unchanged below.
    const prompt = row.prompt === before.prompt ? row.prompt : withMarks(row.prompt, pictures.length);
    const { characters } = row;
    // An explicit undefined also clears a changedFrom that the row brought along.
    const changedFrom = prompt === before.prompt ? undefined : { ...before, beats: undefined, characters };
    return { ...asRewritten({ ...row, prompt }, before, names, called), changedFrom };
  };
  return { ...film, shots: shots.map(own) };
}

/** The user's own photos that were connected to a clip feed it as before. */
function keepWires(canvas: Canvas, wires: CanvasEdge[], old: CanvasNode | undefined, shot: CanvasNode) {
  // Without an old clip nothing matches, so a newly made shot gets no wires here.
  for (const { from, to, lineage } of wires) {
    const photo = to === old?.id && !lineage ? canvas.nodeById(from) : undefined;
    const isPhoto = photo?.type === "image" || photo?.type === "subject";
    if (isPhoto && !isFilmCard(photo)) layEdge(canvas, photo, shot);
  }
}

export const buildLongfilmStoryboard = (
  canvas: Canvas,
  confirmed: PlannedFilm,
  preflight: PlanCheck | null = null,
) =>
  holdSource(canvas, confirmed.node, "铺分段…", async (work) => {
    // Awaited before the old group is touched: if cutting fails, the callback is not reached and
    // the old group stays.
    const followed = await takeFromReference(canvas, confirmed, work);
    return canvas.landIn(work.project, "planner", () => {
      // The card is looked up again because it may have changed during the wait; the confirmed one
      // serves if it is gone.
      const present = canvas.nodeById(confirmed.node.id) ?? confirmed.node;
      canvas.ensureGeneration(present);
      const shaped = withShape(canvas, { ...confirmed, node: present });
      const refusal = replacementRefusal(canvas, shaped, LAID_ALREADY);
      // Thrown before the history entry and the removal, so a refused plan leaves the old group
      // standing.
      if (refusal) throw new Error(refusal);
      canvas.pushHistory();

      const old = replacedGroup(canvas, shaped);
      const clips = keptClips(canvas, shaped);
      // Asked while the old clips are still in place; the answers are used at the end, after their
      // group has been removed.
      const areOld = clips.map((one) => one !== undefined && wouldDiffer(canvas, one.video));
      const kept = clips.some(Boolean) ? old : undefined;
      // The order counts. withKnownPeople renames people in shots and written alike, so
      // withOwnWords, which compares the two, does not take a renaming for the user's edit.
      const film = withPicturedLead(withOwnWords(withKnownPeople(canvas, shaped, kept)));
      const { node } = film;
      const master = canvas.nodeById(film.audioNodeId);
      const longform = recordOf(canvas, film, preflight, old?.longform);
      // The script's master outlives the old group.
      if (master) master.parentId = null;
      const group = layGroup(canvas, node, {
        label: `长片 · ${shortTitle({ ...node, title: film.told.replace(SHOT_MARK, "").trim() || node.title }, 10)}`,
        groupColor: "purple",
        longform,
      });
      const made = old ? longformFrameRows(canvas, old).filter(({ video }) => isShotReady(video)).length : 0;
      const oldLead = old && longfilmAnchorNode(canvas, old);
      // The old group and the new one must both exist here, and cards are taken over only if at
      // least one clip stays.
      const known: TakenOver = kept ? takeOver(canvas, kept, group, film) : { sounds: [] };
      const { edges: wires } = canvas.state;
      if (old) removeLongformGroupDeep(canvas, old);
      if (master) master.longfilmNarration = { groupId: group.id, read: wordsRead(master) };

      // Has to be set before layShots, which hands group.longform.place to dressShot for each
      // shot.
      if (known.scene) group.longform.place = old?.longform.place;
      const { rows, shared } = layShots(canvas, group, film, followed, known);
      const reused = reuseClips(canvas, rows, clips, film, oldLead, longfilmAnchorNode(canvas, group));
      for (const [at, { shot }] of rows.entries()) keepWires(canvas, wires, clips[at]?.video, shot);
      // Whoever has taken a place on a clip's card is still there, and the film's text does not know.
      for (const [at, { shot }] of rows.entries())
        if (clips[at] && shot.longform.characters?.join() !== film.shots[at].characters?.join())
          recast(canvas, group, shot);
      const size = film.reference?.info ?? { width: node.mediaWidth, height: node.mediaHeight };
      const sounds = [...(master ? [master] : []), ...known.sounds];
      const cell = frameFit(size, node.videoRatio);
      for (const [at, { shot }] of rows.entries())
        if (shot.src) keepOrder(canvas, shot, clips[at]?.video, areOld[at]);
      arrangeStoryboard(canvas, group, { cell, clip: clipFit(cell), shared, sounds, rows });
      // With 5 finished clips before and 3 reused, the note reports 3 reused and 2 not carried
      // over; with no old group it stays empty.
      const note =
        (reused > 0 ? `，复用了 ${reused} 段已出的片` : "") +
        (made > reused ? `，原来的 ${made - reused} 段成片没有沿用，撤销可以找回` : "");
      canvas.toast(`已铺 ${rows.length} 段 · ${longformClock(totalOf(film))}${note}；在分组标题栏出片`);
      return group;
    });
  });
