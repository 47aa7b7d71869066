/** One figure; `beside` is what the bare operation costs in the same run. */
export interface Row {
  name: string;
  value: number;
  unit: string;
  beside?: number;
}

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1];

/** The lower quartile: whatever else runs on the machine can only add to a figure. */
export const usual = (values: number[]) => [...values].sort((a, b) => a - b)[values.length >> 2];
