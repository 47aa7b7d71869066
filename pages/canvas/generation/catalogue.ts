import { normalizeKelvoMediaUrl } from "../../../common/addresses";
import type { ClonedVoice, MinimaxVoice } from "../../../common/gateway";
import { mergeCatalog } from "../../../common/models/catalogue-rules";
import { type GenerationRules, rulesFor } from "../../../common/models/rules";
import type { ModelCatalog, Scene } from "../../../common/models/types";
import { fieldsOf } from "../../../common/values";
import { friendlyMessage } from "../../friendly-message";
import { type Canvas, extend } from "../core/canvas";
import { isLaidOut } from "../core/media-size";
import { normalizeTableData } from "../core/tables";
import { inner } from "./inner";

declare module "../core/canvas" {
  /** Every generation rule that looks around on the canvas: `canvas.ensureGeneration(node)`, `canvas.modelListFor("video")` … */
  interface Canvas extends GenerationRules {
    /** What the rules see of the canvas. */
    readonly scene: Scene;
    /** Reads the gateway's model lists, once unless forced. Never fails: without them the built-in models serve. */
    loadCatalog(force?: boolean): Promise<ModelCatalog>;
    /** Another key may see other models and voices, and carry more at once. */
    refreshGatewayLists(): void;
  }
}

export interface VoiceList<Voice> {
  list: Voice[];
  loaded: boolean;
}

/**
 * One request at a time; whoever asks meanwhile shares it, unless forced. `isNews` says whether an answer may be taken:
 * one that a forced request has overtaken is that of another key.
 */
function once<Result>(request: (isNews: () => boolean) => Promise<Result>) {
  let running: Promise<Result> | undefined;
  let [asked, taken] = [0, 0];
  return (force = false): Promise<Result> => {
    if (running && !force) return running;
    asked += 1;
    const turn = asked;
    const isNews = () => {
      taken = Math.max(taken, turn);
      return taken === turn;
    };
    const mine = request(isNews).finally(() => {
      if (running === mine) running = undefined;
    });
    running = mine;
    return mine;
  };
}

export function installCatalogue(canvas: Canvas) {
  const gateway = () => canvas.bridge?.mirabo;
  const catalog: ModelCatalog = { image: [], video: [], audio: [], loaded: false, error: "" };

  const scene: Scene = {
    nodeById: canvas.nodeById,
    get edges() {
      return canvas.state.edges;
    },
    catalog,
    get audioModelId() {
      return canvas.ui?.state?.audioModelId;
    },
    get internalModelsUnlocked() {
      return canvas.ui?.state?.unlockedModels;
    },
    normalizeTableData,
    ensureSubjectNode: (node) => canvas.ensureSubjectNode(node),
    normalizeKelvoMediaUrl,
    derivedAudioSourceLabel: (node) => canvas.derivedAudioSourceLabel(node as never),
    shotsBeside: ({ id, parentId }) =>
      parentId
        ? canvas.groupChildren(parentId).filter((node) => node.type === "video" && node.id !== id)
        : [],
    isLaidOut: (node) => isLaidOut(node as never),
  };

  const requestCatalog = once(async (isNews) => {
    const request = gateway()?.models;
    if (!request) return catalog;
    try {
      const lists = mergeCatalog(await request());
      if (!isNews()) return catalog;
      Object.assign(catalog, lists, { loaded: true, error: "" });
      canvas.ui.syncGatewayAudioModels(catalog.audio);
    } catch (error) {
      catalog.error = (error as Error)?.message ? friendlyMessage(error) : "模型目录读取失败";
    }
    return catalog;
  });

  function voiceList<Voice>(method: () => (() => Promise<unknown>) | undefined) {
    const voices: VoiceList<Voice> = { list: [], loaded: false };
    const load = once(async (isNews) => {
      const request = method();
      if (!request) return voices.list;
      const answer: unknown = await request().catch(() => undefined);
      if (answer !== undefined && isNews()) {
        voices.list = [fieldsOf(answer).voices, answer].find(Array.isArray) ?? [];
        voices.loaded = true;
      }
      return voices.list;
    });
    return {
      voices,
      load: (force = false) => (voices.loaded && !force ? Promise.resolve(voices.list) : load(force)),
    };
  }
  const cloned = voiceList<ClonedVoice>(() => gateway()?.audioVoices);
  const minimax = voiceList<MinimaxVoice>(() => {
    const request = gateway()?.minimaxVoices;
    return request && (() => request("all"));
  });

  extend(canvas, {
    ...rulesFor(scene),
    scene,
    loadCatalog: (force = false) =>
      catalog.loaded && !force ? Promise.resolve(catalog) : requestCatalog(force),
    refreshGatewayLists() {
      cloned.voices.loaded = false;
      minimax.voices.loaded = false;
      void canvas.loadCatalog(true);
      void canvas.syncGenerationLimit();
    },
  });
  // A gateway that was away when the page began would else leave it with the built-in models for good.
  for (const news of ["online", "focus"]) window.addEventListener(news, () => void canvas.loadCatalog());
  extend(inner(canvas), {
    catalog,
    audioVoices: cloned.voices,
    minimaxVoices: minimax.voices,
    loadAudioVoices: cloned.load,
    loadMinimaxVoices: minimax.load,
  });
}
