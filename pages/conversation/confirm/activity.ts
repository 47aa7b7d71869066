import { miraboBridge } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import type { PendingConfirm } from ".";

const WAIT_ACTIVE_TIMEOUT_MS = 180_000;
/** A hand that only rests on the mouse moves it less. */
const MOVED = 4;
const AGAIN_AFTER = 1000;

/** Whoever is at work gets more time for whatever waits for them. */
export function watchActivity(shell: Shell, pendingConfirmUi: Map<string, PendingConfirm>): void {
  let baseline: { x: number; y: number } | null = null;
  let extendedAt = 0;
  /** Waits that were asked for more time once; after that, once a second is enough. */
  const touched = new WeakSet<object>();

  /** The main process decides how long it waits; the countdowns follow its answer. */
  async function extend(kind: "question" | "confirm", id: string, runId: string) {
    const reply = await miraboBridge()
      ?.extendWait({ kind, id, runId })
      .catch(() => undefined);
    return reply && reply.deadline > Date.now() ? reply.deadline : 0;
  }

  function touchPendingWaitByActivity(event: Event): void {
    const { clientX: x, clientY: y } = event as PointerEvent;
    const moved = event.type === "pointermove" && Number.isFinite(x) && Number.isFinite(y);

    const project = shell.currentChatProject();
    const asked = shell.getPendingQuestion(project);
    const question = asked && !asked.answered && asked.autoSelectDeadline ? asked : null;
    const active = shell.activeStagePause(project);
    const pause = active?.autoResumeDeadline ? active : null;
    const confirms = [...pendingConfirmUi.values()];
    const waits = [question, pause, ...confirms].filter((wait) => !!wait);

    if (moved) {
      // Followed also while nothing waits: what appears under a resting hand makes the browser report a movement.
      if (baseline && waits.length > 0 && Math.hypot(x - baseline.x, y - baseline.y) < MOVED) return;
      baseline = { x, y };
    }
    if (waits.length === 0) return;
    const now = Date.now();
    if (waits.every((wait) => touched.has(wait)) && now - extendedAt < AGAIN_AFTER) return;
    for (const wait of waits) touched.add(wait);
    extendedAt = now;

    if (question) {
      void extend("question", question.id, question.runId ?? "").then((deadline) => {
        if (deadline && !question.answered)
          Object.assign(question, { autoSelectDeadline: deadline, extendedTo3Min: true });
      });
    }
    // Its countdown belongs to the page alone.
    if (pause) shell.armStagePauseAutoTimer(project, pause, WAIT_ACTIVE_TIMEOUT_MS, true);
    for (const confirm of confirms) {
      void extend("confirm", confirm.id, confirm.runId).then(
        (deadline) => deadline && confirm.extend(deadline),
      );
    }
  }

  for (const type of ["pointermove", "pointerdown", "keydown", "wheel"]) {
    document.addEventListener(type, touchPendingWaitByActivity, { capture: true, passive: true });
  }
}
