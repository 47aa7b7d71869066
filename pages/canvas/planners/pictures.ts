import { DEFAULT_IMAGE_MODEL } from "../../../common/models/catalogue";
import type { GenerationRecord } from "../../../common/models/types";
import type { Pictured } from "../../../common/planning/marks";
import { friendlyMessage } from "../../friendly-message";
import type { Canvas } from "../core/canvas";
import type { CanvasNode, Step } from "../core/types";
import { keepsResults, mayPay } from "../generation/access";
import { buyPicture, paidPicture, pictureLanded } from "../generation/buy-picture";
import { recoveryIdOf } from "../generation/image-recovery";
import type { GroupWork } from "./group-work";
import type { FilmSize } from "./laying";

/* Frames that are drawn anew for a group's shots, one after the other. Each is saved as it arrives. */

export const SPLIT_REPAINT_MODEL = DEFAULT_IMAGE_MODEL;

/** A picture as it is quoted, drawn from so many others. */
export const pictureFrom = (count: number): GenerationRecord => ({
  id: "",
  type: "image",
  modelId: SPLIT_REPAINT_MODEL,
  references: Array.from({ length: count }, (_, at) => `${at}`).map((src) => ({
    id: src,
    name: "",
    src,
    kind: "image" as const,
  })),
});

/** The image model's size for a film of this shape; upright when it is not known. */
export function pictureSizeFor({ width, height }: FilmSize): string {
  const aspect = width && height ? width / height : 9 / 16;
  return aspect > 1.2 ? "1536x1024" : aspect < 0.8 ? "1024x1536" : "1024x1024";
}

export interface PictureOrder {
  /** Stands for what it is to show: one that was paid for under this key is fetched, not bought again. */
  key: string;
  prompt: string;
  size: string;
  refImages: string[];
}

/** Throws when there is no picture. `attach` runs in the group's project. */
export type BuyPicture<Group> = (
  order: PictureOrder,
  attach: (group: Group, shot: CanvasNode, mediaUrl: string) => void,
) => Promise<void>;

export interface Drawing<Group> {
  /** The busy line: "重绘 2/5". */
  label(place: string): string;
  /** In front of the reason. */
  failure(shot: CanvasNode): string;
  /** Answers false for a shot that cannot be drawn. */
  draw(shotId: string, buy: BuyPicture<Group>): Promise<boolean>;
}

/** The user cannot pay, or would lose the picture, and has been told so. */
export class CannotPay extends Error {}

const markOf = (shot: CanvasNode | undefined): Pictured => shot?.plevikShot ?? shot?.split ?? {};

/** Answers how many shots got their pictures. The whole run is one undo step. */
export async function drawShots<Group>(
  canvas: Canvas,
  work: GroupWork<Group>,
  shots: CanvasNode[],
  drawing: Drawing<Group>,
): Promise<number> {
  if (!canvas.bridge) throw new Error("重绘画面需要在桌面版里使用");
  let allowed: Promise<boolean> | undefined;
  let step: Step | undefined;

  const buyerFor =
    (shotId: string, label: string): BuyPicture<Group> =>
    async ({ key, ...order }, attach) => {
      function keep(ticket: string) {
        const mark = markOf(canvas.nodeById(shotId));
        const { [key]: _, ...others } = mark.recoveryIds ?? {};
        mark.recoveryIds = ticket ? { ...others, [key]: ticket } : others;
      }
      async function purchase(ticket: string) {
        if (!(await (allowed ??= mayPay(canvas, "image", work.project)))) throw new CannotPay();
        // On disk before it is paid for: after a reload the next run finds it.
        await work.land(() => keep(ticket));
        if (!(await keepsResults(canvas, work.project))) throw new CannotPay();
        return buyPicture(
          canvas,
          ticket,
          () => ({ ...order, model: SPLIT_REPAINT_MODEL, quality: "high", n: 1 }),
          {
            maxRateAttempts: 8,
            maxTransientAttempts: 2,
            onWait: ({ count, max }) => work.tell(`${label} · 重试 ${count}/${max}…`),
          },
        );
      }

      work.tell(`${label}…`);
      const paid = await work.read(() => markOf(canvas.nodeById(shotId)).recoveryIds?.[key]);
      const ticket = paid ?? `${shotId}:${crypto.randomUUID()}`;
      const reply = await (paid ? paidPicture(canvas, ticket) : purchase(ticket)).catch(async (error) => {
        await work.land(() => keep(recoveryIdOf(error)));
        const { ui } = canvas;
        throw (await ui.handleModelAuthError(error)) || (await ui.handleQuotaShortfall(error))
          ? new CannotPay()
          : error;
      });
      await work.land(
        (group) => {
          const shot = canvas.nodeById(shotId);
          if (!shot || !reply) return false;
          keep("");
          step ??= canvas.pushHistory();
          canvas.inStep(step, () => attach(group, shot, reply.files[0].mediaUrl));
          return true;
        },
        (hasLanded) => hasLanded && pictureLanded(canvas, ticket),
      );
    };

  let drawn = 0;
  for (const [at, shot] of shots.entries()) {
    try {
      if (await drawing.draw(shot.id, buyerFor(shot.id, drawing.label(`${at + 1}/${shots.length}`)))) drawn++;
    } catch (error) {
      if (error instanceof CannotPay) break;
      const again = recoveryIdOf(error) ? "；再点一次会重新下载，不扣费" : "";
      canvas.toast(`${drawing.failure(shot)}：${friendlyMessage(error)}${again}`, "alert");
    }
  }
  void canvas.ui.refreshAccountSession();
  return drawn;
}
