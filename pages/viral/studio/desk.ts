import type { Workshop } from "../workshop";
import { isOptimised, isSubmitted } from "./request";
import {
  differing,
  emptyScript,
  MATERIAL_FIELDS,
  newId,
  picked,
  type Segment,
  SHARED_FIELDS,
  type Stage,
  untickKeyframes,
  VISUAL_FIELDS,
} from "./segment";
import { storedDraft, storedSegments, write } from "./stored";
import { refreshDraft } from "./timing";

export type Work = "adapt" | "image" | "audio" | "optimize" | "batch" | "quote" | "submit" | "source";
export type ReviewState = "已提交" | "查看提示词" | "待优化";

export type Desk = ReturnType<typeof createDesk>;

const STORAGE_FULL = "本机存储空间不足，这一段没有保存。请先删除不再需要的视频段。";
const MATERIALS_UNSAVED = "当前窗口可继续使用这组素材，但本机存储空间不足，重启后需要重选。";

/** The segment that is being edited, those that wait, and what is under way. */
export function createDesk({ render, warn }: Pick<Workshop, "render" | "warn">) {
  const state = {
    current: storedDraft(),
    saved: storedSegments(),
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
    if (!write("segments", segments)) {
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

  /** What has changed of the shared fields goes to the others of its group, unless they have been sent. */
  function saveCurrentSegment(): boolean {
    const current = structuredClone(state.current);
    const shared = unsavedShared();
    const segments = state.saved.map((other) => {
      if (other.id === current.id) return current;
      const taken = isInGroup(other) && !isDone(other) ? differing(shared, other.data, current.data) : [];
      if (taken.length === 0) return other;
      const data = { ...structuredClone(other.data), ...picked(taken, current.data) };
      if (taken.some((field) => VISUAL_FIELDS.includes(field))) untickKeyframes(data);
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

  return {
    state,
    changed,
    saveSegments,
    saveCurrentSegment,
    putAside,
    show,
    restoreSegment,
    isBusy,
    /** The saved segments that were planned together with the edited one. */
    group: () => state.saved.filter(isInGroup),
    others: () => state.saved.filter((one) => one.id !== state.current.id && !isInGroup(one)),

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

    reviewStateOf(saved: Segment): ReviewState {
      const isShown = saved.id === state.current.id;
      const segment = isShown ? state.current : saved;
      if (isDone(segment)) return "已提交";
      // A shared change that is not saved yet will reach the others.
      return isOptimised(segment) && (isShown || unsavedShared().length === 0) ? "查看提示词" : "待优化";
    },
  };
}
