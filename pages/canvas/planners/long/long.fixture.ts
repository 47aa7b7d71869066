/*
 * Sets up a canvas for tests of long films, with a gateway and video tools that answer from
 * memory. laidFilm lays a film directly from beats and hands back the canvas, the requests sent
 * and helpers to run its shots; plannedFilm goes through the setup dialog instead. Both work on
 * fake timers, so whatever waits must go through settled, which moves the clock. The other helpers
 * make beats, bibles, drama clips and copies, or press the buttons a user would.
 */
import { afterEach, vi } from "vitest";
import { withOwnReferences } from "../../../../common/models/prompt-text";
import { type IdeaBeat, ideaRows } from "../../../../common/planning/long/idea-rows";
import type { Canvas } from "../../core/canvas";
import { installOperations } from "../../core/operations";
import type { CanvasNode } from "../../core/types";
import { picture, startCanvas } from "../../generation/canvas.fixture";
import { installGroups } from "../../groups/groups";
import { addSegment, segmentGroupOf } from "../../operations/segment-group";
import { installImageToolTable } from "../../toolbar/tools";
import { installVideoBusy } from "../../video-tools/busy";
import { installPlannerCopies } from "../copies";
import { isShotPending } from "../shot-runs";
import { installLongVideos } from ".";
import { materialsOf, type PlannedFilm } from "./film/draft";
import { buildLongfilmStoryboard } from "./film/layout";
import { type LongNode, longformFrameRows, longformShots } from "./group";
import { runConfirmed } from "./run/run";

afterEach(() => void vi.useRealTimers());

export const made = (name: string) => ({
  ok: true,
  data: { mediaUrl: `kelvo-media://media/${name}`, durationSec: 2.05 },
});

/**
 * speaks("A", "B") gives two beats of 10 seconds: 画面0 with 台词0 for A, then 画面1 with 台词1 for B.
 */
export const speaks = (...names: string[]): IdeaBeat[] =>
  names.map((name, at) => ({ seconds: 10, prompt: `画面${at}`, line: `台词${at}`, characters: [name] }));

/** What the user's own pictures are as references of a card. */
export const photosOf = (...names: string[]) =>
  names.map((name) => ({ id: name, kind: "image" as const, name, src: `kelvo-media://media/${name}` }));

/** A laid film over a gateway that makes everything, except what `fails` says. */
export async function laidFilm(
  beats: IdeaBeat[],
  wishes: Partial<PlannedFilm> = {},
  own: Partial<CanvasNode> = {},
) {
  // One counter serves pictures, clips, tails and voices, so a remade result gets another address
  // than the one before and a test can tell them apart.
  let count = 0;
  // A test replaces one of these to make that kind of request fail: whatever truthy value it
  // returns becomes the rejection. They are looked up at each request, so a failure can be
  // switched on and off in the middle of a test.
  const fails = {
    image: (_: any): unknown => undefined,
    video: (_: any): unknown => undefined,
    task: (): unknown => undefined,
  };
  const unless = (failure: unknown, value: unknown) => (failure ? Promise.reject(failure) : value);
  const done = () => ({ state: "succeeded", files: picture(`${++count}.mp4`).files });
  const { canvas, toasts, sent } = await startCanvas({
    image: (request) => unless(fails.image(request), picture(`${++count}.png`)),
    recoverImage: () => picture("fetched.png"),
    video: (request) => unless(fails.video(request), { taskId: "t" }),
    audio: () => ({ pollUrl: "p" }),
    audioTask: done,
    task: () => unless(fails.task(), done()),
  });
  const tools = {
    tailClip: vi.fn(async () => ({
      ok: true,
      data: { ...made(`tail${++count}.mp4`).data, lastFrameUrl: "kelvo-media://media/last.png" },
    })),
    stitch: vi.fn(async (_: any) => made("film.mp4")),
    slice: async ({ segments }: any) => ({
      ok: true,
      data: { clips: segments.map(() => made("s.mp4").data) },
    }),
    frame: async () => made("frame.png"),
    probe: vi.fn(),
    extractVoices: vi.fn(async ({ roles }: any) => ({
      ok: true,
      data: { clips: roles.map(({ name }: any) => ({ ...made(`${++count}.wav`).data, label: name })) },
    })),
  };
  Object.assign(window.kelvoDesktop!, { videoTools: tools });
  installOperations(canvas);
  Object.assign(canvas, { renderImageToolbar() {}, handsOn: () => false });
  Object.assign(canvas.ui, {
    modalTitle: () => "",
    closeModal() {},
    // Dialogs really enter the document, where the helpers find their buttons. As closeModal does
    // nothing here, they stay until a helper removes them.
    openModal: (markup: string) =>
      document.body.appendChild(Object.assign(document.createElement("dialog"), { innerHTML: markup })),
  });
  for (const install of [
    installGroups,
    installImageToolTable,
    installVideoBusy,
    installPlannerCopies,
    installLongVideos,
  ])
    install(canvas);
  // The clock is faked after the canvas has started, and from here on timers fire when settled
  // advances them. The afterEach above gives the real clock back.
  vi.useFakeTimers();

  async function settled<T>(work: Promise<T>): Promise<T> {
    let isOver = false;
    void work.finally(() => (isOver = true));
    // Moves the clock in steps of 500 ms until the work is over, so a wait of 20,000 ms takes
    // about 40 steps. Work that never settles would keep this loop going for good.
    while (!isOver) await vi.advanceTimersByTimeAsync(500);
    return work;
  }
  const node = canvas.addNode("video", { prompt: "创意", ...own })!;
  async function lay(given: IdeaBeat[], more: Partial<PlannedFilm> = {}) {
    const { mode = "anchor" } = wishes;
    // The target is the sum of the beats, so two beats of 10 seconds ask for a film of 20. In the
    // film below later spreads win: `more` over `wishes`, and both over the defaults.
    const target = given.reduce((total, { seconds = 0 }) => total + seconds, 0);
    const rows = ideaRows({ idea: "创意", target, mode, modelMax: 30 }, given);
    const film = {
      ...materialsOf(canvas, node, "idea"),
      ...rows,
      mode,
      target,
      audioSource: "segments",
      ...wishes,
      ...more,
    } as PlannedFilm;
    return (await settled(buildLongfilmStoryboard(canvas, film))) as LongNode;
  }
  const group = await lay(beats);
  const shots = (of = group) => longformShots(canvas, of);
  return {
    canvas,
    toasts,
    sent,
    fails,
    tools,
    group,
    shots,
    lay,
    settled,
    frames: () => longformFrameRows(canvas, group).map(({ frame }) => frame!),
    // Requests for clips are told from the others by their `seconds` field.
    films: () => sent.filter((request) => "seconds" in request),
    // Takes the shots still pending at the time of the call, so a second run after a failure
    // orders just what is left.
    run: (of = group) =>
      settled(
        runConfirmed(
          canvas,
          of,
          shots(of).filter((shot) => isShotPending(canvas, shot)),
        ),
      ),
  };
}

type Laid = Pick<Awaited<ReturnType<typeof laidFilm>>, "canvas" | "settled" | "tools">;

/** Plans and lays the film of a prompt and what is wired in, which takes `seconds` to read or watch. */
export async function plannedFilm(
  { canvas, settled, tools }: Laid,
  { seconds, target = 0, ...own }: Partial<CanvasNode> & { seconds?: number; target?: number },
  wired: Partial<CanvasNode>[],
): Promise<LongNode> {
  canvas.ui.state.route = "canvas";
  // Every probe answers the same length, whichever source is asked about; `seconds` therefore
  // stands for all that is wired in.
  tools.probe.mockResolvedValue({ ok: true, data: { durationSec: seconds, width: 64, height: 36 } });
  Object.assign(tools, { lineTimes: async () => ({ ok: false }) });
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  const sources = wired.map(
    (one) =>
      canvas.addNode(one.type ?? "image", {
        src: `kelvo-media://media/${one.title}`,
        status: "ready",
        ...one,
      })!,
  );
  const node = canvas.addNode("video", own)!;
  // The wires must be there before the setup opens, since the sources reach the node through them.
  // Each edge borrows the id of its source.
  for (const { id } of sources) canvas.state.edges.push({ id, from: id, to: node.id });
  // Dialogs of an earlier plan would still be in the document, and press takes the last primary
  // button it finds in any of them.
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.openLongfilmSetup(node, { target }) as Promise<unknown>);
  const press = () => [...document.querySelectorAll<HTMLElement>("dialog .primary")].at(-1)!.click();
  // The film is recognised by its plan and by the node it was planned on, so other films on the
  // canvas are not mistaken for it.
  const film = () =>
    canvas.state.nodes.find(({ longform }) => longform?.plan && longform.sourceId === node.id);
  press();
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  // The first press may lead to another step instead of a film. Its checkboxes are then clicked
  // and the primary button is pressed once more, but not if the film is already laid.
  for (const tick of document.querySelectorAll<HTMLInputElement>("dialog input[type=checkbox]")) tick.click();
  if (!film()) press();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  return film() as LongNode;
}

/** The clips of a short drama, the later ones first. */
export function layDrama(canvas: Canvas, ...indexes: number[]) {
  // Clips are added in the order given, whatever their index. For 2, 1 the clip of 7 seconds comes
  // before that of 6, which lets a test see whether the index is heeded.
  return indexes.map((segment_index) => {
    const prompt = `subject_definitions:\n<Subject 1>: 林夏，短发\n\ndetailed_description: [Shot 1] 林夏说 <d>第${segment_index}句</d>`;
    const { group } = segmentGroupOf(canvas, "短剧");
    const clip = canvas.addNode("video", {
      prompt,
      dialogue: `第${segment_index}句`,
      videoSeconds: 5 + segment_index,
      segment_group: "短剧",
      segment_index,
    })!;
    addSegment(canvas, group, clip);
    return clip;
  });
}

/**
 * `looks` maps each name to an appearance, and its order is that of the characters, so the first
 * key becomes the lead. A scene's name serves as its id, too.
 */
export const bibleOf = (looks: Record<string, string>, ...scenes: string[]) => ({
  structure: "",
  styleBible: "",
  sharedSoundscape: "",
  scenes: scenes.map((name) => ({ id: name, name, description: "" })),
  characters: Object.entries(looks).map(([name, appearance]) => ({
    name,
    appearance,
    voiceDesc: `${name}的声音`,
    sampleLine: "你好",
  })),
});

/** Presses 生成 on a card, and agrees to what is asked. */
export async function order({ canvas, settled }: Awaited<ReturnType<typeof laidFilm>>, id: string) {
  // Old dialogs go first, so the one found after the order is the one it opened. Without a
  // question nothing is pressed and the text answered is empty; otherwise it can be read even
  // after the press, as the dialog stays in the document.
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.submitGeneration(canvas.nodeById(id)!) as Promise<void>);
  const dialog = document.querySelector("dialog");
  dialog?.querySelector<HTMLElement>(".primary")?.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  return dialog?.textContent ?? "";
}

/**
 * Copies a group and its children as a paste would: `g` becomes `copy-g`, and the children point
 * to that as their parent. The deep clone keeps changes to a copy's marks off the original. The
 * copies join the canvas before the copied hook runs, which gets them keyed by their old ids so
 * that its listeners can match each original to its copy.
 */
export function copyGroup(canvas: Canvas, group: CanvasNode) {
  const originals = [group, ...canvas.groupChildren(group.id)];
  const copies = new Map(
    originals.map((node) => [
      node.id,
      {
        ...structuredClone(withOwnReferences(canvas.scene, node)),
        id: `copy-${node.id}`,
        parentId: node.parentId && `copy-${group.id}`,
      },
    ]),
  );
  canvas.state.nodes.push(...copies.values());
  canvas.hooks.copied.run(copies, canvas.state.edges);
  return copies;
}
