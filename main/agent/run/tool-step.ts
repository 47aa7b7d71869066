import type { ChatPart } from "../../../common/chat";
import { makesFilms } from "../../../common/skill-groups";
import { type Fields, fieldsOf } from "../../../common/values";
import { strayReference } from "../generation/references";
import { readSkillPrompt } from "../skill-prompt";
import type { RequestedCall } from "../types";
import { signatureOf } from "./admission";
import { noteUnclear } from "./agreement";
import { saveCheckpoint } from "./checkpoints";
import { formatVideoMeta, resolveNodeImageUrl, resolveNodeVideoGrid, sheetNote } from "./digests";
import { addNote } from "./hosting";
import { conversationChars, isToolResultMessage } from "./messages";
import { leftOut } from "./nudges";
import { isOneShot } from "./stage-gate";
import type { BatchEntry, Message, Run, RunEnd } from "./state";
import { truncate } from "./texts";
import { executeToolBatch } from "./tool-batch";

/** A run that follows a skill needs more steps, and room for the skill's papers. */
const SKILL_STEPS = 36;
const ONE_SHOT_STEPS = 50;
const SKILL_CONTEXT_CHARS = 120_000;

/** Runs the calls of one reply, and gives their results to the model. */
export async function runCalls(
  run: Run,
  { calls, thought, others = 0 }: { calls: RequestedCall[]; thought: string; others?: number },
): Promise<RunEnd | undefined> {
  const batch = calls.slice(0, run.settings.maxParallel);
  const orderOf = (asked: RequestedCall[]): Message => ({
    role: "assistant",
    // By its first word the chat knows it for a call, which may be long.
    content: JSON.stringify(asked.length === 1 ? { ...asked[0], thought } : { tools: asked, thought }),
  });
  let order = orderOf(batch);
  const unsettled = watchPaidCalls(run);
  const entries = await executeToolBatch(run, batch, {
    thought,
    onStart(started, asked) {
      order = orderOf(asked);
      unsettled.begin(started, order);
    },
  });
  // Stopped before any of them began: the next run asks for this step anew.
  if (entries.length === 0) return undefined;
  const results = await Promise.all(entries.map((entry) => resultMessage(run, entry)));
  run.conversation.push(order, ...results);
  run.leftOut = others;
  if (others > 0) addNote(run, leftOut(others));
  unsettled.end(entries);
  const loaded = entries.find(({ toolName, result }) => toolName === "load_skill" && result.ok);
  const isNewFlow = loaded !== undefined && adoptSkill(run, loaded);
  // Before the flow goes on, which may wait long for the user.
  saveCheckpoint(run);
  const end = await (isNewFlow ? run.flow?.begin?.() : run.flow?.afterBatch?.(entries));
  if (!end && run.flow?.leads()) saveCheckpoint(run);
  return end;
}

/**
 * Whoever continues a run that broke off during a paid call must not buy the same again: the checkpoint says which
 * calls had begun, and refuses them.
 */
function watchPaidCalls(run: Run) {
  const { repeats } = run.state;
  const counts = new Map<string, number | undefined>();
  const note = (names: string): Message => ({
    role: "user",
    content: `[system] 运行在这些调用期间中断，结果未知，可能已经提交并计费：${names}。先查看画布上有没有结果；用户没有明确同意，不要重新提交。`,
  });
  let names = "";

  const block = () => {
    for (const signature of counts.keys()) repeats.set(signature, run.settings.maxRepeatCalls);
  };
  return {
    begin(started: RequestedCall[], order: Message) {
      const paid = started.filter(({ tool }) => {
        const sideEffect = run.services.registry.get(tool)?.sideEffect;
        return sideEffect === "cost" || sideEffect === "external";
      });
      if (paid.length === 0) return;
      for (const call of paid)
        counts.set(signatureOf(call.tool, call.args), repeats.get(signatureOf(call.tool, call.args)));
      names = paid.map(({ tool }) => tool).join("、");
      const { unclear, unclearWork } = run.state;
      Object.assign(run.state, { unclear: { ...unclear }, unclearWork: new Set(unclearWork) });
      for (const { tool, args } of paid) noteUnclear(run, tool, args);
      block();
      const underWay = paid.map(({ tool }) => tool);
      saveCheckpoint(run, { conversation: [...run.conversation, order, note(names)], underWay });
      Object.assign(run.state, { unclear, unclearWork });
      for (const [signature, count] of counts) repeats.set(signature, count ?? 1);
    },
    end(entries: BatchEntry[]) {
      // A call that was stopped may have been charged all the same, unless it knows better.
      const stopped = entries.filter(
        ({ toolName, args, result }) =>
          !result.ok && result.credits !== 0 && counts.has(signatureOf(toolName, args)),
      );
      if (!run.state.cancelled || stopped.length === 0) return;
      for (const { toolName, args } of stopped) {
        repeats.set(signatureOf(toolName, args), run.settings.maxRepeatCalls);
        noteUnclear(run, toolName, args);
      }
      run.conversation.push(note(stopped.map(({ toolName }) => toolName).join("、")));
    },
  };
}

async function resultMessage(run: Run, { toolName, tool, result }: BatchEntry): Promise<Message> {
  const limit = tool?.resultLimit ?? run.settings.resultTruncate;
  const { visionImageUrl: url, ...told } = result;
  const text = `[tool:${toolName}] ${truncate(JSON.stringify(told), limit)}`;
  if (typeof url === "string") {
    return {
      role: "user",
      content: [
        { type: "text", text },
        { type: "image_url", image_url: { url } },
      ],
    };
  }
  const seen = toolName === "canvas_get_node" && result.ok ? await lookAt(run, fieldsOf(result.data)) : null;
  if (!seen) return { role: "user", content: text };
  return { role: "user", content: [{ type: "text", text: text + seen.note }, seen.picture] };
}

/** Puts calls that the model did not make, and their results, into the conversation. */
export async function replay(run: Run, entries: readonly BatchEntry[]) {
  const tools = entries.map(({ toolName: tool, args }) => ({ tool, args }));
  const results = await Promise.all(entries.map((entry) => resultMessage(run, entry)));
  run.conversation.push({ role: "assistant", content: JSON.stringify({ tools }) }, ...results);
}

/** The picture of a node that the model has read. */
async function lookAt(
  { services, context }: Run,
  node: Fields | undefined,
): Promise<{ note: string; picture: ChatPart } | null> {
  const address = String(node?.src || node?.url || "");
  if (strayReference([address], context.mediaDir)) return null;
  const sheet = node?.type === "video" ? await resolveNodeVideoGrid(services, address) : null;
  const url = sheet?.dataUrl ?? (node?.type === "image" ? await resolveNodeImageUrl(services, address) : "");
  if (!url) return null;
  const note = sheet ? `\n附图为视频${sheetNote(sheet)}（${formatVideoMeta(sheet)}）` : "";
  return { note, picture: { type: "image_url", image_url: { url } } };
}

/** Answers whether the skill has brought a flow of its own. */
function adoptSkill(run: Run, { args }: BatchEntry): boolean {
  const { services } = run;
  widenLimits(run);
  if (run.skillId) return false;
  run.skillId = String(args.id ?? "");
  run.skillPrompt = readSkillPrompt(run.skillId, services.skills);
  const known = makesFilms(run.skillId) ? undefined : run.flow?.withSkill?.();
  run.flow = known ?? services.flowFor?.(run);
  return true;
}

/** What the user has given stays whole, and the results that the work needs have their usual room beside it. */
export function makeRoomForTexts({ conversation, limit }: Run) {
  const given = conversation.filter((message) => message.role === "user" && !isToolResultMessage(message));
  const wanted = limit.contextChars + conversationChars(given);
  limit.contextChars = Math.max(limit.contextChars, Math.min(wanted, SKILL_CONTEXT_CHARS));
}

export function widenLimits({ input, limit }: Run, wantsAll = false) {
  if (typeof input.maxSteps !== "number") {
    const steps = wantsAll || isOneShot(input.message) ? ONE_SHOT_STEPS : SKILL_STEPS;
    limit.maxSteps = Math.max(limit.maxSteps, (input.resume?.steps ?? 0) + steps);
  }
  limit.contextChars = Math.max(limit.contextChars, SKILL_CONTEXT_CHARS);
}
