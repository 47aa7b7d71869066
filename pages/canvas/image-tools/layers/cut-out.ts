import { cutOutOrder } from "../../../../common/image-tools/cutting-orders";
import { type Canvas, extend } from "../../core/canvas";
import { options } from "../../generation/card/sheet";
import { drawingSurface, loadNativeImage } from "../../images/pixels";
import { maskingModels } from "../models";

declare module "../../core/canvas" {
  interface Canvas {
    /** Whether a picture shows what lies behind it; soft edges alone do not count. */
    imageHasAlpha(src: string): Promise<boolean>;
  }
}

interface CutOutDraft {
  edge: string;
  shadow: boolean;
}

const EDGES = [
  { value: "soft", label: "柔边" },
  { value: "hard", label: "硬边" },
];

const SAMPLE_WIDTH = 256;
const SOLID = 250;
const CLEAR_SHARE = 0.02;

/** Leaves of a picture its subject alone. */
export function installCutOutTool(canvas: Canvas) {
  canvas.imageTools.add({
    id: "remove-bg",
    label: "去背景",
    desc: "抠出主体，输出透明背景",
    icon: "scissors",
    place: "bar",
    order: 54,
    draft: ({ edge, shadow }: Partial<CutOutDraft>) => ({
      edge: edge === "hard" ? "hard" : "soft",
      shadow: shadow === true,
    }),
    panel: {
      body: (_, { edge, shadow }: CutOutDraft) =>
        `<div class="tool-line">${options("边缘", "data-cut-edge", edge, EDGES)}<label class="tool-check"><input type="checkbox" data-cut-shadow ${shadow ? "checked" : ""} />保留主体投影</label></div><p class="tool-hint">模型识别主体并输出透明背景 PNG，可直接叠到其他画面上。</p>`,
      send: { label: "开始去背景" },
      controls: [
        { on: "click", control: "[data-cut-edge]", run: ({ draft, value }) => void (draft.edge = value) },
        {
          on: "change",
          control: "[data-cut-shadow]",
          run: ({ draft, value }) => void (draft.shadow = value === "true"),
        },
      ],
    },
    generation: {
      prompt: (_, { edge, shadow }: CutOutDraft) =>
        cutOutOrder({ isHard: edge === "hard", keepsShadow: shadow }),
      fields: () => ({ imageBackground: "transparent", expectTransparent: true }),
      models: maskingModels,
    },
  });

  extend(canvas, {
    async imageHasAlpha(src) {
      const image = await loadNativeImage(canvas, src);
      const width = Math.min(SAMPLE_WIDTH, image.naturalWidth);
      const height = (width * image.naturalHeight) / Math.max(1, image.naturalWidth);
      const { surface, context } = drawingSurface(width, height);
      context.drawImage(image, 0, 0, surface.width, surface.height);
      const { data } = context.getImageData(0, 0, surface.width, surface.height);
      let clear = 0;
      for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha] < SOLID) clear += 1;
      return clear / (data.length / 4) > CLEAR_SHARE;
    },
  });
}
