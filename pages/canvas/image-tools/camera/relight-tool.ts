/*
 * Adds the relighting tool to the toolbar. One draft holds the light's angles, strength and
 * colour, the background, the chosen preset and the state of the ball; the panel's controls change
 * that object, and the panel, its note and the prompt are built from it. Each preset is offered as
 * a small ball painted from its own list of lights.
 */
import { LIGHT_PRESETS, type LightPreset } from "../../../../common/image-tools/light-presets";
import { kelvinColor, type RelightDraft, relightPrompt } from "../../../../common/image-tools/relight-prompt";
import { html, icon, type Markup } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { options } from "../../generation/card/sheet";
import { type Range, rangeRow } from "../../toolbar/panel/range-row";
import { type BallState, lightBall, markerPlace } from "./ball";
import { placing } from "./ball-hands";

type Draft = RelightDraft & BallState & { tab: string };

/**
 * Goes into each draft and to `placing` as well, so a default changed here reaches both.
 */
const START: Draft = {
  tab: "portrait",
  h: 0,
  v: 90,
  intensity: 50,
  temp: 6500,
  bg: "default",
  presetId: "",
  ballYaw: 0,
  ballPitch: 0,
};
/**
 * Each `field` must name a number in the draft, because the panel reads the slider's value by that
 * name.
 */
const LIGHT: Range[] = [
  { label: "水平角", field: "h", min: -180, max: 180, step: 5 },
  { label: "垂直角", field: "v", min: -30, max: 90, step: 5 },
  { label: "强度", field: "intensity", min: 0, max: 100, unit: "" },
  { label: "色温", field: "temp", min: 1000, max: 12_000, step: 100, unit: "K" },
];
/**
 * Apart from "all", which switches the filter off, a value has to equal the `category` of the
 * presets it should show.
 */
const TABS = [
  { value: "portrait", label: "人物" },
  { value: "product", label: "产品" },
  { value: "all", label: "全部" },
];
const GROUNDS = [
  { value: "default", label: "默认" },
  { value: "black", label: "纯黑棚" },
  { value: "white", label: "纯白棚" },
];
const hands = placing(START, -90, 90);

/** A grey ball in the preset's light. */
function lit({ id, lights, background }: LightPreset): Markup {
  const shades = lights.map(({ azimuth = 0, elevation = 0, kelvin, color, lightness = 50 }, index) => {
    // The place is scaled down by 5 for the 40-unit drawing: a coordinate of 100 lands at 20, the
    // middle.
    const { x, y, z } = markerPlace(azimuth, elevation);
    const [cx, cy] = [x / 5, y / 5];
    // A light from behind only touches the rim.
    const reach = z < 0 ? 12 : 26;
    // The id joins preset and index because all tiles share one page, where `url(#…)` would
    // otherwise find another ball's gradient. `userSpaceOnUse` makes the centre and radius count
    // in units of the drawing, not in shares of the circle. A light's own `color` goes before its
    // `kelvin`, and a missing `lightness` counts as 50, an opacity of 0.50.
    const shade = html`<radialGradient id="lit-${id}-${index}" gradientUnits="userSpaceOnUse" cx="${cx.toFixed(1)}" cy="${cy.toFixed(1)}" r="${reach}"><stop stop-color="${color ?? kelvinColor(kelvin)}" stop-opacity="${(lightness / 100).toFixed(2)}"/><stop offset="1" stop-color="${color ?? kelvinColor(kelvin)}" stop-opacity="0"/></radialGradient>`;
    return html`${shade}<circle cx="20" cy="20" r="14" fill="url(#lit-${id}-${index})"/>`;
  });
  // These keys must cover each background a preset can name; a preset without one gets the grey
  // ground.
  const ground = { black: "#08080a", white: "#e8e8ec", default: "#3a3c45" }[background ?? "default"];
  return html`<svg aria-hidden="true" viewBox="0 0 40 40"><rect width="40" height="40" fill="${ground}"/><circle cx="20" cy="20" r="14" fill="#24252b"/>${shades}</svg>`;
}

/** Has a picture lit anew. */
export function installRelightTool(canvas: Canvas) {
  // Gives undefined for an id that no preset has, which lets the note fall back to angles and
  // strength.
  const titleOf = (presetId: string) => LIGHT_PRESETS.find(({ id }) => id === presetId)?.title;

  canvas.toolbarTools.add({
    id: "relight",
    label: "重打光",
    desc: "改变光的方向、色温和氛围，画面内容不变",
    icon: "sun",
    place: "more",
    order: 30,
    isNew: true,
    approximate: true,
    // Stored settings win over the defaults, and fields they lack are filled in. The spread makes
    // a new object, so changes to a draft leave START as it is.
    draft: (stored: Partial<Draft>) => ({ ...START, ...stored }),
    panel: {
      wide: true,
      body(_, draft: Draft) {
        const tiles = LIGHT_PRESETS.filter(
          ({ category }) => draft.tab === "all" || category === draft.tab,
        ).map(
          (preset) =>
            html`<button type="button" class="choice" data-key="${preset.id}" data-light-preset="${preset.id}" aria-pressed="${preset.id === draft.presetId}" title="${preset.effect ?? ""}">${lit(preset)}<span>${preset.title}</span></button>`,
        );
        // The cast only tells the compiler that the field is a number; at run time the range's own
        // field is read, such as `temp`.
        return html`<div class="placing"><div>${lightBall(draft, kelvinColor(draft.temp))}<button type="button" class="button quiet small" data-placing-reset>${icon("undo")}重置参数</button></div><div><div class="ranges">${LIGHT.map((range) => rangeRow(range, draft[range.field as "h"]))}</div><div class="tool-line">${options("灯光预设", "data-light-tab", draft.tab, TABS)}<div class="light-ground"><span>背景</span>${options("背景", "data-light-ground", draft.bg, GROUNDS)}</div></div><div class="preset-tiles" role="group" aria-label="灯光预设">${tiles}</div></div></div>`;
      },
      note: (_, { h, v, intensity, presetId }: Draft) =>
        titleOf(presetId) ?? `${h}° / ${v}° · 强度 ${intensity}`,
      send: { label: "开始重打光" },
      gestures: hands.gestures,
      controls: [
        ...hands.controls,
        { on: "click", control: "[data-light-ground]", run: ({ draft, value }) => void (draft.bg = value) },
        { on: "click", control: "[data-light-tab]", run: ({ draft, value }) => void (draft.tab = value) },
        {
          on: "click",
          control: "[data-light-preset]",
          // A preset also decides the background: one that names none sets it back to "default",
          // even if the user had picked black. Angles, strength and colour temperature stay as
          // they were in the draft.
          run({ draft, value }) {
            const preset = LIGHT_PRESETS.find(({ id }) => id === value);
            Object.assign(draft, { presetId: value, bg: preset?.background ?? "default" });
          },
        },
      ],
    },
    generation: { fixedModel: true, prompt: (_, draft: Draft) => relightPrompt(draft) },
  });
}
