import type { FilmTranscript } from "../../../common/channels/video-tools";
import type { SplitResult } from "../../../common/records/shots";
import type { ViralTemplate } from "../../../common/records/viral";

export interface ReferenceVideo {
  mediaUrl: string;
  title: string;
  platform: string;
  /** 0 when they are not known. */
  durationSec: number;
  width: number;
  height: number;
  sourceUrl: string;
  /** The text that it was downloaded for. */
  rawInput: string;
}

/** A video with what has been found of it; another video is another study. */
export interface Study {
  video: ReferenceVideo;
  split?: SplitResult;
  transcript?: FilmTranscript;
  /** What could not be done, though the template could be made. */
  notes?: string[];
  template?: ViralTemplate;
}

export interface DeconstructState {
  urlInput: string;
  withAiEnrich: boolean;
  withReverse: boolean;
  /** Present while something runs. */
  progress?: { text: string; percent: number };
  error: string;
  study?: Study;
}
