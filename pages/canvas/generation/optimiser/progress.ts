import type { OptimizeEvent } from "../../../../common/chat";

/** A running optimisation as its button and the prompt show it. */
export interface OptimizeLive {
  readonly id: string;
  readonly startedAt: number;
  text: string;
  model: string;
  /** That another model had to take over. */
  notice: string;
  stage: "准备" | "思考" | "重写" | "换模型";
  stageStartedAt: number;
  waiting: boolean;
  percent: number;
  paintedAt: number;
  reasoningChars: number;
  contentChars: number;
  /** Where the bar stood when the model was changed. */
  fallbackPercent: number;
}

export const startLive = (id: string, now = Date.now()): OptimizeLive => ({
  id,
  startedAt: now,
  text: "",
  model: "",
  notice: "",
  stage: "准备",
  stageStartedAt: now,
  waiting: false,
  percent: 0,
  paintedAt: now,
  reasoningChars: 0,
  contentChars: 0,
  fallbackPercent: 0,
});

/** What the service has told. */
export function noteEvent(live: OptimizeLive, event: OptimizeEvent, now = Date.now()): void {
  const enter = (stage: OptimizeLive["stage"]) => {
    if (live.stage !== stage || stage === "换模型") live.stageStartedAt = now;
    live.stage = stage;
  };
  switch (event.type) {
    case "start":
      live.model = event.model;
      break;
    case "waiting":
      live.waiting = true;
      break;
    case "delta":
      live.text += event.text;
      live.contentChars += event.text.length;
      break;
    case "reasoning":
      live.reasoningChars += event.text.length;
      enter("思考");
      break;
    case "reset":
      Object.assign(live, { text: "", contentChars: 0 });
      enter("重写");
      break;
    case "fallback":
      live.notice = `${event.from} 暂不可用，已切到 ${event.to}`;
      Object.assign(live, { text: "", contentChars: 0, reasoningChars: 0, waiting: false });
      live.fallbackPercent = live.percent;
      enter("换模型");
      break;
  }
}

/** How long a rewrite and the thinking before it usually are, in characters. */
const EXPECTED = { content: 1200, reasoning: 3000 };

const approach = (span: number, seconds: number, pace: number) => span * (1 - Math.exp(-seconds / pace));

/** How far the news so far can carry the bar. */
function ceilingOf(live: OptimizeLive, now: number): number {
  const inStage = (now - live.stageStartedAt) / 1000;
  const { contentChars, reasoningChars, fallbackPercent } = live;
  let ceiling = 12 + approach(18, (now - live.startedAt) / 1000, 20);
  if (contentChars > 0) ceiling = 58 + 34 * Math.min(1, contentChars / EXPECTED.content);
  else if (reasoningChars > 0) {
    const thought = approach(26, reasoningChars, 0.55 * EXPECTED.reasoning);
    ceiling = 30 + Math.max(thought, approach(26, inStage, 90));
  }
  if (live.stage !== "换模型") return ceiling;
  return Math.max(ceiling, Math.min(78, fallbackPercent + approach(78 - fallbackPercent, inStage, 30)));
}

/** Moves the bar on. It never goes back, never leaps, and is never full before the result is there. */
export function advance(live: OptimizeLive, now = Date.now()): number {
  const step = Math.min(9, (0.9 * (now - live.paintedAt)) / 100);
  const next = Math.max(live.percent, Math.min(ceilingOf(live, now), live.percent + step));
  live.percent = Math.min(96, next);
  live.paintedAt = now;
  return live.percent;
}

/** The words on the busy button. */
export function progressLabel(live: OptimizeLive): string {
  const stage = live.contentChars > 0 ? "改写" : live.waiting && live.stage === "准备" ? "等待" : live.stage;
  return `${stage} ${Math.round(live.percent)}%`;
}
