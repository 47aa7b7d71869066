import type { CanvasAnswer, CanvasCallOptions } from "../../base/tools/record";

/** A canvas that answers reads from its nodes, and notes down what is written. */
export function createCanvas(nodes: Record<string, any>[] = []) {
  const calls: { tool: string; args: any; runId?: string }[] = [];
  const canvas = {
    calls,
    nodes,
    writes: () => calls.filter(({ tool }) => tool === "canvas_write_node").map(({ args }) => args),
    /** Answers the writes one after the other; by default they all succeed. */
    refusals: [] as boolean[],
    async call(tool: string, args: any = {}, { runId }: CanvasCallOptions = {}): Promise<CanvasAnswer> {
      calls.push({ tool, args, runId });
      if (tool === "canvas_list_nodes")
        return {
          ok: true,
          error: "",
          data: { nodes: args.type ? nodes.filter(({ type }) => type === args.type) : nodes },
        };
      if (tool === "canvas_write_node" && canvas.refusals.shift())
        return { ok: false, error: "磁盘已满", node_id: `n${calls.length}` };
      if (tool !== "canvas_get_node") return { ok: true, error: "", node_id: `n${calls.length}` };
      const data = nodes.find((node) => node.id === args.id);
      return data ? { ok: true, error: "", data } : { ok: false, error: "没有" };
    },
  };
  return canvas;
}
