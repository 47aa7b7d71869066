export interface StitchClip {
  url: string;
  /** Seconds that it fills, however long it is itself. */
  span?: number;
  start?: number;
  end?: number;
  /** The second of the track that is heard when it begins; else the track goes on from the clip before. */
  trackAt?: number;
  /** False when nobody speaks in it: it is not made as loud as speech, and no music yields to it. True when somebody must. */
  isSpoken?: boolean;
}

export interface TrackLine {
  /** The second of the film in which it begins, unless the line before it still lasts. Without one it is not heard. */
  at?: number;
  text: string;
}

export interface StitchRequest {
  clips: StitchClip[];
  /** A track under the whole film; one without sound counts as none. */
  audioUrl?: string;
  /** The track is music under what is said in the clips. */
  trackYields?: boolean;
  /** What is read in the track, when each line has a place of its own in the film. */
  trackLines?: TrackLine[];
  keepClipAudio?: boolean;
  /** The clips' own sound fades out and in at a cut, which takes no time. */
  audioCrossfadeMs?: number;
  normalizeAudio?: boolean;
  /** A short clip is slowed, to half its speed at most, before its last picture is held. */
  avoidFreezePad?: boolean;
  /** Music, repeated to the end. */
  bgmUrl?: string;
  bgmVolume?: number;
  bgmDucking?: boolean;
  /** 0 follows the clips. */
  width?: number;
  height?: number;
  fps?: number;
  /** Seconds in which each clip fades into the next; 0 cuts. */
  transition?: number;
  label?: string;
}

export interface StitchFacts {
  segments: number;
  audioMuxed: boolean;
  /** The track's length before its end was cut off; with the clips' own sound, the film's without those that should speak and have none. */
  audioSec: number;
  shotDurations: number[];
}
