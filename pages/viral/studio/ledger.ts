import type { KelvoDesktop } from "../../../common/channels";

/** Under this name the program's ledger knows what the studio has bought; each purchase is its own "node". */
const PROJECT = "zuve";

export const clientOf = (nodeId: string) => ({ projectName: PROJECT, nodeId });

/** What the ledger knows of each purchase: its job, "sending" while that has no number yet, or nothing. */
export async function askLedger({ generations }: KelvoDesktop) {
  // In this order: a submission that gets its number in between is then in one of the two.
  const { nodes } = await generations.inflight();
  const { jobs } = await generations.list({ projectName: PROJECT });
  return (id: string) =>
    jobs.find(({ nodeId }) => nodeId === id) ??
    (nodes.some(({ nodeId }) => nodeId === id) ? "sending" : undefined);
}

/** Only once the result is stored. Should this not arrive, the ledger merely keeps a note for a week. */
export const acknowledge = ({ generations }: KelvoDesktop, nodeId: string) =>
  void generations.ack({ nodeId }).catch(() => undefined);
