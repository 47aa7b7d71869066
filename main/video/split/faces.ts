import type { ShotFaces } from "../../../common/records/shots";
import { inheritedEnv } from "../../base/child-env";
import { runProgram } from "../../base/run-program";

export interface FaceRequest {
  paths: string[];
  /** Smaller faces, as a share of the frame, do not count. */
  minArea: number;
}

export interface FaceCheck {
  shots: ShotFaces[];
  /** All frames, numbered, with a green box around each face. */
  contactSheetDataUrl: string;
  cols: number;
  rows: number;
  cvMs: number;
  detector: string;
}

/** Null whenever it did not work: the cast is then recognised without it. */
export type CheckFaces = (paths: string[], signal?: AbortSignal) => Promise<FaceCheck | null>;

const CV_MIN_FACE_AREA = 0.001;
const MAX_ANSWER = 16_000_000;

/** Counts faces in a process of its own, which would else hold this one still for seconds. */
export function createFaceCheck({ script, timeout }: { script: string; timeout: number }): CheckFaces {
  return async function analyzeFramesLocalCv(files, signal) {
    const request: FaceRequest = { paths: files.filter(Boolean), minArea: CV_MIN_FACE_AREA };
    if (request.paths.length === 0) return null;
    try {
      const { code, stdout } = await runProgram(process.execPath, [script], {
        input: JSON.stringify(request),
        env: inheritedEnv(),
        timeout,
        keep: MAX_ANSWER,
        signal,
      });
      const found: FaceCheck | null = code === 0 ? JSON.parse(stdout) : null;
      return Array.isArray(found?.shots) ? found : null;
    } catch {
      return null;
    }
  };
}
