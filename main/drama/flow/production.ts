import type { Checkpoint, Message, Run } from "../../agent/run/state";
import type { XijuGuard } from "../guard";
import type { DramaImageRecord } from "../pictures";
import type { StoryboardSnapshot } from "../storyboard/table";
import type { Filmed } from "./filmed";

/** A run under a guard. Everybody in this folder gets this record. */
export interface Production {
  run: Run;
  guard: XijuGuard;
  /** What the run goes on from. */
  from?: Checkpoint;
  /** How many of the run's attachments have been looked at; undefined before the first look. */
  placedPhotos?: number;
  /** What the user has sent for the film, as a model sees it. */
  pictures?: Message;
  /** Who has played in the films before this one. */
  earlierPeople?: string;
  /** The film that is there, and what its clips were written from. */
  filmed?: Filmed;
  /** The user wants nothing else than that it goes on. */
  goesOn: boolean;
  /** The stage that they have confirmed together with a wish: what is made for that needs no further yes. 0 without one. */
  confirmedStage: number;
  /** The film was done already, and the user wants something of it. */
  isChange: boolean;
  /** How often the host has read documents itself; it keeps the ids of their cards apart. */
  referenceBatch: number;
  /** What happens once a run. */
  done: Set<"stage4Handoff" | "stage6Handoff" | "stage6Cue" | "hostStage6">;
  /** Its pictures were all there, and the user wants something changed before it goes on. */
  isRevised: boolean;
  /** What the host has to say of the clips that it has laid. */
  closing?: () => Promise<string>;
  /** Words that may want all at once, or to see something first; empty when they are clear. */
  unclearPace: string;
  /** The run's message says how long the film is to be. */
  namesLength: boolean;
  /** The film is only to follow what its user has changed. */
  follows: boolean;
  /** The length of the storyboard that was refused last for it. */
  refusedSeconds?: number;
  /** The storyboard as it stood before the step. */
  tableBefore: StoryboardSnapshot | null;
  /** The same before the model has done anything for the message. */
  tableFound?: StoryboardSnapshot | null;
  /** The model has changed clips for it. */
  changesClips?: boolean;
  /** Those whose keyframes the user has declined. */
  declinedClips: number[];
  /** Not every picture of the newest batch could be made. */
  lacksPictures: boolean;
  /** It was only another version of what is there: if that fails once more, the film goes on without. */
  triesAgain: boolean;
  /** The same of its clips. */
  lacksClips: boolean;
  /** As they were when redrawn ones were last looked for. */
  knownPictures: DramaImageRecord[];
  /** Keyframes, by their titles, that do not fit their clips, as the user has heard before. */
  toldFrames: string[];
  /** By their titles; the user has deleted them. */
  lostPictures: string[];
}

/** Whether it happens now for the first time. */
export function isFirst({ done }: Production, event: Parameters<Production["done"]["add"]>[0]): boolean {
  return !done.has(event) && Boolean(done.add(event));
}

/** Whoever wants another frame learns it before a picture is bought. */
export const frameNotice = ({ guard }: Production) =>
  guard.isDaihuoShipin ? "短剧的视频都是 9:16 竖屏。" : "";

export const isStepByStep = ({ input, settings }: Run) => input.stepByStep ?? settings.stepByStep;
