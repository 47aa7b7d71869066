/*
 * Registers the tool that asks for a picture from another camera angle. Its panel offers the ball,
 * two sliders, a shot size and presets, which all write to one draft; the body is drawn from that
 * draft, and multiAnglePrompt turns it into the prompt. Dragging, arrow keys, sliders and reset
 * come ready made from placing.
 */
import { type AngleDraft, multiAnglePrompt } from "../../../../common/image-tools/angle-prompt";
import { CAMERA_PRESETS } from "../../../../common/image-tools/camera-presets";
import { html, icon } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { options } from "../../generation/card/sheet";
import { type Range, rangeRow } from "../../toolbar/panel/range-row";
import { type BallState, cameraBall } from "./ball";
import { placing } from "./ball-hands";
import { cameraModel } from "./camera-model";

type Draft = AngleDraft & BallState;

/**
 * Serves as the default for new drafts and as what the reset button copies back, so it must not be
 * changed in place. Its zoom of 5 matches the middle shot size.
 */
const START: Draft = { h: 0, v: 0, zoom: 5, presetId: "", ballYaw: 0, ballPitch: 0 };
/**
 * Each field names the draft property that its slider reads and writes.
 */
const ANGLES: Range[] = [
  { label: "水平角度", field: "h", min: -180, max: 180 },
  { label: "垂直角度", field: "v", min: -30, max: 60 },
];
const SHOTS = [
  { value: "0", label: "远景" },
  { value: "5", label: "中景" },
  { value: "10", label: "特写" },
];
/**
 * The limits repeat those of the vertical slider and have to stay equal to them, or a drag could
 * reach an angle that the slider cannot show.
 */
const hands = placing(START, -30, 60);

/** Has a picture taken again from another place. */
export function installAngleTool(canvas: Canvas) {
  canvas.toolbarTools.add({
    id: "multi-angle",
    label: "多角度",
    desc: "换一个机位，重拍同一个场景",
    icon: "camera",
    place: "more",
    order: 20,
    approximate: true,
    // Stored values lie over the defaults, so a draft that lacks some fields is still complete.
    // The spread makes a new object, which keeps START untouched.
    draft: (stored: Partial<Draft>) => ({ ...START, ...stored }),
    panel: {
      title: "调整拍摄角度",
      wide: true,
      body(node, draft: Draft) {
        // Each preset is drawn with the camera model turned to its own angles; the pressed one is
        // known by its id, not by comparing angles.
        const presets = CAMERA_PRESETS.map(
          ({ id, label, horizontalAngle, verticalAngle }) =>
            html`<button type="button" class="choice" data-camera-preset="${id}" aria-pressed="${id === draft.presetId}"><svg aria-hidden="true" viewBox="5 5 30 30">${cameraModel(horizontalAngle, verticalAngle)}</svg><span>${label}</span></button>`,
        );
        return html`<div class="placing"><div>${cameraBall(draft, canvas.mediaAddress(node.poster || node.src))}<button type="button" class="button quiet small" data-placing-reset>${icon("undo")}重置参数</button></div><div><div class="ranges">${ANGLES.map((range) => rangeRow(range, draft[range.field as "h" | "v"]))}</div>${options("景别", "data-shot-size", String(draft.zoom), SHOTS)}<div class="preset-tiles" role="group" aria-label="角度预设">${presets}</div></div></div>`;
      },
      note: (_, { h, v }: Draft) => `${h}° / ${v}°`,
      send: { label: "生成多角度图" },
      gestures: hands.gestures,
      controls: [
        ...hands.controls,
        {
          on: "click",
          control: "[data-shot-size]",
          // The button's value is a string and the draft holds a number; the body turns it back
          // into a string to mark the choice.
          run: ({ draft, value }) => void (draft.zoom = Number(value)),
        },
        {
          on: "click",
          control: "[data-camera-preset]",
          // Sets both angles, the zoom and the id together, so the ball and sliders agree with the
          // preset. The ball's own turn is left as it is, and an unknown id changes nothing.
          run({ draft, value }) {
            const preset = CAMERA_PRESETS.find(({ id }) => id === value);
            if (!preset) return;
            const { horizontalAngle: h, verticalAngle: v, zoom } = preset;
            Object.assign(draft, { presetId: value, h, v, zoom });
          },
        },
      ],
    },
    generation: { fixedModel: true, prompt: (_, draft: Draft) => multiAnglePrompt(draft) },
  });
}
