/*
 * Draws the whole panel and ties it to its state and to the agent's methods. Settings, result and
 * history are all drawn from one store: useStore hands its state to StoryboardStudio, clicks write
 * through the studio, and the change comes back as a new drawing. The sample guide takes the
 * result's place while no entry is selected.
 */
import "./index.css";
import { mountFactory, useStore } from "../../sdk/mount";
import { served } from "../../sdk/pictures";
import type { Locale } from "../../sdk/tool-sdk";
import { Button } from "../../sdk/view/controls";
import { Tile } from "../../sdk/view/pictures";
import { agentMethods } from "./agent";
import { ResultView } from "./result";
import { samplesFor } from "./samples";
import { SettingsCard } from "./settings";
import { createStudio, entriesOf, type Studio } from "./studio";
import { TEXTS } from "./texts";

type RootProps = { studio: Studio; locale: Locale };

/**
 * A click on a sample replaces story, layout and references in one step, so pictures added before
 * are gone.
 */
const SampleGuide = ({ studio, locale }: RootProps) => (
  <>
    <h1>{TEXTS[locale].guideTitle}</h1>
    <p className="caption">{TEXTS[locale].guideSubtitle}</p>
    <div className="samples">
      {samplesFor(locale).map(({ title, description, coverImage, narrative, gridSetting }) => (
        <Button
          key={title}
          onClick={() => studio.store.set({ story: narrative, grid: gridSetting, references: [] })}
        >
          <span className="sample-cover">
            <img src={coverImage} alt={title} />
            <span>{TEXTS[locale].sampleUse}</span>
          </span>
          <strong>{title}</strong>
          <span className="caption">{description}</span>
        </Button>
      ))}
    </div>
  </>
);

function StoryboardStudio({ studio, locale }: RootProps) {
  const state = useStore(studio.store);
  const entries = entriesOf(state);
  // An id that matches no entry leaves this undefined, which shows the guide and marks the "new
  // task" tile.
  const active = entries.find(({ id }) => id === state.activeId);
  const props = { studio, state, t: TEXTS[locale] };
  // ResultView is keyed by the entry's id, so React builds it anew for another entry and no local
  // state is carried over. The rail can compare entries by identity because active comes from the
  // same list. The preview lies over everything until a click clears it.
  return (
    <div className="studio" data-remote-tool="">
      <SettingsCard {...props} />
      <main className="main">
        {active ? (
          <ResultView key={active.id} entry={active} {...props} />
        ) : (
          <SampleGuide studio={studio} locale={locale} />
        )}
      </main>
      <nav className="rail">
        <Tile label="new task" icon="plus" active={!active} onClick={studio.newTask} />
        {entries.map((entry) => (
          <Tile
            key={entry.id}
            label={`history ${entry.id}`}
            cover={entry.imageUrl}
            active={entry === active}
            generating={entry.status === "creating"}
            onClick={() => studio.selectEntry(entry)}
            onDelete={() => studio.deleteEntry(entry.id)}
          />
        ))}
      </nav>
      {state.preview && (
        <Button className="preview" onClick={() => studio.store.set({ preview: undefined })}>
          <img src={served(state.preview)} alt={props.t.resultAlt} />
        </Button>
      )}
    </div>
  );
}

/**
 * The studio built by the first argument is what the view and the agent's methods both receive.
 */
export const mount = mountFactory(createStudio, StoryboardStudio, agentMethods);
