// Stages a finished task's results in its folder. Their addresses are signed, and would not survive the conversation.
import { createWriteStream, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { demand, printJson, runAsProgram } from "../../_shared/front";
import { textsIn } from "../job/client";
import { tellRedacted } from "../job/failure";
import { type DreaminaJobState, type Job, openJob } from "../job/folder";
import { fittingExtensions } from "../job/media";
import { runJob } from "../job/run";

/** Nothing when the address holds something else than what the job makes. */
async function stage(job: Job, address: string, index: number): Promise<string | undefined> {
  const draft = join(job.folder, `.download-${process.pid}.tmp`);
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(170_000) });
    demand(
      response.ok && response.body,
      `The download returned HTTP ${response.status}; run this command again.`,
    );
    await pipeline(response.body as unknown as AsyncIterable<Uint8Array>, createWriteStream(draft));
    const [extension] = fittingExtensions(draft, job.request.operation);
    if (!extension) return undefined;
    const localPath = join(job.folder, `output-${index}${extension}`);
    renameSync(draft, localPath);
    return localPath;
  } finally {
    rmSync(draft, { force: true });
  }
}

async function main([requestFile]: string[]) {
  demand(requestFile, "Usage: node download.mjs <request.json>");
  const job = openJob(requestFile);
  // A step of a job without a state would submit it.
  demand(job.read<DreaminaJobState>("state.json")?.submitId, "This job has no task to download.");
  const { status, payloads } = await runJob(requestFile);
  demand(status === "generated" && payloads, `Nothing to download: the job is ${status}.`);
  const addresses = textsIn(payloads)
    .filter(
      ({ name, text }) =>
        /^https?:\/\/\S+$/.test(text) && !/cover|thumb|poster|preview|input|^ref|prompt/i.test(name),
    )
    .map(({ text }) => text);
  const outputs: { index: number; localPath: string }[] = [];
  for (const address of new Set(addresses)) {
    const localPath = await stage(job, address, outputs.length);
    if (localPath) outputs.push({ index: outputs.length, localPath });
  }
  demand(outputs.length > 0, "No address of the answer gave completed media; do not submit again.");
  printJson({ status: "staged", outputs });
}

await runAsProgram(import.meta.url, main, tellRedacted);
