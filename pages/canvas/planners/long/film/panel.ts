/*
 * Shows the planned shots of a long film as a table that can be edited, and lays them on the
 * canvas once the user confirms. The film object is the shared state: presses and typing change it
 * in place, and a redraw renders the table from it. The same preflight runs at each drawing and
 * again on confirming, so what is shown and what is refused rest on one check. The wait callback
 * is told of each change, and gets false once the film is cancelled or laid.
 */
import { BOUNDARY_LABEL } from "../../../../../common/planning/long/boundaries";
import { longformPreflight, refusalOf } from "../../../../../common/planning/long/preflight";
import type { LongfilmPlanShot } from "../../../../../common/planning/long/records";
import { spokenLength } from "../../../../../common/prompts/structured-prompt";
import { longformClock } from "../../../../../common/seconds";
import { tenths } from "../../../../../common/values";
import { escapeHtml } from "../../../../markup";
import { onPress } from "../../../../shell/dialog-parts";
import type { Canvas } from "../../../core/canvas";
import { actionButton, chip } from "../../bar";
import { mayInterrupt, paragraph } from "../../dialog";
import { noteOf } from "../../plan/markup";
import { longformAnalysisMarkup, longformPreflightMarkup, onAcceptance } from "../analysis/markup";
import { footer } from "../controls";
import { openDraftDialog, replacementRefusal, type Wait } from "../planning";
import { type PlannedFilm, totalOf } from "./draft";
import { keptClips, withKeptWords } from "./kept-clips";
import { buildLongfilmStoryboard, LAID_ALREADY } from "./layout";
import { isPlainIdea, onOptions, optionRows } from "./options";

/* The shot table of a long film: nothing is laid before the user has seen it. */

const TITLE = "长片 · 分镜表";
const CONTINUES = "续写 · 尾段衔接";

/**
 * The number of shots comes first: a single shot is called "整条" even if it has cuts inside. This
 * part is shown only for a reference or a script; an idea is named after its joining mode.
 */
function modeLabel({ source, mode, shots }: PlannedFilm): string {
  const way = shots.length <= 1 ? "整条" : shots.some(({ cuts }) => cuts?.length) ? "段内含剪辑" : "并发";
  if (source !== "idea") return `${source === "ref" ? "参考视频" : "文案口播"}（${way}）`;
  return mode === "hybrid"
    ? "混合智能（并发+尾段续写）"
    : mode === "chain"
      ? "尾段续写（串行）"
      : "关键帧并发";
}

/**
 * The order matters: a script is settled before its audio source is looked at, and a reference
 * that keeps its original sound before the one that is read anew.
 */
function soundNote({ source, audioSource }: PlannedFilm): string {
  if (source === "script") return "台词已由旁白母带念过，只读；要改文案请回节点里改，再重跑";
  if (audioSource === "original") return "不生成旁白，成片贴回参考视频的原声";
  if (source === "ref") return "会按台词重新念一条旁白母带，原声丢弃";
  return audioSource === "segments"
    ? "保留每段生成的原生对白与音效，接缝自动交叉淡化并统一响度"
    : "会另生成一条 TTS 母带旁白";
}

/** Why a new plan tells the old story. */
function keptNote(canvas: Canvas, film: PlannedFilm): string {
  // A clip that is poorer, or not there, gives no number. With three shots, kept clips at 0 and 2
  // become "第 1、3 段", and all three become "每一段".
  const numbers = keptClips(canvas, film).flatMap((clip, at) => (clip && !clip.isPoorer ? [at + 1] : []));
  if (numbers.length === 0) return "";
  const rows = numbers.length === film.shots.length ? "每一段" : `第 ${numbers.join("、")} 段`;
  return paragraph(
    `${rows}的起止时间都没变，沿用已出的成片，表里写的是成片的内容；改了哪段的字，哪段就重新出片。`,
    "plan-note",
  );
}

/**
 * In chain mode the join is only a mark, since every later shot continues the one before. A switch
 * appears only for a plain idea in hybrid mode, and not on the first shot, which has nothing to
 * join.
 */
function joinMark(film: PlannedFilm, { index, transitionType }: LongfilmPlanShot): string {
  if (index === 0) return "";
  if (film.mode === "chain") return chip(CONTINUES, { tone: "accent" });
  if (film.mode !== "hybrid" || !isPlainIdea(film)) return "";
  const pressed = transitionType === "continue";
  const title = "点击切换本段衔接方式：硬切先出首帧并发，续写从上段末尾2s视频+末帧无缝接出";
  return actionButton("data-film-join", String(index), pressed ? CONTINUES : "硬切 · 首帧", {
    title,
    pressed,
  });
}

function pictureFields({ index, prompt, beats = [], cuts = [], span }: LongfilmPlanShot): string {
  const field = (text: string, rows: number, more: string) =>
    `<textarea class="input" rows="${rows}" data-film-prompt="${index}" ${more}>${escapeHtml(text)}</textarea>`;
  if (beats.length < 2)
    return field(
      prompt,
      3,
      `aria-label="第 ${index + 1} 段画面" placeholder="这一段的画面：主体、动作、场景、景别、运镜、光线"`,
    );
  const fields = beats.map((beat, at) => {
    // A beat runs from the cut before it to its own cut. In a shot of 15 s with cuts at 4 and 9
    // the beats get 0–4, 4–9 and 9–15, the first from 0 and the last up to the span.
    const [from, to] = [cuts[at - 1]?.offset ?? 0, cuts[at]?.offset ?? span].map(longformClock);
    const more = `data-film-beat="${at}" placeholder="这个镜头拍什么：主体、动作、场景、景别、机位、光线"`;
    return `<label class="field"><span>[Shot ${at + 1}] ${from}–${to}</span>${field(beat.prompt, 2, more)}</label>`;
  });
  return fields.join("");
}

function row(film: PlannedFilm, shot: LongfilmPlanShot): string {
  const { index, span, start, end, cutLabel, cuts = [], line } = shot;
  const head = [
    `<b>${index + 1}</b><span>${tenths(span).toFixed(1)}s</span>`,
    joinMark(film, shot),
    cutLabel && cutLabel !== BOUNDARY_LABEL.end ? chip(`切到 ${longformClock(end)} · ${cutLabel}`) : "",
    cuts.length > 0
      ? chip(`段内 ${cuts.length} 个剪辑点 · ${cuts.map(({ offset }) => longformClock(offset)).join("、")}`)
      : "",
    `<time>${longformClock(start)}</time>`,
  ];
  // A changed word would put the reading and the pictures out of step.
  const fixed = film.source === "script" ? " readonly" : "";
  return `<section class="plan-card"><header>${head.join("")}</header>${pictureFields(shot)}<input class="input" data-film-line="${index}" aria-label="第 ${index + 1} 段台词" placeholder="这一段的台词（可以空着）" value="${escapeHtml(line)}"${fixed} /></section>`;
}

function preflightOf(canvas: Canvas, film: PlannedFilm) {
  const { node, mode, source, audioSource, reference, keyReady } = film;
  // The spoken length is counted from the line as it stands now, because the user may have typed
  // another since the plan was made.
  const shots = film.shots.map((shot) => ({ ...shot, chars: spokenLength(shot.line) }));
  return longformPreflight(canvas.scene, {
    node,
    mode,
    source,
    audioSource,
    hasSourceAudio: reference?.info.hasAudio,
    plan: { shots, total: totalOf(film) },
    ttsAvailable: keyReady !== false || film.audioNodeId !== undefined,
  });
}

function renderLongfilmPlanPanel(canvas: Canvas, film: PlannedFilm, isAccepted: boolean): string {
  const { node, mode, source, shots, storyBible, reference } = film;
  const check = preflightOf(canvas, film);
  const { label } = canvas.longfilmShotModel(node, mode, source);
  const ambience = storyBible?.sharedSoundscape ? ` · 声场：${storyBible.sharedSoundscape}` : "";
  // The refusal also depends on the reference's analysis and the user's tick, while the button's
  // words below depend on the preflight alone.
  const isBlocked = refusalOf(check, reference?.analysis, isAccepted) !== undefined;
  return [
    paragraph(`${shots.length} 段 · 合计 ${longformClock(totalOf(film))} · ${modeLabel(film)} · ${label}`),
    source === "idea" ? optionRows(film) : "",
    storyBible?.styleBible
      ? `<p class="long-bible"><b>视觉圣经</b> ${escapeHtml(storyBible.styleBible + ambience)}</p>`
      : "",
    keptNote(canvas, film),
    reference?.note ? paragraph(noteOf(reference), "plan-note") : "",
    reference
      ? longformAnalysisMarkup(
          reference,
          { ...film.plan, shots },
          document.getElementById("longfilmPlanBody"),
        )
      : "",
    `<div class="plan-cards">${shots.map((shot) => row(film, shot)).join("")}</div>`,
    longformPreflightMarkup(check, reference?.analysis, isAccepted),
    footer(soundNote(film), "longfilmBuild", check.ok ? "铺到画布" : "先解决上面的问题", isBlocked),
  ].join("");
}

/**
 * Only in its own project and over no other dialog; answers whether it opened. Once something is changed in it, only 取消
 * gives it up.
 */
export function openLongfilmPlanPanel(
  canvas: Canvas,
  project: string,
  film: PlannedFilm,
  wait: Wait = () => undefined,
): boolean {
  let isAccepted = false;
  const markup = () => renderLongfilmPlanPanel(canvas, film, isAccepted);
  const mayOpen = mayInterrupt(canvas, project);
  // Must come before the dialog is opened, for its markup reads the film. A film whose dialog may
  // not open now is left as it is.
  if (mayOpen) Object.assign(film, withKeptWords(canvas, film));
  const dialog = mayOpen && openDraftDialog(canvas, TITLE, "film", "longfilmPlanBody", markup);
  const tellWhere = () => canvas.toast(`「${TITLE}」已经准备好：回到那个节点再点一次就能打开，不会重复扣费`);
  if (!dialog) {
    tellWhere();
    return false;
  }
  canvas.whenDialogIsLeft(tellWhere);
  const { body, redraw } = dialog;
  // A table that comes back with earlier changes is put on hold again at once, else leaving it
  // without typing would lose them.
  if (film.isChanged) wait();
  const keep = () => {
    film.isChanged = true;
    wait();
  };
  const change = (work: () => unknown) => {
    work();
    keep();
    redraw();
  };

  onOptions(body, (chosen) => change(() => Object.assign(film, chosen)));
  // A tick belongs to this opening of the dialog and is no change to the film, so it redraws
  // without marking the film as changed.
  onAcceptance(body, (isTicked) => {
    isAccepted = isTicked;
    redraw();
  });
  onPress(body, "data-close-modal", () => wait(false));
  onPress(body, "data-film-join", (at) => {
    const shot = film.shots[Number(at)];
    // Whatever is not "continue" becomes "continue", also a join that has not been set.
    change(() => (shot.transitionType = shot.transitionType === "continue" ? "hard_cut" : "continue"));
  });
  body.addEventListener("input", ({ target }) => {
    const { dataset, value } = target as HTMLInputElement;
    if (dataset.filmLine) change(() => (film.shots[Number(dataset.filmLine)].line = value));
    // Picture texts are kept without a redraw, unlike lines, whose length goes into the preflight
    // that is shown.
    if (!dataset.filmPrompt) return;
    keep();
    const shot = film.shots[Number(dataset.filmPrompt)];
    // A lone field has no beat index and goes to the first beat, if the shot has one. The shot's
    // prompt is then put together from its beats: "a" and "b" give "a b".
    const beat = shot.beats?.[Number(dataset.filmBeat ?? 0)];
    if (beat) beat.prompt = value;
    shot.prompt = shot.beats?.map(({ prompt }) => prompt).join(" ") ?? value;
  });
  onPress(body, "data-long-next", async () => {
    const check = preflightOf(canvas, film);
    const refusal =
      refusalOf(check, film.reference?.analysis, isAccepted) ??
      replacementRefusal(canvas, film, LAID_ALREADY);
    if (refusal) {
      canvas.toast(refusal, "alert");
      return redraw();
    }
    canvas.ui.closeModal();
    // The film is let go only if it was really laid; otherwise it stays on hold with its changes.
    if (await buildLongfilmStoryboard(canvas, film, check)) wait(false);
  });
  return true;
}
