import type { FilmMode, FilmSource } from "../../models/longfilm";
import type { MediaKind } from "../../models/types";
import type { PlacedShot } from "../shot-schedule";
import type { FrameSample } from "./boundaries";
import type { BuildReview } from "./build-review";
import type { Scene } from "./changed-segments";
import type { DirectorPlan, TransitionType } from "./director-plan";
import type { ContentEvent } from "./events";
import type { CalledSpeakers } from "./film-speakers";
import type { Called } from "./people";
import type { PlanCheck } from "./plan-check";
import type { InShotCut, PlannedShot } from "./shot-planner";

/* What a long video keeps on its group and on its shots. It is saved with the project. */

/** The source's own track; what each segment says itself; one voice over the whole film. */
export type AudioSource = "original" | "segments" | "narration";

export interface StoryBible extends Omit<DirectorPlan, "shots" | "isShortened"> {
  /** What else its people are called. */
  called?: Called;
}

export interface LongfilmBeat {
  prompt: string;
  line: string;
}

/** One row of a long film's shot table. Only a reference gives reasons; only an idea gives the cast. */
export interface LongfilmPlanShot
  extends PlacedShot,
    LongfilmBeat,
    Partial<Omit<PlannedShot, keyof PlacedShot>> {
  firstFramePrompt?: string;
  sfx?: string;
  sceneId?: string;
  characters?: string[];
  /** These are all who are seen: whom else its text names is elsewhere. */
  isRead?: boolean;
  /** The wired pictures of places in which it plays; left out where nobody has said. */
  places?: string[];
  /** The wired pictures of things that come only later. */
  notYet?: string[];
  /** The lines of a written shot, each with its speaker before it. */
  said?: string;
  transitionType?: TransitionType;
  /** One more than `cuts`. */
  beats?: LongfilmBeat[];
  /** The row before its user changed what it shows: who is there by now is asked before it is ordered. */
  changedFrom?: Scene;
  /** Its prompt as it was planned, where the table tells what its clip says since, or its user has changed it. */
  given?: string;
}

export interface ClipEvidence {
  /** "visual" when a model has described at least one frame. */
  mode: "visual" | "structural";
  sceneCuts: number[];
  samples: FrameSample[];
  notes: string[];
  credits: { describe: number };
}

/** Who laid the segments out, or why the model did not. */
export interface PlannerInfo {
  model: string;
  ok: boolean;
  credits: number;
  reason?: string;
}

export type RecordedEvent = Pick<
  ContentEvent,
  "id" | "start" | "end" | "title" | "observed" | "role" | "text" | "boundary" | "confidence"
>;

export type RecordedShot = PlacedShot &
  Pick<PlannedShot, "eventIds"> &
  Partial<Omit<LongfilmPlanShot, "splitReason" | "cutReason" | "boundaryBasis">> & {
    splitReason: string;
    cutReason: string;
    boundaryBasis: PlannedShot["boundaryBasis"] | null;
  };

/** The plan as it was confirmed; review and re-planning go by it. */
export interface LongFilmPlan {
  version: number;
  createdAt: number;
  source: FilmSource;
  mode: FilmMode | "";
  strategy: string;
  total: number;
  audioSource: AudioSource;
  model: { modelId: string; label: string; maxSeconds: number };
  events: RecordedEvent[];
  shots: RecordedShot[];
  analysis: ClipEvidence | null;
  preflight: PlanCheck | null;
  planner?: PlannerInfo | null;
  multiShot?: boolean;
  storyBible?: StoryBible | null;
  keyframesFirst?: boolean;
}

export interface Music {
  bgmUrl?: string;
  bgmTitle?: string;
  /** From 0.1 to 0.5. */
  bgmVolume?: number;
  bgmDucking?: boolean;
}

export interface LongVideoRecord extends Music {
  /** Of a film that is made clip by clip: which names of those who speak mean the same person. */
  called?: CalledSpeakers;
  /** "prompt" when it follows a plan, not a source film. */
  kind?: string;
  source?: FilmSource;
  mode?: FilmMode;
  /** The node on which it was planned; a short drama has none. */
  sourceId?: string;
  refSourceId?: string;
  total?: number;
  targetSeconds?: number;
  /** The length that its node asked for when it was laid; 0 for one take. */
  askedSeconds?: number;
  /** A hash of the texts that it was planned from. */
  idea?: string;
  /** The text of its node when it was laid, if that is read out. */
  script?: string;
  shotCount?: number;
  audioSource?: AudioSource;
  narration?: boolean;
  /** The track under the whole film. */
  audioUrl?: string;
  masterId?: string;
  storyBible?: StoryBible | null;
  /** What its shots say since the scene's card tells of another place. */
  place?: string;
  keyframesFirst?: boolean;
  keyReady?: boolean;
  plan?: LongFilmPlan;
  /** The earlier ones. */
  planVersions?: LongFilmPlan[];
  review?: BuildReview & { at: number };
  stitchedAt?: number;
  /** Seconds; they count only when `transitionExplicit`. */
  transition?: number;
  transitionExplicit?: boolean;
  /** Of the pictures that are drawn for it. */
  ratio?: string;
  modelId?: string;
  hasCharacter?: boolean;
}

/** What a clip takes along when a new plan keeps it. */
interface KeptWithClip {
  dialogue?: string;
  beats?: LongfilmBeat[];
  /** Every compile starts from it. */
  rawPrompt?: string;
  /** The end of that text, where it was typed behind the lines: it happens after them. */
  ending?: string;
  structured?: boolean;
  /** The card as it was read last, where its user has changed it; `written` is then what the program would say. */
  readAs?: string;
  characters?: string[];
  isRead?: boolean;
  said?: string;
  /** Of those characters, as its prompts tell it; before it the film's `place`. */
  looks?: string;
  /** The lead's picture when its take was ordered. */
  leadSrc?: string;
  sfx?: string;
  /** The take whose voices have been asked for. */
  listenedSrc?: string;
}

export interface LongVideoShotRecord extends KeptWithClip {
  index?: number;
  /** Its place in the source, and in a track that was made for the whole plan. */
  start?: number;
  end?: number;
  /** What it fills of the film. */
  span?: number;
  /** What it will fill once the take has landed that was ordered in another length. */
  nextSpan?: number;
  /** The order from which its present film came. `orderedAs` tells of the last one, which may have failed. */
  filmOrder?: string;
  cuts?: Pick<InShotCut, "at" | "offset" | "label">[];
  /** The prompt as the planner last wrote it; any other is the user's. */
  written?: string;
  /** Older films have noted only its hash. */
  writtenHash?: string;
  isContinuation?: boolean;
  /** The take of the shot before whose end it has. */
  tailOf?: string;
  /** The film's pictures have been put on it. */
  hasPictures?: boolean;
  /** Who speaks in the film that was ordered last, as that list knows them. */
  speaking?: string[];
  /** The voices that it was given: one of them that it lacks was taken off by the user. */
  voices?: string[];
  changedFrom?: Scene;
  /** The photos that its own words named when its prompt was written last. */
  named?: string[];
  /** The take that a later plan has kept, or is to make again in a better quality, as it was made. */
  made?: {
    src?: string;
    durationSec?: number;
    mediaKind?: MediaKind;
    madeFrom?: string[];
    modelId?: string;
    videoTier?: string;
  };
  transitionType?: TransitionType;
  usesAnchor?: boolean;
}

export function keptWithClip(shot: KeptWithClip): Record<keyof KeptWithClip, unknown> & KeptWithClip {
  const { rawPrompt, ending, structured, readAs, beats, looks, sfx } = shot;
  const { dialogue, said, characters, isRead, listenedSrc, leadSrc } = shot;
  const told = {
    rawPrompt,
    ending,
    structured,
    readAs,
    beats,
    looks,
    sfx,
    dialogue,
    said,
    characters,
    isRead,
  };
  return { ...told, listenedSrc, leadSrc };
}

const DEFAULT_BGM_VOLUME = 0.22;

export const musicOf = ({ bgmUrl, bgmTitle, bgmVolume, bgmDucking }: Music): Required<Music> => ({
  bgmUrl: bgmUrl ?? "",
  bgmTitle: bgmTitle ?? "",
  bgmVolume: Number(bgmVolume) || DEFAULT_BGM_VOLUME,
  bgmDucking: bgmDucking !== false,
});

export const USUAL_SOUND: Record<FilmSource, AudioSource> = {
  ref: "original",
  script: "narration",
  idea: "segments",
};

export const audioSourceOf = ({ audioSource, kind, source = "idea" }: LongVideoRecord): AudioSource =>
  audioSource ?? (kind === "prompt" ? USUAL_SOUND[source] : "original");

export const recordedEvents = (events: ContentEvent[] = []): RecordedEvent[] =>
  events.map(({ id, start, end, title, observed, role, text, boundary, confidence }) => ({
    id,
    start,
    end,
    title,
    observed,
    role,
    text,
    boundary,
    confidence,
  }));

export const recordedShot = (shot: Omit<LongfilmPlanShot, keyof LongfilmBeat>): RecordedShot => ({
  index: shot.index,
  start: shot.start,
  end: shot.end,
  span: shot.span,
  seconds: shot.seconds,
  splitReason: shot.splitReason ?? "",
  cutReason: shot.cutReason ?? "",
  cutLabel: shot.cutLabel ?? "",
  cutKinds: shot.cutKinds ?? [],
  boundaryBasis: shot.boundaryBasis ?? null,
  eventIds: shot.eventIds ?? [],
});

export function recordedEvidence(analysis: ClipEvidence | null | undefined): ClipEvidence | null {
  if (!analysis) return null;
  const { mode, sceneCuts, samples, notes, credits } = analysis;
  return { mode, sceneCuts, samples, notes, credits };
}

export const recordedCuts = (cuts: InShotCut[] = []) =>
  cuts.map(({ at, offset, label }) => ({ at, offset, label }));
