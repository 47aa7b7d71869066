/*
 * Gives generation tests a canvas with an in-memory bridge, plus ready-made answers and job
 * records. The bridge is put on the window before the canvas is made, and the project is loaded
 * before the canvas is handed out. The returned arrays are the ones the bridge uses, so a test can
 * fill `jobs` or `inflight` and read `sent` and `acknowledged` at any time.
 */
import type { GenerationJob } from "../../../common/records/generation-jobs";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import { extend } from "../core/canvas";
import { installOrphanCheck } from "../project/orphans";
import { generationModules } from ".";

/** A canvas whose gateway is a few functions; `sent` holds every paid request. */
export async function startCanvas(gateway: Record<string, (request: any) => unknown> = {}) {
  const disk = fakeProjects();
  const sent: any[] = [];
  const jobs: GenerationJob[] = [];
  const inflight: { nodeId: string }[] = [];
  const acknowledged: unknown[] = [];
  // The request is noted before the gateway function runs, so an order that fails is counted as
  // well. A member the test leaves out answers undefined.
  const paid = (member: string) => async (request: any) => {
    sent.push(request);
    return gateway[member]?.(request);
  };
  const page = {
    projects: disk.projects,
    mirabo: {
      config: async () => ({ hasKey: true, keyCount: 1, keyConcurrency: 2 }),
      image: paid("image"),
      // Without an answer from the test this rejects with the code and the zero status that
      // `wasNeverAnswered` looks for. Recovering is no purchase, so it does not appear in `sent`.
      recoverImage: async (ticket: string) =>
        gateway.recoverImage?.(ticket) ??
        Promise.reject({ code: "RECOVERY_EXPIRED", status: 0, hint: "先核对结果" }),
      video: paid("video"),
      audio: paid("audio"),
      // Questions about a task are free and stay out of `sent` too.
      task: async (key: string) => gateway.task?.(key),
      audioTask: async (key: string) => gateway.audioTask?.(key),
    },
    generations: {
      list: async () => ({ ok: true, jobs }),
      inflight: async () => ({ ok: true, nodes: inflight }),
      ack: async (selector: unknown) => void acknowledged.push(selector),
      onChanged: () => () => undefined,
    },
  };
  window.kelvoDesktop = wholeBridge(page);
  const { canvas, toasts } = testCanvas(installOrphanCheck, ...generationModules);
  // Of the floors above, which a test of generation does not install.
  extend(canvas, {
    imageHasAlpha: async () => false,
    // Here no picture ever loads.
    probeMediaSize: async () => undefined,
  });
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
  return { canvas, toasts, disk, sent, jobs, inflight, acknowledged };
}

export const picture = (name = "a.png") => ({
  files: [{ mediaUrl: `kelvo-media://media/${name}`, name }],
  model: "gpt-image-2.6-sunburst",
  credits: 1,
});

/**
 * The given fields are spread last and win over the defaults. The key follows the task: `taskKey:
 * "x"` gives `video:x`, unless a key is given as well.
 */
export const job = (fields: Partial<GenerationJob>): GenerationJob => ({
  id: "job",
  key: `video:${fields.taskKey ?? "t"}`,
  kind: "video",
  nodeId: "",
  projectName: "甲",
  taskKey: "t",
  pollUrl: "",
  vendor: "gateway",
  model: "",
  seconds: 4,
  state: "succeeded",
  result: {
    files: [{ mediaUrl: "kelvo-media://media/late.mp4", name: "late.mp4" }],
    durationSec: 4,
    credits: 2,
    budget: null,
  },
  error: null,
  createdAt: Date.now(),
  updatedAt: Date.now(),
  queries: 0,
  ...fields,
});
