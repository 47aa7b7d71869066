import type { Envelope } from "../../../../common/channels/define";
import { friendlyMessage } from "../../../friendly-message";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { hasModelAccess } from "../../generation/access";

interface Look {
  isBusy: boolean;
  error: string;
}

export interface PaidLook {
  /** Asks about a node's picture, unless an answer is still on its way. */
  run(node: CanvasNode): Promise<void>;
  of(node: CanvasNode): Look;
}

const IDLE: Look = { isBusy: false, error: "" };

/**
 * A question about a picture that a model answers for money. The answer lands on the node, whatever the user looks at by
 * then, so that nothing has to be asked twice.
 */
export function createPaidLook<Answer>(
  canvas: Canvas,
  reason: string,
  look: {
    ask(node: CanvasNode): Promise<Envelope<Answer>>;
    /** Answers what the user is told. */
    land(node: CanvasNode, answer: Answer): string;
  },
): PaidLook {
  const looks = new Map<string, Look>();
  /** Answers about pictures that have gone meanwhile: an undo brings them back, and nobody should pay again. */
  const missed = new Map<string, { src?: string; answer: Answer }>();
  canvas.hooks.changed.add(() => {
    for (const [id, { src, answer }] of missed) {
      const node = canvas.nodeById(id);
      if (node?.src !== src || !node || !missed.delete(id)) continue;
      try {
        look.land(node, answer);
      } catch {
        // An empty answer leaves the node as it is.
      }
    }
  });
  const show = (id: string, state: Look) => {
    looks.set(id, state);
    canvas.renderImageToolPanel();
  };

  return {
    of: ({ id }) => looks.get(id) ?? IDLE,
    async run(node) {
      const { id, src } = node;
      if (looks.get(id)?.isBusy) return;
      const project = canvas.projectMark();
      show(id, { isBusy: true, error: "" });
      let error = "";
      try {
        if (!(await hasModelAccess(canvas))) return;
        const answer = await look.ask(node);
        if (!answer.ok) throw answer.error;
        const told = await canvas.landIn(project, reason, () => {
          const now = canvas.nodeById(id);
          if (now?.src === src && now) return look.land(now, answer.data);
          missed.set(id, { src, answer: answer.data });
          return undefined;
        });
        if (told) canvas.toast(told);
      } catch (failure) {
        const isTold =
          (await canvas.ui.handleModelAuthError(failure)) || (await canvas.ui.handleQuotaShortfall(failure));
        if (!isTold) error = friendlyMessage(failure);
      } finally {
        show(id, { isBusy: false, error });
        void canvas.ui.refreshAccountSession();
      }
    },
  };
}
