import { failureOf } from "../../../common/values";
import { PLACEHOLDER_PROJECT } from "../../shell/library/projects";
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { openTake, type Take } from "../../sound/microphone";
import { createVoiceBar, type VoicePhase } from "./bar";
import { fitSpoken, insertText } from "./insert";
import {
  encodeWave,
  MAX_SECONDS,
  openingError,
  SPEECH_METER,
  speechObstacle,
  toBase64,
  transcribe,
} from "./speech";

const HOLD_MS = 220;
const CANCEL_SLIDE_PX = 60;
const KEY = ".composer-send[type='submit']";

interface Composer {
  key: HTMLButtonElement;
  form: HTMLFormElement;
  input: HTMLTextAreaElement;
}

/** The send key is down: by a pointer, or by the space bar. */
interface Press {
  composer: Composer;
  pointerId?: number;
  y: number;
  timer: ReturnType<typeof setTimeout>;
}

interface Attempt {
  composer: Composer;
  phase: VoicePhase;
  isCancelling: boolean;
  take?: Take;
}

/** Where the words go: the conversation's text box may have become another project's by the time they are written. */
function writerFor({ input }: Composer): (said: string) => void {
  // In the place of the unnamed canvas the start may still open the project of the last visit.
  const isOwned = input.id === "chatInput" && canvas()?.getProjectName() !== PLACEHOLDER_PROJECT;
  const project = isOwned ? canvas()?.projectMark() : undefined;
  return (said) => {
    const isLeft = project && canvas()?.addToLeftDraft(project, (draft) => draft + fitSpoken(said, draft));
    if (!isLeft) insertText(input, said);
  };
}

/** Whoever holds the send key speaks, and finds the words in the text box; a short press sends as always. */
export function installVoiceInput(shell: Shell): void {
  const bar = createVoiceBar();
  let press: Press | null = null;
  /** What is no longer the page's attempt drops whatever it still gets. */
  let attempt: Attempt | null = null;
  /** The press became an attempt, so the click at its end does not send; that holds also when it was cancelled. */
  let consumed = false;

  function mark(): void {
    const { phase, isCancelling } = attempt ?? {};
    const key = (attempt ?? press)?.composer.key;
    for (const one of document.querySelectorAll(KEY)) {
      one.classList.toggle("is-holding", one === key);
      one.classList.toggle("is-recording", one === key && !!phase && phase !== "transcribing");
      one.classList.toggle("is-cancelling", one === key && !!isCancelling);
    }
  }

  function enter(mine: Attempt, phase: VoicePhase): void {
    Object.assign(mine, { phase, isCancelling: false });
    bar.show(mine.composer.form, mine.composer.input, phase, mine.take);
    mark();
  }

  function end(): void {
    attempt = null;
    bar.hide();
    mark();
  }

  /** The words, or undefined when nobody waits for them any more. */
  async function listen(mine: Attempt): Promise<string | undefined> {
    const isWanted = () => attempt === mine;
    mine.take = await openTake(isWanted, SPEECH_METER).catch((error) => {
      throw openingError(error);
    });
    const { take } = mine;
    if (!take || !isWanted()) return undefined;
    enter(mine, "recording");
    const limit = setTimeout(take.stop, MAX_SECONDS * 1000);
    const sound = await take.sound;
    clearTimeout(limit);
    if (!isWanted()) return undefined;
    enter(mine, "transcribing");
    return transcribe(sound);
  }

  async function speak(composer: Composer): Promise<void> {
    consumed = true;
    const obstacle = speechObstacle();
    if (obstacle) {
      shell.showToast(obstacle, "alert");
      return;
    }
    const mine: Attempt = { composer, phase: "requesting", isCancelling: false };
    attempt = mine;
    const write = writerFor(composer);
    enter(mine, "requesting");
    try {
      // Asked first, so that nobody speaks in vain.
      const said = (await shell.requireModelLogin()) ? await listen(mine) : "";
      if (attempt !== mine) return;
      end();
      if (said) write(said);
    } catch (error) {
      if (attempt !== mine) return;
      end();
      const isTold = (await shell.handleModelAuthError(error)) || (await shell.handleQuotaShortfall(error));
      if (!isTold) shell.showToast(failureOf(error).message || "转写失败", "alert");
    } finally {
      mine.take?.stop();
    }
  }

  function letGo(): void {
    clearTimeout(press?.timer);
    press = null;
    mark();
  }

  function cancel(): void {
    letGo();
    if (!attempt || attempt.phase === "transcribing") return;
    attempt.take?.stop();
    end();
  }

  function composerOf(target: EventTarget | null): Composer | undefined {
    const key = (target as Element | null)?.closest?.<HTMLButtonElement>(KEY);
    const form = key?.form;
    const input = form?.querySelector("textarea");
    return key && form && input ? { key, form, input } : undefined;
  }

  function hold(target: EventTarget | null, y = 0, pointerId?: number): void {
    const composer = composerOf(target);
    if (!composer) return;
    consumed = false;
    if (attempt || press || composer.key.disabled) return;
    const timer = setTimeout(() => void speak(composer), HOLD_MS);
    press = { composer, pointerId, y, timer };
    mark();
  }

  function release(): void {
    const isCancelled = attempt?.phase === "requesting" || attempt?.isCancelling;
    letGo();
    if (isCancelled) cancel();
    else if (attempt?.phase === "recording") attempt.take?.stop();
  }

  const isPressing = ({ pointerId }: PointerEvent) => press?.pointerId === pointerId;
  const hear = <Type extends keyof WindowEventMap>(type: Type, run: (event: WindowEventMap[Type]) => void) =>
    window.addEventListener(type, run, true);

  hear("pointerdown", ({ button, target, clientY, pointerId }) => {
    if (button <= 0) hold(target, clientY, pointerId);
  });
  hear("pointermove", (event) => {
    if (!press || !isPressing(event) || attempt?.phase !== "recording") return;
    const isCancelling = press.y - event.clientY > CANCEL_SLIDE_PX;
    if (isCancelling === attempt.isCancelling) return;
    attempt.isCancelling = isCancelling;
    bar.warn(isCancelling);
    mark();
  });
  hear("pointerup", (event) => {
    if (press && isPressing(event)) release();
  });
  hear("pointercancel", (event) => {
    if (press && isPressing(event)) cancel();
  });
  hear("keydown", (event) => {
    if (event.key === " " && !event.repeat) hold(event.target);
    // A press that ended beside the key had no click; the next one is meant to send.
    if (event.key === "Enter") consumed = false;
    if (event.key !== "Escape" || !attempt || attempt.phase === "transcribing") return;
    event.preventDefault();
    event.stopPropagation();
    cancel();
  });
  hear("keyup", ({ key }) => {
    if (key === " " && press && press.pointerId === undefined) release();
  });
  hear("click", (event) => {
    if (!consumed || !composerOf(event.target)) return;
    consumed = false;
    event.preventDefault();
    event.stopImmediatePropagation();
  });
  hear("contextmenu", (event) => {
    if ((attempt || press) && composerOf(event.target)) event.preventDefault();
  });
  // Nobody would see that the microphone listens.
  window.addEventListener("blur", cancel);
  document.addEventListener("visibilitychange", () => {
    if (document.hidden) cancel();
  });

  Object.assign(window, {
    kelvoVoiceInput: Object.freeze({
      get phase() {
        return attempt?.phase ?? "idle";
      },
      get seconds() {
        const isRecording = attempt?.phase === "recording" && attempt.take;
        return isRecording ? (Date.now() - isRecording.startedAt) / 1000 : 0;
      },
      get consumed() {
        return consumed;
      },
      get debug() {
        return { phase: this.phase, hasTarget: !!(attempt ?? press), hasCapture: !!attempt?.take };
      },
      _encodeWave: encodeWave,
      _insertText: insertText,
      _toBase64: toBase64,
      MAX_SECONDS,
      HOLD_MS,
    }),
  });
}
