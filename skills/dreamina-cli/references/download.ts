// Stages a finished task's results in its folder. Their addresses are signed, and would not survive the conversation.
import { createWriteStream, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { demand, messageOf, printJson, runAsProgram } from "../../_shared/front";
import { textsIn } from "../job/client";
import { tellRedacted } from "../job/failure";
import { type DreaminaJobState, type Job, openJob } from "../job/folder";
import { fittingExtensions } from "../job/media";
import { runJob } from "../job/run";

/** Nobody will get more from it by asking again. */
const REFUSED = [401, 403, 404, 410];

class Refusal extends Error {}

/** The tag by which the service knows a file, when it holds for every byte; empty without one. */
const tagOf = ({ headers }: Response) => headers.get("etag")?.match(/^"[^"]{1,90}"$/)?.[0] ?? "";

/**
 * A command may run too short a time for a slow line, so it goes on where the last one was cut off. The draft's name
 * tells of which file it is the beginning.
 */
async function fetchDraft(folder: string, address: string, index: number): Promise<string> {
  const lead = `.download-${index}-`;
  const begun = readdirSync(folder).find((name) => name.startsWith(lead)) ?? "";
  const tag = Buffer.from(begun.slice(lead.length), "hex").toString();
  const range = tag && { range: `bytes=${statSync(join(folder, begun)).size}-`, "if-range": tag };
  const response = await fetch(address, {
    headers: { "accept-encoding": "identity", ...range },
    signal: AbortSignal.timeout(170_000),
  });
  const goesOn = response.status === 206;
  if (begun && !goesOn) rmSync(join(folder, begun));
  if (REFUSED.includes(response.status)) throw new Refusal(`HTTP ${response.status}`);
  demand(
    response.ok && response.body,
    `The download returned HTTP ${response.status}; run this command again.`,
  );
  const draft = join(folder, goesOn ? begun : lead + Buffer.from(tagOf(response)).toString("hex"));
  await pipeline(
    response.body as unknown as AsyncIterable<Uint8Array>,
    createWriteStream(draft, { flags: goesOn ? "a" : "w" }),
  );
  return draft;
}

/** Nothing when the address holds something else than what the job makes. */
async function stage({ folder, request }: Job, address: string, index: number): Promise<string | undefined> {
  const draft = await fetchDraft(folder, address, index);
  const [extension] = fittingExtensions(draft, request.operation);
  if (!extension) return void rmSync(draft);
  const localPath = join(folder, `output-${index}${extension}`);
  renameSync(draft, localPath);
  return localPath;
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
  const refused: { index: number; reason: string }[] = [];
  for (const address of new Set(addresses)) {
    // It may be an output that can be had later: the others keep their places.
    const index = outputs.length + refused.length;
    try {
      const localPath = await stage(job, address, index);
      if (localPath) outputs.push({ index, localPath });
    } catch (error) {
      if (!(error instanceof Refusal)) {
        const staged = outputs.map((output) => output.localPath).join(", ");
        if (!staged) throw error;
        throw new Error(
          `${messageOf(error)}; run this command again for the rest. Already staged: ${staged}`,
        );
      }
      refused.push({ index, reason: error.message });
    }
  }
  demand(outputs.length > 0, "No address of the answer gave completed media; do not submit again.");
  printJson({ status: "staged", outputs, ...(refused.length > 0 && { refused }) });
}

await runAsProgram(import.meta.url, main, tellRedacted);
