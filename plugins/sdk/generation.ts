import type { DagEnvelope, InRow } from "../../common/plugins/records";
import { type Fields, reasonOf } from "../../common/values";
import type { Hub } from "./hub";
import type { ToolSdk } from "./tool-sdk";

type OnDone = (runId: string, callback: (envelope: DagEnvelope) => void) => () => void;

/** What is the same for every run of a panel. */
export interface Workflow {
  dag_id: string;
  asset_keys: string[];
  placeholder: { prompt: string; model: string };
}

export const waitForDagDone = ({ onDone }: { onDone: OnDone }, runId: string) =>
  new Promise<DagEnvelope>((resolve) => {
    const stop = onDone(runId, (envelope) => {
      stop();
      resolve(envelope);
    });
  });

/** Puts a card on the canvas and submits the run that will fill it. From then on the card is the host's care. */
export async function submitRun(
  hub: Hub,
  sdk: ToolSdk,
  { placeholder, ...workflow }: Workflow,
  inputs: Fields,
  row?: InRow,
) {
  const placeholderId =
    (await hub.canvas.addPlaceholder({ ...placeholder, ...row }).catch(sdk.warn("addPlaceholder failed"))) ||
    "";
  try {
    const { run_id: runId } = await hub.dag.submit({ ...workflow, inputs, placeholderId });
    return { runId, done: waitForDagDone(hub.dag, runId) };
  } catch (error) {
    await hub.canvas
      .failPlaceholder(placeholderId, reasonOf(error))
      .catch(sdk.warn("failPlaceholder failed"));
    throw error;
  }
}

export const addressesOf = ({ asset_outputs }: DagEnvelope) => asset_outputs.map(({ url }) => url);
