/*
 * Defines the panel's settings, the actions on them and the reducer that applies one to the other.
 * Actions that alter the light by hand go through custom, which opens the custom tab and drops the
 * preset, while SET, SELECT_PRESET and RESET_CUSTOM don't. The list of lights never becomes empty,
 * and adding, deleting or choosing a preset keeps activeLightId on one of its lights.
 */
import { type Angles, DEFAULT_LIGHT, type Light, MOST_LIGHTS, type StudioMode } from "./lights";
import type { Preset } from "./presets";

/** All that the user sets in the panel. */
export interface Settings {
  lights: Light[];
  activeLightId: string;
  studioMode: StudioMode;
  effectType: string;
  panelMode: "presets" | "custom";
  activeSubTab: "lighting" | "background" | "effects";
  selectedPresetId: string | null;
  generateCount: number;
  userIntent: string;
}

export type Action =
  /** What leaves the picture's light as it is. */
  | ({ type: "SET" } & Partial<
      Pick<Settings, "panelMode" | "activeSubTab" | "activeLightId" | "generateCount" | "userIntent">
    >)
  | { type: "UPDATE_LIGHT"; id: string; updates: Partial<Light> }
  | { type: "UPDATE_LIGHTS_BATCH"; updates: (Angles & { id: string })[] }
  | { type: "ADD_LIGHT" }
  | { type: "DELETE_LIGHT"; id: string }
  | { type: "SET_STUDIO_MODE"; mode: StudioMode }
  | { type: "SET_EFFECT_TYPE"; effect: string }
  | { type: "SELECT_PRESET"; preset: Preset }
  | { type: "RESET_CUSTOM" };

/**
 * Has no panelMode, so a reset leaves the open tab as it is.
 */
const UNLIT = {
  lights: [DEFAULT_LIGHT],
  activeLightId: DEFAULT_LIGHT.id,
  selectedPresetId: null,
  ...({ studioMode: "default", effectType: "default" } as const),
};

export const INITIAL: Settings = {
  ...UNLIT,
  panelMode: "presets",
  activeSubTab: "lighting",
  generateCount: 1,
  userIntent: "",
};

let lightCounter = 1;

function addedLight(lights: Light[]): Light {
  // Skips ids already in the list, as a preset brings its own: with light1 and light2 there and
  // the counter at 1, it stops at 3. The counter isn't part of the state, so the same action run
  // twice gives two different ids.
  do lightCounter += 1;
  while (lights.some(({ id }) => id === `light${lightCounter}`));
  return {
    ...DEFAULT_LIGHT,
    id: `light${lightCounter}`,
    intensity: 60,
    colorMode: "kelvin",
    color: "#ffffff",
    horizontalAngle: lights.length === 1 ? 60 : -60,
    verticalAngle: 30,
  };
}

export function reduce(state: Settings, action: Action): Settings {
  const { lights } = state;
  /** Whoever changes the light has left the preset. */
  const custom = (change: Partial<Settings>): Settings => ({
    ...state,
    ...change,
    panelMode: "custom",
    selectedPresetId: null,
  });
  // The list is new even when no id matches, and the preset is dropped then too.
  const merged = (updates: Partial<Light>[]) =>
    custom({ lights: lights.map((light) => ({ ...light, ...updates.find(({ id }) => id === light.id) })) });

  switch (action.type) {
    case "SET": {
      const { type, ...change } = action;
      return { ...state, ...change };
    }
    case "UPDATE_LIGHT":
      // The id comes last, so updates can't rename the light.
      return merged([{ ...action.updates, id: action.id }]);
    case "UPDATE_LIGHTS_BATCH":
      return merged(action.updates);
    case "ADD_LIGHT": {
      if (lights.length >= MOST_LIGHTS) return state;
      const light = addedLight(lights);
      return custom({ lights: [...lights, light], activeLightId: light.id });
    }
    case "DELETE_LIGHT": {
      const left = lights.filter(({ id }) => id !== action.id);
      // The last light can't be deleted; the state is returned as it was.
      if (left.length === 0) return state;
      return custom({
        lights: left,
        activeLightId: action.id === state.activeLightId ? left[0].id : state.activeLightId,
      });
    }
    case "SET_STUDIO_MODE":
      return custom({ studioMode: action.mode });
    case "SET_EFFECT_TYPE":
      return custom({ effectType: action.effect });
    case "SELECT_PRESET": {
      const { id, studioMode, effectType, lights: own } = action.preset;
      // A preset without lights makes this false, and spreading false adds nothing: the present
      // lights stay.
      const lit = own.length > 0 && { lights: own, activeLightId: own[0].id };
      return { ...state, ...lit, studioMode, effectType, selectedPresetId: id, panelMode: "presets" };
    }
    case "RESET_CUSTOM":
      return { ...state, ...UNLIT };
  }
}
