import { asText, fieldsOf } from "../../../common/values";
import type { ToolResult } from "./record";

export const refusal = (error: string): ToolResult => ({ ok: false, error });

/** Of a failure: whether it may have been charged, and what is left for another try that costs nothing. */
const OF_FAILURES = ["code", "status", "noRetrySameRequest", "credits", "node_id", "data"];

/** A service's answer as the model gets it, with only the fields that tell it something. */
export function answered(given: object | undefined, fallback: string, ...fields: string[]): ToolResult {
  const answer = fieldsOf(given);
  const result: ToolResult = answer.ok
    ? { ok: true, data: answer.data }
    : refusal(asText(answer.error) || fallback);
  for (const field of result.ok ? fields : OF_FAILURES) {
    if (answer[field] !== undefined) result[field] = answer[field];
  }
  return result;
}
