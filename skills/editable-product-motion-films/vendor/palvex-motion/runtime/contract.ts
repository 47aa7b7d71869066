// What a film's page, the runtime, the player and the command line know of each other.

/** A sounding element, in seconds of the film. `offset` is where in its file it begins. */
export interface Track {
  src: string;
  start: number;
  length: number;
  offset: number;
  volume: number;
}

export interface FilmFacts {
  width: number;
  height: number;
  duration: number;
  tracks: Track[];
}

export interface Engine {
  duration(): number;
  setMuted(muted: boolean): void;
  preview(t: number, playing: boolean): void;
  /** Settles when the page shows exactly this time, footage included. */
  seek(t: number): Promise<void>;
  facts(): FilmFacts;
}

export interface EngineConfig {
  /** "live": footage and sound play by themselves while the film plays. */
  video?: "live";
  /** A file that does not load is passed over. */
  lenient?: boolean;
}

export interface FilmWindow {
  __omConfig?: EngineConfig;
  __omReady?: boolean;
  __omBootFailed?: string;
  __omEngine?: Engine;
  __omFiles?: Record<string, string>;
  omDraw?(t: number): void;
}
