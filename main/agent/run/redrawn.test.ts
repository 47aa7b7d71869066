/*
 * Replaces the picture `old` by `new` beneath four video nodes, then orders one of them.
 * `passPicturesOn` leaves a note as the last message and, if the run orders in chat, marks the
 * empty nodes as laid; `executeToolBatch` then has to reckon with those marks. So the note must
 * come before the order.
 */
import { expect, test, vi } from "vitest";
import { messageText } from "./messages";
import { passPicturesOn } from "./redrawn";
import { testRun } from "./state.fixture";
import { executeToolBatch } from "./tool-batch";

const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;

test.each([
  [{}, /要在节点上重新生成/, 1],
  // One sentence: whoever only wants to see the picture buys nothing. In no group each part would speak in another voice.
  [{ unattended: true, channelContext }, /他要成片，[^。]*直接提交[^。]*segment_group[^。]*另建一个/, 0],
])(
  "whose film gets another first frame has it ordered as they can, and on the phone whole: %j",
  async (input, told, bought) => {
    const upstream = [{ id: "old", type: "image" }];
    // Three nodes are empty and `made` has its film already, so three are still to be paid for: 3
    // × 25 = 75, more than the 60 that are left.
    const nodes = ["made", "one", "two", "three"].map((id) => ({
      id,
      upstream,
      type: "video",
      status: id === "made" ? "ready" : "empty",
    }));
    // Whatever is not the listing gets the node with that id back, and the new fields of a change
    // are not stored.
    const call = async (tool: string, { id }: { id?: string } = {}) => ({
      ok: true,
      data: tool === "canvas_list_nodes" ? { nodes } : nodes.find((node) => node.id === id),
    });
    const submit = vi.fn(async () => ({ ok: true }));
    const tool = {
      name: "submit_video_node",
      args: { node_id: { type: "string" } },
      sideEffect: "cost",
      estimateCredits: async () => 25,
      run: submit,
    } as const;
    const run = testRun({ tools: [tool], input, services: { canvas: { call } } as object });
    await passPicturesOn(run, new Map([["old", "new"]]));
    expect(messageText(run.conversation.at(-1)!)).toMatch(told);
    // One clip alone would cost 25 and fit into 60. It is refused unattended because its two empty
    // neighbours count along with it.
    const order = { tool: "submit_video_node", args: { node_id: "one" } };
    const [{ result }] = await executeToolBatch(run, [order], { thought: "" });
    expect(submit).toHaveBeenCalledTimes(bought);
    if (bought === 0) expect(result.error).toContain("3 段视频共需约 75 积分，只剩 60");
  },
);
