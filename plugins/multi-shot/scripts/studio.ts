/*
 * Holds the state of the tool and the operations that change it. Edits to the setup go into the
 * store and, once the stored setup has been read, to storage as well. Submitting creates one task
 * and sends a request per camera; the answers come back as events, advance the task, and move it
 * into the history when it ends with at least one picture. A timer supplies estimated progress
 * meanwhile, and stop ends the timer and the subscriptions.
 */
import { type Fields, fieldsOf, reasonOf, textsOf } from "../../../common/values";
import { createHistory } from "../../sdk/history";
import { extensionOf, fetchPicture } from "../../sdk/pictures";
import { createStore, newestFirst, newTaskId } from "../../sdk/store";
import type { ToolSdk } from "../../sdk/tool-sdk";
import { checkedSetup, defaultSetup, type Setup } from "./cameras";
import { advanced, parseHistory, type Task, TICK_MS, ticked } from "./tasks";

const SETUP_KEY = "multiAngleState";

export interface StudioState {
  source?: { imageUrl: string; imagePath?: string };
  setup: Setup;
  /** Those that run or have failed; they go with the page. */
  unfinished: Task[];
  history: Task[];
  activeTaskId?: string;
  progress: Record<string, number>;
  isExporting: boolean;
}

export const tasksOf = ({ unfinished, history }: StudioState) => newestFirst([...unfinished, ...history]);

/**
 * Custom mode needs nothing but a picture, while preset mode also needs a chosen preset.
 */
export const canGenerate = ({ source, setup }: StudioState) =>
  !!source && (setup.panelMode === "custom" || setup.selectedTemplateIds.length > 0);

export type Studio = ReturnType<typeof createStudio>;

export function createStudio(sdk: ToolSdk) {
  const store = createStore<StudioState>({
    setup: defaultSetup(),
    unfinished: [],
    history: [],
    progress: {},
    isExporting: false,
  });
  const { get, set } = store;
  const track = (event: string, properties?: Fields) => sdk.track(`multi_shot.${event}`, properties);
  const history = createHistory(sdk, "multiShot:history", parseHistory, (tasks) => set({ history: tasks }));

  const keep = () =>
    sdk.storage.set(SETUP_KEY, get().setup).catch(sdk.warn(`storage.set(${SETUP_KEY}) failed`));
  // Kept to be compared by identity: an edit that changes anything puts another object in its
  // place. Changes must therefore return a new setup and not alter the old one.
  const initial = get().setup;
  // Until this is true, edits stay in the store and are not written. It is also set after a failed
  // read, so later edits are saved all the same.
  let isRestored = false;
  const restored = sdk.storage
    .get(SETUP_KEY)
    .then(
      (stored) => {
        // What was chosen before the answer came is newer.
        if (get().setup !== initial) void keep();
        else set({ setup: checkedSetup(stored) ?? initial });
      },
      sdk.warn(`storage.get(${SETUP_KEY}) failed`),
    )
    .then(() => void (isRestored = true));

  function edit(change: (setup: Setup) => Setup, event?: string, properties?: Fields) {
    if (event) track(event, properties);
    const setup = change(get().setup);
    // Returning the same object means nothing changed, so there is no redraw and no write. An
    // event passed along has been tracked by then regardless.
    if (setup === get().setup) return;
    set({ setup });
    if (isRestored) void keep();
  }

  // Serves results, errors and failed submissions alike: an answer without a picture still counts
  // as one camera done. Of three cameras with one picture between them, the task runs until the
  // third answer and then succeeds; with no picture at all it fails.
  function advance({ taskId, images }: Fields) {
    const running = get().unfinished.filter(({ status }) => status === "creating");
    // An answer without a task id goes to the first running task, which is the newest, as submit
    // puts new ones in front. Answers for a task that has already ended find nothing here and are
    // dropped.
    const task = running.find(({ id }) => !taskId || id === taskId);
    if (!task) return;
    const next = advanced(task, textsOf(images)[0]);
    const isKept = next.status === "success";
    // The task is replaced where it stands. A successful one leaves this list and goes to the
    // history, while a failed one stays.
    set({ unfinished: get().unfinished.flatMap((one) => (one !== task ? one : isKept ? [] : next)) });
    if (isKept) void history.add(next);
  }

  function submit() {
    const { source, setup, unfinished } = get();
    if (!source) return;
    const taskId = `task-${newTaskId()}`;
    // The source and setup are copied in as they are now, so later edits do not alter what the
    // task says it was made from.
    const task: Task = {
      id: taskId,
      createdAt: Date.now(),
      ...source,
      ...setup,
      status: "creating",
      images: [],
      total: setup.cameras.length,
      done: 0,
    };
    // The task must be in the store before the requests go out, or an early answer would find
    // nothing to advance.
    set({ unfinished: [task, ...unfinished], activeTaskId: taskId });
    for (const [at, { horizontalAngle, verticalAngle, zoom, prompt }] of setup.cameras.entries()) {
      const params = {
        image_url: source.imageUrl,
        image_path: source.imagePath,
        horizontal_angle: horizontalAngle,
        vertical_angle: verticalAngle,
        zoom,
        ...(prompt && { prompt }),
      };
      // Requests are not awaited, so they all start at once. One that cannot be sent counts as an
      // empty answer; otherwise the task would wait for it forever.
      sdk.emit("generate:submit", { taskId, params, row: { at, of: task.total } }).catch((error) => {
        sdk.warn("generate submit failed")(error);
        advance({ taskId });
      });
    }
    track("submit", { camera_count: task.total, panel_mode: setup.panelMode });
  }

  // One export at a time: a second call returns while the first runs. Errors are caught and
  // reported, so the flag is cleared after failure as well.
  async function exportImage(url: string, name: string) {
    if (get().isExporting) return;
    set({ isExporting: true });
    try {
      const source = await fetchPicture(url);
      await sdk.canvas.insertImageNode({ source, name: `${name}.${extensionOf(source)}` });
      sdk.ui.notify("已插入图片到画布");
      track("export", { success: true });
    } catch (error) {
      sdk.ui.notify(`插入画布失败：${reasonOf(error)}`, "error");
      track("export", { success: false });
    }
    set({ isExporting: false });
  }

  // Rebuilt from the running tasks alone, which drops the figures of finished ones. With nothing
  // running the store is left alone, sparing a redraw on each tick.
  const ticker = setInterval(() => {
    const running = get().unfinished.filter(({ status }) => status === "creating");
    if (running.length === 0) return;
    set({ progress: Object.fromEntries(running.map(({ id }) => [id, ticked(get().progress[id] ?? 0)])) });
  }, TICK_MS);
  const endings = [
    () => clearInterval(ticker),
    history.stop,
    sdk.on("generate:result", advance),
    sdk.on("generate:error", advance),
    sdk.on("params:inject", (payload) => {
      // Fields may lie under params or directly in the payload, in either spelling. A new picture
      // closes the open task so that the picture itself is shown; without an image address nothing
      // changes.
      const params = fieldsOf(payload.params ?? payload);
      const [imageUrl] = textsOf([params.image_url, params.imageUrl]);
      const [imagePath] = textsOf([params.image_path, params.imagePath]);
      if (imageUrl) set({ source: { imageUrl, imagePath }, activeTaskId: undefined });
    }),
  ];
  track("gui_ready");

  return {
    store,
    restored,
    edit,
    submit,
    exportImage,
    requestImage() {
      track("add_image_request");
      void sdk.emit("image:request");
    },
    selectTask(task: Task) {
      // Opening a task also brings back its picture, and its setup if that passes the check;
      // otherwise the present setup stays. Generating again then starts from what the task used.
      set({ activeTaskId: task.id, source: { imageUrl: task.imageUrl, imagePath: task.imagePath } });
      edit((setup) => checkedSetup(task) ?? setup, "task_select");
    },
    newCreation() {
      set({ source: undefined, activeTaskId: undefined });
      edit(() => defaultSetup(), "new_creation");
    },
    deleteTask(id: string) {
      track("task_delete");
      void history.remove(id);
    },
    stop() {
      for (const end of endings) end();
    },
  };
}
