import { join } from "node:path";
import type { BotChannel } from "../../common/records/chat-bots";
import { reasonOf, recordsOf } from "../../common/values";
import type { MadeNode } from "../agent/canvas-bridge";
import { readJson, writeFileAtomic } from "../base/json-files";

/** A message whose answer is not with its sender yet. */
export interface Order {
  channel: BotChannel;
  id: string;
  senderId: string;
  targetKey: string;
  /** How its text begins. */
  preview: string;
  /** Of its run; absent before that begins. */
  runId?: string;
  /** What that has answered, until it is sent. */
  answer?: string;
  /** The nodes that its run has made. */
  made?: string[];
}

/** On the disk, so that whoever has ordered something hears of it also when the program ends meanwhile. */
export function createOrders(userData: string, log: (line: string) => void) {
  const file = join(userData, "channel-orders.json");
  const stored = recordsOf(readJson(file)).map(
    // An earlier version noted what was on the canvas instead.
    ({ known, ...order }) =>
      ({ ...(known !== undefined && { runId: "unknown" }), ...order }) as unknown as Order,
  );
  const orders = new Set(stored);

  function save() {
    try {
      writeFileAtomic(file, JSON.stringify([...orders]));
    } catch (error) {
      log(`[channel] 没能记下正在处理的消息：${reasonOf(error)}`);
    }
  }

  return {
    /** Those of an earlier start. */
    left: stored,
    /** A run has made this node; nobody may wait for it. Answers the run's order. */
    noteMade({ runId, nodeId }: MadeNode): Order | undefined {
      const order = [...orders].find((one) => one.runId === runId);
      if (!order) return undefined;
      order.made = [...new Set([...(order.made ?? []), nodeId])];
      save();
      return order;
    },
    note(order: Order) {
      orders.add(order);
      save();
    },
    settle(order: Order) {
      if (orders.delete(order)) save();
    },
  };
}
