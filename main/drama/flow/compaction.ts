import { compactToolMessageText, isSkillDocToolMessage, messageText } from "../../agent/run/messages";
import type { Message } from "../../agent/run/state";
import type { XijuGuard } from "../guard";

const DOC_CAP = 320;
const DONE_DOC = "…（已完成阶段文档已自动摘要省略）";
const AUDIT = '"audit_video_prompt"';
const OLD_AUDIT = JSON.stringify({
  tool: "audit_video_prompt",
  args: { summary: "（早先已修订的视频提示词审查批次已自动摘要省略，已通过分段已在服务端缓存）" },
});

function finishedPapers(guard: XijuGuard): RegExp[] {
  const { wroteStoryboard, oneShotMode } = guard.state;
  const isWriting = ["stage-03-script-sec", "stage-03-struct", "stage-03-qc"].some((marker) =>
    guard.hasReadStage(marker),
  );
  // In one shot nobody picks an outline: the model needs the archetypes until it has written the storyboard.
  const hasOutline = guard.hasStageQuestion(2) || wroteStoryboard;
  // A genre's run begins with its brief confirmed, and reads it for the outlines.
  const hasBrief =
    hasOutline || (oneShotMode && isWriting) || (!guard.isDramaGenre && guard.hasStageQuestion(1));
  return [
    hasBrief && /stage1-(?:product-value|brief)\.md|references\/topics\.md|01-product-value\.md|Stage-01/i,
    hasOutline &&
      /(?:stage2-story-formula|stage2-outline|draw-engine|story-ideas|outline-quality-gate)\.md|Stage-02|stage2-3-topic-and-script\.md Stage 2/i,
    wroteStoryboard &&
      /(?:stage2-3-topic-and-script|stage3-storyboard-audit|stage3-script|dialogue-qc)\.md|references\/genres\/|Stage-03/i,
    guard.hasReadStage("stage-05") && /stage4-5-(?:assets-and-keyframes|visual)\.md|Stage-04/i,
  ].filter((names) => names !== false);
}

/** Cuts the documents of finished stages. One that the model has just asked for it gets whole. */
export function compactCompletedStageSkillDocs(list: Message[], guard: XijuGuard): Message[] {
  const finished = guard.active ? finishedPapers(guard) : [];
  const latestCall = list.findLastIndex(({ role }) => role === "assistant");
  return list.map((message, index) => {
    if (index > latestCall || !isSkillDocToolMessage(message)) return message;
    const head = messageText(message).slice(0, DOC_CAP);
    const field = (name: string) => new RegExp(`"${name}"\\s*:\\s*"([^"]*)"`).exec(head)?.[1];
    const paper = `${field("path") ?? ""} ${field("section") ?? ""}`;
    return finished.some((names) => names.test(paper))
      ? compactToolMessageText(message, DOC_CAP, DONE_DOC)
      : message;
  });
}

/** Only the newest version of the prompts counts. */
export function compactSupersededVideoAudits(list: Message[]): Message[] {
  const isAudit = ({ role, content }: Message) =>
    role === "assistant" && typeof content === "string" && content.includes(AUDIT);
  const newest = list.findLastIndex(isAudit);
  return list.map((message, index) =>
    index < newest && isAudit(message) && message.content.length > 1500
      ? { ...message, content: OLD_AUDIT }
      : message,
  );
}
