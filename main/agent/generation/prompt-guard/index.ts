import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import { asText, listOf } from "../../../../common/values";
import { checkDialogue } from "./dialogue";
import {
  extractRefTokens,
  parseSections,
  type ReferenceNode,
  type Slot,
  slotsOf,
  spokenQuotes,
  subjectDefinitions,
} from "./reading";
import { checkReferences } from "./references";
import { type Issue, type Report, slotList } from "./report";
import { checkWording } from "./wording";

export interface GuardRequest {
  prompt?: string;
  /** The nodes that the call references, in its order. */
  refs?: ReferenceNode[];
  /** The clip's length; without it nobody can say whether its lines fit. */
  seconds?: number;
  /** What must be spoken; null when nobody said so. */
  dialogueLines?: string[] | null;
  /** The lines come from the storyboard and not from whoever wrote the prompt. */
  inferredDialogue?: boolean;
  title?: string;
}

export interface GuardReport {
  ok: boolean;
  errors: Issue[];
  warnings: Issue[];
  mapping: Slot[];
  /** The prompt with tokens that go on naming the same nodes when references move. */
  prompt: string;
  /** All errors for the model, so that it can correct them in one go. */
  errorText: string;
}

/** The gateway cuts longer prompts at their end. */
const MAX_VIDEO_PROMPT_SAFE_CHARS = 7400;

const withMarkers = (prompt: string, slots: Slot[]) =>
  prompt.replace(/@图\s*(\d+)/g, (label, number) => {
    const id = slots[Number(number) - 1]?.id;
    return id ? promptMarker(id) : label;
  });

function errorText(errors: Issue[], slots: Slot[], title: string): string {
  if (errors.length === 0) return "";
  const lines = errors.flatMap(({ code, message, hint }, index) => [
    `${index + 1}. [${code}] ${message}`,
    ...(hint ? [`   → ${hint}`] : []),
  ]);
  const head = `视频提示词未通过校验（已拦截，未建节点）${title && `：${title}`}`;
  return [head, ...lines, ...(slots.length > 0 ? [`本段参考图实际槽位：${slotList(slots)}`] : [])].join("\n");
}

/**
 * Finds the faults of a video prompt that spoil a paid clip and can be told by rule: a label at the wrong picture,
 * lines that are missing or nobody's, words that make the model print subtitles. It rather keeps silent than errs.
 */
export function preflightVideoPrompt(request: GuardRequest = {}): GuardReport {
  const prompt = asText(request.prompt);
  const refs = Array.isArray(request.refs) ? request.refs.filter(Boolean) : [];
  // The members of a subject take slots that only the canvas can count.
  const isCounted = !refs.some(({ type }) => type === "subject");
  const mapping = isCounted ? slotsOf(refs) : [];
  const errors: Issue[] = [];
  const warnings: Issue[] = [];
  const report: Report = {
    error: (code, message, hint = "") => void errors.push({ code, message, hint }),
    warn: (code, message, hint = "") => void warnings.push({ code, message, hint }),
  };
  if (prompt.trim()) {
    if (prompt.length > MAX_VIDEO_PROMPT_SAFE_CHARS) {
      report.error(
        "R09",
        `视频提示词共 ${prompt.length} 字，超过 ${MAX_VIDEO_PROMPT_SAFE_CHARS} 字安全上限（叠加提交后缀后逼近 8000 服务端硬上限，极易截断末尾 non_diegetic_music: N/A）`,
        "压缩重复的人物外貌/声景套话，单段控制在 3500–6800 字以内",
      );
    }
    const quotes = spokenQuotes(prompt, listOf(request.dialogueLines).map(asText));
    const sections = parseSections(prompt);
    const definitions = subjectDefinitions(prompt, sections);
    const tokens = extractRefTokens(prompt, mapping);
    if (isCounted) checkReferences({ mapping, sections, definitions, tokens }, report);
    checkWording({ prompt, sections, definitions, quotes }, report);
    checkDialogue({ ...request, prompt, quotes }, report);
  } else report.error("R00", "提示词为空");
  return {
    ok: errors.length === 0,
    errors,
    warnings,
    mapping,
    prompt: withMarkers(prompt, mapping),
    errorText: errorText(errors, mapping, asText(request.title)),
  };
}
