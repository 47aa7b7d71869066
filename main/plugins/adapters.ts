/*
 * Turns the loosely named inputs of a plugin panel into a plain request for pictures: prompt,
 * model, count and reference images, with a size where one is worked out. An adapter reads its
 * values under several accepted names, falls back to defaults, and throws a message for the user
 * when something it cannot do without is missing. Addresses of references pass through
 * allowedAddress on the way. Nothing is sent from here: the caller looks an adapter up by plugin
 * id and gets an object back.
 */
import { enlargeOrder } from "../../common/image-tools/orders";
import { imageSizeFor } from "../../common/models/image-size";
import type { GenerationRecord } from "../../common/models/types";
import { type Board, hubBuildPrompt, hubRelightPrompt, storyboardPrompt } from "../../common/plugins/prompts";
import {
  asText,
  clamp,
  type Fields,
  fieldsOf,
  isGiven,
  isRecord,
  numberOrNull,
  trimmedText,
} from "../../common/values";
import { countOf } from "../agent/generation/prices";
import { allowedAddress } from "./files";

const PANEL_IMAGE_MODEL = "gpt-image-2.6-flare";

export interface PanelRequest {
  prompt: string;
  model: string;
  /** Without one the result has the shape of the first reference. */
  size?: string;
  n: number;
  refImages: string[];
}

/** Turns what a panel has set into a request for pictures. */
export interface Adapter {
  /** For a picture that has no card to fill. */
  title: string;
  /** Stands before the reason on the card of a failed run. */
  failure: string;
  request(inputs: Fields): PanelRequest;
}

/**
 * The order of the names is their precedence: the first one with a given value wins, whatever the
 * later ones hold.
 */
const first = (inputs: Fields, ...names: string[]) => names.map((name) => inputs[name]).find(isGiven);

/**
 * Panels may hand over an object or its JSON text. Text that does not parse becomes undefined
 * instead of failing the run, and the relight adapter then filters such a light out.
 */
function parsed(value: unknown): unknown {
  try {
    return typeof value === "string" ? JSON.parse(value) : value;
  } catch {
    return undefined;
  }
}

function referencesOf(inputs: Fields): string[] {
  // The numbered ending belongs to the reference_image names alone: reference_image_2 matches,
  // image_2 does not. Lists are flattened by one level, and the order of the inputs decides which
  // reference comes first.
  const addresses = Object.entries(inputs)
    .filter(([name]) => /^(?:input_img|images?|image_urls?|reference_images?(?:_\d+)?)$/.test(name))
    .flatMap(([, value]) => value)
    .map((value) => (isRecord(value) ? value.url || value.path : value))
    .filter(isGiven);
  // Duplicates go after the addresses are brought to one form, so two spellings of one file count
  // once. A single address that is refused throws and ends the whole request.
  return [...new Set(addresses.map(allowedAddress))];
}

/**
 * Leaves out the size, so the result takes the shape of the first reference. References past the
 * fourth are dropped.
 */
const redrawn = (inputs: Fields, prompt: string, references: string[]): PanelRequest => ({
  prompt,
  model: PANEL_IMAGE_MODEL,
  n: countOf(first(inputs, "generate_count", "count", "n")),
  refImages: references.slice(0, 4),
});

const multiAngleAdapter: Adapter = {
  title: "多角度",
  failure: "多角度生成失败",
  request(inputs) {
    const references = referencesOf(inputs);
    if (references.length === 0) throw new Error("多角度需要一张源图：把图片节点连到面板，或在面板里选一张");
    const figure = (...names: string[]) => numberOrNull(first(inputs, ...names));
    // Missing angles mean 0 and a missing zoom means 5. The vertical angle is held within -90 to
    // 90 and the zoom within 0 to 10, while the horizontal angle goes on as it was given.
    const draft = {
      presetId: asText(first(inputs, "preset", "presetId", "preset_id", "template", "angle", "view")),
      h: figure("horizontalAngle", "horizontal_angle", "h", "yaw") ?? 0,
      v: clamp(figure("verticalAngle", "vertical_angle", "v", "pitch") ?? 0, -90, 90),
      zoom: clamp(figure("zoom", "shot", "shotSize", "shot_size") ?? 5, 0, 10),
    };
    const { prompt } = hubBuildPrompt({ kind: "multi-angle", draft });
    const extra = trimmedText(inputs.prompt);
    return redrawn(inputs, extra ? `${prompt}\n补充要求：${extra}` : prompt, references);
  },
};

/** Of the three sizes, the one whose cells come nearest to the wanted shape. */
function boardSize({ rows, cols, ratio }: Board): string {
  const [w, h] = ratio.split(":").map(Number);
  // A ratio that is not two positive numbers counts as square. Two rows and three columns of 1:1
  // cells want 1.5, which gives "1536x1024".
  const wanted = (w > 0 && h > 0 ? w / h : 1) * (cols / rows);
  // The logarithm makes twice too wide as bad as twice too narrow; a plain difference would not.
  const miss = ([width, height]: number[]) => Math.abs(Math.log(width / height / wanted));
  const sizes = [
    [1024, 1024],
    [1536, 1024],
    [1024, 1536],
  ];
  return sizes.reduce((best, size) => (miss(size) < miss(best) ? size : best)).join("x");
}

const storyboardAdapter: Adapter = {
  title: "多宫格分镜",
  failure: "分镜失败",
  request(inputs) {
    const story = trimmedText(first(inputs, "user_prompt", "story", "script", "text", "prompt"));
    if (!story) throw new Error("多宫格分镜需要一段故事或脚本");
    const grid = fieldsOf(parsed(inputs.grid_setting));
    // Rounds before it clamps, so 0.4 becomes 1 and 9 becomes 6; a value that is no number gives
    // 3.
    const count = (value: unknown) => clamp(Math.round(numberOrNull(value) ?? 3), 1, 6);
    const ratio = asText(grid.cell_ratio || inputs.aspect_ratio) || "1:1";
    const board = { rows: count(grid.rows), cols: count(grid.cols), ratio };
    const refImages = referencesOf(inputs).slice(0, 14);
    return {
      prompt: storyboardPrompt(story, board, refImages.length),
      model: asText(first(inputs, "model", "modelId", "model_id")) || PANEL_IMAGE_MODEL,
      size: boardSize(board),
      n: 1,
      refImages,
    };
  },
};

const relightAdapter: Adapter = {
  title: "光影工作室",
  failure: "Relight 失败",
  request(inputs) {
    // A given input_img is the sole source; other image inputs are then ignored.
    const references = referencesOf(isGiven(inputs.input_img) ? { input_img: inputs.input_img } : inputs);
    if (references.length === 0) throw new Error("重打光需要一张源图：把图片节点连到面板，或在面板里选一张");
    const lights = [inputs.light1, inputs.light2, inputs.light3].map(parsed).filter(isRecord);
    const effect = asText(first(inputs, "effect", "style"));
    // An effect named "default" counts as none chosen. One light is enough without an effect, and
    // an effect without a light.
    if (lights.length === 0 && (!effect || effect === "default")) {
      throw new Error("还没有选灯光：先在面板里点一个灯光预设，或拖动灯位");
    }
    const background = first(inputs, "background", "bg");
    const intent = first(inputs, "user_intent", "intent", "prompt");
    return redrawn(inputs, hubRelightPrompt({ lights, effect, background, intent }), references);
  },
};

export const enlargeAdapter: Adapter = {
  title: "高清放大",
  failure: "高清生成失败",
  // The source may be a record with a url or the address itself.
  request: ({ source, aspectRatio }) => ({
    prompt: enlargeOrder("2K"),
    model: PANEL_IMAGE_MODEL,
    size: imageSizeFor({ imageRatio: asText(aspectRatio), imageTier: "2k" } as GenerationRecord),
    n: 1,
    refImages: [allowedAddress(fieldsOf(source).url ?? source)],
  }),
};

/** By the plugin's id; no other plugin can spend points. */
export const ADAPTERS = new Map([
  ["multi-shot", multiAngleAdapter],
  ["r-avurirurad", storyboardAdapter],
  ["relight", relightAdapter],
]);
