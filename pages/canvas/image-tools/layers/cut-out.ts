/*
 * Adds the tool that orders a picture's subject on a transparent ground. The panel writes two
 * choices into the draft, the kind of edge and whether the shadow stays, and `cutOutOrder` turns
 * them into the words of the order. The models on offer come from `maskingModels`.
 */
import { cutOutOrder } from "../../../../common/image-tools/cutting-orders";
import { html } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { options } from "../../generation/card/sheet";
import { maskingModels } from "../derived/models";

interface CutOutDraft {
  edge: string;
  shadow: boolean;
}

const EDGES = [
  { value: "soft", label: "柔边" },
  { value: "hard", label: "硬边" },
];

/** Leaves of a picture its subject alone. */
export function installCutOutTool(canvas: Canvas) {
  canvas.toolbarTools.add({
    id: "remove-bg",
    label: "去背景",
    desc: "抠出主体，输出透明背景",
    icon: "scissors",
    place: "bar",
    order: 54,
    // Stored values are not taken as they are: anything but `hard` becomes `soft`, and a shadow
    // needs a real `true`.
    draft: ({ edge, shadow }: Partial<CutOutDraft>) => ({
      edge: edge === "hard" ? "hard" : "soft",
      shadow: shadow === true,
    }),
    panel: {
      body: ({ src }, { edge, shadow }: CutOutDraft) =>
        html`<div class="clear-ground"><img src="${canvas.mediaAddress(src)}" alt="源图" draggable="false" /></div><div class="tool-line">${options("边缘", "data-cut-edge", edge, EDGES)}<label class="check"><input type="checkbox" data-cut-shadow ${shadow ? "checked" : ""} />保留主体投影</label></div><p class="tool-hint">模型识别主体并输出透明背景 PNG。棋盘格代表透明区域，可直接叠到其他画面上。</p>`,
      note: () => "输出透明 PNG",
      send: { label: "开始去背景" },
      controls: [
        { on: "click", control: "[data-cut-edge]", run: ({ draft, value }) => void (draft.edge = value) },
        {
          on: "change",
          control: "[data-cut-shadow]",
          // A checkbox hands its state over as text.
          run: ({ draft, value }) => void (draft.shadow = value === "true"),
        },
      ],
    },
    generation: {
      prompt: (_, { edge, shadow }: CutOutDraft) =>
        cutOutOrder({ isHard: edge === "hard", keepsShadow: shadow }),
      // These fields are the same for any draft; edge and shadow reach the model through the
      // prompt.
      fields: () => ({ imageBackground: "transparent", expectTransparent: true }),
      models: maskingModels,
    },
  });
}
