// The study of one film. Times and motion are measured by the tool; all else is judged by whoever looks.

export type Lang = "zh" | "en";

export interface VideoMeta {
  durationSeconds: number;
  fps: number;
  width: number;
  height: number;
  aspect: string;
  codec: string;
  hasAudio: boolean;
}

export interface CastMember {
  id: string;
  name: string;
  note?: string;
}

export interface ShotRecord {
  id: string;
  start: number;
  end: number;
  seconds: number;
  motion: number | null;
  size: string;
  category: string;
  camera: string;
  transitionIn?: string;
  subjects: string[];
  frame: string;
  onscreenText: string;
  audio: string;
  rhythm?: string;
  rhythmNote?: string;
  note?: string;
}

export interface ShotsDoc {
  source: string;
  title: string;
  lang: string;
  meta?: VideoMeta;
  params?: Partial<Params>;
  syncParams?: object;
  seedCuts: number[];
  manualCuts: number[];
  cast: CastMember[];
  shots: ShotRecord[];
}

export interface MotionTrack {
  hz: number;
  values: number[];
}

/** What the gates and the renderers are told besides the document. */
export interface StudyContext {
  lang?: string | null;
  track?: MotionTrack | null;
  /** The keyframes' folder on disk. */
  frameDir?: string | null;
  /** The same folder as the report's page names it. */
  frameRel?: string;
  frameExists?: Record<string, boolean>;
  video?: string;
}

export const DEFAULT_PARAMS = {
  sceneThreshold: 0.3,
  minShotSeconds: 0.3,
  boundaryTolerance: 0.05,
  endTolerance: 0.25,
  cutTolerance: 0.1,
  staticMaxMotion: 1.5,
  busyMinMotion: 12,
  motionGateMinSeconds: 1,
  minFrameChars: 12,
  minFrameWords: 8,
  minRhythmChars: 8,
  minRhythmWords: 5,
  hookWindowSeconds: 5,
  flatRun: 6,
  trackHz: 5,
  frameDir: "frames",
};
export type Params = typeof DEFAULT_PARAMS;

export const paramsOf = (doc: Pick<ShotsDoc, "params">): Params => ({ ...DEFAULT_PARAMS, ...doc.params });

/** Two times that differ by no more than this are the same time, rounded apart. */
export const SAME_TIME = 0.011;

export const shotNo = (index: number) => `S${String(index + 1).padStart(2, "0")}`;

export const langOf = (doc: Pick<ShotsDoc, "lang">, asked?: string | null): Lang =>
  (asked || doc.lang) === "en" ? "en" : "zh";

// People and models edit the file, so a field may hold anything.
export const listOf = <Item>(value: Item[] | undefined): Item[] => (Array.isArray(value) ? value : []);
export const textOf = (value: unknown) => String(value ?? "");
/** Models leave out the brackets round a single entry. */
export const entriesOf = <Item>(value: Item | Item[] | undefined): Item[] =>
  textOf(value) === "" ? [] : ([value].flat() as Item[]);
export const isBlank = (value: unknown) => textOf(value).trim() === "";
export const shotsOf = (doc: ShotsDoc) => listOf(doc.shots).map((shot) => ({ ...shot }));
export const castOf = (doc: ShotsDoc) => listOf(doc.cast).map((member) => ({ ...member }));
export const subjectsOf = ({ subjects }: Pick<ShotRecord, "subjects">) => entriesOf<string>(subjects);
export const totalOf = (doc: ShotsDoc) => Number(doc.meta?.durationSeconds) || 0;

/** The film's length, or what its shots add up to where the document does not say. */
export const lengthOf = (doc: ShotsDoc) =>
  totalOf(doc) || shotsOf(doc).reduce((sum, shot) => sum + (Number(shot.seconds) || 0), 0);

export const castName = (doc: ShotsDoc, id: string) =>
  listOf(doc.cast).find((member) => member?.id === id)?.name ?? id;
