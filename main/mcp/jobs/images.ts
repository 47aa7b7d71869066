/*
 * Carries a stored image job to pictures on the canvas. What an earlier run left, a recovery id or
 * pictures already noted, is used first; without either, the references are checked and the order
 * is priced. The image tool then calls back at two points: beforeSubmit judges permission and
 * price and marks the job as submitting, onGenerated notes the pictures as soon as they exist. The
 * ledger entry is the state that a later run starts from, so its status must change in step with
 * what has been sent and received.
 */
import type { MiraboImageResult } from "../../../common/gateway";
import { DEFAULT_IMAGE_MODEL } from "../../../common/models/catalogue";
import { quoteImageCredits } from "../../../common/models/prices";
import { asText, at, failureOf, listOf } from "../../../common/values";
import type { GeneratedImages } from "../../agent/generation/picture-nodes";
import { countOf } from "../../agent/generation/prices";
import type { CanvasAnswer } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { Access, Scope } from "./access";
import type { JobLedger } from "./ledger";
import { localMediaPath } from "./media-address";
import { type Job, Refusal } from "./records";
import { checkImageReferences } from "./references";
import type { JobTools } from "./tools";

export interface ImageJobsOptions {
  access: Access;
  ledger: JobLedger;
  tools: Pick<JobTools, "image">;
  gateway: Pick<Gateway, "listModels" | "recoverImageDownload" | "imagesLanded">;
  mediaDir(): string;
}

const received = ({ files, credits }: GeneratedImages | MiraboImageResult): GeneratedImages => ({
  files: files.map(({ mediaUrl, filePath }) => ({ mediaUrl, filePath })),
  credits: credits ?? null,
});

/** Pictures for outside agents: checked, sent once, and written until they stand on the canvas. */
export function createImageJobs({ access, ledger, tools, gateway, mediaDir }: ImageJobsOptions) {
  /** The pictures exist and are paid for, but could not be fetched when they were made. */
  async function recover(job: Job, recoveryId: string): Promise<GeneratedImages> {
    try {
      const generated = received(await gateway.recoverImageDownload(recoveryId));
      // The pictures come and the id goes in one note, so the next run takes the generated
      // pictures instead of recovering again.
      ledger.note(job, { generated, recovery_id: undefined });
      return generated;
    } catch (error) {
      // Any other failure leaves the id on the job, which can then be tried again.
      if (failureOf(error).code !== "RECOVERY_EXPIRED") throw error;
      const lost = "图片已生成，但未能取回：结果链接已失效。相同请求不会自动重投。";
      // The job is settled before the error is thrown on, so settleFailure finds nothing to do and
      // this text stays.
      ledger.update(job, { status: "failed", error: lost, args: undefined, recovery_id: undefined });
      throw error;
    }
  }

  async function perform(job: Job, scope: Scope) {
    const { project_id, args = {} } = job;
    const model = asText(args.model) || DEFAULT_IMAGE_MODEL;
    const count = countOf(args.count);
    const snapshots = new Map<string, CanvasAnswer>();
    // The job id is the mutation key in every run, so a repeated write can be told from a new one.
    const canvas = access.canvasOf(project_id, scope, { mutationKey: job.job_id, snapshots });

    const earlier = job.recovery_id ? await recover(job, job.recovery_id) : job.generated;
    let estimatedCredits = job.estimated_credits;
    if (!earlier) {
      const { maxImageCredits } = await access.permission(project_id, "generate", scope);
      const pictures = await checkImageReferences(
        canvas,
        listOf(args.reference_node_ids).map(String),
        mediaDir(),
        snapshots,
      );
      const catalogue = await gateway.listModels(false, scope);
      const entry = catalogue.image.find(({ id }) => id === model);
      estimatedCredits = quoteImageCredits(entry, count, pictures) ?? undefined;
      // A cap of null sets no limit, so a missing quote is refused only under a real cap.
      if (estimatedCredits === undefined && maxImageCredits !== null) {
        throw new Refusal("该生图模型暂无可核对的用量报价");
      }
    }

    async function beforeSubmit() {
      // Read again, since the permission and the cap may have changed while references and prices
      // were fetched. With a cap of 3.99 an estimate of 4 is refused, and a cap of 0 refuses even
      // a price of 0.
      const { maxImageCredits: most } = await access.permission(project_id, "generate", scope);
      // Written so that anything but a price within a real cap is refused.
      const isWithin =
        most === null || (most > 0 && estimatedCredits !== undefined && estimatedCredits <= most);
      if (!isWithin) throw new Refusal("此次生图超过外部 Agent 的单次执行上限");
      await access.project(project_id, scope);
      // From here on settleFailure takes the order as possibly sent.
      ledger.update(job, {
        status: "submitting",
        model,
        requested_images: count,
        estimated_credits: estimatedCredits,
      });
    }

    const answer = await tools
      .image(
        { ...args, model, count },
        {
          canvas,
          callId: job.job_id,
          ticket: job.job_id,
          estimatedCredits,
          generated: earlier as GeneratedImages | undefined,
          billingScope: scope,
          beforeSubmit,
          onGenerated(result) {
            for (const { mediaUrl } of result.files) localMediaPath(mediaUrl, mediaDir());
            if (result.files.length > 0) ledger.note(job, { status: "saving", generated: received(result) });
          },
        },
      )
      .catch((error: unknown) => {
        const { recoveryId } = failureOf(error);
        // The status must be saving before the error goes on; settleFailure then keeps the job for
        // the next tick instead of ending it as interrupted.
        if (recoveryId) ledger.note(job, { status: "saving", recovery_id: recoveryId });
        throw error;
      });
    if (!answer.ok) throw new Refusal("图片生成或画布保存失败，请在 Kelvo 中检查任务");
    ledger.update(job, {
      status: "succeeded",
      node_id: answer.node_id ?? undefined,
      node_ids: at(answer.data, "node_ids") as string[] | undefined,
      credits: answer.credits ?? undefined,
      args: undefined,
      generated: undefined,
    });
    gateway.imagesLanded(job.job_id);
  }

  return { perform };
}
