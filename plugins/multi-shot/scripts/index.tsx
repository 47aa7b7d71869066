/*
 * Lays out the whole tool, with the orbit view, panel tabs, editor and generate button in one
 * column and the results beside it. The root component reads the studio's store and passes the
 * state down; changes travel back through the studio's methods, and the store then causes the next
 * drawing.
 */
import "./index.css";
import { mountFactory, useStore } from "../../sdk/mount";
import type { Locale } from "../../sdk/tool-sdk";
import { Button, Choice, GenerateButton } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { agentMethods } from "./agent";
import { defaultSetup } from "./cameras";
import { CameraEditor, PresetList } from "./editor";
import { OrbitView } from "./orbit";
import { ResultArea } from "./results";
import { canGenerate, createStudio, type Studio } from "./studio";
import { TEXTS } from "./texts";

function MultiAngleStudio({ studio, locale }: { studio: Studio; locale: Locale }) {
  const state = useStore(studio.store);
  const { setup, source } = state;
  const { edit } = studio;
  const t = TEXTS[locale];
  // Both panels take the same props, so one element below serves for either. Switching tabs
  // unmounts the other panel, which loses nothing because the setup lives in the store.
  const Editor = setup.panelMode === "presets" ? PresetList : CameraEditor;
  // Reset passes the open tab to defaultSetup and replaces just the setup; the source picture and
  // the tasks are separate parts of the state and stay.
  return (
    <div className="studio">
      <section className="column">
        <div className="preview">
          <span className="caption">{t.studio_title}</span>
          <OrbitView studio={studio} setup={setup} imageUrl={source?.imageUrl} t={t} />
        </div>
        <Choice
          look="tabs"
          options={[
            ["presets", t.tab_presets],
            ["custom", t.tab_custom],
          ]}
          value={setup.panelMode}
          onChange={(panelMode) => edit((now) => ({ ...now, panelMode }))}
        >
          <Button className="quiet" onClick={() => edit(({ panelMode }) => defaultSetup(panelMode), "reset")}>
            <Glyph name="reset" size={14} />
            {t.reset}
          </Button>
        </Choice>
        <div className="scroll">
          <Editor edit={edit} setup={setup} t={t} />
        </div>
        <GenerateButton label={t.generate} disabled={!canGenerate(state)} onClick={studio.submit} />
      </section>
      <ResultArea studio={studio} state={state} t={t} />
    </div>
  );
}

export const mount = mountFactory(createStudio, MultiAngleStudio, agentMethods);
