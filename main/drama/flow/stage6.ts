/*
 * Turns a finished storyboard into video nodes and words the reply that closes the run.
 * runHostStage6Parallel compiles and audits all clips, writes the passed ones to the canvas in one
 * generate_video call, and keeps a closing function that can word the reply from the current
 * state. Whatever fails before the nodes exist yields undefined, and the model's own loop carries
 * on, guided by a note where one was added. Only a fatal compiler error is thrown on. A film that
 * lacks clips ends the run as an error, but with the same kind of reply.
 */
import { withoutMarks } from "../../../common/film-names";
import {
  asText,
  type Fields,
  fieldsOf,
  hundredths,
  reasonOf,
  recordsOf,
  sum,
  textsOf,
} from "../../../common/values";
import { listeningFor } from "../../agent/run/allowance";
import { estimateCredits } from "../../agent/run/digests";
import { addNote, openHostCard } from "../../agent/run/hosting";
import { DEFAULT_CHAT_MODEL, fallbackModelFor } from "../../agent/run/model-fallback";
import type { Run, RunEnd } from "../../agent/run/state";
import { executeToolBatch } from "../../agent/run/tool-batch";
import { replay } from "../../agent/run/tool-step";
import { CHAT_LIMIT, FILMS_FOLLOW } from "../../agent/unattended";
import { compileAllClipsParallel, isFatalCompilerError } from "../clips/compiler";
import { nameOf, unfitNote } from "./film";
import { clipsOf, noteFilmed } from "./filmed";
import { paperText, preloadUnread } from "./papers";
import { isFirst, type Production } from "./production";
import { behindNote } from "./redrawn";
import { framesBehind } from "./sources";

const NEXT_STEP =
  "**下一步**：点击画布分组框上的 **「并发生成」**（自动抽取第 1 段原声锁定音色）即可全段出片，完成后点 **「缝合」** 输出成片。";
/** In a chat nobody can press that. Answers how the film is made there, and for how much. */
async function nextInChat(run: Run, nodes: readonly Fields[]): Promise<string> {
  // Without the tool each price is null, and the reply then names no sum.
  const tool = run.services.registry.get("submit_video_node");
  const price = ({ node_id }: Fields) => (tool ? estimateCredits(tool, { node_id }, run.context) : null);
  const prices = await Promise.all(nodes.map(price));
  const listening = await listeningFor(
    run,
    nodes.map(({ node_id }) => node_id),
  );
  // One unknown price makes the whole total 0, because a partial sum would promise too little.
  // With prices 120 and 130 and 10 for listening the reply says 260; with 120 and null it says
  // only that videos are charged for.
  const total = prices.includes(null) ? 0 : hundredths(sum([...prices.map(Number), listening]));
  const { maxCredits } = run.limit;
  const cost = total > 0 ? `，约 ${total} 积分` : "，按视频计费";
  // If the total is 260 and a message may use 200, the user is told to raise the limit first, as
  // the order would not fit into one message.
  const limit = total > maxCredits ? `一条消息最多用 ${maxCredits} 积分，请先调高${CHAT_LIMIT}。` : "";
  return `下一步：回复「出片」就开始生成${cost}。${limit}`;
}

/** The model's own calls of the same step have the numbers before it. */
const HOST_CALL = 100;

async function closingReply(production: Production, group: string, data: unknown): Promise<string> {
  const { run, guard, lostPictures } = production;
  const unfit = unfitNote(production);
  const nodes = recordsOf(fieldsOf(data).nodes);
  // Each warning stands for one clip that was not built. Four nodes and one warning read as 4
  // built and 1 missing.
  const missing = textsOf(fieldsOf(data).warnings);
  const film = `《${withoutMarks(group)}》`;
  // A chat shows Markdown as it is written.
  const isChat = run.input.channelContext !== undefined;
  const bold = isChat ? "" : "**";
  const head =
    missing.length > 0
      ? `${film}只建成 ${bold}${nodes.length}${bold} 段 H3 视频节点（分组框「${group}」），还有 ${bold}${missing.length}${bold} 段没有建成：`
      : `${film}全流程已落地，共 ${bold}${nodes.length}${bold} 段 H3 视频节点已并发过审并归入分组框「${group}」（9:16）。`;
  // With this rule in the run's instructions the film is made next anyway, so the hint on how to
  // start it is left out.
  const isMadeNext = run.input.extraSystemRules?.includes(FILMS_FOLLOW);
  // A lost picture that has been drawn again under the same title is no longer worth telling.
  const lost = lostPictures.filter(
    (title) => !guard.state.generatedImages.some((image) => image.title === title),
  );
  // The same message may have had the film made.
  const isOrdered = (await clipsOf(production)).some(({ status }) => status !== "empty");
  const next = isChat ? await nextInChat(run, nodes) : NEXT_STEP;
  // Entries that do not apply are empty and are filtered out below. The next step is offered only
  // for a complete film that nobody has ordered yet.
  const notes = [
    missing.length > 0
      ? `提示词都已过审并保留。排除上面的原因后${isChat ? "回复" : "点"}「继续」，缺少的分段会补上。`
      : "",
    missing.length === 0 && !isMadeNext && !isOrdered ? next : "",
    lost.length > 0 ? `「${lost.join("」「")}」已不在画布上，没有用进视频。` : "",
    behindNote(await framesBehind(production)),
    unfit && `${unfit}要重画就告诉我。`,
  ];
  const table = [
    "",
    "| 分段 | 时长 |",
    "|---|---|",
    ...nodes.map(({ title, seconds }) => `| ${asText(title)} | ${asText(seconds)}s |`),
  ];
  // The newline before each note leaves a blank line between paragraphs. The table is left out in
  // a chat, where its bars would show as plain characters.
  return [
    head,
    ...missing.map((warning) => `- ${warning}`),
    ...(isChat ? [] : table),
    ...notes.filter(Boolean).map((note) => `\n${note}`),
  ].join("\n");
}

/**
 * Spells out for the model the same call that the host makes itself, so either way the nodes land
 * in the same group.
 */
const batchCall = (group: string) =>
  JSON.stringify({ tool: "generate_video", args: { audited: true, segment_group: group } });

/** Compiles and audits all clips; answers whether they passed. What is left goes back to the model with a note. */
async function compile(production: Production, group: string): Promise<boolean> {
  const { run, guard } = production;
  const { storyboardTableSnapshot: table, generatedImages, attachmentImageIds } = guard.state;
  const model = run.model.preferred || DEFAULT_CHAT_MODEL;
  const card = {
    id: `h3c-audit-${run.state.steps}`,
    tool: "audit_video_prompt",
    title: "并发编译并审查全片 H3 提示词",
  };
  // The card stays open until close is called, so each way out of the try and the catch closes it,
  // the rethrow included.
  const close = openHostCard(run, card, { segment_group: group });
  try {
    const report = await compileAllClipsParallel({
      generatedImages,
      model,
      storyboardTable: table && { ...table, title: group },
      attachmentImageIds: [...attachmentImageIds],
      dramaGenre: guard.dramaGenre,
      beautyLeadHint: guard.beautyLeadHint,
      stage6Rules: paperText(production, "stage6-h3-fast"),
      xijuGuard: guard,
      mirabo: run.services.mirabo,
      fallbackModel: fallbackModelFor(model, run.settings.fallbackModel),
      reasoningEffort: run.model.effort,
      quotaScope: run.id,
      signal: run.input.signal,
      // Credits are added as they are reported, so what was spent before a failure still counts.
      onCredits: (credits) => void (run.state.modelCredits += credits),
      log: run.services.log,
    });
    if (report.ok) {
      close({ ok: true, data: report.auditReport });
      return true;
    }
    // A clip 2 with two issues a and b becomes "Clip2:a；b". An index of 0 or none leaves the
    // number out.
    const failures = report.failedClips
      .map(
        ({ segment_index, issues }) =>
          `Clip${segment_index || ""}:${issues.map(({ reason }) => reason).join("；")}`,
      )
      .join(" | ");
    close({ ok: false, error: failures || "部分片段未能一次过审，交由主循环补修" });
    // Passed clips are cached, so the note asks for the failed ones only; auditing all of them
    // again would cost credits for nothing.
    addNote(
      run,
      `宿主并发编译已结束，过审的分段已缓存，只剩这些未通过项：${failures || "请按 Stage 6 规范补齐其余分段"}。请只对未通过的分段重新调用 audit_video_prompt，通过后调用 ${batchCall(group)}。`,
    );
  } catch (error) {
    close({ ok: false, error: reasonOf(error) });
    // A fatal error would stop the model's own attempt as well, so it ends the run here. Any other
    // one is logged, and the model takes over.
    if (isFatalCompilerError(error)) throw error;
    run.services.log(`[agent] runHostStage6Parallel failed (falling back to main loop): ${reasonOf(error)}`);
    addNote(
      run,
      `宿主并发编译遇到瞬时异常（${reasonOf(error)}），Stage 6 交回主循环完成：请写好各段提示词，调用 audit_video_prompt，通过后调用 ${batchCall(group)}。`,
    );
  }
  return false;
}

/** The host turns the storyboard into video nodes in one step, once a run. When it cannot, the model goes on. */
export async function runHostStage6Parallel(production: Production): Promise<RunEnd | undefined> {
  const { run, guard } = production;
  const table = guard.state.storyboardTableSnapshot;
  // isFirst is asked last, so it is not called at all while there is no storyboard or the run is
  // cancelled.
  if (!guard.isDaihuoShipin || run.state.cancelled || !table || !isFirst(production, "hostStage6"))
    return undefined;
  // compile reads this paper's text through paperText, so it has to be loaded beforehand.
  await preloadUnread(production, ["stage6-h3-fast"]);
  const group = nameOf(production);
  if (!(await compile(production, group))) return undefined;

  const call = { tool: "generate_video", args: { audited: true, segment_group: group } };
  const entries = await executeToolBatch(run, [call], {
    thought: "把过审的分段写入画布",
    firstIndex: HOST_CALL,
  });
  // A failed call is replayed into the run so that the loop goes on from it. With no entries at
  // all there is nothing to replay.
  if (!entries[0]?.result.ok) {
    if (entries.length > 0) await replay(run, entries);
    return undefined;
  }
  const { data } = entries[0].result;
  // The name in the tool's result goes before the one asked for, so the reply and the noted film
  // speak of the group that was really written.
  const film = asText(fieldsOf(data).segment_group) || group;
  await noteFilmed(production, [0], film);
  // Kept as a function, not as text: calling it again looks afresh at clips, lost pictures and
  // outdated keyframes, while the film's name and the node data stay those of this call.
  production.closing = () => closingReply(production, film, data);
  const reply = await production.closing();
  // Half a film is no success, and can be completed from the checkpoint or by a word of the user.
  if (textsOf(fieldsOf(data).warnings).length > 0) {
    // The note gives the model the exact call for the missing clips, whose prompts need no second
    // audit.
    addNote(run, `还有分段没有建成，提示词已过审并缓存。用户要补上时，直接调用 ${batchCall(group)}。`);
    return { stopReason: "error", error: reply, reply };
  }
  // The three events share one id, which ties them into a single message; the whole reply goes out
  // as one delta.
  const id = `msg-h3c-${run.state.steps}`;
  run.emit({ type: "agent:stream_start", id, step: run.state.steps });
  run.emit({ type: "agent:delta", id, delta: reply });
  run.emit({ type: "agent:stream_end", id, keep: true });
  return { stopReason: "reply", reply };
}
