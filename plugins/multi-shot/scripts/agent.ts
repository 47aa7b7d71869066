/*
 * Lets an agent work the panel by name: it reads the state, chooses camera presets by their
 * Chinese labels and starts the generation. Choices go through `edit` and the run through `submit`
 * of the same studio, so agent and panel share one setup. Requests that cannot be met throw a
 * message that says what to do instead.
 */
import { cleanText } from "../../../common/values";
import type { Methods } from "../../sdk/methods";
import { MOST_CAMERAS, type Setup, togglePreset, withPresets } from "./cameras";
import { PRESETS, type Preset } from "./presets";
import { canGenerate, type Studio } from "./studio";
import { TEXTS } from "./texts";

const labelOf = ({ titleKey }: Preset) => TEXTS.zh[titleKey];

export function agentMethods({ store, edit, submit }: Studio): Methods {
  const presets = PRESETS.map(labelOf);
  // The label last set through `angle.set`; choices made in the panel do not change it.
  let current = "";
  /** One for each picture that would be paid for. */
  const selected = () =>
    store.get().setup.cameras.map(({ presetId, horizontalAngle, verticalAngle }) => {
      // An edited camera has lost its `presetId`, so it is told by its rounded angles.
      const preset = PRESETS.find(({ id }) => id === presetId);
      return preset
        ? labelOf(preset)
        : `自定义 ${Math.round(horizontalAngle)}°/${Math.round(verticalAngle)}°`;
    });

  return {
    "state.get": () => ({
      presets,
      current,
      selected: selected(),
      hasImage: !!store.get().source,
      canGenerate: canGenerate(store.get()),
    }),
    "angle.list": () => ({ presets }),
    "angle.set"({ label, angle }) {
      const given = label || angle;
      // A list replaces the whole choice, whereas a single name toggles its preset.
      const isList = Array.isArray(given);
      const wanted = (isList ? given : [given]).map(cleanText);
      if (!wanted[0]) throw new Error("缺少 label（例如「左侧视角」）");
      const found = wanted.map((name) => {
        // Part of a label is enough, and the first match in the order of `PRESETS` wins. An empty
        // name would match every label, which is why it is refused below.
        const preset = PRESETS.find((one) => labelOf(one).includes(name));
        if (!name || !preset) throw new Error(`没有这个机位：${name}（可用：${presets.join(" / ")}）`);
        return preset;
      });
      // Two names for the same preset count once, so five names can still fit the limit of four.
      const chosen = [...new Set(found)];
      if (chosen.length > MOST_CAMERAS)
        throw new Error(`一次最多 ${MOST_CAMERAS} 个机位：先选 ${MOST_CAMERAS} 个并生成，再选其余的`);
      const change = (setup: Setup) => (isList ? withPresets(setup, chosen) : togglePreset(setup, chosen[0]));
      edit(change, "template_toggle", { preset: chosen.map(({ id }) => id).join() });
      current = labelOf(chosen[chosen.length - 1]);
      return { current, selected: selected() };
    },
    "angle.generate"() {
      // Tested apart from `canGenerate`, so that the message can name the missing picture.
      if (!store.get().source)
        throw new Error("还没有源图：先把图片节点连到面板，或在面板里点「上传」选一张");
      if (!canGenerate(store.get())) throw new Error("生成按钮不可用：还没有选机位，先用 angle.set 选一个");
      submit();
      return { submitted: true, current };
    },
  };
}
