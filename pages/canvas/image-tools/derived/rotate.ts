/*
 * Adds a tool that turns a picture by quarter turns as a local edit, without a model. Its panel
 * has no separate step for sending: choosing an angle is the order.
 */
import { html, icon } from "../../../html";
import type { Canvas } from "../../core/canvas";

const ANGLES = [
  ["90", "顺时针 90°"],
  ["180", "180°"],
  ["270", "顺时针 270°"],
];

export function installRotateTool(canvas: Canvas) {
  canvas.toolbarTools.add({
    id: "rotate",
    label: "旋转",
    desc: "把画面转正",
    icon: "rotate",
    place: "more",
    order: 10,
    panorama: true,
    draft: ({ angle }: { angle?: string }) => ({ angle: angle ?? "90" }),
    panel: {
      body: () =>
        html`<div class="choices" role="group" aria-label="旋转角度">${ANGLES.map(([angle, label]) => html`<button type="button" class="choice" data-rotate="${angle}">${icon("rotate")}${label}</button>`)}</div>`,
      note: () => "旋转会生成一个新节点，原图保留。",
      controls: [
        {
          on: "click",
          control: "[data-rotate]",
          // The angle must be set before sending, because `send` takes it from the draft.
          run({ draft, value }) {
            draft.angle = value;
            canvas.sendImageTool();
          },
        },
      ],
    },
    send: (node, { angle }) => canvas.deriveLocalEdit(node, { action: "rotate", angle }),
  });
}
