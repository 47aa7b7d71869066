/*
 * Adds three tools that share one text field and one control, which writes each input into the
 * draft's `prompt`. Redraw and outpaint need a wish and leave the making to the common generation
 * run. The panorama can do without one and has its own `send`, which checks payment, makes the
 * panorama in the project where it began and then closes the panel.
 */
import { outpaintOrder, panoramaPrompt } from "../../../../common/image-tools/orders";
import { html } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { mayPay } from "../../generation/access";
import type { ToolControl } from "../../toolbar/tools";
import { ratioOf } from "./run";

interface WishDraft {
  prompt: string;
}

/**
 * Stored settings may hold anything, and `trim` would throw on a value that is not text.
 */
const asText = (value: unknown) => (typeof value === "string" ? value : "");
const wishField = (prompt: string, placeholder: string) =>
  html`<textarea class="input" data-tool-wish rows="4" aria-label="想要的效果" placeholder="${placeholder}">${prompt}</textarea>`;
const wishControl: ToolControl<WishDraft> = {
  on: "input",
  control: "[data-tool-wish]",
  run: ({ draft, value }) => void (draft.prompt = value),
};

/** Tools that take a wish in the user's own words. */
export function installWishTools(canvas: Canvas) {
  canvas.toolbarTools.add(
    {
      id: "redraw",
      label: "重绘",
      desc: "说一句想改成什么样，整图重绘",
      icon: "brush",
      place: "bar",
      order: 40,
      approximate: true,
      draft: ({ prompt }: Partial<WishDraft>) => ({ prompt: asText(prompt) }),
      panel: {
        body: (_, { prompt }: WishDraft) =>
          wishField(prompt, "描述想改成什么样。当前没有局部蒙版，会整图重绘，主体细节可能变化。"),
        send: { label: "生成", isReady: (_, { prompt }) => !!prompt.trim() },
        controls: [wishControl],
      },
      generation: {
        prompt: (_, { prompt }: WishDraft) => prompt.trim(),
      },
    },
    {
      id: "outpaint",
      label: "扩图",
      desc: "把画面向外延展",
      icon: "expand",
      place: "bar",
      order: 50,
      approximate: true,
      draft: ({ prompt }: Partial<WishDraft>) => ({ prompt: asText(prompt) }),
      panel: {
        body: (_, { prompt }: WishDraft) =>
          wishField(prompt, "描述扩展区域要出现什么。当前用图生图重绘边缘，不是原生扩图。"),
        note: () => "沿用源图比例",
        send: { label: "生成", isReady: (_, { prompt }) => !!prompt.trim() },
        controls: [wishControl],
      },
      generation: {
        // An empty wish must stay empty: the run refuses an empty prompt with a hint, but would
        // accept one already wrapped in the outpainting order.
        prompt: (node, { prompt }: WishDraft) => prompt.trim() && outpaintOrder(ratioOf(node), prompt.trim()),
      },
    },
    {
      id: "panorama-reference",
      label: "全景图",
      desc: "把场景变成可以环视的 720° 全景",
      icon: "panorama",
      place: "more",
      order: 100,
      panorama: true,
      draft: ({ prompt }: Partial<WishDraft>) => ({ prompt: asText(prompt) }),
      panel: {
        body: (_, { prompt }: WishDraft) =>
          wishField(
            prompt,
            "点击生成，可直接将场景图像转换为 720° 全景图；也可输入文字或添加参考图，生成你想要的全景效果。",
          ),
        note: () => "2:1 · 2k · 低 · ×1",
        send: { label: "生成" },
        controls: [wishControl],
        // Whoever opens it for an empty panorama says so afterwards.
        opened: (_, draft: WishDraft & { into?: string }) => void delete draft.into,
      },
      generation: { prompt: (_, { prompt }: WishDraft) => panoramaPrompt(prompt) },
      // Its result is no picture but a panorama, with a hidden picture behind it.
      async send({ id }, draft: WishDraft & { into?: string; modelId?: string }) {
        // Taken before the first wait, since the user may have switched projects by the time
        // payment is settled.
        const project = canvas.projectMark();
        // The tool looks itself up by its own id, so the two must change together. Its
        // `generation` entry is needed although `send` does the work, because the choice of model
        // and the price are read from it.
        const model = canvas.toolModel(canvas.toolbarTools.get("panorama-reference")!, draft);
        // Put together before the payment check, so later typing does not change what is ordered.
        const order = { node_id: id, prompt: draft.prompt, panorama_id: draft.into, modelId: model.id };
        if (!(await mayPay(canvas, "image", project))) return;
        const made = await canvas.workIn(project, () => canvas.applyTool("canvas_create_panorama", order));
        // A failure comes back as a result, not as an exception; throwing it hands the message to
        // the caller and leaves the panel open.
        if (made && "ok" in made && !made.ok) throw new Error(made.error);
        // By now the user may have opened a tool on another node, and that panel must stay.
        if (canvas.state.imageTool?.nodeId === id) canvas.closeImageToolPanel();
      },
    },
  );
}
