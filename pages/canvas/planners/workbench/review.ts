import { repeatsSource, rewordsLine } from "../../../../common/planning/replicate/dialogue";
import { SPOKEN_LANGUAGE_LABELS } from "../../../../common/planning/spoken-language";
import { friendlyMessage } from "../../../friendly-message";
import { escapeHtml } from "../../../markup";
import { onPress } from "../../../shell/dialog-parts";
import { type Canvas, innerPart } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { actionButton, chip } from "../bar";
import { CANCEL, openDialog, paragraph, priceLine } from "../dialog";
import { refusesAsBusy } from "../group-work";
import { isShotReady, isShotRunning, submitShots } from "../shot-runs";
import { editWorkbench, syncPlevikShotDraft, takeRetoldLines } from "./compile";
import { synthesizePlevikKeyframes } from "./keyframes";
import { optimizePlevikShot, plevikReviewKey, plevikReviewReady } from "./optimise";
import {
  isPlevikKeyframeStale,
  isSegment,
  isWorkbench,
  languageOf,
  numberOf,
  plevikActiveSlotsForShot,
  plevikKeyframeOf,
  presentAssetHash,
  presentHash,
  type Segment,
  type Workbench,
  workbenchOf,
} from "./records";

/* The only door to a segment's generation: the user sees every final prompt, and confirms here. */

const byState = (segment: Segment, ready: string, outdated: string, draft: string) =>
  plevikReviewReady(segment) ? ready : segment.plevikShot.optimizedFor ? outdated : draft;

function row(segment: Segment, draft: string, isOpen: boolean): string {
  const { referenceIssue } = segment.plevikShot;
  const head = `第 ${numberOf(segment)} 段 · ${segment.videoSeconds} 秒 · ${byState(segment, "已优化", "设置有更新", "待优化")}`;
  return (
    `<details${isOpen ? " open" : ""}><summary>${head}${isShotReady(segment) ? chip("已出片", { title: "确认后会再生成一次" }) : ""}</summary>` +
    `${referenceIssue ? paragraph(referenceIssue, "field-error") : ""}<pre>${escapeHtml(plevikReviewReady(segment) ? segment.prompt : draft)}</pre>` +
    `${actionButton("data-review-edit", segment.id, "查看或编辑本段")}</details>`
  );
}

/** Shown with another product, such a line would still sell the source's. */
function keptLines(canvas: Canvas, group: Workbench, segments: Segment[]): string {
  // A film that was made from the product's picture shows no other one.
  const { madeFrom = [] } = canvas.nodeById(group.plevik.sourceId) ?? {};
  const kept = segments.filter(
    (segment) =>
      repeatsSource(canvas.plevikDialogueOf(segment), group.plevik.heard) &&
      plevikActiveSlotsForShot(canvas, group, segment).some(
        ({ kind, src }) => kind === "product" && !madeFrom.includes(src),
      ),
  );
  return kept.length > 0
    ? `商品已经换了，第 ${kept.map(numberOf).join("、")} 段说的还是原片的台词。可以直接改台词，或在「AI 改版导演卡」里重写。`
    : "";
}

/** A line that the optimiser has worded otherwise would be paid for so. */
function rewordedLines(canvas: Canvas, group: Workbench, segments: Segment[], drafts: string[]): string {
  const { heard } = group.plevik;
  const reworded = segments.filter(
    (segment, at) =>
      plevikReviewReady(segment) &&
      // What its user has corrected says what they want.
      segment.prompt === segment.plevikShot.compiled &&
      !repeatsSource(canvas.plevikDialogueOf(segment), heard) &&
      rewordsLine(segment.prompt ?? "", drafts[at], languageOf(group), heard),
  );
  return reworded.length > 0
    ? `第 ${reworded.map(numberOf).join("、")} 段的提示词没有照原样说台词。可以点「查看或编辑本段」改回来，再确认生成。`
    : "";
}

/** Whether to draw clean keyframes first: without, a film opens with what has been replaced. */
export function askForKeyframes(
  canvas: Canvas,
  group: Workbench,
  segments: Segment[],
  { skip }: { skip(): void },
) {
  const shots = segments.map(numberOf).join("、");
  const most = Math.max(
    ...segments.map((segment) => plevikActiveSlotsForShot(canvas, group, segment).length),
  );
  openDialog(canvas, {
    title: `段 ${shots} 还未合成关键帧`,
    icon: "image",
    wide: true,
    body: paragraph(
      most > 0
        ? `当前段已有 ${most} 个替换资产，直接把原帧和替换图一起送给视频模型容易出现人物/背景走样。建议先合成干净关键帧核对构图再出片。`
        : "关键帧里还是之前换上的素材，直接出片会从它开场。建议先按现在的素材重新合成，核对后再出片。",
    ),
    actions: [
      CANCEL,
      { label: "跳过关键帧，直接出片", run: skip },
      {
        label: `先合成第 ${shots} 段关键帧（推荐）`,
        run: () => synthesizePlevikKeyframes(canvas, group, ...segments.map(({ id }) => id)),
      },
    ],
  });
}

const part = innerPart<{ accepted?: Set<string> }>();

/** Keyframes that show what has been replaced since are told of first, once for each state of the slots. */
export function openPlevikReview(canvas: Canvas, group: CanvasNode, shots: CanvasNode[]) {
  const accepted = (part(canvas).accepted ??= new Set());
  const stateOf = (segment: Segment) => {
    const keyframe = plevikKeyframeOf(canvas, segment);
    const isOld = keyframe && isPlevikKeyframeStale(canvas, keyframe);
    return isOld ? `${keyframe.id} ${presentAssetHash(canvas, keyframe)}` : "";
  };
  const review = () => showReview(canvas, group, shots);
  if (!isWorkbench(group)) return review();
  const outdated = shots
    .filter(isSegment)
    .filter((segment) => stateOf(segment) && !accepted.has(stateOf(segment)));
  if (outdated.length === 0) return review();
  askForKeyframes(canvas, group, outdated, {
    skip() {
      for (const segment of outdated) accepted.add(stateOf(segment));
      review();
    },
  });
}

export function showReview(canvas: Canvas, { id: groupId }: CanvasNode, shots: CanvasNode[], failure = "") {
  const project = canvas.projectMark();
  /** Freshly compiled; nothing when any of them is no longer there. */
  function present() {
    const group = canvas.projectMark() === project ? canvas.nodeById(groupId) : undefined;
    const targets = shots.map(({ id }) => canvas.nodeById(id)).filter(isSegment);
    if (!isWorkbench(group) || targets.length === 0 || targets.length < shots.length) return undefined;
    return { group, targets, drafts: targets.map((segment) => syncPlevikShotDraft(canvas, group, segment)) };
  }
  function reopen(why?: string) {
    const now = present();
    if (now) showReview(canvas, now.group, shots, why);
    else canvas.ui.closeModal();
  }

  const before = present();
  if (before)
    takeRetoldLines(
      canvas,
      before.group,
      before.targets.filter((one) => !plevikReviewReady(one)),
    );
  const shown = present();
  if (!shown) return;
  const { group, targets, drafts } = shown;
  const keys = new Map(targets.map((segment) => [segment.id, plevikReviewKey(segment)]));
  const pending = targets.filter((segment) => !plevikReviewReady(segment));

  async function optimizeAll(dialog: HTMLElement, button: HTMLButtonElement) {
    // Named before the first of them is paid for.
    const crowded = pending.find(({ plevikShot }) => plevikShot.referenceIssue);
    if (crowded) return reopen(`第 ${numberOf(crowded)} 段：${crowded.plevikShot.referenceIssue}`);
    button.disabled = true;
    try {
      for (const segment of pending) {
        if (!dialog.isConnected) return;
        dialog.querySelector("[role='status']")!.textContent = `正在优化第 ${numberOf(segment)} 段…`;
        await optimizePlevikShot(canvas, project, segment.id);
      }
      if (dialog.isConnected) reopen();
    } catch (error) {
      if (dialog.isConnected) reopen(friendlyMessage(error));
      else canvas.toast(friendlyMessage(error), "alert");
    }
  }

  function confirm() {
    const isAsSeen = (segment: Segment) =>
      plevikReviewReady(segment) && plevikReviewKey(segment) === keys.get(segment.id);
    if (!present()?.targets.every(isAsSeen)) return reopen();
    if (refusesAsBusy(canvas, group)) return;
    canvas.ui.closeModal();
    void submitShots(canvas, targets, {
      optionsOf: (segment) =>
        isShotRunning(canvas, segment)
          ? undefined
          : {
              reviewedPlevik: keys.get(segment.id),
              skipDirectRiskGuard: true,
              takesLateFilm: isSegment(segment) && segment.plevikShot.submittedHash === presentHash(segment),
            },
    });
  }

  const speech = `口播：${SPOKEN_LANGUAGE_LABELS[languageOf(group)] ?? "原片语言"} · ${group.plevik.voiceDescription || "默认音色"}`;
  const notes = [keptLines(canvas, group, targets), rewordedLines(canvas, group, targets, drafts)].filter(
    Boolean,
  );
  const rows = targets.map((segment, at) => row(segment, drafts[at], targets.length === 1));
  const dialog = openDialog(canvas, {
    title: "逐段优化与预览",
    icon: "text",
    wide: true,
    body: `<div class="plevik-review">${rows.join("")}</div>${notes.map((note) => paragraph(note, "notice warning")).join("")}<p class="${failure ? "field-error" : "field-hint"}" role="status">${escapeHtml(failure || speech)}</p>${pending.length > 0 ? "" : priceLine(canvas, targets)}`,
    actions: [
      { label: "关闭" },
      pending.length > 0
        ? { label: `优化待处理的 ${pending.length} 段（按段计费）`, staysOpen: true, run: optimizeAll }
        : { label: `确认生成 ${targets.length} 段视频`, staysOpen: true, run: confirm },
    ],
  });
  if (dialog) onPress(dialog, "data-review-edit", (id) => openPlevikPromptModal(canvas, canvas.nodeById(id)));
}

export function openPlevikPromptModal(canvas: Canvas, shown: CanvasNode | undefined) {
  const group = workbenchOf(canvas, shown);
  if (!group || !isSegment(shown)) return;
  syncPlevikShotDraft(canvas, group, shown);
  const boxOf = (dialog: HTMLElement) => dialog.querySelector("textarea")!;
  const change = (write: (segment: Segment) => void) => {
    const segment = canvas.nodeById(shown.id);
    if (isSegment(segment)) editWorkbench(canvas, group, () => write(segment));
  };

  function save(dialog: HTMLElement) {
    const { value, defaultValue } = boxOf(dialog);
    if (value === defaultValue) return;
    change((segment) => void (segment.prompt = value));
  }
  function recompile() {
    change(({ plevikShot, prompt }) =>
      Object.assign(plevikShot, { optimizedFor: "", compiled: prompt, own: undefined }),
    );
    openPlevikPromptModal(canvas, canvas.nodeById(shown?.id));
    canvas.toast("已按最新替换图与台词重新编译 H3 六字段");
  }

  const state = byState(
    shown,
    "已完成在线优化，可以修改后保存。",
    "设置已更改。请按新素材优化后核对本段。",
    "当前是本地分镜草稿。在线优化后可核对本段并确认生成。",
  );
  openDialog(canvas, {
    title: `段 ${numberOf(shown)} · H3 参考提示词`,
    icon: "text",
    wide: true,
    body: `${paragraph(state, "field-hint")}<textarea class="input plevik-prompt" rows="15" aria-label="提示词" spellcheck="false">${escapeHtml(shown.prompt)}</textarea>`,
    actions: [
      { label: "按当前资产重新编译", run: recompile },
      {
        label: "逐段优化与预览",
        run(dialog) {
          save(dialog);
          openPlevikReview(canvas, group, [shown]);
        },
      },
      CANCEL,
      {
        label: "保存提示词",
        run(dialog) {
          save(dialog);
          canvas.toast(`已保存段 ${numberOf(shown)} 的 H3 提示词`);
        },
      },
    ],
  });
}
