/*
 * Turns the actions in a model's reply into nodes on the canvas. `addChatActions` drops what it
 * cannot use, settles the project and lets `canvas.landIn` run `place` for it. `place` asks
 * `wanted` for the fields of each action, skips those without content, and lays the rest out in
 * two columns to the right of what is there. Selection and view follow the new nodes only when the
 * work is not in the background and `canvas.handsOn()` is false.
 */
import {
  DEFAULT_AUDIO_MODEL,
  KELVO_CATALOG,
  KELVO_DEFAULT_VIDEO_MODEL,
} from "../../../common/models/catalogue";
import type { MediaKind } from "../../../common/models/types";
import { cutTo, trimmedText } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import { VIDEO_PROMPT_STORAGE_LIMIT } from "../core/constants";
import { normalizeTableData, tableNodeSize } from "../core/tables";
import type { CanvasNode, Point } from "../core/types";

/** What a model's reply puts on the canvas, when there is no agent that would do it. */
export interface ChatAction {
  type: string;
  title?: string;
  prompt?: string;
  content?: string;
  text?: string;
  columns?: unknown;
  rows?: unknown;
}

export interface ChatContext {
  projectName?: string;
  /** The user's message. */
  prompt?: string;
  skillId?: string;
  skillName?: string;
  imageModelId?: string;
  videoModelId?: string;
  audioModelId?: string;
}

export type CreatedNode = Pick<CanvasNode, "id" | "type" | "title">;

declare module "../core/canvas" {
  interface Canvas {
    /** Puts at most four nodes on the project that the conversation belongs to, shown or not. */
    addChatActions(actions: ChatAction[], context?: ChatContext): Promise<CreatedNode[]>;
  }
}

const MAX_ACTIONS = 4;
/**
 * `x` and `y` are the steps from cell to cell; `margin` is how far a node's centre lies from its
 * cell's corner. With the corner at 1000, 200 and a preset of 300 by 200, index 3 lands at x 1000
 * + 470 + 175 - 150 = 1495 and y 200 + 390 + 175 - 100 = 665.
 */
const GRID = { x: 470, y: 390, margin: 175 };
/**
 * The keys double as the list of action types that are let in, so a new type needs an entry here.
 */
const TITLES: Record<string, string> = {
  image: "AI 图片",
  video: "AI 视频",
  table: "AI 表格",
  text: "AI 文本",
  audio: "AI 音频",
};
const MODELS: Record<MediaKind, { id: string; name: string }> = {
  image: { id: "gpt-image-2.6-sunburst", name: "GPT-Image 2.6 · Sunburst" },
  video: { id: KELVO_DEFAULT_VIDEO_MODEL, name: "极速版 Flex" },
  audio: { id: DEFAULT_AUDIO_MODEL, name: "Qwen TTS" },
};
const isMedia = (type: string): type is MediaKind => Object.hasOwn(MODELS, type);

function model(kind: MediaKind, chosen: string | undefined) {
  const modelId = chosen || MODELS[kind].id;
  const name = KELVO_CATALOG[kind].find((entry) => entry.id === modelId)?.displayName;
  return { modelId, model: name ?? MODELS[kind].name };
}

/** The node that an action asks for; nothing when it has no content. */
function wanted(action: ChatAction, context: ChatContext): Partial<CanvasNode> | undefined {
  const { type } = action;
  const limit = type === "video" ? VIDEO_PROMPT_STORAGE_LIMIT : 7500;
  // `||` passes over empty strings down to the user's message. The media check below uses `??`
  // instead: a prompt of "" with content "a cat" makes no node.
  const prompt = trimmedText(action.prompt || action.content || context.prompt).slice(0, limit);
  const common = {
    title: cutTo(trimmedText(action.title || TITLES[type]), 80),
    prompt,
    skillId: context.skillId ?? "",
    skillName: context.skillName ?? "",
  };
  if (isMedia(type)) {
    // A prompt that is there and empty was meant to be empty.
    if (!trimmedText(action.prompt ?? action.content ?? context.prompt)) return undefined;
    // The key is built from the type, as in `imageModelId`, so the fields of the context must keep
    // that pattern.
    return { ...common, ...model(type, context[`${type}ModelId`]) };
  }
  if (type === "text") {
    // Content that is given but empty ends in no node; the prompt stands in only when both content
    // and text are absent.
    const content = trimmedText(action.content ?? action.text ?? prompt).slice(0, 12_000);
    return content ? { ...common, text: content } : undefined;
  }
  // Only tables get this far, as `addChatActions` admits no type without a title.
  const table = normalizeTableData(action.columns, action.rows);
  if (!table.ok) return undefined;
  const { columns, rows } = table;
  return { ...common, columns, rows, ...tableNodeSize(columns, rows) };
}

export function installChatActions(canvas: Canvas) {
  const { state, page } = canvas;

  function origin(): Point {
    const nodes = state.nodes.filter(canvas.isContent);
    if (nodes.length === 0) return canvas.viewportCenter();
    return {
      x: Math.max(...nodes.map((node) => node.x + node.width)) + 100,
      y: Math.min(...nodes.map((node) => node.y)),
    };
  }

  function place(actions: ChatAction[], context: ChatContext): CreatedNode[] {
    // Taken once before anything is added, or each new node would push the next one further right.
    const corner = origin();
    const nodes = actions.map((action) => wanted(action, context));
    if (nodes.some(Boolean)) canvas.pushHistory();
    // The index counts skipped actions too, so one without content leaves its cell empty.
    const created = nodes.flatMap((fields, index) => {
      if (!fields) return [];
      const { type } = actions[index];
      const preset = canvas.kinds.get(type);
      const x = Math.round(corner.x + (index % 2) * GRID.x + GRID.margin - preset.width / 2);
      const y = Math.round(corner.y + Math.floor(index / 2) * GRID.y + GRID.margin - preset.height / 2);
      return canvas.addNode(type, { ...fields, x, y, within: true }) ?? [];
    });
    if (created.length === 0) return [];
    if (!page.backgroundToolContext && !canvas.handsOn()) {
      state.selected = new Set([created[created.length - 1].id]);
      state.generationClosedFor = null;
      page.pendingPosition = null;
      canvas.renderAll();
      canvas.fit();
    }
    return created.map(({ id, type, title }) => ({ id, type, title }));
  }

  async function addChatActions(given: ChatAction[], context: ChatContext = {}) {
    // Unknown types go before the cut, so they use up none of the four places.
    const actions = (Array.isArray(given) ? given : [])
      .filter((action) => action && Object.hasOwn(TITLES, action.type))
      .slice(0, MAX_ACTIONS);
    if (actions.length === 0) return [];
    const project = context.projectName || canvas.ownerProject();
    return (await canvas.landIn(project, "chat-actions", () => place(actions, context))) ?? [];
  }

  extend(canvas, { addChatActions });
}
