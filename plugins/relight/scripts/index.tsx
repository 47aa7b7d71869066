/*
 * Puts the tool's page together and makes its mount function. The studio object holds the store;
 * RelightStudio reads the state from it and hands parts of it down to the column, the sphere and
 * the footer, along with dispatch or the studio itself. What is dispatched changes the store, and
 * the new state is drawn from the top again.
 */
import "./index.css";
import { mountFactory, useStore } from "../../sdk/mount";
import type { Locale } from "../../sdk/tool-sdk";
import { Button, GenerateButton, useMenu } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { SettingsColumn } from "./column";
import type { Props } from "./editor";
import { SphereView } from "./sphere/view";
import { agentMethods, createStudio, type Studio } from "./studio";
import { TEXTS } from "./texts";

/**
 * The button shows the count from the settings, and the menu is in the page only while it is open.
 */
function CountDropdown({ settings, dispatch, t, disabled }: Props & { disabled: boolean }) {
  const [isOpen, setOpen, anchor] = useMenu();
  // "SET" leaves the light and the selected preset as they are, so ordering more pictures doesn't
  // count as a change of the preset. The menu has to be closed here, since a new count alone
  // doesn't alter isOpen.
  function choose(generateCount: number) {
    dispatch({ type: "SET", generateCount });
    setOpen(false);
  }
  return (
    <div className="anchor" ref={anchor}>
      <Button
        className="button"
        aria-label={t.quantity_label}
        title={t.quantity_label}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        <Glyph name="stack" />
        {settings.generateCount}
      </Button>
      {isOpen && (
        <div className="menu is-above is-right" role="menu">
          {[1, 2, 3, 4].map((count) => (
            <Button
              key={count}
              role="menuitemradio"
              aria-checked={count === settings.generateCount}
              onClick={() => choose(count)}
            >
              {count}
              {count === settings.generateCount && <Glyph name="check" size={12} />}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * Without a picture the lights can be set but the generate button stays disabled. While busy, the
 * intent, the count and the button are locked, but the column isn't. An error stands below the
 * footer until the state has none.
 */
function RelightStudio({ studio, locale }: { studio: Studio; locale: Locale }) {
  const state = useStore(studio.store);
  const { settings, imageUrl, isBusy, error } = state;
  const { dispatch } = studio;
  const t = TEXTS[locale];
  return (
    <div className="studio relight">
      <SettingsColumn {...{ settings, dispatch, t }} />
      <main className="main">
        <p className="caption">{t.studio_tip}</p>
        <SphereView {...{ studio, state, t }} />
        {!imageUrl && <p className="caption">{t.upload_hint}</p>}
      </main>
      <footer className="row">
        <input
          type="text"
          className="grow"
          value={settings.userIntent}
          placeholder={t.user_intent_placeholder}
          disabled={isBusy}
          onChange={({ target }) => dispatch({ type: "SET", userIntent: target.value })}
        />
        <CountDropdown {...{ settings, dispatch, t }} disabled={isBusy} />
        <GenerateButton
          label={isBusy ? t.generating_label : t.generate_button}
          busy={isBusy}
          disabled={isBusy || !imageUrl}
          onClick={studio.generate}
        />
      </footer>
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}

export const mount = mountFactory(createStudio, RelightStudio, agentMethods);
