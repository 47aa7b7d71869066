/** Calls of one step run side by side; their pictures stand in the order of the calls. */
export function orderedBy({ runId, callId }: { runId?: string; callId?: string }) {
  const [, step, at] = /^call-(\d+)-(\d+)$/.exec(callId ?? "") ?? [];
  return step && { step: `${runId}-${step}`, at: Number(at) };
}
