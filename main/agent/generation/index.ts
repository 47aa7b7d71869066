/*
 * Builds the agent's media tools around one gateway and one store of paid pictures. The image tool
 * notes its purchases in that store, and `arrived` and `resume` look at the same one, so a caller
 * can wait for pictures that the tool has ordered. The functions about owed and coming films get
 * the options bound here, which leaves callers to pass only the film or task.
 */
import { join } from "node:path";
import type { VideoOrder } from "../../../common/gateway";
import type { Gateway } from "../../gateway";
import type { GenerationLedger } from "../../stores/generation-ledger";
import type { ProjectMoves } from "../../stores/project-moves";
import type { ProjectStore } from "../../stores/project-store";
import type { VideoTools } from "../../video";
import type { CanvasBridge } from "../canvas-bridge";
import { failed } from "../failures";
import { createAudioTool } from "./audio";
import { createFilmTool, mayCome, whyOwed } from "./film";
import { createImageTool } from "./image";
import { createGridTool } from "./image-grid";
import { createPaidPictures } from "./paid-pictures";
import { createPrices } from "./prices";
import { writeVideoNode } from "./video-node";
import { createVoiceTool } from "./voices";

export interface GenerationOptions {
  gateway: Gateway;
  canvas: Pick<CanvasBridge, "call">;
  projects: Pick<ProjectStore, "list">;
  projectMoves: ProjectMoves;
  generations: GenerationLedger;
  videoTools: Pick<VideoTools, "extractDialogueVoices" | "stitchImageGrid">;
  userData: string;
  log(line: string): void;
}

/** The tools that make media for the agent, and put them on the canvas. */
export function createGenerationTools(options: GenerationOptions) {
  const { gateway, generations, videoTools, userData } = options;
  // Building the store already reads the file and drops purchases that got no answer; deliveries
  // left by an earlier start begin only with `resume`.
  const paidPictures = createPaidPictures({ ...options, file: join(userData, "paid-pictures.json") });
  return {
    ...createPrices(gateway),
    image: createImageTool({ gateway, paidPictures }),
    video: writeVideoNode,
    audio: createAudioTool({ gateway, generations }),
    extractVoices: createVoiceTool(videoTools),
    stitchImageGrid: createGridTool(videoTools),
    submitVideoNode: createFilmTool({ gateway, generations }),
    whyOwed: (film: Parameters<typeof whyOwed>[0]) => whyOwed(film, options),
    mayCome: (task: string, seconds?: number | string) => mayCome(task, seconds, options),
    // Turns the check into text: an empty string when the gateway accepts the order, otherwise the
    // reason. A rejected check therefore does not reject this promise.
    whyNoFilm: (order: VideoOrder) =>
      gateway.checkVideo(order).then(
        () => "",
        (error) => failed(error, "视频生成失败").error ?? "",
      ),
    paidPictures,
    arrived: paidPictures.arrived,
    /** What an earlier start of the program has paid for still lands. */
    resume: paidPictures.resume,
  };
}
