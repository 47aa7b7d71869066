/*
 * Holds the state and the actions of the storyboard panel. Views read one store and call the
 * methods returned by createStudio; host events enter through `inject` and `settle`. A generation
 * uploads the references, puts an entry into `creating`, submits it, and moves it to the history
 * when its picture arrives. Each store change also runs keepStory, which decides what unfinished
 * writing is saved for the next visit. `stop` must be called at the end to release the
 * subscriptions.
 */
import type { HubModel } from "../../../common/plugins/records";
import { asText, type Fields, fieldsOf, reasonOf, textsOf, trimmedText } from "../../../common/values";
import { createHistory } from "../../sdk/history";
import { createStore, newestFirst, newTaskId } from "../../sdk/store";
import type { ToolSdk } from "../../sdk/tool-sdk";
import { type Entry, gridSettingOf, parseStoredEntries, withHdSub } from "./entries";
import { createFrames } from "./frames";
import { DEFAULT_GRID, type GridSetting, MAX_REF_IMAGES, storyboardParameters } from "./grid";

/** A picture of the user's disk has its `file` until it is submitted. */
export type Reference = { url: string; file?: File };

export interface StudioState {
  grid: GridSetting;
  story: string;
  references: Reference[];
  models: HubModel[];
  model: string;
  /** Entries that are still being made, and frames that are being enlarged: both go with the page. */
  creating: Entry[];
  upscaling: { id: string; cell: number }[];
  history: Entry[];
  /**
   * The board on show. Its story is copied into the form, and the two may differ once the user
   * types.
   */
  activeId?: string;
  /**
   * Counts from 0, so test it against undefined; undefined means the whole board.
   */
  hdCell?: number;
  isSubmitting: boolean;
  isExporting: boolean;
  preview?: string;
}

const STORY_KEY = "ngrids:story";
/**
 * Holds DEFAULT_GRID itself and not a copy, because the reading of the stored story tells by
 * identity whether a layout was chosen.
 */
const EMPTY_FORM = { grid: DEFAULT_GRID, story: "", references: [] };
const referencesOf = (urls: unknown) => textsOf(urls).map((url) => ({ url }));

/**
 * Running enlargements are laid over the entries for display only; the history itself is not
 * marked, so a closed page leaves no frame that is "creating" for ever.
 */
export const entriesOf = ({ creating, history, upscaling }: StudioState) =>
  newestFirst([...creating, ...history]).map((entry) =>
    upscaling
      .filter(({ id }) => id === entry.id)
      .reduce((shown, { cell }) => withHdSub(shown, cell, { status: "creating" }), entry),
  );

/** The chosen model's limit, when the references exceed it. */
export function exceededLimit({ models, model, references }: StudioState) {
  // While no listed model matches the choice, the general maximum holds.
  const limit = models.find(({ id }) => id === model)?.maxRefImages ?? MAX_REF_IMAGES;
  return references.length > limit ? limit : undefined;
}

export const canGenerate = (state: StudioState) =>
  !!state.story.trim() && !state.isSubmitting && !exceededLimit(state);

export type Studio = ReturnType<typeof createStudio>;

export function createStudio(sdk: ToolSdk) {
  const store = createStore<StudioState>({
    ...EMPTY_FORM,
    models: [],
    model: "",
    creating: [],
    upscaling: [],
    history: [],
    isSubmitting: false,
    isExporting: false,
  });
  const { get, set } = store;
  const frames = createFrames(sdk);
  const history = createHistory(sdk, "ngrids:history", parseStoredEntries, (entries) =>
    set({ history: entries }),
  );
  // The last connected prompt that was put into the box. A story equal to it is not the user's
  // own: it may be replaced, and is not kept.
  let lastInjectedStory = "";

  function chooseModel(model: string) {
    set({ model });
    window.dispatchEvent(new CustomEvent("kelvo:panel-model", { detail: model }));
  }
  // Nobody has to wait for these: without a choice the host takes its usual model.
  void sdk.models.list().then((models) => {
    set({ models });
    // Prefers the first model that takes the full number of references, else the first of the
    // list. An empty list leaves the choice open.
    const roomy = models.find(({ maxRefImages }) => maxRefImages >= MAX_REF_IMAGES) ?? models[0];
    if (roomy) chooseModel(roomy.id);
  }, sdk.warn("models.list failed"));

  /**
   * The panel may be closed while somebody writes. What is connected comes again by itself, and what a board was made
   * of stands in the history. Looking at an old board puts its story in the box, and takes nothing from what is kept.
   */
  let kept: Pick<StudioState, "story" | "grid" | "references"> | undefined;
  // The last stored value as JSON. keepStory runs on every store change, and this spares storage a
  // write when nothing in the draft is new.
  let written = "";
  const isOwn = (story: string) => story !== "" && story !== lastInjectedStory;
  function keepStory() {
    const { story, grid, references, history, creating, activeId } = get();
    // The prompt of a board in the making is not in the history yet and would pass for new
    // writing. Without this line, opening such a board would replace the kept draft.
    if (kept && creating.some(({ id, prompt }) => id === activeId && prompt === story)) return;
    const isMade = (text?: string) => history.some(({ prompt }) => prompt === text);
    // An own story that no board has becomes the draft. Otherwise the draft is dropped when the
    // box holds an empty or connected story, or when a board was made of the draft. A board's
    // prompt in the box leaves another draft as it is.
    if (isOwn(story) && !isMade(story)) kept = { story, grid, references };
    else if (!isMade(story) || isMade(kept?.story)) kept = undefined;
    // References are kept in memory only; an object URL and its file would not outlast the page.
    const stored = kept && { story: kept.story, grid: kept.grid };
    const asWritten = stored ? JSON.stringify(stored) : "";
    if (asWritten === written) return;
    written = asWritten;
    sdk.storage.set(STORY_KEY, stored ?? "").catch(sdk.warn(`storage.set(${STORY_KEY}) failed`));
  }
  const storyRead = sdk.storage.get(STORY_KEY).then(
    (stored) => {
      const { story = stored, grid } = fieldsOf(stored);
      // What the user typed while storage was being read wins. A connected prompt that came first
      // gives way to the stored story.
      if (!story || isOwn(get().story)) return;
      // Must come before the `set`, whose change runs keepStory: the draft just read would
      // otherwise be written straight back.
      written = JSON.stringify(stored);
      const isGridChosen = get().grid !== DEFAULT_GRID;
      set({ story: asText(story), grid: isGridChosen ? get().grid : gridSettingOf(grid) });
    },
    sdk.warn(`storage.get(${STORY_KEY}) failed`),
  );

  const addReferences = (more: Reference[]) =>
    set({ references: [...get().references, ...more].slice(0, MAX_REF_IMAGES) });

  // `prompt` serves when there is no `user_prompt`. Appended text follows the old story after an
  // empty line: "A" and "B" give "A", a blank line and "B". Appended references join the list, and
  // are preferred to a list that would replace it.
  function inject({ prompt, user_prompt = prompt, promptAppend, connectedPrompt, ...pictures }: Fields) {
    const story = get().story.trim();
    if (typeof user_prompt === "string") set({ story: user_prompt });
    if (promptAppend) set({ story: [story, promptAppend].filter(Boolean).join("\n\n") });
    // What the user has written or changed is never replaced.
    if (connectedPrompt && (!story || story === lastInjectedStory)) {
      // Set before the store, so that keepStory already sees the new text as connected and not as
      // the user's own.
      lastInjectedStory = trimmedText(connectedPrompt);
      set({ story: lastInjectedStory });
    }
    if (pictures.referenceImagesAppend) addReferences(referencesOf(pictures.referenceImagesAppend));
    else if (pictures.referenceImages)
      set({ references: referencesOf(pictures.referenceImages).slice(0, MAX_REF_IMAGES) });
  }

  /** A generation that ends without a picture leaves no entry. */
  async function settle({ taskId, imageUrl }: Fields) {
    // An entry leaves `creating` with its first result, so a repeated message or an unknown id
    // finds nothing and is ignored.
    const entry = get().creating.find(({ id }) => id === taskId);
    if (!entry) return;
    set({ creating: get().creating.filter((one) => one !== entry) });
    if (!imageUrl) return;
    const finished: Entry = { ...entry, status: "success", imageUrl: trimmedText(imageUrl) };
    // The board enters the history before its frames are persisted, so the user does not wait for
    // that. The `kept` below is the entry that comes back from it, not the draft of the same name
    // outside.
    void history.add(finished);
    const kept = await frames.persistGridImages(finished);
    await history.edit(entry.id, () => kept);
  }

  /** False when nothing was submitted. */
  async function generateStoryboard(): Promise<boolean> {
    if (!canGenerate(get())) return false;
    // Taken before the first await: edits made during the upload do not reach this board.
    const { story, grid, references } = get();
    set({ isSubmitting: true });
    // Only references with a `file` are uploaded, and the others keep their address. One failed
    // upload stops the whole submission, after the form has been released again.
    const referenceImages = await Promise.all(
      references.map(async ({ url, file }) => (file ? (await sdk.uploadFile(file)).url : url)),
    ).catch((error) => sdk.ui.notify(`参考图上传失败：${reasonOf(error)}`, "error"));
    set({ isSubmitting: false });
    if (!referenceImages) return false;
    // The uploaded addresses replace the files, so a second generation need not upload them again.
    // A list that the user has changed in the meantime is a different array and stays.
    if (get().references === references) set({ references: referencesOf(referenceImages) });

    const taskId = newTaskId();
    const entry: Entry = {
      id: taskId,
      createdAt: Date.now(),
      prompt: story,
      gridSetting: grid,
      referenceImages,
      status: "creating",
    };
    set({ creating: [entry, ...get().creating], activeId: taskId, hdCell: undefined });
    const params = storyboardParameters(grid, story, referenceImages, get().model);
    // Not awaited: true means that the entry was made and handed over. If the submission fails,
    // settle runs without a picture and takes the entry away.
    sdk.emit("generate:submit", { taskId, params }).catch((error) => {
      sdk.ui.notify(`分镜出错：${reasonOf(error)}`, "error");
      return settle({ taskId });
    });
    const facts = {
      grid: `${grid.rows}x${grid.cols}`,
      ratio: grid.cell_ratio,
      reference_count: references.length,
    };
    sdk.track("ngrids_generate_submit", facts);
    return true;
  }

  const endings = [
    store.subscribe(keepStory),
    history.stop,
    sdk.on("params:inject", inject),
    sdk.on("generate:result", settle),
    sdk.on("generate:error", settle),
  ];

  return {
    sdk,
    store,
    chooseModel,
    addReferences,
    generateStoryboard,
    restored: storyRead,
    deleteEntry: history.remove,
    // Empties the form alone; the board on show stays selected.
    resetForm: () => set(EMPTY_FORM),
    /** From an old board back to what was being written, else to an empty form. */
    newTask() {
      const { story, activeId } = get();
      // True while the box still holds the unchanged prompt of the board on show, finished or not.
      // Only then does the draft come back, and only if it is another story; else the board's own
      // text would return in place of an empty form.
      const isBoards = entriesOf(get()).some(({ id, prompt }) => id === activeId && prompt === story);
      const form = isBoards && kept?.story !== story ? kept : undefined;
      set({ ...EMPTY_FORM, ...form, activeId: undefined, hdCell: undefined });
    },
    selectEntry: ({ id, prompt, gridSetting, referenceImages }: Entry) =>
      set({
        activeId: id,
        hdCell: undefined,
        story: prompt,
        grid: gridSetting,
        references: referencesOf(referenceImages),
      }),

    async upscaleCell(entry: Entry, cell: number) {
      // The same frame is not enlarged twice at once, though different frames may run side by
      // side.
      if (get().upscaling.some((one) => one.id === entry.id && one.cell === cell)) return;
      // This very object is looked for at the end, so the removal cannot hit another job.
      const work = { id: entry.id, cell };
      set({ upscaling: [...get().upscaling, work], hdCell: cell });
      const sub = await frames.upscale(entry, cell);
      // A second try that fails does not take away what the first has paid for.
      void history.edit(entry.id, (now) => withHdSub(now, cell, sub.url ? sub : (now.hdSubs?.[cell] ?? sub)));
      set({ upscaling: get().upscaling.filter((one) => one !== work) });
    },

    async exportToCanvas(...wish: Parameters<typeof frames.exportToCanvas>) {
      if (get().isExporting) return;
      set({ isExporting: true });
      // Both outcomes end in a notice, so a failed export still reaches the line that unlocks the
      // next one.
      await frames
        .exportToCanvas(...wish)
        .then(sdk.ui.notify, (error) => sdk.ui.notify(`插入画布失败：${reasonOf(error)}`, "error"));
      set({ isExporting: false });
    },

    stop() {
      for (const end of endings) end();
    },
  };
}
