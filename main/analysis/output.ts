/** What an engine and its installer print. */

export const lastLines = (text: string, count: number) => text.trim().split(/\r?\n/).slice(-count).join(" ");

/** Whole lines out of pieces that end anywhere, and of two streams. */
export function byLines(hear: (line: string) => unknown) {
  const rests = { stdout: "", stderr: "" };
  return (text: string, stream: keyof typeof rests) => {
    const lines = (rests[stream] + text).split(/[\r\n]/);
    rests[stream] = (lines.pop() ?? "").slice(-2000);
    for (const line of lines) if (line.trim()) hear(line.trim());
  };
}
