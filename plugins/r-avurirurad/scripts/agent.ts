/*
 * Gives an agent named methods for reading the board, writing its story and layout, and starting a
 * generation. They work on the same store as the panel, and refuse by throwing an error that says
 * what to do first.
 */
import { cleanText, cutTo, trimmedText } from "../../../common/values";
import type { Methods } from "../../sdk/methods";
import { type GridSetting, held } from "./grid";
import { exceededLimit, type Studio } from "./studio";

/**
 * Each label sets only part of a layout; the other fields stay as they are.
 */
const LABELS = new Map<string, Partial<GridSetting>>([
  ["3x3", { rows: 3, cols: 3 }],
  ["16:9", { cell_ratio: "16:9" }],
  ["9:16", { cell_ratio: "9:16" }],
  ["1:1", { cell_ratio: "1:1" }],
  ["2x2", { rows: 2, cols: 2 }],
]);

export function agentMethods({ store, generateStoryboard }: Studio): Methods {
  // Empty until a label has been set; until then board answers with the frame ratio instead.
  let lastGrid = "";
  /** `layout` is what would be made; the user may have changed it since the last label. */
  function board() {
    const { story, grid } = store.get();
    return { story, grid: lastGrid || grid.cell_ratio, layout: grid };
  }

  return {
    "state.get": () => ({ ...board(), story: cutTo(store.get().story, 200) }),
    "board.get": board,
    "board.setStory"(args) {
      const story = trimmedText(args.text || args.story);
      if (!story) throw new Error("缺少 text（分镜故事）");
      store.set({ story });
      return { story };
    },
    "board.setGrid"(args) {
      const label = cleanText(args.label || args.grid).toLowerCase();
      if (!label) throw new Error("缺少 label（例如 3x3 / 16:9）");
      if (!LABELS.has(label))
        throw new Error(`没有这个布局：${label}（可用：${[...LABELS.keys()].join(" / ")}）`);
      // The label may not suit the present columns, so these are moved to the nearest allowed
      // count: three rows by one column at 16:9 become three by three under "9:16".
      store.set({ grid: held({ ...store.get().grid, ...LABELS.get(label) }, "cols") });
      lastGrid = label;
      return { grid: label, layout: store.get().grid };
    },
    // The state is checked in order of story, reference limit and running submission, so the agent
    // hears the first obstacle only.
    async "board.generate"() {
      const state = store.get();
      if (!state.story.trim()) throw new Error("先写故事（board.setStory），再生成");
      if (exceededLimit(state))
        throw new Error("生成按钮不可用（参考图超过当前模型上限，先删几张或换个模型）");
      if (state.isSubmitting) throw new Error("生成按钮不可用（可能正在生成中）");
      if (!(await generateStoryboard())) throw new Error("参考图上传失败，没有提交");
      return { submitted: true };
    },
  };
}
