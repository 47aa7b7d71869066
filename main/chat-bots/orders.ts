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
  /** In which project each of them lies: the run, and its conversation, may have gone on to another one. */
  places?: Record<string, string>;
}

/** The project of a node that an order has made, by default of its last one. */
export const placeOf = ({ made = [], places = {} }: Order, otherwise: string, id = made.at(-1) ?? "") =>
  places[id] || otherwise;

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
    noteMade({ runId, nodeId, workspace }: MadeNode): Order | undefined {
      const order = [...orders].find((one) => one.runId === runId);
      if (!order) return undefined;
      order.made = [...new Set([...(order.made ?? []), nodeId])];
      order.places = { ...order.places, [nodeId]: workspace };
      save();
      return order;
    },
    /** Whether a message of this conversation still waits for the node. */
    awaits: ({ channel, targetKey }: Order, nodeId: string) =>
      [...orders].some(
        (one) => one.channel === channel && one.targetKey === targetKey && one.made?.includes(nodeId),
      ),
    projectMoved(from: string, to: string) {
      const moved = [...orders].flatMap(({ places = {} }) =>
        Object.keys(places).flatMap((id) => (places[id] === from ? { places, id } : [])),
      );
      for (const { places, id } of moved) places[id] = to;
      if (moved.length > 0) save();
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
