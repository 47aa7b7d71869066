import { testCanvas } from "../../pages/canvas/canvas.fixture";
import type { CanvasNode } from "../../pages/canvas/core/types";
import { modules } from "../../pages/canvas/modules";
import { changedSince } from "../../pages/canvas/planners/long/run/storyboard";
import { openStudio, type StudioCanvas } from "./studio";

/** The studio with the page's own canvas, for what both have a part in. Its tests run with `// @vitest-environment happy-dom`. */
export async function openPageStudio() {
  window.kelvoDesktop = undefined;
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  const { state } = canvas;
  const studio = openStudio({
    get nodes() {
      return state.nodes;
    },
    of: (type) => state.nodes.filter((node) => node.type === type),
    refuses: "",
    delays: "",
    // What passes between them is copied on its way.
    async call(tool, args = {}) {
      const answer = await canvas.applyTool(tool, structuredClone(args));
      return { error: "", node_id: undefined, data: {}, ...structuredClone(answer) } as Awaited<
        ReturnType<StudioCanvas["call"]>
      >;
    },
  });
  const clips = (film = "") =>
    studio.canvas.of("video").filter(({ segment_group = "" }) => segment_group.includes(film));
  return {
    canvas,
    studio,
    /** What a press on 并发生成 says before it costs anything. */
    question: (film?: string) => changedSince(canvas, clips(film) as CanvasNode[]),
  };
}
