/*
 * Opens a dialog with one row for each first frame that can be redrawn, takes a line of words and
 * an optional picture per row, and submits the filled rows together. The `rows` array is the
 * shared state: the dialog's listeners write into it by position, and the submit reads the same
 * objects. Submitting runs in a fixed order: payment check, one history step, missing anchor
 * pictures, then the parallel redraws. Each redraw ends by either restoring the frame's former
 * fields or passing the new picture on to the references of its video node.
 */
import { isInternalModel } from "../../../../common/models/catalogue-rules";
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import { videoRefKey } from "../../../../common/models/references";
import { cleanText } from "../../../../common/values";
import { escapeHtml } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode, Reference, Step } from "../../core/types";
import { mayPay } from "../../generation/access";
import { selectOptions } from "../bar";
import { CANCEL, openDialog, paragraph, priceLine } from "../dialog";
import { asOneStep, holdGroup, refusesAsBusy } from "../group-work";
import { isShotReady, isShotRunning } from "../shot-runs";
import { frameNames } from "./frames";
import { frameTitle, type LongNode, longformFrameRows, longformShots } from "./group";
import { anchorsOfFrames, ensureAnchorsOfFrames } from "./run/pictures";
import { sharePhotos } from "./run/recast";
import { inFront } from "./run/references";

/* Draws a group's first frames anew, each from a line and a picture of its own. */

interface Row {
  /**
   * Counts from zero; what the user reads is one more, so 0 shows as 第 1 段.
   */
  index: number;
  /**
   * Rows keep ids and not nodes, because a node may be deleted while the dialog is open or a
   * picture is being drawn.
   */
  frameId: string;
  videoId: string;
  start: number;
  /**
   * Starts with the frame's present words and follows the input field. Spaces alone count as no
   * words.
   */
  text: string;
  /**
   * Empty until a picture has been imported. Once set, it takes the place of all the frame's
   * references in `redraw`.
   */
  refSrc: string;
}

/** A still of a film has neither: a picture of nothing in its place would spoil the shot. */
const isAsked = ({ text, refSrc }: Row) => Boolean(text.trim() || refSrc);

/** What is drawn from a picture alone is ordered by its title, which says nothing without the picture. */
const wordsOf = (canvas: Canvas, frame: CanvasNode) =>
  cleanText(canvas.promptTextForModel(frame)).replace(/^第 \d+ 段起点帧$/, "");

/** The slots that a user reads as the pictures that they stand for: a reference of the row's own changes the slots. */
const withMarkers = (canvas: Canvas, frame: CanvasNode, text: string) =>
  canvas
    .promptRefSlots(frame)
    .reverse()
    .reduce((told, { label, token }) => told.replaceAll(`@${label}`, token), text);

/**
 * When the filter leaves nothing, the whole list is offered, so `offered[0]` in
 * `submitBatchFrames` exists as long as the canvas lists any image model.
 */
function offeredModels(canvas: Canvas) {
  const all = canvas.modelListFor("image");
  const usable = all.filter((entry) => canvas.scene.internalModelsUnlocked || !isInternalModel(entry));
  return usable.length > 0 ? usable : all;
}

/** The stored copy keeps the frame with its shot even when their edge is cut. */
function reattach(video: CanvasNode, frame: CanvasNode, index: number, before: string | undefined) {
  const fresh = { src: frame.src ?? "", name: frameTitle(index), kind: "image" } as const;
  // A reference without a kind counts as a picture here, and again in the keys below.
  const pictures = video.references.filter(({ kind }) => kind !== "video" && kind !== "audio");
  // The former source is the surest match. The name is tried second, for a copy whose source is no
  // longer the one that the frame had before.
  const old =
    pictures.find(({ src }) => src === before) ??
    pictures.find(({ name }) => frameNames(index).includes(name));
  // Overwriting in place keeps the reference's id and its position among the others.
  if (old) Object.assign(old, fresh);
  else {
    const copy: Reference = { id: `lf-frame-${frame.id}`, ...fresh };
    video.references.unshift(copy);
    // The new copy goes to the front of both the list and the stored order, so the two agree.
    video.videoRefOrder = inFront(video.videoRefOrder, videoRefKey(copy));
  }
  // The first of several equal pictures stays and any without a source goes: with sources a, b, a
  // of one kind, the third has its key first at 0 and is dropped.
  const keys = video.references.map(({ kind = "image", src }) => `${kind} ${src}`);
  video.references = video.references.filter(({ src }, at) => src && keys.indexOf(keys[at]) === at);
}

/** A frame keeps its picture until the new one is there, and is put back as it was when none comes. */
async function redraw(canvas: Canvas, project: string, step: Step, row: Row, asked: Partial<CanvasNode>) {
  const begun = await canvas.workIn(project, () => {
    const frame = canvas.nodeById(row.frameId);
    // The frame may have been deleted, or started by someone else, since the rows were gathered;
    // then nothing is submitted for this row.
    if (!frame || isShotRunning(canvas, frame)) return undefined;
    // Read before `setFields` overwrites them. `src` is returned apart from the rest, since it
    // serves to tell whether a new picture came.
    const { prompt, references, modelId, model, status, error, progress, src } = frame;
    const own: Reference = {
      id: `bf-ref-${frame.id}`,
      kind: "image",
      name: `参考图 ${row.index + 1}`,
      src: row.refSrc,
    };
    // The fixed id of `own` lets a later run recognise it: without a new picture, the one from an
    // earlier run is taken out and the other references stay. A row with a picture but no words
    // gets the frame's title as its prompt.
    canvas.inStep(step, () =>
      setFields(frame, asked, {
        prompt: withMarkers(canvas, frame, row.text).trim() || frameTitle(row.index),
        references: row.refSrc ? [own] : references.filter(({ id }) => id !== own.id),
        imageRatio: frame.imageRatio || asked.imageRatio,
      }),
    );
    const originProject = canvas.ownerProject();
    const drawn = canvas.submitGeneration(frame, { originProject, isPrepared: true, step });
    // The promise travels inside an object, so awaiting `workIn` does not wait for the drawing as
    // well.
    return { drawn, src, before: { prompt, references, modelId, model, status, error, progress } };
  });
  if (!begun) return;
  // A failure is logged and goes no further, so the step below still runs and can put the fields
  // back.
  await begun.drawn.catch(console.error);
  await canvas.landIn(project, "planner", () => {
    const [frame, video] = [canvas.nodeById(row.frameId), canvas.nodeById(row.videoId)];
    // A frame that is running again or has a `recoveryId` is left alone: restoring its fields now
    // would disturb that work.
    if (!frame || frame.recoveryId || isShotRunning(canvas, frame)) return;
    // Being ready is not enough, as the frame may still show its old picture. If it had a.png and
    // still has it, the old fields return; if it now has b.png, the video's reference is changed
    // from a.png to b.png.
    if (!isShotReady(frame) || frame.src === begun.src) setFields(frame, begun.before);
    else if (video) canvas.inStep(step, () => reattach(video, frame, row.index, begun.src));
  });
}

/** The lead and the scene that these frames are to show, as far as they are still to be drawn. */
const anchorsFor = (canvas: Canvas, group: LongNode, rows: Row[]) =>
  anchorsOfFrames(
    canvas,
    group,
    rows.flatMap(({ frameId }) => canvas.nodeById(frameId) ?? []),
  );

/** Answers whether the frames can be drawn. */
async function drawAnchors(canvas: Canvas, group: LongNode, rows: Row[], step: Step | undefined) {
  // Nothing is missing, so the group need not be held.
  if (anchorsFor(canvas, group, rows).length === 0) return true;
  const holding = { kind: "step", label: "准备中…", sourceId: group.longform.sourceId };
  const frames = rows.map(({ frameId }) => frameId);
  return holdGroup(canvas, group, holding, async (work) => {
    await ensureAnchorsOfFrames(canvas, asOneStep(canvas, work, step), frames);
    return true;
  });
}

async function submitBatchFrames(canvas: Canvas, group: LongNode, rows: Row[], chosen: string) {
  // Taken before the first wait, so that everything later is tied to the project in which the user
  // pressed the button.
  const project = canvas.projectMark();
  const offered = offeredModels(canvas);
  // A choice that is no longer offered falls back to the first model.
  const { id: modelId, displayName: model } = offered.find(({ id }) => id === chosen) ?? offered[0];
  if (!(await mayPay(canvas, "image", project))) return;
  // The payment check may have taken a while, so whether the group is busy and which frames still
  // exist is asked again here.
  const due = await canvas.workIn(project, () => {
    const present = refusesAsBusy(canvas, group)
      ? []
      : rows.filter((row) => isAsked(row) && canvas.nodeById(row.frameId));
    if (present.length === 0) return undefined;
    // One step serves all the frames and their anchors. It is pushed only when a row is left, so
    // an empty run adds nothing to the history.
    const step = canvas.pushHistory();
    return { present, step, ready: drawAnchors(canvas, group, present, step) };
  });
  // No frame is submitted before the anchors are there; a falsy answer ends the run.
  if (!due || !(await due.ready)) return;
  const { present, step } = due;
  canvas.toast(`已并发提交 ${present.length} 张首帧，出图后自动替换`);
  await Promise.all(
    present.map((row) =>
      redraw(canvas, project, step, row, { modelId, model, imageRatio: group.longform.ratio }),
    ),
  );
}

/**
 * `at` is the position in `rows`, not the segment's number: if the first segment is left out, the
 * second has `at` 0 and still reads 第 2 段.
 */
const rowMarkup = ({ index, start, text }: Row, at: number) =>
  `<div class="long-frame-row"><span><b>第 ${index + 1} 段</b><small>${replicateTimeLabel(start)}</small></span>` +
  `<label class="button small long-file" title="这一段的参考图（可单独传）"><img alt="" hidden /><span>上传参考图</span><input type="file" accept="image/*" data-frame-file="${at}" /></label>` +
  `<input class="input" data-frame-text="${at}" aria-label="第 ${index + 1} 段画面" placeholder="这一帧要什么画面（一句）" value="${escapeHtml(text)}" /></div>`;

export function openBatchFrameDialog(canvas: Canvas, group: LongNode) {
  if (refusesAsBusy(canvas, group)) return;
  canvas.inStep(undefined, () => {
    for (const shot of longformShots(canvas, group)) sharePhotos(canvas, group, shot);
  });
  // A run would overwrite what is drawn for a tail bridge.
  const rows = longformFrameRows(canvas, group).flatMap(({ index, start, frame, video }): Row[] =>
    !frame || frame.longfilmFrame?.isTailBridge || isShotRunning(canvas, frame)
      ? []
      : [{ index, start, frameId: frame.id, videoId: video.id, refSrc: "", text: wordsOf(canvas, frame) }],
  );
  if (rows.length === 0) return canvas.toast("这一组里还没有起点帧节点", "alert");

  const models = Object.fromEntries(
    offeredModels(canvas).map(({ id, displayName }) => [id, displayName || id]),
  );
  // Reckoned for all rows, as it is not yet known which will be submitted; `drawAnchors` asks
  // again for those that are.
  const anchors = anchorsFor(canvas, group, rows);
  const first =
    anchors.length > 0
      ? paragraph(`${anchors.map(({ title }) => `「${title}」`).join("")}还没有图，会先生成。`) +
        priceLine(canvas, anchors)
      : "";
  const submit = (dialog: HTMLElement) =>
    submitBatchFrames(canvas, group, rows, dialog.querySelector("select")!.value);
  const dialog = openDialog(canvas, {
    title: "首帧批量出图",
    icon: "image",
    wide: true,
    body: `${paragraph("每段单独传参考图、写一句画面；出图后直接替换「第 N 段起点帧」，下面视频节点的参考图跟着换。画幅跟原片一致。")}${first}<div class="long-form">${rows.map(rowMarkup).join("")}<label class="field"><span>出图模型</span><select class="input">${selectOptions(models, "")}</select></label></div>`,
    actions: [CANCEL, { label: "", run: submit }],
  });
  if (!dialog) return;
  const button = dialog.querySelector<HTMLButtonElement>(".primary")!;
  // The button is opened without a label, so this must run once at the start and after each change
  // to a row.
  function count() {
    const { length } = rows.filter(isAsked);
    button.textContent = `生成 ${length} 张首帧`;
    button.disabled = length === 0;
  }
  count();
  dialog.addEventListener("input", ({ target }) => {
    const { dataset, value } = target as HTMLInputElement;
    // The attribute is a string, so "0" passes for the first row, while controls without the
    // attribute stop here.
    if (!dataset.frameText) return;
    rows[Number(dataset.frameText)].text = value;
    count();
  });
  dialog.addEventListener("change", async ({ target }) => {
    const { dataset, files, parentElement: picker } = target as HTMLInputElement;
    if (!dataset.frameFile || !files?.[0] || !picker) return;
    const imported = await canvas.importSingleFile(files[0]);
    // A file that cannot be used leaves the row's earlier picture in place.
    if (!imported.ok || imported.kind !== "image") return canvas.toast("这张图读不出来，换一张试试", "alert");
    // The row stores the imported source itself; the address made from it below is for the preview
    // alone.
    rows[Number(dataset.frameFile)].refSrc = imported.src;
    Object.assign(picker.querySelector("img")!, { src: canvas.mediaAddress(imported.src), hidden: false });
    picker.querySelector("span")!.textContent = "换一张";
    count();
  });
}
