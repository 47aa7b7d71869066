/*
 * Builds the text that goes to a model beside the system message. readOptimizeRequest turns a
 * loosely typed request into an OptimizeTask with defaults and limits applied, and
 * optimizeInstruction joins the task with a reference manifest and notes that the caller supplies.
 * The closing paragraph depends on the kind of task, on its references and on whether it is a
 * segment. The two exported correction texts serve a second try after an unusable answer.
 */
import type { OptimizeReference, OptimizeRequest } from "../../common/chat";
import { promptHardLimitOf } from "../../common/models/submit-rules";
import { spokenLanguageName } from "../../common/planning/spoken-language";
import { asText, isRecord } from "../../common/values";

const REALISM_MAX = 4;

/** An optimisation request as the optimiser reads it. */
export interface OptimizeTask {
  prompt: string;
  kind: "image" | "video";
  seconds: number;
  ratio: string;
  references: OptimizeReference[];
  /** A segment of a longer video. */
  segmented: boolean;
  /** As many characters as the segment's video model takes; 0 for any other video. */
  maxChars: number;
  spokenLanguage: string;
  voiceDescription: string;
  realism?: OptimizeRequest["realism"];
}

/**
 * The prompt comes separately because the caller has already trimmed it and refused an empty one.
 * Everything else is coerced here instead of rejected.
 */
export function readOptimizeRequest(request: OptimizeRequest, prompt: string): OptimizeTask {
  const kind = request.kind === "video" ? "video" : "image";
  const kinds = kind === "video" ? ["image", "video", "audio"] : ["image", "video"];
  const { workflow, realism, videoModelId: modelId } = request;
  // An image request that carries one of these workflows stays unsegmented, which leaves maxChars
  // at 0.
  const segmented = kind === "video" && (workflow === "product-video" || workflow === "video-replica");
  // Seconds that are no number become 4, 45 is cut to 30, and 7.5 stays 7.5. A reference without a
  // source or a label is dropped, and so is audio for an image.
  return {
    prompt,
    kind,
    seconds: Math.min(30, Math.max(4, Number(request.seconds) || 4)),
    ratio: asText(request.ratio).trim() || "16:9",
    references: (Array.isArray(request.references) ? request.references : []).filter(
      (one) => one?.src && one.label && kinds.includes(one.kind),
    ),
    segmented,
    maxChars: segmented ? promptHardLimitOf({ modelId }) : 0,
    spokenLanguage: asText(request.spokenLanguage).trim(),
    voiceDescription: asText(request.voiceDescription).trim(),
    realism: isRecord(realism) ? realism : undefined,
  };
}

function realismSection({ kind, realism }: OptimizeTask): string {
  // readOptimizeRequest checks only that realism is a record, so its items still need the array
  // test here.
  const items = kind === "image" && Array.isArray(realism?.items) ? realism.items : [];
  // Blank entries go before the cut, so a blank among six items still leaves four filled ones.
  const details = items
    .map((item) => asText(item).trim())
    .filter(Boolean)
    .slice(0, REALISM_MAX);
  if (details.length === 0) return "";
  const scene = asText(realism?.name).trim();
  return [
    "[写实场景锚点]",
    "只在画面要做成写实照片时使用（人像、居家、生活特写、探店、朋友聚会、街拍、全身穿搭、职场人像、产品实拍）。用摄影的语言把下面的细节织进正文，不要列成清单或参数表。",
    ...details.map((detail, index) => `${index + 1}. ${detail}`),
    ...(scene ? [`推断场景：${scene}。`] : []),
    "如果是插画、动漫、三维、海报版式、概念设计、界面截图等非写实风格，忽略整节，也不要出现毛孔、碎发、噪点、传感器这类写实用词。",
  ].join("\n");
}

const VIDEO_TAIL =
  "直接输出成片描述本身。没有参考素材时使用三个字段：integrated_multimodal_description、overall_soundscape、non_diegetic_music；出现 @图1、@视频1 或 @音1 这类标记时使用六个字段：subject_definitions、summary、retention_analysis、detailed_description、overall_soundscape、non_diegetic_music。字段名保持英文，顺序固定。不要标题、代码块、提问、解释和模板占位符。";
const IMAGE_TAIL = "直接输出提示词本身。不要标题、代码块、提问、解释和模板占位符。";

/** One paragraph: the description before it ends where it begins. */
function tail(task: OptimizeTask): string {
  const { kind, references, segmented, maxChars, spokenLanguage, voiceDescription } = task;
  const marks = references.map(({ label }) => `@${label}`).join("、");
  return [
    kind === "video" ? VIDEO_TAIL : IMAGE_TAIL,
    segmented && `全文不超过 ${maxChars} 个字符，写不下时精简措辞，不要省略字段。`,
    segmented &&
      spokenLanguage &&
      `本段口播语言：${spokenLanguageName(spokenLanguage)}。有人说话的镜头都用这种语言写出具体台词，并且在本段时长内说得完；参考素材的台词是同一种语言时沿用；用户为本段写的台词优先；没有人说话的镜头保留环境声。`,
    segmented &&
      voiceDescription &&
      `同组音色描述：${voiceDescription}。在 overall_soundscape 里保持相同的音高、音色和语速；描述里提到别的语言时，台词和发声要求仍以本段选定的语言为准。`,
    marks
      ? `请在正文中保留本次实际素材编号：${marks}，并保持每份素材原来说明的用途，只引用这份清单里的编号。`
      : "本次没有参考素材，正文里不要出现任何素材编号。",
  ]
    .filter(Boolean)
    .join("");
}

/** What a model is told beside the system text; empty pieces are left out. */
export function optimizeInstruction(task: OptimizeTask, manifest: string, notes: string): string {
  const { kind, seconds, ratio, prompt } = task;
  // Filtering before the join keeps an absent piece from leaving a double gap. The tail stays
  // last, after the user's own words.
  return [
    manifest,
    notes,
    realismSection(task),
    kind === "video" && `Target duration: ${seconds} seconds. Aspect ratio: ${ratio}.`,
    `${kind === "video" ? "User idea:" : "用户描述："}\n${prompt}`,
    tail(task),
  ]
    .filter(Boolean)
    .join("\n\n");
}

export const OPTIMIZE_REINFORCE =
  "上一次的回答不是提示词。只输出提示词正文：不提问，不列清单，没有标题、代码块和模板占位符。@图1、@视频1 这类标记背后的素材已经附在请求里，不要索取。缺少的信息按最常见的情况补全。";

/** Follows what is wrong with the layout of an answer. */
export const OPTIMIZE_REFORMAT =
  "保留上一次的内容，重新输出完整的提示词：字段齐全，都有内容，顺序和要求的一致，只引用清单里的素材编号，不加解释。";
