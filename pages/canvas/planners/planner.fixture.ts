/*
 * Puts a canvas with one film in front of a planner and lets plain functions play the main
 * process. Each bridge call is written to `sent` under its name and then answered by whatever
 * function stands in `answers` at that moment, so a replacement counts from the next call on.
 * `startPlanning` also supplies a dialog root and a quota handler, loads a project and adds the
 * film. What it returns drives the tools, buttons and dialog as a user would.
 */
import { expect } from "vitest";
import { wholeBridge } from "../../../tests/support/bridge";
import { modalTitle } from "../../shell/markup";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import { modules } from "../modules";

type Answer = (request: any) => unknown;
const done = (data: unknown) => ({ ok: true, data });
/**
 * Carries no `code`, so `replicateSourceInfo`, which looks for NO_FFMPEG, reports no `problem` for
 * such an answer.
 */
export const refused = (message: string) => ({ ok: false, error: { message } });
export const media = (name: string) => `kelvo-media://media/${name}`;

/** Two people who take turns, as in the practice gateway. */
export function castAnswer(count: number, names = ["甲", "乙"]) {
  const shots = Array.from({ length: count }, (_, at) => at + 1);
  // Shots count from 1: of four, 甲 gets 1 and 3, whose remainder is not 0, and 乙 gets 2 and 4.
  const roles = names.map((name, at) => ({ name, frames: shots.filter((shot) => shot % 2 !== at) }));
  const analysis = {
    hook: "<b>钩子</b>",
    rhythm: "",
    protagonistSummary: "",
    shotRoles: shots.map((shot) => `职责${shot}`),
  };
  return { cast: { roles, products: [], scenes: [], analysis }, note: "已识别", model: "eyes" };
}

/** A canvas with one upright film, whose main process is a few functions. Change `answers`; `sent` holds what was asked. */
export async function startPlanning(durationSec = 16) {
  let pictures = 0;
  const size = { durationSec, width: 720, height: 1280 };
  // One request yields twelve pictures at most, so a caller with more moments has to ask in
  // batches, as `grabFrames` does.
  const framesAt = (times: number[]) =>
    times.slice(0, 12).map((time) => ({ time, mediaUrl: media(`${time}.jpg`) }));
  const tools: Record<string, Answer> = {
    probe: () => done({ ...size, hasAudio: true }),
    shots: () => done({ cuts: [] }),
    // The cut at 8 halves the default 16 seconds and the frames at 3 and 11 fall one in each half.
    // They stay put when a test asks for another length.
    splitAll: () => done({ ...size, ...castAnswer(2), cuts: [8], frames: framesAt([3, 11]) }),
    // Without words `replicateListen` gives a null transcript and a note that no voice was heard.
    transcribe: () => done({ text: "", words: [], segments: [] }),
    frame: ({ time }) => done({ mediaUrl: media(`${time}.jpg`) }),
    frames: ({ times }) => done({ frames: framesAt(times) }),
    describe: ({ frames }) => done(castAnswer(frames.length)),
    slice: ({ segments }) =>
      done({ clips: segments.map(({ start }: any) => ({ mediaUrl: media(`${start}.mp4`) })) }),
    // A request is recorded before it is answered, so the clips of the first call are voice-1-0,
    // voice-1-1 and so on.
    extractVoices: ({ roles }) =>
      done({
        clips: roles.map((role: any, at: number) => ({
          label: role.name ?? role,
          mediaUrl: media(`voice-${sent.extractVoices.length}-${at}.wav`),
          durationSec: 3,
          text: "",
        })),
      }),
    stitch: () => done({ mediaUrl: media("film.mp4"), durationSec }),
  };
  // These answer bare, without the `ok` wrapper of the video tools; a test makes one fail by
  // throwing.
  const gateway: Record<string, Answer> = {
    config: () => ({ hasKey: true }),
    image: () => ({ files: [{ mediaUrl: media(`drawn-${++pictures}.png`) }] }),
    recoverImage: () => ({ files: [{ mediaUrl: media("fetched.png") }] }),
    // Keeps the prompt up to and including its first N/A; a prompt without one makes the call
    // reject.
    optimize: ({ prompt }) => ({ prompt: prompt.match(/^[\s\S]*?N\/A/)[0] }),
    planChat: () => ({ content: "" }),
    // Never settles, so the call stays open unless a test puts another function here.
    video: () => new Promise(() => {}),
    task: () => ({ state: "succeeded", files: [{ mediaUrl: media("take.mp4"), name: "take.mp4" }] }),
  };
  const answers = { ...tools, ...gateway };
  const sent: Record<string, any[]> = Object.fromEntries(Object.keys(answers).map((name) => [name, []]));
  const group = (members: object) =>
    Object.fromEntries(
      Object.keys(members).map((name) => [
        name,
        async (request: unknown) => {
          sent[name].push(request);
          return answers[name](request);
        },
      ]),
    );
  window.kelvoDesktop = wholeBridge({
    projects: fakeProjects().projects,
    videoTools: group(tools),
    mirabo: group(gateway),
  });
  const { canvas, toasts } = testCanvas(...modules);
  canvas.ui.handleQuotaShortfall = async (error) => (error as { status?: number }).status === 402;

  const modalRoot = document.body.appendChild(Object.assign(document.createElement("div"), { hidden: true }));
  Object.assign(canvas.ui, {
    modalRoot,
    modalTitle,
    closeModal: () => Object.assign(modalRoot, { hidden: true, innerHTML: "" }),
    openModal: (content: string) =>
      Object.assign(modalRoot, { hidden: false, innerHTML: `<div>${content}</div>` }).firstElementChild,
  });
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
  const source = canvas.addNode("video", { title: "原片", src: media("source.mp4"), x: 0, y: 0 })!;

  async function press(selector: string) {
    await expect
      .poll(() => document.querySelector(`${selector}:not([disabled])`), { interval: 5 })
      .not.toBeNull();
    // Looked up again, since a redraw may have replaced the button that the poll saw.
    document.querySelector<HTMLElement>(`${selector}:not([disabled])`)!.click();
  }
  return {
    canvas,
    source,
    answers,
    sent,
    toasts,
    press,
    modalRoot,
    useTool: (id: string) => canvas.toolbarTools.get(id)!.send!(source, {}),
    /** The dialog's main button, once it reads so. */
    async agree(label: string) {
      await expect
        .poll(() => modalRoot.querySelector(".primary:not([disabled])")?.textContent, { interval: 5 })
        .toContain(label);
      modalRoot.querySelector<HTMLElement>(".primary")!.click();
    },
    /** Waits for a toast, and for the work that gave it to let go. */
    async told(text: string) {
      await expect.poll(() => toasts.join("\n"), { interval: 5 }).toContain(text);
      await expect.poll(() => canvas.videoBusyEntryOf(source), { interval: 5 }).toBeUndefined();
      // Emptied in place: the next `told` cannot be met by an old message, and the returned
      // `toasts` is still the same array.
      toasts.length = 0;
    },
  };
}
