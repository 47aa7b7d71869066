/*
 * Sends the story, scheme and references of a nine-grid draft to a model and puts the nine shots
 * it answers with into the draft's beats. `createPaidLook` runs the request: `ask` builds it from
 * the node's draft, `land` checks and stores the answer, and `writing.of` supplies the busy and
 * error state that the buttons show. Beats that are replaced stay in `earlier`, which the undo
 * button swaps back.
 */
import { NINE_STYLES } from "../../../../common/image-tools/nine-grid";
import {
  type NineGridDraft,
  nineGridBeats,
  nineGridRefs,
  nineRefRole,
  nineScheme,
} from "../../../../common/image-tools/nine-grid-prompt";
import { html, icon } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import type { ToolControl } from "../../toolbar/tools";
import { createPaidLook } from "../looks/paid-look";

const CELLS = 9;

/** Has a model that sees the references write the nine shots. */
export function installShotWriter(canvas: Canvas) {
  const writing = createPaidLook<{ shots: unknown }>(canvas, "image-tool", {
    ask(node) {
      const draft = canvas.toolDraft<NineGridDraft>(node, "nine-grid");
      // `images` and `roles` are both made from this one list, so the role at a position belongs
      // to the picture at that position.
      const refs = nineGridRefs(draft);
      return canvas.bridge!.mirabo.storyboardShots({
        image: refs[0]?.src ?? "",
        images: refs.map(({ src }) => src),
        roles: refs.map(({ role }) => nineRefRole(role)?.label ?? "人物A"),
        story: draft.story,
        scheme: nineScheme(draft.scheme).label,
        beats: nineGridBeats(draft),
        style: NINE_STYLES.find(({ id }) => id === draft.style)?.text,
        ratio: draft.ratio,
      });
    },
    land(node, { shots }) {
      // An answer that is no array becomes an empty list and fails the count below. Blank shots
      // are removed first, so nine entries with one blank count as eight.
      const beats = (Array.isArray(shots) ? shots : []).map((shot) => String(shot).trim()).filter(Boolean);
      // Thrown before the draft is touched, so a short answer leaves the beats as they were. Ten
      // shots pass and lose the last.
      if (beats.length < CELLS) throw new Error("模型这次没给满九格，再点一次");
      const draft = canvas.toolDraft<NineGridDraft>(node, "nine-grid");
      // Blank beats are not worth keeping; without this test they would overwrite an older version
      // that has text.
      if (draft.beats.some((beat) => beat.trim())) draft.earlier = draft.beats;
      draft.beats = beats.slice(0, CELLS);
      return "已按画面拆成九格";
    },
  });

  function write(node: CanvasNode, draft: NineGridDraft) {
    const isEmpty = !draft.story.trim() && nineGridRefs(draft).length === 0;
    if (isEmpty) canvas.toast("先写一句剧情，或加一张参考图再拆镜", "alert");
    else void writing.run(node);
  }

  const controls: ToolControl<NineGridDraft>[] = [
    { on: "click", control: "[data-nine-write]", run: ({ node, draft }) => write(node, draft) },
    {
      on: "click",
      control: "[data-nine-earlier]",
      run({ draft }) {
        // A swap, so a second press undoes the first. Without an earlier version the default makes
        // both sides the same beats.
        const { beats, earlier = beats } = draft;
        Object.assign(draft, { beats: earlier, earlier: beats });
      },
    },
  ];
  return {
    controls,
    buttons(node: CanvasNode, { earlier }: NineGridDraft) {
      const { isBusy, error } = writing.of(node);
      const failure = error ? html`<span class="field-error" role="alert">${error}</span>` : "";
      const back = earlier
        ? html`<button type="button" class="button quiet small" data-nine-earlier>${icon("undo")}换回上一版</button>`
        : "";
      return html`<div>${failure}${back}<button type="button" class="button small" data-nine-write ${isBusy ? "disabled" : ""} title="让看图模型照着参考图与故事把九格写成具体镜头，使用文本额度">${icon("sparkles")}${isBusy ? "正在按画面拆镜…" : "按画面优化 · 使用文本额度"}</button></div>`;
    },
  };
}
