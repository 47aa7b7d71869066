import type { SavedMediaFile, VideoOrder } from "../gateway";
import { type Fields, fieldsOf, isRecord, listOf } from "../values";

/** A film that nobody waits for any more, and that may come all the same. */
export interface LateFilm {
  /** Its card. */
  id: string;
  title: string;
  task: string;
  /** It was ordered like the one that is asked about. */
  isSame: boolean;
}

/** The model that a sound names which was taken out of a film. */
export const SEPARATED_SOUND = "分离音轨";

/** A subject with several pictures takes as many numbers in a prompt. */
export const withPictureCount = (title: string, count = 0) => (count > 1 ? `${title}（${count} 张）` : title);

/** A node as the canvas describes it to tools. A list tells less of it than a single read. */
export interface NodeView {
  id: string;
  type: string;
  title?: string;
  name?: string;
  /** Of a stored group. */
  label?: string;
  status: string;
  x?: number;
  y?: number;
  width?: number;
  height?: number;
  parentId?: string;
  derivedFrom?: string;
  derivedKind?: string;
  /** The films and sounds that it was joined from. */
  joinedFrom?: string[];
  /** Where it was asked for: the nodes from which it was copied. */
  copyOf?: string[];
  hasSrc?: boolean;
  /** The user does not see it. */
  hidden?: boolean;
  src?: string;
  path?: string;
  /** Its file was put there as it is: nothing that the card says has made it. */
  imported?: boolean;
  error?: string;
  credits?: number | null;
  /** `photo`: the name of one that only lies on its card; only when these were asked for. */
  upstream?: { id: string; type: string; photo?: string }[];

  text?: string;
  columns?: string[];
  rows?: string[][];
  rowCount?: number;

  /** How many pictures a subject has. */
  memberCount?: number;
  /** The pictures of a subject. */
  members?: { name: string; src: string }[];

  url?: string;
  resolvedMediaUrl?: string;
  platform?: string;
  author?: string;

  mediaWidth?: number;
  mediaHeight?: number;
  durationSec?: number;
  start?: number;
  end?: number;
  camera?: Fields;
  livePhoto?: boolean;
  /** The files that phones take for it, when it moves. */
  liveOutputs?: SavedMediaFile[];
  reversedPrompt?: string;
  layerScanCache?: unknown[];

  prompt?: string;
  modelId?: string;
  model?: string;
  ratio?: string;
  seconds?: number;
  resolution?: string;
  audioVoiceId?: string;
  videoSubjectToReplace?: string;
  /** What is said in it, a line each. */
  dialogue?: string;
  /** The film that it is a clip of. */
  segment_group?: string;
  segment_index?: number;
  remoteTaskId?: string;
  refVideos?: string[];
  /** The ids and addresses of what fed it when it was drawn on its own card; only when it was asked for. */
  madeFrom?: string[];
  /** The shots that a film was joined from, by an agent or by its group; only when they were asked for. */
  shots?: string[];
  /** The rows of its film's storyboard that a clip was written from; only when they were asked for. */
  filmed?: { rows?: string[][] };
  /** The clip of its film whose end it begins with; only when it was asked for. */
  previous?: string;
  /** It shows what an agent has put there, and nothing of the user's own; only when it was asked for. */
  isAgents?: boolean;
  /** Its user has changed the prompt that agents have written; with that. */
  isReworded?: boolean;
  /** What a film's clip would begin with, where that is still as it was before a change, and how it is made anew. */
  beginning?: string;
  /** The words that it was asked with, as they are to stand on its card before it is ordered; only for a planned film's clip. */
  forCard?: string;
  /** What its card would send; only when it was asked for. */
  videoInput?: VideoOrder;
  /** With that: what goes into the film, and its words, as a user reads them. */
  inWords?: { madeFrom: string[]; prompt: string };
  /** With that: the task of this very order that was given up, though its film may still come. */
  owedTask?: string;
  /** With that: the late films of the canvas. */
  late?: LateFilm[];
  /** With that: how many seconds of its film it fills, and why it cannot fill any other number. */
  span?: number;
  /** With that: how many it was given since it was made. */
  nextSpan?: number;
  lengthLock?: string;
  /** With that: why it must not be sent as it is. */
  whyHeld?: string;
}

/**
 * What `canvas_get_node` can be asked and told. The main process and the page share these names; a misspelt one does not
 * compile.
 */
export type NodeQuestion = {
  id?: unknown;
  /** Its words are for the model, which has known them in this state. */
  told?: boolean;
  seen?: string;
  /** Photos that only lie on a card are told, too, and may be read and followed by the ids that they have there. */
  with_photos?: boolean;
  with_maker?: boolean;
  with_made_from?: boolean;
  with_baseline?: boolean;
  with_speakers?: boolean;
  with_previous?: boolean;
  /** What its card would send, had it these settings. */
  with_video_input?: boolean;
  prompt?: unknown;
  model?: unknown;
  ratio?: unknown;
  resolution?: unknown;
  video_subject_to_replace?: unknown;
  /** Whoever orders it brings the first clip's voices to the others, or can cut them. */
  voices_follow?: boolean;
  cuts_voices?: boolean;
  /** In place of an id: the film's card that is called so, or the one of these. */
  card_titled?: string;
  reference_node_ids?: string[];
  /** The only one that writes: its reader has taken note of the table as it is. */
  ack_baseline?: boolean;
};

/** What `canvas_update_node` is to change, each only when given, and what its caller knows. */
export type NodeChange = {
  id?: unknown;
  title?: unknown;
  prompt?: unknown;
  /** Of a text. */
  content?: unknown;
  columns?: unknown;
  rows?: unknown;
  /** All that feeds it from now on. */
  reference_node_ids?: unknown;
  append_reference_node_ids?: unknown;
  /** In which state it was read, with the photos on its card or without. */
  seen?: string;
  with_photos?: boolean;
  /** The table whose lines a film's clip speaks. */
  storyboard?: unknown;
  /** The agent's run, with what its user wants. */
  writer?: { run: string; wish: string };
};

/** What the program notes on a node with `canvas_note_node`. */
export type NodeNote = {
  id?: unknown;
  /** What its clips, or it as one of them, were written from. */
  filmed?: Fields & { rows?: string[][] };
  /** Nobody speaks in its film. */
  nobody_heard?: boolean;
  /** Cards of its film, with the numbers that their clips have now. */
  numbered?: [id: string, clip: number][];
};

/** The node in an answer to `canvas_get_node`. */
export const nodeIn = (answer?: { data?: unknown }) =>
  isRecord(answer?.data) ? (answer.data as unknown as NodeView) : undefined;

/** How the canvas answers when it has no such node. One that is slow to answer, or out of reach, has lost nothing. */
export const NODE_MISSING = "找不到节点";
export const isNodeGone = ({ ok, error }: { ok: boolean; error: string }) =>
  !ok && error.includes(NODE_MISSING);

/** The nodes in an answer to `canvas_list_nodes`. */
export const nodesIn = (answer?: { data?: unknown }) => listOf(fieldsOf(answer?.data).nodes) as NodeView[];

/** Read aloud by the program, or spoken into it. A file and the sound of a film may be music. */
export const isVoice = ({ type, imported, model }: Partial<Pick<NodeView, "type" | "imported" | "model">>) =>
  type === "audio" && !imported && model !== SEPARATED_SOUND;
