import { escapeHtml } from "../../markup";
import type { Shell } from "../../shell/shell";
import type { QuestionEntry } from "../records";

const LABEL_LENGTH = 8;
const TICK = 250;

/** How long it takes until the runtime chooses in the user's place, and what. */
export function formatChoiceCountdown(deadline: number, extended: boolean, label = ""): string {
  const seconds = Math.max(0, Math.ceil((deadline - Date.now()) / 1000));
  const cut = label.length > LABEL_LENGTH ? `${label.slice(0, LABEL_LENGTH)}…` : label;
  const pick = label ? `「${cut}」` : "推荐项";
  if (seconds === 0) return `即将自动选${pick}`;
  const rest = String(seconds % 60).padStart(2, "0");
  const time = seconds > 60 ? `${Math.floor(seconds / 60)}分${rest}秒` : `${seconds}s`;
  return extended ? `操作中 · ${time}后自动选${pick}` : `${time} 后自动选${pick}`;
}

export function choiceCountdownBadgeHtml(entry: QuestionEntry): string {
  const { autoSelectDeadline = 0, extendedTo3Min = false, autoSelectLabel = "" } = entry;
  if (!(autoSelectDeadline > 0)) return "";
  const label = autoSelectLabel.trim();
  // A timer is read when the user goes there, not aloud every second.
  return (
    `<span class="badge accent choice-countdown${extendedTo3Min ? " is-extended" : ""}" role="timer" data-choice-countdown="${escapeHtml(entry.id)}">` +
    `${escapeHtml(formatChoiceCountdown(autoSelectDeadline, extendedTo3Min, label))}</span>`
  );
}

let choiceCountdownTimer: ReturnType<typeof setInterval> | undefined;

/** Keeps the badges of the shown project's question up to date while there are any. */
export function ensureChoiceCountdownTicker(shell: Shell): void {
  choiceCountdownTimer ??= setInterval(() => {
    const asked: QuestionEntry | undefined = shell.state.pendingQuestions[shell.currentChatProject()];
    const badges = document.querySelectorAll<HTMLElement>("[data-choice-countdown]");
    const deadline = asked?.answered ? 0 : (asked?.autoSelectDeadline ?? 0);
    if (badges.length === 0 || !asked || deadline <= 0) {
      clearInterval(choiceCountdownTimer);
      choiceCountdownTimer = undefined;
      return;
    }
    const extended = Boolean(asked.extendedTo3Min);
    for (const badge of badges) {
      if (badge.dataset.choiceCountdown !== asked.id) continue;
      badge.classList.toggle("is-extended", extended);
      badge.textContent = formatChoiceCountdown(deadline, extended, asked.autoSelectLabel?.trim());
    }
  }, TICK);
}
