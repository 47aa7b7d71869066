/*
 * Sends an MCP initialize request to an address until the right service answers, the caller calls
 * it off or the budget runs out. A wrong answer and no answer at all are told apart, since only
 * silence leaves open that the service is there.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { at, fieldsOf } from "../../../common/values";

export interface CheckOptions {
  url: string;
  token: string;
  signal: AbortSignal;
  /** How long to go on trying. */
  budgetMs: number;
}

const ATTEMPT_MS = 2500;
const PAUSE_MS = 350;

async function isOurs(response: Response, id: string): Promise<boolean> {
  if (!response.ok || !response.headers.get("content-type")?.startsWith("application/json")) {
    // An unread body could hold its connection through the attempts that follow.
    await response.body?.cancel();
    return false;
  }
  const answer: unknown = await response.json();
  const isAnswer = fieldsOf(answer).jsonrpc === "2.0" && fieldsOf(answer).id === id;
  return isAnswer && at(answer, "result", "serverInfo", "name") === "kelvo-design";
}

/** Greets the service at an address as an agent would: nobody gets an address that leads nowhere. */
export async function verifyMcpConnection({
  url,
  token,
  signal,
  budgetMs,
}: CheckOptions): Promise<"verified" | "refused" | "unreachable"> {
  const id = randomUUID();
  const clientInfo = { name: "kelvo-design-connection-check", version: "1" };
  const params = { protocolVersion: "2025-11-25", capabilities: {}, clientInfo };
  const request: RequestInit = {
    method: "POST",
    redirect: "manual",
    headers: {
      Authorization: `Bearer ${token}`,
      "Content-Type": "application/json",
      Accept: "application/json, text/event-stream",
    },
    body: JSON.stringify({ jsonrpc: "2.0", id, method: "initialize", params }),
  };
  const end = AbortSignal.any([signal, AbortSignal.timeout(budgetMs)]);
  let wasAnswered = false;
  while (!end.aborted) {
    try {
      const attempt = AbortSignal.any([end, AbortSignal.timeout(ATTEMPT_MS)]);
      const response = await fetch(url, { ...request, signal: attempt });
      // Set before the body is read, so that an answer whose JSON does not parse still counts as
      // one.
      wasAnswered = true;
      if (await isOurs(response, id)) return "verified";
    } catch {
      // The address may only come to life in a moment.
    }
    // An abort ends the pause early by rejecting; that is swallowed, and the loop condition then
    // ends the loop.
    await sleep(PAUSE_MS, undefined, { signal: end }).catch(() => undefined);
  }
  // One wrong answer is enough for "refused", even if later attempts got none.
  return wasAnswered ? "refused" : "unreachable";
}
