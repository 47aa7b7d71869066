/*
 * Asks a vision model who and what appears in a film's frames, and turns the answer into a cast
 * with a note and its cost. describeShots first tries the local face check, builds the prompt from
 * it, then goes through the models until an answer can be parsed. Without one it falls back to the
 * numbered cast. describeFramesRaw sends a caller's own prompt and images, without faces, parsing
 * or a second model.
 */
import { existsSync } from "node:fs";
import type { DescribedShots, DescribeShotsRequest, ShotCast } from "../../../common/records/shots";
import { reasonOf, trimmedText } from "../../../common/values";
import type { DescribeFramesRequest } from "../../chat/looking";
import type { Work } from "../../media/ffmpeg";
import type { Materials } from "../../media/material";
import { need } from "../bench";
import { parseCast } from "./cast-answer";
import { castPrompt } from "./cast-prompt";
import type { CheckFaces, FaceCheck } from "./faces";
import { MAX_SHOTS } from "./scan";

export type DescribeFrames = (
  request: DescribeFramesRequest,
) => Promise<{ text: string; model: string; credits: number | null }>;

export interface RecognitionOptions {
  materials: Pick<Materials, "localMediaPath">;
  describeFrames: DescribeFrames;
  checkFaces: CheckFaces;
}

const VLM_PRIMARY_MODEL = "qwen3.8-omni-flash";
const VLM_FALLBACK_MODEL = "gemini-4-hydrogen";
const DESCRIBE_TIMEOUT = 90_000;
const ANSWER_TOKENS = 1800;

/** Stands in when nobody has looked. */
export const numberedCast = (shots: number): ShotCast => ({
  roles: [{ name: "角色 A", frames: [1] }],
  products: [],
  scenes: Array.from({ length: shots }, (_, index) => ({ name: `场景 ${index + 1}`, frames: [index + 1] })),
  analysis: null,
});

function noteOf({ roles, products, scenes }: ShotCast, faces: FaceCheck | null): string {
  // If no role is marked as lead, the first one is named in the note.
  const lead = roles.find(({ tier }) => tier === "lead") ?? roles[0];
  const hero = products.find(({ tier }) => tier === "hero");
  const tags = [lead && `主角：${lead.name}`, hero && `主推：${hero.name}`].filter(Boolean).join(" / ");
  return [
    `已识别 ${roles.length} 个角色`,
    products.length > 0 && `${products.length} 个商品`,
    `${scenes.length} 个场景${tags && `（${tags}）`}`,
    faces && `${faces.detector}(${faces.cvMs || 0}ms)`,
  ]
    .filter(Boolean)
    .join(" · ");
}

/** Who and what is in a film, told by a model that sees one picture of each shot. */
export function createRecognition({ materials, describeFrames, checkFaces }: RecognitionOptions) {
  /** Whatever goes wrong becomes a note beside a numbered cast; only a stop before anything is paid throws. */
  async function describeShots(
    request: DescribeShotsRequest,
    { signal }: Work = {},
  ): Promise<DescribedShots> {
    const given = Array.isArray(request.frames) ? request.frames : [];
    const frames = given.filter((frame) => frame?.mediaUrl).slice(0, MAX_SHOTS);
    if (frames.length === 0) {
      // numberedCast names one role even for zero shots, so the roles are emptied here.
      return { cast: { ...numberedCast(0), roles: [] }, note: "没有可识别的画面", credits: 0 };
    }
    const addresses = frames.map(({ mediaUrl }) => String(mediaUrl));
    // A frame's own file is preferred, then the one that the media store knows for its address.
    // The empty string means that there is none and makes the check below fail.
    const files = frames.map(({ filePath }, index) =>
      filePath && existsSync(filePath) ? filePath : (materials.localMediaPath(addresses[index]) ?? ""),
    );
    // One missing file rules out the face check altogether: checkFaces leaves out empty paths,
    // which would shift the shot numbers on the sheet against the frames.
    const faces = files.every(existsSync) ? await checkFaces(files, signal) : null;
    // createFaceCheck answers null for a stopped run as for a failed one, so the signal itself has
    // to be asked before a model is called.
    need(!signal?.aborted, "已停止", "CANCELLED");

    const prompt = castPrompt(frames.length, faces, request);
    const images = faces?.contactSheetDataUrl ? [faces.contactSheetDataUrl] : addresses;
    // Adds up over all models, since an answer that cannot be parsed has its cost as well.
    let credits = 0;
    let failure = "";
    // The Set keeps the order and drops a repeat, so asking for the fallback model by name leads
    // to a single call.
    for (const model of new Set([trimmedText(request.model) || VLM_PRIMARY_MODEL, VLM_FALLBACK_MODEL])) {
      // A stop at this point no longer throws: the loop ends and the numbered cast is returned
      // with the credits already spent.
      if (signal?.aborted) break;
      try {
        const limits = { timeout: DESCRIBE_TIMEOUT, maxTokens: ANSWER_TOKENS };
        const answer = await describeFrames({ images, prompt, model, ...limits });
        credits += answer.credits ?? 0;
        const cast = parseCast(answer.text, faces, addresses);
        // Caught just below, so an unreadable answer leads to the next model in the same way as a
        // failed call. Only the last reason reaches the note.
        if (!cast) throw new Error(`${model} 返回内容无法解析`);
        const cvInfo = faces && { cvMs: faces.cvMs, detector: faces.detector, shots: faces.shots };
        return { cast, note: noteOf(cast, faces), credits, model, cvInfo };
      } catch (error) {
        failure = reasonOf(error);
      }
    }
    const note = `画面识别失败（${failure || "未知错误"}），角色/场景按镜头编号命名`;
    return { cast: numberedCast(frames.length), note, credits };
  }

  // Failures of the model go straight to the caller here, unlike in describeShots. Entries that
  // are blank or not strings are dropped before the list is cut to MAX_SHOTS, so they take up no
  // place.
  async function describeFramesRaw(request: Omit<DescribeFramesRequest, "timeout">) {
    const { prompt = "", system = "", maxTokens = 1200 } = request;
    const images = (Array.isArray(request.images) ? request.images : [])
      .filter((image) => typeof image === "string" && image.trim())
      .slice(0, MAX_SHOTS);
    need(images.length > 0, "没有可看的画面", "NO_IMAGE");
    // The model is passed only if one was named; otherwise the key is absent rather than empty.
    const asked = { images, prompt, system, maxTokens, ...(request.model && { model: request.model }) };
    const { text, credits, model } = await describeFrames(asked);
    return { text, credits: credits ?? 0, model };
  }

  return { describeShots, describeFramesRaw };
}
