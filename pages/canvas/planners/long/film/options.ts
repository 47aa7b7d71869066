/*
 * Builds the rows of choices for a long film's sound and for how its shots join, and hands what is
 * pressed to a callback as a partial draft. The rows and the listeners meet only in the data
 * attribute names, so a renamed attribute must change in both optionRows and onOptions.
 */
import type { FilmMode } from "../../../../../common/models/longfilm";
import type { AudioSource } from "../../../../../common/planning/long/records";
import { isLaidOut } from "../../../../../common/prompts/structured-prompt";
import { onPress } from "../../../../shell/dialog-parts";
import { choiceRow, type Option } from "../controls";
import type { LongfilmDraft } from "./draft";

/* How a film sounds and how its shots join: chosen in the setup, and for an idea again over its shot table. */

const OWN_SOUNDS: Option[] = [
  {
    value: "segments",
    label: "保留分段原声",
    title: "保留每段视频生成的原生角色对白与物理音效，接缝自动淡化",
  },
  { value: "narration", label: "统一 TTS 旁白", title: "生成一条统一 TTS 旁白覆盖所有分段声音" },
];
const REFERENCE_SOUNDS: Option[] = [
  { value: "original", label: "沿用原声", title: "成片直接贴回参考视频的原声" },
  { value: "narration", label: "重新配音", title: "按每段台词重新念一条旁白母带" },
];
const JOININGS: Option[] = [
  {
    value: "hybrid",
    label: "混合智能",
    title: "换场硬切先出首帧并发，同场连续自动用尾段 2s 视频+末帧无缝续写（推荐）",
  },
  { value: "anchor", label: "分镜并发", title: "统一视觉圣经 + 每段先出首帧关键帧后全并发，最快" },
  {
    value: "chain",
    label: "尾段续写",
    title: "全程上一段尾段 2s 视频+末帧喂给下一段无缝续写，同时锁定角色母版图与音色",
  },
];

/**
 * A laid-out prompt ends this even for an idea. The shot table asks the same before it offers a
 * switch between two shots.
 */
export const isPlainIdea = ({ source, prompt }: LongfilmDraft) => source === "idea" && !isLaidOut(prompt);

export function optionRows(draft: LongfilmDraft): string {
  const { source, audioSource, mode } = draft;
  // A followed reference returns early with its own pair of values: "original" can be chosen only
  // here, and "segments" only below.
  if (source === "ref") return choiceRow("声音", "data-film-sound", REFERENCE_SOUNDS, audioSource);
  const joining = isPlainIdea(draft) ? choiceRow("接戏方式", "data-film-mode", JOININGS, mode) : "";
  return choiceRow("声音方案", "data-film-sound", OWN_SOUNDS, audioSource) + joining;
}

export function onOptions(body: HTMLElement, change: (chosen: Partial<LongfilmDraft>) => void) {
  onPress(body, "data-film-sound", (sound) => change({ audioSource: sound as AudioSource }));
  onPress(body, "data-film-mode", (mode) => change({ mode: mode as FilmMode }));
  // Any style but "inner" turns multiShot off.
  onPress(body, "data-long-cuts", (style) => change({ multiShot: style === "inner" }));
}
