import { basename } from "node:path";
import { isComing } from "../../common/records/node-status";
import { nodeIn } from "../../common/records/node-view";
import { whenCanvasAnswers, whenSpoken } from "../agent/unattended";
import type { RunCanvas } from "../base/tools/record";
import { isSafeOutboundPath, type PermittedPlaces } from "../workspace/outbound-paths";
import { resolveNodeLocalFile } from "./local-files";
import { type Order, placeOf } from "./orders";

export interface MadeFilesOptions {
  canvas: RunCanvas;
  /** When what a project was to get stands there, or is known not to come. */
  arrived(project: string, signal: AbortSignal): Promise<void>;
  places(): PermittedPlaces;
}

/** Names the pictures that senders sent: nobody gets those back. */
export const RECEIVED = "chat-in";

/** A speech or a film that could not be made anew still has what was there before. */
const isEarlier = ({ type, status }: { type?: string; status?: string }) =>
  type !== "image" && status === "error";

/** The files that a message has brought about. */
export function createMadeFiles({ canvas, arrived, places }: MadeFilesOptions) {
  /** Without those that have been sent. */
  function filesOf(made: { path?: string; src?: string }[], sent = new Set<string>()): string[] {
    const permitted = places();
    const files = made.map((one) => resolveNodeLocalFile(one, permitted.mediaDir));
    const isNew = (file: string) => file && !sent.has(file) && !basename(file).startsWith(RECEIVED);
    return [...new Set(files)].filter((file) => isNew(file) && isSafeOutboundPath(file, permitted));
  }

  return {
    filesOf,
    /** What was ordered and is done later: the node with its file, or why there is none. */
    async spoken(
      id: string,
      workspace: string,
      wait: (ms: number) => Promise<unknown>,
      signal: AbortSignal,
      most?: number,
    ) {
      const node = await whenSpoken(canvas, id, workspace, wait, signal, most);
      if (node && !isEarlier(node) && (node.src || node.path)) return { made: [node], error: "" };
      const late = `还没有做好，做好后会在项目「${workspace}」里`;
      return { made: [], error: node ? node.error || "生成失败" : late };
    },
    /**
     * What an order's own nodes show by now, though no run waited for it any more, and which films and speeches are
     * still to come. The user may have put pictures of their own into the project, and also into these nodes.
     */
    async landedFor(order: Order, workspace: string, signal: AbortSignal) {
      const projectOf = (id: string) => placeOf(order, workspace, id);
      for (const project of new Set([workspace, ...(order.made ?? []).map(projectOf)])) {
        await whenCanvasAnswers(canvas, project, signal);
        await arrived(project, signal);
      }
      const read = (id: string) =>
        canvas.call("canvas_get_node", { id, with_maker: true }, { workspace: projectOf(id) });
      const nodes = (await Promise.all((order.made ?? []).map(read))).flatMap(
        (answer) => nodeIn(answer) ?? [],
      );
      const comingOf = (kind: string) =>
        nodes.filter((node) => node.type === kind && isComing(node)).map(({ id }) => id);
      return {
        files: filesOf(nodes.filter((node) => node.isAgents && !isEarlier(node))),
        coming: { speeches: comingOf("audio"), films: comingOf("video") },
      };
    },
  };
}
