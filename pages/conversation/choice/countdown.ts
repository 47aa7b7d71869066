import { escapeHtml } from "../../markup";
import type { Shell } from "../../shell/shell";
import type { AssistantEntry, QuestionEntry } from "../records";

const LABEL_LENGTH = 8;
const TICK = 250;

/** Nothing when the time is up. */
function timeLeft(deadline: number): string {
  const seconds = Math.max(0, Math.ceil((deadline - Date.now()) / 1000));
  if (seconds === 0) return "";
  const rest = String(seconds % 60).padStart(2, "0");
  return seconds > 60 ? `${Math.floor(seconds / 60)}分${rest}秒` : `${seconds}s`;
}

function countdownText(deadline: number, extended: boolean, then: string): string {
  const time = timeLeft(deadline);
  if (!time) return `即将自动${then}`;
  return extended ? `操作中 · ${time}后自动${then}` : `${time} 后自动${then}`;
}

/** How long it takes until the runtime chooses in the user's place, and what. */
export function formatChoiceCountdown(deadline: number, extended: boolean, label = ""): string {
  const cut = label.length > LABEL_LENGTH ? `${label.slice(0, LABEL_LENGTH)}…` : label;
  return countdownText(deadline, extended, `选${label ? `「${cut}」` : "推荐项"}`);
}

const formatStageResumeCountdown = (deadline: number, extended: boolean): string =>
  countdownText(deadline, extended, "继续");

type Waiting = QuestionEntry | AssistantEntry;

/** What waits with a deadline, and how its badge reads now. */
function countdownOf(entry: Waiting): { id: string; text: string } | null {
  const extended = Boolean(entry.extendedTo3Min);
  if (entry.kind === "question") {
    const { id, autoSelectDeadline = 0, autoSelectLabel = "", answered } = entry;
    if (answered || !(autoSelectDeadline > 0)) return null;
    return { id, text: formatChoiceCountdown(autoSelectDeadline, extended, autoSelectLabel.trim()) };
  }
  const { resumeRunId = "", autoResumeDeadline = 0 } = entry;
  if (!(autoResumeDeadline > 0)) return null;
  return { id: resumeRunId, text: formatStageResumeCountdown(autoResumeDeadline, extended) };
}

/** The badge of a question or a stage pause that goes on by itself. */
export function countdownBadgeHtml(entry: Waiting): string {
  const countdown = countdownOf(entry);
  if (!countdown) return "";
  // A timer is read when the user goes there, not aloud every second.
  return (
    `<span class="badge accent choice-countdown${entry.extendedTo3Min ? " is-extended" : ""}" role="timer" data-countdown="${escapeHtml(countdown.id)}">` +
    `${escapeHtml(countdown.text)}</span>`
  );
}

/** The runtime tells after its question how long it waits; cards that are drawn by then get their badge here. */
export const countdownPlace = ({ id }: QuestionEntry): string =>
  `<span class="badge accent choice-countdown" role="timer" data-countdown="${escapeHtml(id)}"></span>`;

let countdownTimer: ReturnType<typeof setInterval> | undefined;

/** Keeps the badges of the shown project up to date while anything of it counts down. */
export function ensureCountdownTicker(shell: Shell): void {
  countdownTimer ??= setInterval(() => {
    const waiting = [shell.getPendingQuestion(), shell.activeStagePause()].filter((entry) => !!entry);
    const badges = document.querySelectorAll<HTMLElement>("[data-countdown]");
    for (const badge of badges) {
      const entry = waiting.find((one) => countdownOf(one)?.id === badge.dataset.countdown);
      if (entry) {
        badge.classList.toggle("is-extended", Boolean(entry.extendedTo3Min));
        badge.textContent = countdownOf(entry)!.text;
      } else badge.remove();
    }
    if (badges.length > 0) return;
    clearInterval(countdownTimer);
    countdownTimer = undefined;
  }, TICK);
}
