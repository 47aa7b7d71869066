import { join } from "node:path";
import type { BotChannel } from "../../common/records/chat-bots";
import { isRecord, listOf, reasonOf } from "../../common/values";
import { readJson, writeFileAtomic } from "../base/json-files";

/** A message whose answer is not with its sender yet. */
export interface Order {
  channel: BotChannel;
  id: string;
  senderId: string;
  targetKey: string;
  /** How its text begins. */
  preview: string;
  /** What was on the canvas when its run began; absent before that. */
  known?: string[];
}

/** On the disk, so that whoever has ordered something hears of it also when the program ends meanwhile. */
export function createOrders(userData: string, log: (line: string) => void) {
  const file = join(userData, "channel-orders.json");
  const stored = listOf(readJson(file)).filter(isRecord) as unknown as Order[];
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
    note(order: Order) {
      orders.add(order);
      save();
    },
    settle(order: Order) {
      if (orders.delete(order)) save();
    },
  };
}
