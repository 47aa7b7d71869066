/*
 * Checks the colour scale, the rules for adding and deleting lights, and which effect card is
 * marked. Settings are made by running actions through the reducer, and the column is rendered to
 * static markup, so no browser is needed.
 */
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { SettingsColumn } from "./column";
import { kelvinToColor, lightDescriptor } from "./lights";
import { PRESETS } from "./presets";
import { type Action, INITIAL, reduce } from "./settings";
import { TEXTS } from "./texts";

const after = (...actions: Action[]) => actions.reduce(reduce, INITIAL);

// The first and last lie outside the scale and take its end colours; 3200 is a row itself, the
// others lie between two.
test.each([
  [500, "#ff8c14"],
  [1400, "#ffa02e"],
  [3200, "#ffd2a1"],
  [6500, "#f0f6ff"],
  [12_000, "#969df5"],
])("%i K is %s", (kelvin, colour) => expect(kelvinToColor(kelvin)).toBe(colour));

test("a light added to a preset's two gets an id of its own, and there is no fourth", () => {
  const preset = PRESETS.find(({ lights }) => lights.length === 2)!;
  const full = after({ type: "SELECT_PRESET", preset }, { type: "ADD_LIGHT" });
  // Only their difference is checked, since the counter behind the ids runs on for the whole
  // module.
  expect(new Set(full.lights.map(({ id }) => id)).size).toBe(3);
  expect(full).toMatchObject({
    panelMode: "custom",
    selectedPresetId: null,
    activeLightId: full.lights[2].id,
  });
  expect(lightDescriptor(full.lights[2])).toBe(
    '{"lightType":"spotlight","lightness":"6.0","azimuth":"-60°","elevation":"30°","kelvin":"6500K"}',
  );
  // toBe asks for the same object: a refused action hands back the state untouched.
  expect(reduce(full, { type: "ADD_LIGHT" })).toBe(full);
  expect(reduce(full, { type: "DELETE_LIGHT", id: full.activeLightId }).activeLightId).toBe("light1");
  expect(after({ type: "DELETE_LIGHT", id: "light1" })).toBe(INITIAL);
});

test("the style that is ordered is marked under 氛围, also when the preset's light was changed", () => {
  const preset = PRESETS.find(({ title }) => title === "烛光")!;
  const marked = (...actions: Action[]) => {
    const settings = after({ type: "SELECT_PRESET", preset }, ...actions, {
      type: "SET",
      activeSubTab: "effects",
    });
    const column = createElement(SettingsColumn, { settings, dispatch: () => undefined, t: TEXTS.zh });
    // The piece before the first card is no card, hence slice(1).
    const cards = renderToStaticMarkup(column).split('class="option"').slice(1);
    return cards
      .filter((card) => card.includes('aria-pressed="true"'))
      .map((card) => card.match(/title="(.*?)"/)![1]);
  };
  const whitened: Action = { type: "SET_STUDIO_MODE", mode: "white" };
  // The change to white clears selectedPresetId but not effectType, so the mark must rest on the
  // style.
  expect(marked(whitened)).toEqual(["烛光"]);
  expect(marked(whitened, { type: "SET_EFFECT_TYPE", effect: "default" })).toEqual(["默认"]);
});
