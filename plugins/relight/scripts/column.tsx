/*
 * Draws the column where the user sets the light: tabs that switch between ready presets and
 * settings made by hand, the latter split again into lights, background and effects. The values
 * shown come from the settings passed in, and a choice goes out through dispatch, so a mark moves
 * only when new settings arrive. The preset category alone is kept here as state; no setting
 * depends on it.
 */
import { useState } from "react";
import { Choice, Field } from "../../sdk/view/controls";
import { OptionCard } from "../../sdk/view/pictures";
import { LightsPanel, type Props } from "./editor";
import { EFFECTS, PRESETS } from "./presets";

const CATEGORIES = ["all", "portrait", "product"] as const;
const BACKGROUNDS = ["default", "black", "white"] as const;
const SUB_TABS = ["lighting", "background", "effects"] as const;

/**
 * The category lasts only while this list is mounted: a visit to the custom tab brings it back to
 * "all". The card for no effect stands under "all" alone and counts as selected whenever no preset
 * is, so also after a preset's light was changed by hand.
 */
function PresetList({ settings: { selectedPresetId }, dispatch, t }: Props) {
  const [category, setCategory] = useState<(typeof CATEGORIES)[number]>("all");
  return (
    <>
      <Choice
        look="chips"
        options={CATEGORIES.map((one) => [one, t[`preset_tab_${one}`]])}
        value={category}
        onChange={(one) => setCategory(one)}
      />
      <div className="options">
        {category === "all" && (
          <OptionCard
            label={t.preset_no_effect}
            selected={!selectedPresetId}
            onClick={() => dispatch({ type: "RESET_CUSTOM" })}
          />
        )}
        {PRESETS.filter((preset) => category === "all" || preset.category === category).map((preset) => (
          <OptionCard
            key={preset.id}
            label={preset.title}
            cover={preset.thumbUrl}
            selected={preset.id === selectedPresetId}
            onClick={() => dispatch({ type: "SELECT_PRESET", preset })}
          />
        ))}
      </div>
    </>
  );
}

const BackgroundPicker = ({ settings, dispatch, t }: Props) => (
  <Field label={t.background_label}>
    <Choice
      look="swatches"
      options={BACKGROUNDS.map((mode) => [
        mode,
        <span key={mode} className={`swatch is-${mode}`}>
          {t[`background_${mode}`]}
        </span>,
      ])}
      value={settings.studioMode}
      onChange={(mode) => dispatch({ type: "SET_STUDIO_MODE", mode })}
    />
  </Field>
);

/** With the style of a preset, which goes on when the preset's light is changed. */
function EffectList({ settings, dispatch, t }: Props) {
  // Looked up by style and not by selectedPresetId, which a change of light sets to null. As soon
  // as another effect is chosen, the preset's card no longer matches and leaves the list.
  const kept = PRESETS.filter(({ effectType }) => effectType === settings.effectType);
  const choosing = (effect: string) => ({
    selected: effect === settings.effectType,
    onClick: () => dispatch({ type: "SET_EFFECT_TYPE", effect }),
  });
  return (
    <div className="options">
      <OptionCard label={t.preset_no_effect} {...choosing("default")} />
      {[...EFFECTS, ...kept].map(({ title, thumbUrl }) => (
        <OptionCard key={title} label={title} cover={thumbUrl} {...choosing(title)} />
      ))}
    </div>
  );
}

function CustomTabs(props: Props) {
  const { settings, dispatch, t } = props;
  // The components live at module level, so a new map at each render still gives React the same
  // type, and the open pane isn't mounted anew.
  const Pane = { lighting: LightsPanel, background: BackgroundPicker, effects: EffectList }[
    settings.activeSubTab
  ];
  return (
    <>
      <Choice
        look="segmented is-large"
        options={SUB_TABS.map((tab) => [tab, t[`subtab_${tab}`]])}
        value={settings.activeSubTab}
        onChange={(activeSubTab) => dispatch({ type: "SET", activeSubTab })}
      />
      <Pane {...props} />
    </>
  );
}

export function SettingsColumn(props: Props) {
  const { settings, dispatch, t } = props;
  return (
    <section className="column">
      <Choice
        look="tabs"
        options={[
          ["presets", t.tab_presets],
          ["custom", t.tab_custom],
        ]}
        value={settings.panelMode}
        onChange={(panelMode) => dispatch({ type: "SET", panelMode })}
      />
      <div className="scroll">
        {settings.panelMode === "presets" ? <PresetList {...props} /> : <CustomTabs {...props} />}
      </div>
    </section>
  );
}
