import type { Workshop } from "../workshop";
import { isOptimised, isSubmitted } from "./request";
import {
  differing,
  emptyScript,
  foreignLines,
  MATERIAL_FIELDS,
  newId,
  picked,
  type Segment,
  type SegmentData,
  SHARED_FIELDS,
  type Stage,
  untickKeyframes,
  VIDEO_FIELDS,
  VISUAL_FIELDS,
} from "./segment";
import { sharedList, storedDraft, storedSegments, withResults, write } from "./stored";
import { changeVideoModel, refreshDraft } from "./timing";

export type Work = "adapt" | "image" | "audio" | "optimize" | "batch" | "quote" | "submit" | "source";
export type ReviewState = "已提交" | "查看提示词" | "待优化";

export type Desk = ReturnType<typeof createDesk>;

/** What helps against `unwritten` lines. */
export const REWRITE = "可在「商品资料」用 AI 改写成你的脚本。";
const STORAGE_FULL = "本机存储空间不足，这一段没有保存。请先删除不再需要的视频段。";
const MATERIALS_UNSAVED = "当前窗口可继续使用这组素材，但本机存储空间不足，重启后需要重选。";

/** The segment that is being edited, those that wait, and what is under way. */
export function createDesk({ render, warn }: Pick<Workshop, "render" | "warn">) {
  const kept = sharedList("segments", storedSegments, withResults);
  const [draft, saved] = [storedDraft(), kept.read()];
  const state = {
    current: withResults(
      draft,
      saved.find(({ id }) => id === draft.id),
    ),
    saved,
    errors: { adapt: "", optimize: "" },
    /** The version whose quota was checked. */
    quote: null as { signature: string; remaining: number } | null,
  };
  const working = new Set<Work>();
  let materials = picked(MATERIAL_FIELDS, state.current.data);

  /** After every change: a reload brings the draft back as it is. */
  function changed() {
    const isKept = write("draft", state.current);
    if (differing(MATERIAL_FIELDS, materials, state.current.data).length > 0) {
      materials = picked(MATERIAL_FIELDS, state.current.data);
      if (!write("materials", materials) || !isKept) warn(MATERIALS_UNSAVED);
    }
    render();
  }

  /** When it cannot be written, the list before stays in force. */
  function saveSegments(segments: Segment[]): boolean {
    if (!kept.write(segments)) {
      warn(STORAGE_FULL);
      return false;
    }
    state.saved = segments;
    return true;
  }

  const savedOf = (id: string) => state.saved.find((one) => one.id === id);
  const isInGroup = ({ data }: Segment) =>
    !!data.sourceSegment && data.sourceSegment.groupId === state.current.data.sourceSegment?.groupId;
  const isDone = (segment: Segment) => isSubmitted(segment) && isOptimised(segment);
  const unsavedShared = () =>
    differing(SHARED_FIELDS, savedOf(state.current.id)?.data ?? {}, state.current.data);

  function takeFrom(from: SegmentData, data: SegmentData, fields: (keyof SegmentData)[]) {
    const hasNewModel = fields.includes("videoModelId");
    if (hasNewModel) changeVideoModel(data, from.videoModelId);
    Object.assign(data, picked([...fields, ...(hasNewModel ? VIDEO_FIELDS : [])], from));
    if (fields.some((field) => VISUAL_FIELDS.includes(field))) untickKeyframes(data);
  }

  /** What has changed of the shared fields goes to the others of its group, unless they have been sent. */
  function saveCurrentSegment(): boolean {
    const current = structuredClone(state.current);
    const shared = unsavedShared();
    const segments = state.saved.map((other) => {
      if (other.id === current.id) return current;
      const taken = isInGroup(other) && !isDone(other) ? differing(shared, other.data, current.data) : [];
      if (taken.length === 0) return other;
      const data = structuredClone(other.data);
      takeFrom(current.data, data, taken);
      return { ...other, data };
    });
    write("draft", current);
    return saveSegments(savedOf(current.id) ? segments : [...segments, current]);
  }

  /** Before the draft is replaced; one that holds nothing of its own leaves nothing behind. */
  function putAside(): boolean {
    const { id, data } = state.current;
    const own = [
      data.template,
      data.shots.length,
      data.videoPrompt,
      data.extraDirection,
      data.audioScript,
      data.keyframePrompt,
    ];
    const holdsWork =
      savedOf(id) || [...own, data.generatedImages.length, data.generatedAudios.length].some(Boolean);
    return !holdsWork || saveCurrentSegment();
  }

  function show(segment: Segment) {
    Object.assign(state, {
      current: structuredClone(segment),
      errors: { adapt: "", optimize: "" },
      quote: null,
    });
    if (state.current.data.stage === "generate") refreshDraft(state.current.data);
    changed();
  }

  const isBusy = (...kinds: Work[]) =>
    kinds.length > 0 ? kinds.some((kind) => working.has(kind)) : working.size > 0;

  function restoreSegment(id: string, { batch, stage }: { batch?: boolean; stage?: Stage } = {}): boolean {
    if (id === state.current.id) return true;
    if ([...working].some((kind) => kind !== "batch" || !batch)) {
      warn("请等待当前操作完成后再切换视频段。");
      return false;
    }
    const segment = putAside() && savedOf(id);
    if (!segment) return false;
    const { data } = segment;
    show({ ...segment, data: { ...data, stage: stage ?? (data.optimizedFor ? "generate" : data.stage) } });
    return true;
  }

  const group = () =>
    state.saved.filter(isInGroup).map((saved) => (saved.id === state.current.id ? state.current : saved));
  const unsent = () => group().filter((segment) => !isDone(segment));

  return {
    state,
    segmentOf: (id?: string) => (id === state.current.id ? state.current : savedOf(id ?? "")),
    changed,
    saveSegments,
    saveCurrentSegment,
    putAside,
    show,
    restoreSegment,
    isBusy,
    /** The segments that were planned together with the edited one, and it. */
    group,
    /** Those of them that have not been sent. */
    unsent,
    /** Names those that would still be sent with lines about something else; empty when there are none. */
    unwritten(segments = unsent()) {
      const places = new Map<string, number[]>();
      for (const { data } of segments) {
        const lines = foreignLines(data);
        if (lines) places.set(lines, [...(places.get(lines) ?? []), (data.sourceSegment?.index ?? 0) + 1]);
      }
      return [...places].map(([lines, at]) => `第 ${at.join("、")} 段还是${lines}`).join("，");
    },
    others: () => state.saved.filter((one) => one.id !== state.current.id && !isInGroup(one)),

    /** No film comes of what was sent. While it counted as sent, it has taken nothing that its group was given. */
    release(segment: Segment, signature: string) {
      const wasDone = isDone(segment);
      segment.submittedSignature = signature;
      const { groupId } = segment.data.sourceSegment ?? {};
      const other = state.saved.find(
        (one) => one.id !== segment.id && one.data.sourceSegment?.groupId === groupId && !isDone(one),
      );
      if (groupId && other && wasDone && !isDone(segment))
        takeFrom(other.data, segment.data, differing(SHARED_FIELDS, other.data, segment.data));
    },

    /** Marks the work as under way for as long as it is. */
    async during<Result>(kind: Work, work: () => Promise<Result>): Promise<Result> {
      working.add(kind);
      changed();
      try {
        return await work();
      } finally {
        working.delete(kind);
        changed();
      }
    },

    /** For what arrives late: it goes to the segment that asked, shown or not. Answers whether that is stored. */
    changeSegment(id: string, change: (segment: Segment) => void): boolean {
      if (id === state.current.id) {
        change(state.current);
        const isSaved = saveCurrentSegment();
        changed();
        return isSaved;
      }
      const segments = structuredClone(state.saved);
      const segment = segments.find((one) => one.id === id);
      if (segment) change(segment);
      return !!segment && saveSegments(segments);
    },

    /** Materials and settings carry over. */
    resetStudioSegment: () =>
      show({ id: newId("seg"), data: { ...state.current.data, ...emptyScript() }, submittedSignature: "" }),

    reviewStateOf(segment: Segment): ReviewState {
      const isShown = segment.id === state.current.id;
      if (isDone(segment)) return "已提交";
      // A shared change that is not saved yet will reach the others.
      return isOptimised(segment) && (isShown || unsavedShared().length === 0) ? "查看提示词" : "待优化";
    },
  };
}
