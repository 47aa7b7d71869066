/*
 * Lets a page export a timeline and analyse a source, with both answers in an `Envelope`. The
 * caller supplies `jobId` with the export, and each progress event carries one, so a listener can
 * tell concurrent exports apart.
 */
import type { SavedMediaFile } from "../gateway";
import type { Analysis, Timeline } from "../quickcut/messages";
import { call, type Envelope, event } from "./define";

export interface ExportedCut extends SavedMediaFile {
  seconds: number;
  width: number;
  height: number;
  encoder: string;
}

export interface ExportProgress {
  percent: number;
  seconds: number;
  total: number;
}

export const quickcut = {
  /** Its progress is told under the id. */
  export: call<{ timeline: Timeline; jobId: string }, Envelope<ExportedCut>>("kelvo:quickcut:export"),
  analyze: call<{ src: string; kind: string }, Envelope<Analysis>>("kelvo:quickcut:analyze"),
  onProgress: event<ExportProgress & { jobId: string }>("kelvo:quickcut:progress"),
};
