import { basename } from "node:path";
import { type NodeView, nodeIn, nodesIn } from "../../common/records/node-view";
import { whenCanvasAnswers } from "../agent/unattended";
import type { RunCanvas } from "../base/tools/record";
import { isSafeOutboundPath, type PermittedPlaces } from "../workspace/outbound-paths";
import { resolveNodeLocalFile } from "./local-files";

export interface MadeFilesOptions {
  canvas: RunCanvas;
  /** When what a project was to get stands there, or is known not to come. */
  arrived(project: string, signal: AbortSignal): Promise<void>;
  places(): PermittedPlaces;
}

const MAX_FILES = 6;
/** Names the pictures that senders sent: nobody gets those back. */
export const RECEIVED = "chat-in";

/** The files that a message has brought about. */
export function createMadeFiles({ canvas, arrived, places }: MadeFilesOptions) {
  /** Without those that have been sent. */
  function filesOf(made: { path?: string; src?: string }[], sent = new Set<string>()): string[] {
    const permitted = places();
    const files = made.map((one) => resolveNodeLocalFile(one, permitted.mediaDir));
    const isNew = (file: string) => file && !sent.has(file) && !basename(file).startsWith(RECEIVED);
    return [...new Set(files)]
      .filter((file) => isNew(file) && isSafeOutboundPath(file, permitted))
      .slice(0, MAX_FILES);
  }

  async function canvasNow(workspace: string): Promise<NodeView[]> {
    const listed = await canvas.call("canvas_list_nodes", {}, { workspace });
    if (!listed.ok) throw new Error(listed.error);
    return nodesIn(listed);
  }

  return {
    filesOf,
    canvasNow,
    /** What has landed in a project that held only these nodes, though no run waited for it any more. */
    async landedSince(known: string[], workspace: string, signal: AbortSignal): Promise<string[]> {
      await whenCanvasAnswers(canvas, workspace, signal);
      await arrived(workspace, signal);
      const made = (await canvasNow(workspace)).filter(({ id }) => !known.includes(id));
      const read = ({ id }: NodeView) => canvas.call("canvas_get_node", { id }, { workspace });
      return filesOf((await Promise.all(made.map(read))).flatMap((answer) => nodeIn(answer) ?? []));
    },
  };
}
