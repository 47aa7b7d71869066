/*
 * Holds the state of the relight panel and carries out a generation. Settings change through the
 * reducer, and the image address arrives with the injected parameters. Generating renders the
 * lights into a reference picture, uploads it and emits the submission with both addresses. Errors
 * on this way end up in the state as text, where the view and the agent's methods can read them.
 */
import { asText, cleanText, reasonOf } from "../../../common/values";
import type { Methods } from "../../sdk/methods";
import { loadPicture } from "../../sdk/pictures";
import { createStore } from "../../sdk/store";
import type { ToolSdk } from "../../sdk/tool-sdk";
import { lightDescriptor } from "./lights";
import { PRESETS } from "./presets";
import { renderLightingReference } from "./reference";
import { type Action, INITIAL, reduce, type Settings } from "./settings";
import { TEXTS } from "./texts";

export interface StudioState {
  settings: Settings;
  imageUrl: string;
  /** Only until a generation has been handed to the page. */
  isBusy: boolean;
  error: string;
}

export type Studio = ReturnType<typeof createStudio>;

export function createStudio(sdk: ToolSdk) {
  const store = createStore<StudioState>({ settings: INITIAL, imageUrl: "", isBusy: false, error: "" });
  const { get, set } = store;

  // An error without a readable reason still needs a text, because an empty `error` means that
  // nothing went wrong.
  function failed(error: unknown) {
    sdk.warn("generate failed")(error);
    set({ error: reasonOf(error) || TEXTS[sdk.locale].error_generic });
  }

  async function submit({ settings, imageUrl }: StudioState) {
    const { lights, studioMode, effectType, userIntent, generateCount } = settings;
    // A picture that cannot be loaded does not stop the run: the reference is then rendered with a
    // size of 0 by 0.
    const image = await loadPicture(imageUrl).catch(() => undefined);
    const reference = await renderLightingReference(
      lights,
      studioMode,
      image?.naturalWidth ?? 0,
      image?.naturalHeight ?? 0,
    );
    if (!reference) throw new Error(TEXTS[sdk.locale].error_render_failed);
    const { url } = await sdk.uploadFile(new File([reference], "reference.png", { type: "image/png" }));
    // The submission has three fixed light fields. With two lights the third is an empty string,
    // and lights after the third are not sent.
    const [light1 = "", light2 = "", light3 = ""] = lights.map(lightDescriptor);
    const params = {
      input_img: imageUrl,
      reference_img: url,
      light1,
      light2,
      light3,
      background: studioMode,
      effect: effectType.trim() || "default",
      user_intent: userIntent.trim(),
      generate_count: String(generateCount),
    };
    // Not awaited, so `isBusy` ends once the submission is handed over. A later rejection still
    // reaches `failed` and sets the error after `generate` has returned.
    sdk.emit("generate:submit", { params }).catch(failed);
  }

  return {
    store,
    stop: sdk.on(
      "params:inject",
      ({ input_img }) => input_img && set({ imageUrl: asText(input_img), error: "" }),
    ),
    dispatch: (action: Action) => set({ settings: reduce(get().settings, action) }),
    requestImage: () => void sdk.emit("image:request"),
    async generate() {
      if (get().isBusy || !get().imageUrl) return;
      set({ isBusy: true, error: "" });
      // The catch makes sure that the next line runs after a failure too. Otherwise the panel
      // would stay busy and refuse further runs.
      await submit(get()).catch(failed);
      set({ isBusy: false });
    },
  };
}

export function agentMethods({ store, dispatch, generate }: Studio): Methods {
  const presets = PRESETS.map(({ title }) => title);
  return {
    "state.get": () => ({
      presets,
      hasImage: !!store.get().imageUrl,
      count: store.get().settings.generateCount,
    }),
    "light.list": () => ({ presets }),
    "light.set"({ title, name, label }) {
      const wanted = cleanText(title || name || label);
      // Needed before the search below, since an empty string is contained in every title and
      // would pick the first preset.
      if (!wanted) throw new Error(`缺少 title（灯光预设名，例如「${presets[0]}」）`);
      // Part of a title is enough. If several titles contain the text, the first in the order of
      // `PRESETS` wins.
      const preset = PRESETS.find((one) => one.title.includes(wanted));
      if (!preset) throw new Error(`没有这个灯光预设：${wanted}`);
      dispatch({ type: "SELECT_PRESET", preset });
      return { current: wanted };
    },
    async "light.generate"() {
      if (store.get().isBusy) throw new Error("面板正在生成中，等这张出来再试");
      if (!store.get().imageUrl) throw new Error("还没有源图：先把图片节点连到面板，或在面板里选一张");
      await generate();
      // `generate` does not reject when the submission fails but stores the reason, so it has to
      // be read back to let the agent's call fail.
      if (store.get().error) throw new Error(store.get().error);
      return { submitted: true };
    },
  };
}
