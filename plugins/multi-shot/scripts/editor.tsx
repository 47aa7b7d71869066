/*
 * Draws the two panels that change a setup: a grid of preset cards that switches cameras on and
 * off, and a form that adjusts one camera at a time. Neither panel holds state of its own. Both
 * read the setup they are given and hand edit a function from the current setup to the next, so a
 * change builds on the newest setup and not on the one last drawn. The form follows
 * activeCameraId, which therefore has to name a camera in the list.
 */
import type { CSSProperties, PointerEvent } from "react";
import { clamp } from "../../../common/values";
import { Button, Choice, Field, followDrag } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { OptionCard } from "../../sdk/view/pictures";
import {
  addCamera,
  type Camera,
  deleteCamera,
  MOST_CAMERAS,
  PROMPT_MAX,
  type Setup,
  togglePreset,
  updateCameras,
} from "./cameras";
import { PRESETS } from "./presets";
import type { Studio } from "./studio";
import type { Texts } from "./texts";

/**
 * Slider angles are rounded to a multiple of this many degrees first and clamped afterwards, so an
 * end that is no multiple can still be reached: 358 rounds to 360 and is cut to 359.
 */
const STEP = 5;

type Props = { edit: Studio["edit"]; setup: Setup; t: Texts };

export const PresetList = ({ edit, setup, t }: Props) => (
  <div className="options">
    {PRESETS.map((preset) => {
      // A preset without a camera gives -1 from findIndex and so 0 here, which reads as
      // unselected. Otherwise this is the camera's place counted from 1, the same number its chip
      // has in the camera form.
      const order = setup.cameras.findIndex(({ presetId }) => presetId === preset.id) + 1;
      return (
        <OptionCard
          key={preset.id}
          label={t[preset.titleKey]}
          cover={preset.thumbUrl}
          selected={order > 0}
          dimmed={order === 0 && setup.cameras.length >= MOST_CAMERAS}
          order={order}
          onClick={() => edit((now) => togglePreset(now, preset), "template_toggle", { preset: preset.id })}
        />
      );
    })}
  </div>
);

/**
 * Turns the pointer's place along the track into an angle. The value itself belongs to the caller,
 * so the slider moves once the new setup comes back as a prop.
 */
function AngleSlider(props: {
  label: string;
  value: number;
  min: number;
  max: number;
  onChange(value: number): void;
}) {
  const { label, value, min, max, onChange } = props;
  function drag(press: PointerEvent) {
    // Measured once per press, while currentTarget is still set; the later moves of the same drag
    // are read against this box.
    const { left, width } = press.currentTarget.getBoundingClientRect();
    // On a track 180 pixels wide from -30 to 60, a pointer 103 pixels from the left stands for
    // 21.5, which is rounded to 20. A pointer beyond either end gives that end, because of the
    // clamp.
    const report = ({ clientX }: { clientX: number }) =>
      onChange(clamp(Math.round((min + ((clientX - left) / width) * (max - min)) / STEP) * STEP, min, max));
    // The press is reported too, so that a plain click sets the angle without any movement.
    report(press);
    followDrag(report);
  }
  return (
    <Field label={label}>
      <div
        className="angle"
        role="slider"
        tabIndex={0}
        aria-label={label}
        aria-valuenow={value}
        aria-valuemin={min}
        aria-valuemax={max}
        style={{ "--share": `${Math.min(100, ((value - min) / (max - min)) * 100)}%` } as CSSProperties}
        onPointerDown={drag}
      >
        {Math.round(value)}°
      </div>
    </Field>
  );
}

export function CameraEditor({ edit, setup, t }: Props) {
  const { cameras, activeCameraId } = setup;
  // The place serves for the heading as well as the lookup. With an unknown id it would be -1,
  // camera would be undefined, and reading its id or angles would throw.
  const place = cameras.findIndex(({ id }) => id === activeCameraId);
  const camera = cameras[place];
  const isFull = cameras.length >= MOST_CAMERAS;
  // A drag goes on calling the function from the render in which it began. It stays correct
  // because it names the camera by id and works on the setup of the moment. No event name is
  // passed, so the many small steps of dragging and typing are not tracked.
  const update = (change: Partial<Camera>) => edit((now) => updateCameras(now, camera.id, () => change));

  // Cameras are numbered by position, so deleting the first turns camera 2 into camera 1. The bin
  // is disabled while one camera is left, which keeps this form from emptying the list it depends
  // on.
  return (
    <>
      <Choice
        look="chips"
        options={cameras.map(({ id }, index) => [id, `${t.camera}${index + 1}`])}
        value={activeCameraId}
        onChange={(id) => edit((now) => ({ ...now, activeCameraId: id }))}
      >
        <Button
          disabled={isFull}
          title={isFull ? t.over_camera : undefined}
          onClick={() => edit(addCamera, "camera_add")}
        >
          {t.add_camera}
        </Button>
      </Choice>
      <div className="row">
        <strong className="grow">{`${t.camera}${place + 1}`}</strong>
        <Button
          className="quiet"
          aria-label={t.delete_camera}
          disabled={cameras.length === 1}
          title={cameras.length === 1 ? t.last_camera : t.delete_camera}
          onClick={() => edit((now) => deleteCamera(now, camera.id), "camera_delete")}
        >
          <Glyph name="bin" />
        </Button>
      </div>
      <div className="row">
        <AngleSlider
          {...{ label: t.horizontal_angle, value: camera.horizontalAngle, min: 0, max: 359 }}
          onChange={(horizontalAngle) => update({ horizontalAngle })}
        />
        <AngleSlider
          {...{ label: t.vertical_angle, value: camera.verticalAngle, min: -30, max: 60 }}
          onChange={(verticalAngle) => update({ verticalAngle })}
        />
      </div>
      <Field label={t.zoom}>
        <Choice
          look="segmented"
          options={[
            [0, t.zoom_long_shot],
            [5, t.zoom_medium_shot],
            [10, t.zoom_close_up],
          ]}
          value={camera.zoom}
          onChange={(zoom) => update({ zoom })}
        />
      </Field>
      <label className="field extra">
        <span className="caption">{t.additional_prompts}</span>
        <textarea
          className="grow"
          value={camera.prompt}
          maxLength={PROMPT_MAX}
          placeholder={t.additional_prompts_example}
          onChange={({ target }) => update({ prompt: target.value })}
        />
        <span className="caption">{`${camera.prompt.length}/${PROMPT_MAX}`}</span>
      </label>
    </>
  );
}
