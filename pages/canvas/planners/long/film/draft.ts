import type { FilmMode, FilmSource } from "../../../../../common/models/longfilm";
import { longformModelInfo } from "../../../../../common/models/segment-models";
import type { PlanCheck } from "../../../../../common/planning/long/plan-check";
import {
  type AudioSource,
  type LongFilmPlan,
  type LongfilmPlanShot,
  type LongVideoRecord,
  type Music,
  recordedEvents,
  recordedEvidence,
  recordedShot,
  type StoryBible,
} from "../../../../../common/planning/long/records";
import type { Words } from "../../../../../common/planning/long/rewritten";
import { type WiredPictures, withLead } from "../../../../../common/planning/long/segment-pictures";
import { shortHash } from "../../../../../common/planning/replicate/hashes";
import { soundOf } from "../../../../../common/prompts/structured-prompt";
import { hundredths, sum } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import type { SourceInfo } from "../../plan/source";
import type { ClipStudy } from "../analysis/analyze";

/** A long film while it is set up. Nodes are as they were when it began; whoever comes after a wait looks them up. */
export interface LongfilmDraft extends WiredPictures {
  node: CanvasNode;
  source: FilmSource;
  mode: FilmMode;
  audioSource: AudioSource;
  /** Whole seconds. A script and a reference bring their own length. */
  target: number;
  /** The node's prompt, trimmed, or the texts that are wired in: the idea or the script. */
  prompt: string;
  /** The same with the names of the pictures that it mentions, as it is read out. */
  told: string;
  /** What is wired in beside a prompt. */
  context?: string[];
  /** Long enough to be read out, which its user may not want. */
  isText?: boolean;
  /** Also a shorter one, if reading it fills the film. */
  canBeRead?: boolean;
  refNode?: CanvasNode;
  keyReady?: boolean;
  keyframesFirst?: boolean;
  forceSplit?: boolean;
  /** The reference's cuts may stay inside a generation. */
  multiShot?: boolean;
  /** A script's master that is there already. */
  audioOverride?: { node: CanvasNode; duration: number };

  // Of a re-plan
  /** What is read out in place of the node's text. */
  corrected?: string;
  storyBible?: StoryBible | null;
  music?: Music;
  replacesGroupId?: string;
  planVersion?: number;
}

/** With its shot table. */
export interface PlannedFilm extends LongfilmDraft {
  plan: { strategy: string; notes: string[] };
  shots: LongfilmPlanShot[];
  /** What the rows said before the user could change them. */
  written?: Words[];
  /** The user has changed something in the table. */
  isChanged?: boolean;
  /** A script's master. */
  audioNodeId?: string;
  reference?: ClipStudy & { url: string; info: SourceInfo };
}

export const wordsIn = ({ prompt, line, beats }: Words): Words => structuredClone({ prompt, line, beats });

export const totalOf = ({ shots }: PlannedFilm) => hundredths(sum(shots.map(({ span }) => span)));

/** What is wired into the node. On a reference's road all pictures are of people. */
export function materialsOf(canvas: Canvas, node: CanvasNode, source: FilmSource) {
  const { images, prompt, told, context } = canvas.longfilmSourceOf(node);
  const pictures = source === "ref" ? { characterImages: images } : withLead(images);
  return { node, source, prompt, told, context, ...pictures };
}

type Idea = Pick<LongfilmDraft, "prompt" | "context" | "corrected">;
/** A comma that was corrected makes no other film. */
export const ideaOf = ({ prompt, context = [], corrected = prompt }: Idea) =>
  shortHash(soundOf([corrected, ...context].join("\n")));
/** Older films have not noted theirs. */
export const isSameIdea = ({ idea }: LongVideoRecord, now: Idea) => [undefined, ideaOf(now)].includes(idea);

const NOWHERE = { x: 0, y: 0, width: 0, height: 0, text: "", references: [] };

/** The film that a long film follows: it stands on the canvas, or was added on the node's card. */
export function referenceFilm(
  canvas: Canvas,
  node: CanvasNode | undefined,
  id: string | undefined,
): CanvasNode | undefined {
  const added = node?.references.find((one) => one.id === id && one.kind === "video");
  return canvas.nodeById(id) ?? (added && { ...NOWHERE, ...added, type: "video", title: added.name });
}

export function longfilmPlanRecord(
  canvas: Canvas,
  film: PlannedFilm,
  preflight: PlanCheck | null,
): LongFilmPlan {
  const { node, source, mode, audioSource, reference, storyBible = null } = film;
  const { modelId, label, maxSeconds } = longformModelInfo(canvas.scene, node, mode, "", source);
  return {
    source,
    mode,
    audioSource,
    storyBible,
    preflight,
    version: film.planVersion ?? 1,
    createdAt: Date.now(),
    multiShot: film.multiShot === true,
    strategy: film.plan.strategy,
    total: totalOf(film),
    model: { modelId, label, maxSeconds },
    events: recordedEvents(reference?.events),
    shots: film.shots.map((shot) => {
      const {
        cuts = [],
        transitionType = "hard_cut",
        firstFramePrompt = "",
        sfx = "",
        sceneId = "",
        characters = [],
        prompt,
        line,
      } = shot;
      const { given = film.written?.[shot.index].prompt } = shot;
      const told = { firstFramePrompt, sfx, sceneId, characters, prompt, line, given };
      return { ...recordedShot(shot), cuts, cutCount: cuts.length, transitionType, ...told };
    }),
    keyframesFirst: film.keyframesFirst !== false,
    analysis: recordedEvidence(reference?.analysis),
  };
}
