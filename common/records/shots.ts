/** A film as its shots, and who and what is seen in them. Shots count from 1. */

/** [ymin, xmin, ymax, xmax], each from 0 to 1000 of the picture. */
export type Box = [number, number, number, number];

export interface ShotScan {
  durationSec: number;
  width: number;
  height: number;
  /** Empty when there is no cut, which is an answer like any other. */
  strategy: "scene" | "scene-candidates" | "";
  threshold: number;
  sampleCount: number;
  peak: number;
  /** Of the usual scan. */
  cuts?: number[];
  /** Of the scan in detail. */
  cutCandidates?: number[];
}

export interface ShotFrame {
  time: number;
  mediaUrl: string;
  name: string;
  bytes: number;
  durationSec: number;
}

export interface CastEntry {
  name: string;
  /** The shots in which it is seen. */
  frames: number[];
  duty?: string;
  /** A product's may lie beyond the last shot. */
  bestFrame?: number;
  /** On the frame of `bestFrame`. */
  bbox?: Box;
  preview?: string;
}
/** The most important first. */
export const ROLE_TIERS = ["lead", "co-lead", "supporting"] as const;
export type CastRole = CastEntry & { tier?: (typeof ROLE_TIERS)[number] };
export type CastProduct = CastEntry & { tier?: "hero" | "prop" };

export interface CastAnalysis {
  hook: string;
  rhythm: string;
  protagonistSummary: string;
  shotRoles: string[];
  shotVisuals?: string[];
  shotDialogues?: string[];
}

export interface ShotCast {
  roles: CastRole[];
  products: CastProduct[];
  scenes: CastEntry[];
  analysis: CastAnalysis | null;
}

export interface ShotFaces {
  shot: number;
  faceCount: number;
  /** From left to right; areas are shares of the frame. */
  persons: { id: string; pos: string; area: number; portraitBbox?: Box }[];
  maxFaceArea: number;
}

export interface DescribeShotsRequest {
  frames?: { mediaUrl?: string; filePath?: string }[];
  shots?: { shot?: number; start?: number; end?: number; text?: string }[];
  transcript?: string;
  model?: string;
}

export interface DescribedShots {
  cast: ShotCast;
  note: string;
  /** Also of answers that could not be used. */
  credits: number;
  /** Absent when the cast is only numbered. */
  model?: string;
  cvInfo?: { cvMs: number; detector: string; shots: ShotFaces[] } | null;
}

export interface SplitResult extends ShotScan, Pick<DescribedShots, "cast" | "note" | "credits" | "model"> {
  cuts: number[];
  /** One for each shot. */
  frames: ShotFrame[];
}
