/*
 * Checks a storyboard's lines and the prompts of video clips, and turns prompts that passed into
 * video nodes. The two tools write nothing to the canvas: they hand a table or clips to an audit
 * service and wrap its report as a tool result, or refuse when there is none. The step from audit
 * to nodes goes through the run's xijuGuard: writeAuditedClips takes no clips as arguments but
 * asks that guard for them, so it must run after an audit that left some there.
 */
import { asText, fieldsOf } from "../../../common/values";
import { refusal } from "../../base/tools/answers";
import { defineTool, type ToolResult } from "../../base/tools/record";
import type { AgentContext, AgentTool, AuditedClip } from "../types";

/**
 * Names the exact next call for the model. With audited: true the table tool does not need the
 * columns and rows sent again.
 */
const WRITE_HINT =
  "双审已通过；下一步请直接调用 canvas_write_table({ title: '分镜剧本 · <剧名>', audited: true }) 一键落盘，切勿再传 columns/rows。";

/** A storyboard and the prompts of its clips, before they are written. */
export const auditTools: AgentTool[] = [
  defineTool({
    name: "audit_dialogue",
    title: "质检分镜台词",
    description: "检查一张分镜表：每镜台词的长度、说话人和时长是否合理。技能规范或用户要求质检时才用。",
    args: {
      columns: { type: "array", items: "string", desc: "全部列名" },
      rows: { type: "array", items: "tableRow", required: true, desc: "全部镜头" },
    },
    sideEffect: "none",
    inDramas: true,
    resultLimit: 12_000,
    async run(args, { audits, xijuGuard }) {
      const { columns, rows } = args;
      // The structure is checked only if the guard marks the run as isDuanju and the table is not
      // a mere excerpt. Without a guard this is false, so the scope below is "dialogue" and no
      // write hint is given.
      const includeStructure = !!xijuGuard?.isDuanju && !audits.isDialogueExcerpt({ columns, rows });
      const earlier = xijuGuard?.shots?.();
      const film = { isDuanju: true, includeStructure, said: xijuGuard?.said, earlier };
      const report = await audits.auditStoryboardDialogue(args, film);
      // Only a missing report or an explicit ok: false is refused. An audit that finds faults is
      // still an answer: passed may be false while the tool returns ok: true, and the model gets
      // the whole report.
      if (!report || report.ok === false) {
        return refusal(report?.issues?.[0]?.reason || "台词质检入参无效：rows 不能为空");
      }
      const scope = includeStructure ? "storyboard" : "dialogue";
      const hint = report.passed && includeStructure && { writeHint: WRITE_HINT };
      return { ok: true, data: { ...report, scope, ...hint } };
    },
  }),
  defineTool({
    name: "audit_video_prompt",
    title: "审查视频提示词",
    description: "检查一段或一批视频提示词的参考图编号、台词和禁用写法。通过的分段可以直接批量建成视频节点。",
    args: {
      clips: {
        type: "array",
        items: "object",
        desc: "每段 {segment_index,title,prompt,seconds,ratio,reference_node_ids,dialogue_lines}",
      },
      prompt: { type: "string", maxLength: 7500, desc: "只审一段时的提示词" },
      title: { type: "string", maxLength: 80, desc: "只审一段时的标题" },
      seconds: { type: "number", min: 1, max: 120, desc: "只审一段时的时长" },
      ratio: { type: "string", maxLength: 10, desc: "只审一段时的比例" },
      segment_index: { type: "number", min: 1, desc: "只审一段时的序号" },
      reference_node_ids: { type: "array", items: "string", desc: "只审一段时的参考节点" },
      dialogue_lines: { type: "array", items: "string", desc: "只审一段时的台词" },
      segment_group: { type: "string", maxLength: 80, desc: "同一部片子的名字" },
    },
    sideEffect: "none",
    inDramas: true,
    resultLimit: 12_000,
    async run(args, { audits, xijuGuard }) {
      // The guard's own audit goes first, since writeAuditedClips later asks that same guard for
      // its clips. The general service steps in when there is no guard or it has no such method.
      const report = xijuGuard?.auditVideoPrompt
        ? await xijuGuard.auditVideoPrompt(args)
        : await audits.auditVideoPrompt(args, { isDuanju: true });
      return report && report.ok !== false ? { ok: true, data: report } : refusal("视频提示词审查入参无效");
    },
  }),
];

/** Makes a node for each clip that passed the audit, in their order, one after the other. */
export async function writeAuditedClips(
  args: { title?: string; ratio?: string; resolution?: string; segment_group?: string },
  context: AgentContext,
): Promise<ToolResult> {
  const cached = context.xijuGuard?.getAuditedVideoClips?.() ?? [];
  if (cached.length === 0) {
    return refusal(
      "当前没有可复用的已过审视频提示词，请先调用 audit_video_prompt 通过审查（passed: true）。",
    );
  }
  // An index that is missing, zero or negative counts as no number and gives way to the second
  // argument.
  const place = ({ segment_index = 0 }: AuditedClip, otherwise = 999) =>
    segment_index > 0 ? segment_index : otherwise;
  // Sorts a copy, because sort works in place and the list came from the guard. Clips without a
  // number count as 999 and keep their order among themselves: indexes none, 2, 1 become 1, 2,
  // none, and the last is then numbered 3 from its position.
  const clips = [...cached].sort((one, other) => place(one) - place(other));
  const nodes: { node_id: string; title: string; segment_index: number; seconds: number }[] = [];
  const warnings: string[] = [];
  let film = args.segment_group || clips[0].segment_group || "";
  for (const [index, clip] of clips.entries()) {
    const number = place(clip, index + 1);
    const title = clip.title || args.title || `Clip0${number}`;
    // The call's group and resolution override those of the clip. The ratio below goes the other
    // way: the clip's own comes first, then the call's, then 9:16.
    const group = args.segment_group || clip.segment_group;
    const resolution = args.resolution || clip.resolution;
    const request = {
      title,
      prompt: clip.prompt,
      seconds: clip.seconds,
      ratio: clip.ratio || args.ratio || "9:16",
      segment_index: number,
      reference_node_ids: Array.isArray(clip.reference_node_ids) ? clip.reference_node_ids : [],
      ...(Array.isArray(clip.dialogue_lines) && { dialogue_lines: clip.dialogue_lines }),
      ...(group && { segment_group: group }),
      ...(resolution && { resolution }),
      modelId: context.videoModelId || "",
    };
    // Gives each clip a call id made from the run's: call "c7" and segment 2 make "c7-seg2". It
    // goes into a copy of the context, so the caller's stays as it was.
    const callId = `${context.callId || "batch"}-seg${number}`;
    const answer = await context.generation.video(request, { ...context, callId });
    // An answer without a node id counts as a failure even if it says ok. A failed clip leaves a
    // warning and the loop goes on to the next.
    if (answer?.ok && answer.node_id) {
      nodes.push({ node_id: answer.node_id, title, segment_index: number, seconds: clip.seconds });
      // There may be another film of that name.
      film = asText(fieldsOf(answer.data).segment_group) || film;
    } else warnings.push(`${title}: ${answer?.error || "创建视频节点失败"}`);
  }
  // Refuses only when no node was made at all. If one of three clips fails, the result is ok with
  // created_count 2, total_clips 3 and one warning.
  if (nodes.length === 0) return refusal(warnings.join("；") || "批量创建视频节点失败");
  const ids = nodes.map((node) => node.node_id);
  return {
    ok: true,
    data: {
      audited: true,
      segment_group: film,
      created_count: nodes.length,
      total_clips: clips.length,
      node_ids: ids,
      nodes,
      ...(warnings.length > 0 && { warnings }),
    },
    node_id: ids[0],
    node_ids: ids,
  };
}
