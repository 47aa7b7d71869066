/*
 * Draws the bar of a long video's group: chips that tell its state, then buttons for what can be
 * done next. `longformGroupBarMarkup` works all of it out anew from the group's record and its
 * shots at each call, with `modeChip` naming the way the film is made and `runLabel` wording the
 * run button. A shot that is not ready counts as pending. Running needs a pending shot and
 * stitching needs none, so the two buttons are never both open.
 */
import type { LongVideoRecord } from "../../../../common/planning/long/records";
import { longformClock } from "../../../../common/seconds";
import type { Canvas } from "../../core/canvas";
import { actionButton, type ButtonLook, chip } from "../bar";
import { groupWorkOf } from "../group-work";
import { isShotRunning } from "../shot-runs";
import { stitchButtonProgressMarkup } from "../stitch-progress";
import { isLongFilm, type LongNode, longformShots } from "./group";
import { outdatedNote, outdatedShots } from "./look";
import { isOldReading } from "./run/narration";
import { RUNNING } from "./run/run";
import { lostClips, oldClips } from "./run/storyboard";
import { isOldFilm, STITCH_BUTTON } from "./stitch";

/**
 * The source is looked at before the mode: a film from a reference video shows that chip even if
 * its mode is "chain". A mode that is neither "hybrid" nor "chain", or is absent, falls through to
 * the keyframe chip.
 */
function modeChip({ source, mode }: LongVideoRecord, isOne: boolean): string {
  if (source === "ref") {
    const title = isOne
      ? "整条参考视频当作一次生成，不用切片"
      : "每段配参考视频对应时间段的切片和首帧，并发生成";
    return chip("参考视频", { icon: "film", title });
  }
  if (source === "script") {
    const title = isOne
      ? "整条只用一张照片，旁白一次念完，一次出片"
      : "所有段共用一张照片，旁白由整条文案一次念完，并发生成";
    return chip("文案口播", { icon: "text", title });
  }
  if (mode === "hybrid")
    return chip("混合智能", {
      icon: "layers",
      title: "换场硬切段走关键帧并发，同场连续段走尾段 2s 视频+末帧无缝续写",
    });
  if (mode === "chain")
    return chip("尾段续写", { icon: "layers", title: "上一段尾段 2s 视频+末帧喂给下一段无缝续写" });
  return chip("关键帧并发", { icon: "users", title: "每段先出首帧关键帧再共享视觉圣经并发出片" });
}

/**
 * With 5 shots of which 2 are pending, a chain reads "续写生成 · 2", and "重跑 · 2" as soon as one shot
 * has failed. A single shot gets the verb without a number.
 */
function runLabel(group: LongNode, shots: LongNode[], pending: number): string {
  if (pending === 0) return "已出片";
  // Groups that are no long film have no mode to name and use the usual wording.
  const mode = isLongFilm(group) ? group.longform.mode : undefined;
  const usual = shots.length === 1 ? "生成" : "并发生成";
  const first = mode === "chain" ? "续写生成" : mode === "hybrid" ? "智能出片" : usual;
  const verb = shots.some(({ status }) => status === "error") ? "重跑" : first;
  return shots.length === 1 ? verb : `${verb} · ${pending}`;
}

export function longformGroupBarMarkup(canvas: Canvas, group: LongNode): string {
  const { total, plan, review, bgmUrl } = group.longform;
  const [shots, isFilm] = [longformShots(canvas, group), isLongFilm(group)];
  // Failed shots are pending too, which is what lets the run button submit them again. With 6
  // shots and 4 ready, pending is 2 and the last chip reads "4/6".
  const ready = shots.filter(({ status }) => status === "ready").length;
  const pending = shots.length - ready;
  // A shot that runs by itself blocks the button as well as a run of the whole group, or the same
  // shot could be submitted twice.
  const isRunning =
    groupWorkOf(canvas, group) === RUNNING || shots.some((shot) => isShotRunning(canvas, shot));
  const version = plan?.version ?? 0;
  const outdated = outdatedShots(canvas, group);
  // Each names the shots concerned, as text for the chip, and is falsy when there are none.
  const [old, lost] = [oldClips(canvas, shots), lostClips(canvas, shots)];

  // A condition that does not hold leaves false, undefined or 0 in the list. `joined` drops these,
  // without which a total of 0 would be printed as a digit.
  const chips = [
    chip(`${shots.length} 段`, { icon: "film" }),
    isFilm && modeChip(group.longform, shots.length === 1),
    version > 0 && chip(`计划 v${version}`, { title: `计划版本 ${version}` }),
    review && chip(`复看：${review.summary}`, { title: review.summary, tone: !review.ok && "warning" }),
    total && chip(longformClock(total), { icon: "clock", title: "成片总时长" }),
    outdated && chip(`${outdated}是旧定妆`, { title: outdatedNote(canvas, group), tone: "warning" }),
    old &&
      chip(`${old}是旧内容`, {
        title: `${old}的成片还是改动之前的内容：要换就重新生成这几段。`,
        tone: "warning",
      }),
    lost &&
      chip(`${lost}不在分镜里`, {
        title: `分镜里已经没有${lost}，「缝合」时照样会拼进成片：不要就拖出分组框。`,
        tone: "warning",
      }),
    isOldReading(canvas, group) &&
      chip("旁白是旧内容", {
        title: "旁白念的还是改动之前的文字：要换就在旁白的卡片上重新生成，再缝合一次。",
        tone: "warning",
      }),
    isOldFilm(canvas, group) &&
      chip("成片是旧内容", {
        title: "成片缝好以后，分段、旁白或配乐又换过：再缝合一次就是新的。",
        tone: "warning",
      }),
    shots.length > 0 && chip(`${ready}/${shots.length} 已出片`),
  ];
  // The name becomes the attribute that a click is told by: "run" gives `data-lf-run`, with the
  // group's id.
  const button = (name: string, label: string, look: ButtonLook) =>
    actionButton(`data-lf-${name}`, group.id, label, look);
  const joins = isFilm ? "缝合成长片并统一音画" : "缝合成长片并贴回原片音轨";
  // While a stitch reports progress, that markup stands in for the stitch button. The replan
  // button appears only once there is a plan and names the version to come: at version 2 it offers
  // version 3.
  const buttons = [
    button("frames", "首帧", { icon: "crop", title: "每段单独传参考图，批量重出起点帧" }),
    button("bgm", bgmUrl ? "BGM·开" : "BGM", {
      icon: "audio",
      pressed: Boolean(bgmUrl),
      title: bgmUrl ? "已挂全局 BGM（缝合时自动人声闪避混音）" : "为整条成片配一条全局 BGM（自动人声闪避）",
    }),
    button("review", "复看", { icon: "layers", title: "逐段对照成片与计划" }),
    version > 0 &&
      button("replan", "重新规划", { icon: "sparkles", title: `重新分析并生成第 ${version + 1} 版计划` }),
    button("run", isRunning ? "出片中" : runLabel(group, shots, pending), {
      icon: isRunning ? "clock" : "sparkles",
      tone: pending > 0 ? "primary" : undefined,
      disabled: isRunning || pending === 0,
      title: pending === 0 ? "每一段都已经出片" : `提交 ${pending} 段`,
    }),
    stitchButtonProgressMarkup(canvas, group, STITCH_BUTTON) ??
      button("stitch", "缝合", {
        icon: "layers",
        tone: pending === 0 ? "primary" : undefined,
        disabled: pending > 0 || shots.length === 0,
        title: pending > 0 ? "还有段没出片" : joins,
      }),
  ];
  const about = isFilm ? "段长按分镜计划，缝合时会精确对齐" : "分段时长由原片决定，缝合时会精确对齐";
  const joined = (parts: unknown[]) => parts.filter(Boolean).join("");
  return `<div class="group-bar long-bar"><span class="group-chips" title="${about}">${joined(chips)}</span>${joined(buttons)}</div>`;
}
