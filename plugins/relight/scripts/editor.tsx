/*
 * Edits the lights one at a time: chips choose the active light, and the controls under them show
 * its values. The panel keeps no state of its own; a slider or colour input reports a new value,
 * update wraps it in an action for the active light's id, and the value comes back with the next
 * settings. The ranges of the controls bound only what is entered here.
 */
import type { CSSProperties } from "react";
import { Button, Choice, Field } from "../../sdk/view/controls";
import { kelvinToColor, type Light, MOST_LIGHTS } from "./lights";
import type { Action, Settings } from "./settings";
import type { Texts } from "./texts";

export type Props = { settings: Settings; dispatch(action: Action): void; t: Texts };

interface SliderProps {
  label: string;
  value: number;
  range: [min: number, max: number, step: number];
  unit?: string;
  fill?: string;
  onChange(value: number): void;
}

/**
 * The caption is rounded, but the input and --share take the value as it is. --share is the filled
 * part of the track in percent: 6500 between 1000 and 10 000 gives 5500 / 9000, about 61%. max
 * must be above min, or the division would be by zero.
 */
const Slider = ({ label, value, range: [min, max, step], unit = "", fill, onChange }: SliderProps) => (
  <div className="field">
    <span className="row caption">
      <span className="grow">{label}</span>
      {`${Math.round(value)}${unit}`}
    </span>
    <input
      type="range"
      aria-label={label}
      {...{ min, max, step, value }}
      style={{ "--share": `${((value - min) / (max - min)) * 100}%`, "--fill": fill } as CSSProperties}
      onChange={({ target }) => onChange(target.valueAsNumber)}
    />
  </div>
);

/**
 * Both colours stay in the light, and switching the mode changes only colorMode, so the earlier
 * hex or kelvin value is there again on switching back.
 */
const ColourPicker = ({
  light,
  update,
  t,
}: {
  light: Light;
  update(updates: Partial<Light>): void;
  t: Texts;
}) => (
  <Field label={t.color_label}>
    <Choice
      look="segmented"
      options={[
        ["hex", "HEX"],
        ["kelvin", "Kelvin"],
      ]}
      value={light.colorMode}
      onChange={(colorMode) => update({ colorMode })}
    />
    {light.colorMode === "hex" ? (
      <span className="row">
        <input
          type="color"
          aria-label={t.color_label}
          value={light.color}
          onChange={({ target }) => update({ color: target.value })}
        />
        {light.color.toUpperCase()}
      </span>
    ) : (
      <Slider
        {...{
          label: t.color_temp_label,
          value: light.colorTemp,
          unit: "K",
          fill: kelvinToColor(light.colorTemp),
        }}
        range={[1000, 10_000, 100]}
        onChange={(colorTemp) => update({ colorTemp })}
      />
    )}
  </Field>
);

export function LightsPanel({ settings: { lights, activeLightId }, dispatch, t }: Props) {
  // The active id must belong to a light in the list; otherwise place is -1, light is undefined
  // and the first slider throws as it reads the angle. The number shown is the place in the list
  // and not part of the id, so it moves up when an earlier light is deleted.
  const place = lights.findIndex(({ id }) => id === activeLightId);
  const light = lights[place];
  // The reducer ignores ADD_LIGHT at this count too; disabling the button makes the limit visible.
  const isFull = lights.length >= MOST_LIGHTS;
  const update = (updates: Partial<Light>) => dispatch({ type: "UPDATE_LIGHT", id: light.id, updates });
  return (
    <>
      <Choice
        look="chips"
        options={lights.map(({ id }, index) => [id, `${t.light_label} ${index + 1}`])}
        value={activeLightId}
        onChange={(id) => dispatch({ type: "SET", activeLightId: id })}
      >
        <Button
          disabled={isFull}
          title={isFull ? `Max ${MOST_LIGHTS} lights` : undefined}
          onClick={() => dispatch({ type: "ADD_LIGHT" })}
        >
          {`+ ${t.light_add}`}
        </Button>
      </Choice>
      <div className="row">
        <strong className="grow">{`${t.light_label} ${place + 1}`}</strong>
        {lights.length > 1 && (
          <Button className="quiet" onClick={() => dispatch({ type: "DELETE_LIGHT", id: light.id })}>
            {t.light_delete}
          </Button>
        )}
      </div>
      <div className="row">
        <Slider
          {...{ label: t.horizontal_angle_label, value: light.horizontalAngle, unit: "°" }}
          range={[-180, 180, 5]}
          onChange={(horizontalAngle) => update({ horizontalAngle })}
        />
        <Slider
          {...{ label: t.vertical_angle_label, value: light.verticalAngle, unit: "°" }}
          range={[-90, 90, 5]}
          onChange={(verticalAngle) => update({ verticalAngle })}
        />
      </div>
      <Field label={t.light_type_label}>
        <Choice
          look="segmented"
          options={[
            ["spotlight", t.light_type_hard],
            ["rectAreaLight", t.light_type_soft],
            ["directionalLight", t.light_type_skylight],
          ]}
          value={light.type}
          onChange={(type) => update({ type })}
        />
      </Field>
      <Slider
        label={t.light_intensity_label}
        value={light.intensity}
        range={[10, 100, 10]}
        onChange={(intensity) => update({ intensity })}
      />
      <ColourPicker light={light} update={update} t={t} />
    </>
  );
}
