/*
 * Holds the rules for a set of up to four cameras, as functions that leave their input alone and
 * return a new setup, or the same one when a change is refused. Adding, deleting and editing all
 * end in `withCameras`, which derives the selected presets from the cameras, so the two cannot
 * drift apart. Stored setups enter through `checkedSetup`, which brings them within the same
 * limits.
 */
import { clamp, fieldsOf, isRecord, listOf } from "../../../common/values";
import { PRESETS, type Preset } from "./presets";

/**
 * `addCamera` numbers its ids from a fixed list of 1 to 4, which must grow along with this.
 */
export const MOST_CAMERAS = 4;
export const PROMPT_MAX = 5000;

export interface Camera {
  id: string;
  /** Around the subject, in [0, 360): 90 is its right side. */
  horizontalAngle: number;
  /**
   * In degrees, held between -30 and 60 by `normalised`.
   */
  verticalAngle: number;
  /** 0 long shot, 5 medium shot, 10 close-up. */
  zoom: number;
  prompt: string;
  /** Until it is edited. */
  presetId?: string;
}

export interface Setup {
  panelMode: "presets" | "custom";
  cameras: Camera[];
  /**
   * Names one of `cameras`; it matches none only while a setup is being built from an empty list.
   */
  activeCameraId: string;
  selectedTemplateIds: string[];
}

/**
 * The remainder of a negative number is negative, hence the added turn: -10 stays -10, becomes 350
 * and remains so, while 725 gives 5, then 365, then 5 again.
 */
const normalised = (camera: Camera): Camera => ({
  ...camera,
  horizontalAngle: ((camera.horizontalAngle % 360) + 360) % 360,
  verticalAngle: clamp(camera.verticalAngle, -30, 60),
});

/** A preset is selected for as long as a camera carries it. */
const withCameras = (setup: Setup, cameras: Camera[], activeCameraId = setup.activeCameraId): Setup => ({
  panelMode: setup.panelMode,
  cameras,
  activeCameraId,
  selectedTemplateIds: cameras.flatMap(({ presetId }) => presetId ?? []),
});

export function addCamera(setup: Setup, preset?: Preset): Setup {
  if (setup.cameras.length >= MOST_CAMERAS) return setup;
  const isFree = (id: string) => !setup.cameras.some((camera) => camera.id === id);
  // Fewer than four cameras are present here, so one of the four numbers is free. After `camera2`
  // was deleted, the next camera takes that id again, though it stands last.
  const id = [1, 2, 3, 4].map((number) => `camera${number}`).find(isFree) as string;
  const { horizontalAngle = 0, verticalAngle = 0, zoom = 5, id: presetId } = preset ?? {};
  return withCameras(
    setup,
    [...setup.cameras, { id, horizontalAngle, verticalAngle, zoom, prompt: "", presetId }],
    id,
  );
}

/** These cameras and no others. */
export const withPresets = (setup: Setup, presets: Preset[]): Setup =>
  presets.reduce((now, preset) => addCamera(now, preset), withCameras(setup, []));

export const defaultSetup = (panelMode: Setup["panelMode"] = "presets") =>
  addCamera({ panelMode, cameras: [], activeCameraId: "", selectedTemplateIds: [] }, PRESETS[0]);

export function deleteCamera(setup: Setup, id: string): Setup {
  const place = setup.cameras.findIndex((camera) => camera.id === id);
  // An unknown id changes nothing, and the last camera cannot be removed.
  if (place < 0 || setup.cameras.length === 1) return setup;
  const left = setup.cameras.toSpliced(place, 1);
  // The camera before the deleted one becomes active, or the new first one if the first was
  // deleted. Passing `undefined` makes `withCameras` keep the active camera as it was.
  return withCameras(setup, left, id === setup.activeCameraId ? left[Math.max(0, place - 1)].id : undefined);
}

/**
 * Looks for the preset on the cameras themselves, so one whose camera was edited counts as not
 * selected and is added anew.
 */
export function togglePreset(setup: Setup, preset: Preset): Setup {
  const camera = setup.cameras.find(({ presetId }) => presetId === preset.id);
  return camera ? deleteCamera(setup, camera.id) : addCamera(setup, preset);
}

/** Changes one camera, or all without an id. */
export const updateCameras = (
  setup: Setup,
  id: string | undefined,
  change: (camera: Camera) => Partial<Camera>,
) =>
  withCameras(
    setup,
    setup.cameras.map((camera) =>
      id === undefined || camera.id === id
        ? normalised({ ...camera, ...change(camera), presetId: undefined })
        : camera,
    ),
  );

export const turnCameras = (setup: Setup, id: string | undefined, right: number, up: number) =>
  updateCameras(setup, id, ({ horizontalAngle, verticalAngle }) => ({
    horizontalAngle: horizontalAngle + right,
    verticalAngle: verticalAngle + up,
  }));

/** A setup that was stored; undefined when it is none. */
export function checkedSetup(stored: unknown): Setup | undefined {
  const { cameras: listed, activeCameraId, panelMode } = fieldsOf(stored);
  const first = listOf(listed).slice(0, MOST_CAMERAS);
  // One bad entry among the first four refuses the whole setup rather than being left out; entries
  // beyond the fourth are not looked at.
  if (first.length === 0 || !first.every((one) => isRecord(one) && typeof one.id === "string"))
    return undefined;
  // Numbers only: text such as "90" gives 0, as do NaN and infinity.
  const angle = (value: unknown) => (Number.isFinite(value) ? Number(value) : 0);
  const cameras = first.map(fieldsOf).map((one) =>
    normalised({
      id: String(one.id),
      horizontalAngle: angle(one.horizontalAngle),
      verticalAngle: angle(one.verticalAngle),
      zoom: one.zoom === 0 || one.zoom === 10 ? one.zoom : 5,
      prompt: typeof one.prompt === "string" ? one.prompt : "",
      presetId: typeof one.presetId === "string" ? one.presetId : undefined,
    }),
  );
  const active = cameras.find(({ id }) => id === activeCameraId) ?? cameras[0];
  // The default lends only its panel mode. The stored list of selected presets is ignored and
  // derived again from the cameras.
  return withCameras(defaultSetup(panelMode === "custom" ? "custom" : "presets"), cameras, active.id);
}
