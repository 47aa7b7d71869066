/*
 * Draws the form in which a storyboard is set up: layout, story, reference pictures, model and the
 * button that starts the work. The form holds no values of its own; it shows `state`, and each
 * edit goes to the studio's store or to one of the studio's methods. Only the open menu and the
 * hidden file input are local to ReferenceImages. Scripts and canvas pictures are requested by
 * events, and nothing here waits for an answer.
 */
import { useRef } from "react";
import { Button, Field, GenerateButton, useMenu } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { Picture, RemoveButton } from "../../sdk/view/pictures";
import { type GridSetting, MAX_REF_IMAGES, STORY_MAX } from "./grid";
import { LayoutPicker, RatioSelector } from "./layout";
import { OptimizeButton } from "./optimiser";
import { canGenerate, exceededLimit, type Studio, type StudioState } from "./studio";
import type { Texts } from "./texts";

export type Props = { studio: Studio; state: StudioState; t: Texts };

function ReferenceImages({ studio, state: { references, isSubmitting }, t }: Props) {
  const [isOpen, setOpen, anchor] = useMenu();
  // The browser's file dialog can be opened only through an input element, so a hidden one is
  // clicked from the menu.
  const input = useRef<HTMLInputElement>(null);
  // Makes a menu item that closes the menu before it acts.
  const item = (label: string, run: () => unknown) => (
    <Button
      role="menuitem"
      onClick={() => {
        setOpen(false);
        run();
      }}
    >
      {label}
    </Button>
  );
  // Object URLs are made just for the files that still fit, so none is left over for a file that
  // is dropped: with room for 2 more, a choice of 5 files gives 2 URLs.
  function take(chooser: HTMLInputElement) {
    const files = [...(chooser.files ?? [])].slice(0, MAX_REF_IMAGES - references.length);
    studio.addReferences(files.map((file) => ({ file, url: URL.createObjectURL(file) })));
    // Without this, choosing the same file again would not fire a change event. The files have
    // been copied into an array before, as clearing the value empties the input's list.
    chooser.value = "";
  }
  function remove(place: number) {
    // A reference with a `file` has an object URL that was made in `take`; other addresses were
    // not made here and are left alone.
    if (references[place].file) URL.revokeObjectURL(references[place].url);
    // toSpliced returns a new array. The studio compares the list by identity to see whether it
    // changed during an upload, so it must not be altered in place.
    studio.store.set({ references: references.toSpliced(place, 1) });
  }

  return (
    <div className="anchor" ref={anchor}>
      <input
        ref={input}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={({ target }) => take(target)}
      />
      <div className="references">
        {references.length < MAX_REF_IMAGES && !isSubmitting && (
          <Button className="dashed" aria-label="add image" onClick={() => setOpen(!isOpen)}>
            <Glyph name="plus" />
          </Button>
        )}
        {references.map(({ url }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: one picture may stand here twice
          <div className="tile" key={place}>
            <Picture url={url} />
            {!isSubmitting && <RemoveButton label="remove" onClick={() => remove(place)} />}
          </div>
        ))}
      </div>
      {isOpen && (
        <div className="menu is-above" role="menu">
          {item(t.localImages, () => input.current?.click())}
          {item(t.canvasImages, () => studio.sdk.emit("image:request"))}
          <hr />
          {item(t.scriptFile, () => studio.sdk.emit("script:request"))}
        </div>
      )}
    </div>
  );
}

/**
 * The model list is hidden while it is empty, and generating does not depend on it. A price of
 * null leaves just the label, while 0 is shown as a price. The length limit of the text box is
 * lifted for a story that is already longer, and returns once it has been shortened to STORY_MAX.
 */
export function SettingsCard(props: Props) {
  const { studio, state, t } = props;
  const { grid, story, models, isSubmitting } = state;
  // Both pickers work on the same grid and hand back a whole new setting, which replaces the old
  // one in the store.
  const layout = { grid, t, onChange: (changed: GridSetting) => studio.store.set({ grid: changed }) };
  const limit = exceededLimit(state);
  return (
    <section className="column">
      <div className="row">
        <strong className="grow">{t.gridLayoutLabel}</strong>
        <LayoutPicker {...layout} />
        <RatioSelector {...layout} />
      </div>
      <div className="row">
        <strong className="grow">{t.yourStory}</strong>
        <Button
          className="quiet"
          id="nsb-script-button"
          title={t.scriptTip}
          onClick={() => studio.sdk.emit("script:request")}
        >
          <Glyph name="upload" size={14} />
          {t.script}
        </Button>
        <Button className="quiet" onClick={studio.resetForm}>
          <Glyph name="reset" size={14} />
          {t.reset}
        </Button>
      </div>
      <textarea
        className="grow"
        aria-label={t.yourStory}
        value={story}
        // Only for what is typed: a document may be longer, and is there to be edited.
        maxLength={story.length > STORY_MAX ? undefined : STORY_MAX}
        placeholder={t.promptPlaceholder}
        onChange={({ target }) => studio.store.set({ story: target.value })}
      />
      <Field label={`${t.references} ${state.references.length}/${MAX_REF_IMAGES}`}>
        <ReferenceImages {...props} />
      </Field>
      {limit && <p className="error">{`${t.referenceLimit}${limit}`}</p>}
      {models.length > 0 && (
        <select
          aria-label={t.model}
          value={state.model}
          onChange={({ target }) => studio.chooseModel(target.value)}
        >
          {models.map(({ id, label, credits }) => (
            <option key={id} value={id}>
              {credits === null ? label : `${credits} ${t.points} · ${label}`}
            </option>
          ))}
        </select>
      )}
      <div className="row">
        <span className="grow" />
        <OptimizeButton studio={studio} t={t} />
        <GenerateButton
          label={isSubmitting ? t.uploading : t.generate}
          busy={isSubmitting}
          disabled={!canGenerate(state)}
          onClick={studio.generateStoryboard}
        />
      </div>
    </section>
  );
}
