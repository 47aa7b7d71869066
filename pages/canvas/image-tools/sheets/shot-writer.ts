import { NINE_STYLES } from "../../../../common/image-tools/nine-grid";
import {
  type NineGridDraft,
  nineGridBeats,
  nineGridRefs,
  nineRefRole,
  nineScheme,
} from "../../../../common/image-tools/nine-grid-prompt";
import { dataOf } from "../../../answer";
import { icon } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { friendlyMessage } from "../../generation/friendly-message";
import type { ToolControl } from "../tools";

const CELLS = 9;

/** Has a model that sees the references write the nine shots. */
export function installShotWriter(canvas: Canvas) {
  /** Nodes for which a model writes. Not in the draft: a stored one would never end. */
  const writing = new Set<string>();

  async function write({ id }: CanvasNode, draft: NineGridDraft) {
    const mirabo = canvas.bridge?.mirabo;
    if (!mirabo) {
      canvas.toast("当前版本不支持按画面拆镜，用默认镜头即可", "alert");
      return;
    }
    const refs = nineGridRefs(draft);
    if (writing.has(id)) return;
    if (!draft.story.trim() && refs.length === 0) {
      canvas.toast("先写一句剧情，或加一张参考图再拆镜", "alert");
      return;
    }
    const project = canvas.projectMark();
    writing.add(id);
    canvas.renderImageToolPanel();
    try {
      if ((await canvas.ui.requireModelLogin?.()) === false) return;
      const { shots } = await dataOf(
        mirabo.storyboardShots({
          image: refs[0]?.src ?? "",
          images: refs.map(({ src }) => src),
          roles: refs.map(({ role }) => nineRefRole(role)?.label ?? "人物A"),
          story: draft.story,
          scheme: nineScheme(draft.scheme).label,
          beats: nineGridBeats(draft),
          style: NINE_STYLES.find(({ id }) => id === draft.style)?.text,
          ratio: draft.ratio,
        }),
        "拆镜失败",
      );
      const beats = (Array.isArray(shots) ? shots : []).map((shot) => String(shot).trim()).filter(Boolean);
      if (beats.length < CELLS) throw new Error("模型这次没给满九格，再点一次");
      await canvas.landIn(project, "image-tool", () => {
        const node = canvas.nodeById(id);
        if (!node) return;
        const now = canvas.toolDraft<NineGridDraft>(node, "nine-grid");
        if (now.beats.some((beat) => beat.trim())) now.earlier = now.beats;
        now.beats = beats.slice(0, CELLS);
      });
      canvas.toast("已按画面拆成九格");
    } catch (error) {
      canvas.toast(friendlyMessage(error), "alert");
    } finally {
      writing.delete(id);
      canvas.renderImageToolPanel();
    }
  }

  const controls: ToolControl<NineGridDraft>[] = [
    { on: "click", control: "[data-nine-write]", run: ({ node, draft }) => void write(node, draft) },
    {
      on: "click",
      control: "[data-nine-earlier]",
      run({ draft }) {
        const { beats, earlier = beats } = draft;
        Object.assign(draft, { beats: earlier, earlier: beats });
      },
    },
  ];
  return {
    controls,
    buttons({ id }: CanvasNode, { earlier }: NineGridDraft) {
      const isWriting = writing.has(id);
      const back = earlier
        ? `<button type="button" class="button quiet small" data-nine-earlier>${icon("undo")}换回上一版</button>`
        : "";
      return `<div>${back}<button type="button" class="button small" data-nine-write ${isWriting ? "disabled" : ""} title="让看图模型照着参考图与故事把九格写成具体镜头，使用文本额度">${icon("sparkles")}${isWriting ? "正在按画面拆镜…" : "按画面优化 · 使用文本额度"}</button></div>`;
    },
  };
}
