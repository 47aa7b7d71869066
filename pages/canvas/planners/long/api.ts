/*
 * Lets a script plan, build, inspect and step through long videos, and answers with small records
 * of their state. `planned` turns a node and some wishes into a film, which `plan`, `build` and
 * `panel` then use. `step` holds a group around one piece of a run, for `narrate`, `anchor` and
 * `prepareFrame`, and reads the group again afterwards for the answer. The two sets of calls share
 * the canvas, and `setup` must come before `stubAudio`, which writes into the draft that `setup`
 * left.
 */
import { DEFAULT_AUDIO_MODEL } from "../../../../common/models/catalogue";
import type { FilmMode } from "../../../../common/models/longfilm";
import { type IdeaBeat, ideaRows } from "../../../../common/planning/long/idea-rows";
import { reasonOf } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { holdGroup } from "../group-work";
import { type LongfilmDraft, materialsOf, type PlannedFilm } from "./film/draft";
import { buildLongfilmStoryboard } from "./film/layout";
import { openLongfilmPlanPanel } from "./film/panel";
import { openLongfilmSetup } from "./film/setup";
import {
  indexOf,
  isLongGroup,
  type LongNode,
  type LongWork,
  longfilmAnchorNode,
  longfilmNarrationNode,
  longformFrameRows,
  longformGroupOf,
  longformMasterOf,
  longformShots,
} from "./group";
import { openLongformDuration } from "./reshoot/entry";
import { prepareContinuationContext } from "./run/continuation";
import { ensureLongfilmNarration } from "./run/narration";
import { ensureAnchorReady } from "./run/pictures";

/* The planners of long videos step by step, for automation. Each answers null for a node that is not there. */

const stateOf = (node: CanvasNode | undefined) =>
  node ? { id: node.id, status: node.status, src: node.src ?? "" } : null;

/**
 * The timing that both kinds of group report for a shot, so that their answers can be compared
 * field by field.
 */
const timesOf = ({ id, status, videoSeconds, longform: { span, start, end } }: LongNode) => ({
  id,
  status,
  seconds: videoSeconds,
  span,
  start,
  end,
});

/**
 * A picture of the whole group at one moment. Missing texts become an empty string and a missing
 * plan or review becomes null, while `total` and `targetSeconds` stay undefined if they were never
 * set. A group without a plan reports version 0.
 */
function longfilmSnapshot(canvas: Canvas, group: LongNode) {
  const {
    kind = "source",
    mode = "",
    total,
    targetSeconds,
    audioUrl = "",
    plan = null,
    review = null,
    ...record
  } = group.longform;
  // The narration record is reduced to whether there is one; its node is reported apart, as
  // `narrationNode`.
  return {
    id: group.id,
    kind,
    mode,
    total,
    targetSeconds,
    audioUrl,
    plan,
    review,
    narration: Boolean(record.narration),
    planVersion: plan?.version ?? 0,
    planVersions: (record.planVersions ?? []).map(({ version }) => version),
    anchor: stateOf(longfilmAnchorNode(canvas, group)),
    narrationNode: stateOf(longfilmNarrationNode(canvas, group)),
    shots: longformFrameRows(canvas, group).map(({ index, video, frame }) => ({
      ...timesOf(video),
      index,
      modelId: video.modelId,
      prompt: video.prompt ?? "",
      dialogue: video.longform.dialogue ?? "",
      frame: frame ? { ...stateOf(frame), prompt: frame.prompt ?? "" } : null,
      refs: video.references.map(({ kind, name, src, durationSec = 0 }) => ({
        kind,
        name,
        src,
        durationSec,
      })),
    })),
  };
}

export function longVideoApi(canvas: Canvas) {
  // Lives as long as this API object: `setup` replaces it at each call, and `stubAudio` reads it.
  let draft: LongfilmDraft | undefined;
  const shown = (id: string) => document.getElementById(id);

  // Reads the node as an idea, whatever it holds, and lays nothing on the canvas. A target of 0
  // means that none was given: 0 becomes 60, while 30 stays 30.
  function planned(nodeId: string, target = 0, mode: FilmMode = "anchor", beats: IdeaBeat[] = []) {
    const node = canvas.nodeById(nodeId);
    if (!node) return null;
    const materials = materialsOf(canvas, node, "idea");
    const film = {
      idea: materials.prompt,
      target: target || 60,
      mode,
      modelMax: canvas.longfilmPlanMax(node, mode),
    };
    // Fixed for every film planned here: a narration as the sound, and first frames before videos.
    const wishes = { mode, target: film.target, audioSource: "narration", keyframesFirst: true } as const;
    // The rows are spread last, so a field that they share with the materials or the wishes takes
    // their value.
    return { ...materials, ...wishes, ...ideaRows(film, beats) } satisfies PlannedFilm;
  }
  // Keeps `plan`, `build` and `panel` in line with the arguments of `planned`, its defaults
  // included.
  type Planning = Parameters<typeof planned>;

  /** One step of a run. Its failure is the caller's, not a toast. */
  async function step<T>(
    groupId: string,
    run: (work: LongWork) => Promise<unknown>,
    report: (group: LongNode, failure?: unknown) => T,
  ) {
    const group = canvas.nodeById(groupId);
    if (!isLongGroup(group)) return null;
    const holding = { kind: "step", label: "准备中…", sourceId: group.longform.sourceId };
    // The hold may end without an answer, and the group may be gone by then; both lead to null
    // below.
    const ended = await holdGroup(canvas, group, holding, async (work) => {
      // An error is turned into a value inside the hold, so that the group can still be read after
      // a failed run and `report` gets both.
      const failure: unknown = await run(work).then(
        () => undefined,
        (error) => error,
      );
      return { failure, present: await work.read((one) => one) };
    });
    return ended?.present ? report(ended.present, ended.failure) : null;
  }

  const longform = {
    // Takes the id of the source, not of the group, and finds the group that was made from it.
    group(sourceId: string) {
      const group = longformGroupOf(canvas, sourceId);
      if (!group) return null;
      const master = longformMasterOf(canvas, group);
      return {
        id: group.id,
        total: group.longform.total,
        shots: longformShots(canvas, group).map((shot) => ({
          ...timesOf(shot),
          refVideo: shot.references.some(({ kind }) => kind === "video"),
          dialogue: canvas.replicateDialogueOf(shot),
        })),
        master: master ? { ...stateOf(master), durationSec: master.durationSec ?? 0 } : null,
      };
    },
    async open(nodeId: string) {
      const node = canvas.nodeById(nodeId);
      if (!node) return null;
      // Opening may give no settings at all. The fields are then undefined, and `opened` still
      // tells whether the dialog is on the page.
      const {
        target,
        maxTarget,
        modelId,
        label: modelLabel,
        noRefVideo = false,
      } = (await openLongformDuration(canvas, node)) ?? {};
      // Looked up after the wait, because the dialog's text is part of the answer.
      const body = shown("longformBody");
      return {
        opened: body !== null,
        target,
        maxTarget,
        modelId,
        modelLabel,
        noRefVideo,
        text: body?.textContent ?? "",
      };
    },
  };

  const longfilm = {
    // Only works the plan out: no group is built and no panel opens.
    plan: (...asked: Planning) => planned(...asked)?.plan ?? null,
    async build(...asked: Planning) {
      const film = planned(...asked);
      const group = film && (await buildLongfilmStoryboard(canvas, film));
      return group ? longfilmSnapshot(canvas, group) : null;
    },
    // Answers the number of shots only if the panel did open, and null otherwise.
    panel(...asked: Planning) {
      const film = planned(...asked);
      return film && openLongfilmPlanPanel(canvas, canvas.projectMark(), film)
        ? { shots: film.shots.length }
        : null;
    },
    // Tells what the setup would find around a node, as counts, without opening it.
    detect(nodeId: string) {
      const node = canvas.nodeById(nodeId);
      if (!node) return null;
      const { refs, images, chars, ref } = canvas.longfilmSourceOf(node);
      const reference = {
        hasRefNode: Boolean(ref),
        refName: ref?.name ?? "",
        refDuration: ref?.durationSec ?? 0,
      };
      return { refs: refs.length, images: images.length, chars, ...reference };
    },
    async setup(nodeId: string) {
      const node = canvas.nodeById(nodeId);
      if (!node) return null;
      // Kept for `stubAudio`. A setup that gives no draft clears the one before it, so a reading
      // cannot land in an older dialog.
      draft = await openLongfilmSetup(canvas, node);
      const { source, mode, target, audioSource, anchorImage } = draft ?? {};
      const dialog = {
        opened: shown("longfilmBody") !== null,
        nextLabel: shown("longfilmNext")?.textContent ?? "",
      };
      return { ...dialog, source, mode, target, audioSource, anchor: Boolean(anchorImage) };
    },
    /** Hands the open setup a reading, so that none is bought. */
    stubAudio(nodeId: string, src: string, duration = 0) {
      // Only the node whose setup came last is accepted: after a setup of A, a call for B answers
      // null and adds no node.
      if (draft?.node.id !== nodeId) return null;
      const told = {
        title: "旁白母带（验证用）",
        modelId: DEFAULT_AUDIO_MODEL,
        prompt: "stub",
        silent: true,
      };
      const node = canvas.addNode("audio", { ...told, src, progress: 100, mediaKind: "audio" }) as CanvasNode;
      // Written into the very object that the setup returned, not into a copy of it.
      draft.audioOverride = { node, duration };
      return { id: node.id };
    },
    narrate: (groupId: string) =>
      step(
        groupId,
        (work) => ensureLongfilmNarration(canvas, work),
        (group) => {
          const { audioUrl = "", audioSource } = group.longform;
          return { nodeId: longfilmNarrationNode(canvas, group)?.id ?? "", audioUrl, audioSource };
        },
      ),
    // Throws a failure on once the hold has ended, where `prepareFrame` returns it as data.
    anchor: (groupId: string) =>
      step(
        groupId,
        (work) => ensureAnchorReady(canvas, work),
        (group, failure) => {
          if (failure) throw failure;
          const { id: nodeId = "", status = "", title = "" } = longfilmAnchorNode(canvas, group) ?? {};
          return {
            nodeId,
            status,
            title,
            refs: longformShots(canvas, group).map((shot) => canvas.videoImageReferences(shot).length),
          };
        },
      ),
    async prepareFrame(groupId: string, index: number) {
      const group = canvas.nodeById(groupId);
      const shots = group ? longformShots(canvas, group) : [];
      // `index` is the number that a shot carries, `at` its position in the list, and the two can
      // differ. If the shots carry 0, 2 and 3, index 2 is found at position 1 and its predecessor
      // is the shot that carries 0. The first shot has no predecessor and passes undefined.
      const at = shots.findIndex((shot) => indexOf(shot) === index);
      if (at < 0) return null;
      const prepare = (work: LongWork) =>
        prepareContinuationContext(canvas, work, shots[at].id, shots[at - 1]?.id);
      // The snapshot comes along even after a failure, so a script can see how far the preparation
      // got.
      return step(groupId, prepare, (present, failure) => ({
        ok: !failure,
        error: failure ? reasonOf(failure) || "首帧没准备好" : undefined,
        ...longfilmSnapshot(canvas, present),
      }));
    },
  };
  return { longform, longfilm };
}
