import { asText } from "../../common/values";

const EFFORTS = new Set(["none", "low", "medium", "high"]);

/** Asked for an effort, Gemini models often end after some reasoning without an answer. */
export function reasoningEffortField(effort: unknown, model: string): { reasoning_effort?: string } {
  const wanted = asText(effort).toLowerCase();
  const sent = EFFORTS.has(wanted) && !/^\s*gemini/i.test(model);
  return sent ? { reasoning_effort: wanted } : {};
}
