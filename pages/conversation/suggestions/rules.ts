import { fieldsOf } from "../../../common/values";
import type { AssistantEntry, ChatEntry, SubtaskEntry, ToolEntry } from "../records";

/** A one-click next step above the input. */
export interface ChatSuggestion {
  label: string;
  /** "resume" goes on with the last stopped run; "fill" writes `text` into the input and sends nothing. */
  action: "fill" | "resume";
  text: string;
  /** To go on with; empty keeps the run's own. */
  model: string;
}

type Pair = [label: string, text: string][];

/** The first words that the conversation contains decide. */
const TOPICS: [words: RegExp, bars: Pair][] = [
  [
    /平面图|户型|布局|客厅|厨房|卧室|卫生间|家具/,
    [
      ["补平面图标注", "给当前布局补上主要尺寸与动线说明。缺少实测尺寸的地方请标为待确认。"],
      ["比较布局方案", "给现有布局一版备选，保留已确定的功能区，并说明改了哪里。"],
    ],
  ],
  [
    /分镜|镜头|视频|剪辑|开场|脚本/,
    [
      ["细化分镜", "根据当前任务细化分镜，逐镜写清景别、动作和预计时长。"],
      ["梳理镜头顺序", "检查现有镜头的顺序、衔接和缺失的镜头。"],
    ],
  ],
  [
    /图片|画面|视觉|风格|海报|配色|构图/,
    [
      ["调整构图", "保留当前主体，给出构图和留白的调整建议。"],
      ["比较配色", "保留当前构图，给出两套配色，并说明各自适合的用途。"],
    ],
  ],
  [
    /配音|旁白|音频|音色|口播/,
    [
      ["检查口播停顿", "检查口播稿的停顿和重音，标出读起来不顺的句子。"],
      ["核对配音需求", "整理当前任务的语言、音色、语速和时长要求。"],
    ],
  ],
];

/** For a conversation that has not begun, by what is on the canvas. */
const MEDIA: [kind: string, bars: Pair][] = [
  [
    "video",
    [
      ["梳理现有视频", "根据画布中的视频素材，列出适合保留的片段和需要补拍的镜头。"],
      ["列剪辑顺序", "按开场、主体和结尾，为画布里的视频素材排一个剪辑顺序。"],
    ],
  ],
  [
    "image",
    [
      ["用现有图片拟分镜", "根据画布中的图片拟定开场和后续镜头，写清主体、景别和时长。"],
      ["梳理参考图", "比较画布里已有图片的内容与构图，说明哪些适合作为参考图。"],
    ],
  ],
  [
    "audio",
    [
      ["整理音频素材", "梳理画布里的音频素材，列出可用的内容和建议用途。"],
      ["拟配音稿", "根据现有音频梳理一份配音稿，标出段落和预计时长。"],
    ],
  ],
];

const NEXT: Pair = [
  ["拆分下一步", "根据当前任务，列出下一步的具体操作和需要我确认的内容。"],
  ["列出修改点", "检查已有结果，按优先级列出能直接修改的地方。"],
];
const START: Pair = [
  ["梳理创作需求", "先向我确认要做的内容、用途和已有素材，再整理一份创作需求。"],
  ["列参考素材", "先问我准备做什么，再列出需要准备的参考素材。"],
];

export const fill = (label: string, text = label): ChatSuggestion => ({
  label,
  action: "fill",
  text,
  model: "",
});
export const resume = (label: string, model = ""): ChatSuggestion => ({
  label,
  action: "resume",
  text: label,
  model,
});

/** Entries that tell how far the work is. */
const isStep = (entry: ChatEntry): entry is AssistantEntry | ToolEntry | SubtaskEntry =>
  entry.kind === "tool" || entry.kind === "subtask" || (!entry.kind && entry.role === "assistant");
export const latestStep = (history: ChatEntry[]) => history.findLast(isStep);

/** What usually comes next in such a conversation. */
export function nextSteps(history: ChatEntry[], media: readonly { kind: string }[]): ChatSuggestion[] {
  const latest = latestStep(history);
  const { content, title, label } = fieldsOf(latest);
  const wish = fieldsOf(history.findLast((entry) => !entry.kind && entry.role === "user" && entry.content));
  const said = `${wish.content ?? ""} ${content || title || label || ""}`;
  const pair =
    TOPICS.find(([words]) => words.test(said))?.[1] ??
    (latest ? NEXT : MEDIA.find(([kind]) => media.some((one) => one.kind === kind))?.[1]) ??
    START;
  return pair.map(([label, text]) => fill(label, text));
}
