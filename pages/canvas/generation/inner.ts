import type { ClonedVoice, MinimaxVoice } from "../../../common/gateway";
import type { ModelCatalog } from "../../../common/models/types";
import type {
  GenerationChange,
  GenerationJob,
  GenerationSelector,
} from "../../../common/records/generation-jobs";
import { innerPart } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { VoiceList } from "./catalogue";
import type { PoolPlace } from "./pool";
import type { Run } from "./runs";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  readonly catalog: ModelCatalog;
  /** The account's cloned voices. */
  readonly audioVoices: VoiceList<ClonedVoice>;
  readonly minimaxVoices: VoiceList<MinimaxVoice>;
  loadAudioVoices(force?: boolean): Promise<ClonedVoice[]>;
  loadMinimaxVoices(force?: boolean): Promise<MinimaxVoice[]>;

  /** The result is on its node, or nobody wants it: the main process may forget the job. */
  ackGenerationJob(selector: GenerationSelector): void;
  generationJobs(nodeId?: string): Promise<GenerationJob[]>;
  /** Takes in what the main process says about a settled task. */
  onGenerationWatchEvent(change: GenerationChange): Promise<void>;
  /** Puts a settled task's outcome on its node, unless the node has gone on since. */
  settleGenerationJob(project: string, job: GenerationJob): Promise<void>;

  enterGenerationPool(node: CanvasNode | undefined): PoolPlace;
  /** Does the run's work when it is its turn. Whoever has entered the pool must come here. */
  inPool(run: Run, { slot }: PoolPlace, work: () => Promise<unknown>): Promise<void>;

  /** Puts the reference video's own sound under the node's film. Whatever goes wrong, the film stays as it is. */
  restoreReferenceAudio(node: CanvasNode): Promise<void>;

  /** Registers a run for a node; a run that the node had before ends at its next step. */
  startRun(kind: "generation" | "recover-image" | "resume", nodeId: string, project: string): Run;

  /** Goes on with a run that lost the way to the program; nothing is sent that may have arrived there. */
  takeUpAgain(run: Run): Promise<void>;

  /** Sends what the run's node asks for, when it is its turn, and follows it to its end. */
  generate(run: Run, place?: PoolPlace): Promise<void>;
}

export const inner = innerPart<Inner>();
