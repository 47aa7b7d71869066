/*
 * Turns a prompt and connected nodes into one script, orders its speech from the gateway and shows
 * it as a node on the canvas. `speechOf` settles the words, the model and the references, and
 * `whyWordless` uses it too, so both agree on whether there is anything to say. The node is
 * reserved before the request is paid for, and then gets the task's id or the error. At the window
 * the tool answers once the task is accepted; unattended, it waits for the end.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { SEED_AUDIO_MODEL } from "../../../common/models/catalogue";
import { isMinimaxAudioModel } from "../../../common/models/catalogue-rules";
import { audioMaxChars, type NarrationBlock, narrationBlockFor } from "../../../common/models/narration";
import type { GenerationRecord, Scene } from "../../../common/models/types";
import type { NodeView } from "../../../common/records/node-view";
import { trimmedText } from "../../../common/values";
import type { ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { GenerationLedger } from "../../stores/generation-ledger";
import { failed, mayBeCharged, unlessStopped } from "../failures";
import { type Hand, withHand } from "../hand";
import type { BuiltInArgs } from "../tools/declared";
import type { AgentContext } from "../types";
import { whenSpoken } from "../unattended";
import { whenFree, withAdvice } from "./busy";
import { audioReferences, requireReferenceNodes, strayReference } from "./references";

export interface AudioToolOptions {
  gateway: Pick<Gateway, "synthesizeAudio" | "getTask">;
  generations: Pick<GenerationLedger, "beginSubmit" | "endSubmit">;
  wait?(ms: number): Promise<unknown>;
}

/** What a table is read with; nodes that tools read have theirs in shape. */
const scene = {
  // The cast offers the reader of tables this one method and nothing else of a scene. Rows that
  // are not arrays are dropped, and a table without columns is refused.
  normalizeTableData: (columns: unknown, rows: unknown) =>
    Array.isArray(columns) && Array.isArray(rows) && columns.length > 0
      ? { ok: true, columns, rows: rows.filter(Array.isArray) }
      : { ok: false },
} as unknown as Scene;

const BREAKS = ["\n", "。", "！", "？", "，"];

/** Cuts a script to what the model reads, where the speaker would breathe if that is not far. */
export function clipAudioScript(script: string, limit: number): string {
  if (script.length <= limit) return script;
  const text = script.slice(0, limit);
  // A missing mark gives -1, so a text without any is cut at the limit. With a limit of 100, a
  // last mark at index 70 leaves 71 characters; one at index 50 is not beyond 60, and all 100
  // stay.
  const end = Math.max(...BREAKS.map((mark) => text.lastIndexOf(mark)));
  return (end > limit * 0.6 ? text.slice(0, end + 1) : text).trim();
}

type Args = BuiltInArgs<"generate_audio">;

/**
 * `script` is all that was asked for and `spoken` the part that is sent; they differ when the
 * script was too long.
 */
interface Speech {
  title: string;
  model: string;
  script: string;
  spoken: string;
  blocks: NarrationBlock[];
  references: ReturnType<typeof audioReferences>;
}

/** What will be spoken, and by which model. */
export function speechOf(args: Pick<Args, "prompt" | "title" | "model">, nodes: NodeView[]): Speech {
  // Nodes without anything to read drop out here; `references` still gets the full list and notes
  // which were skipped.
  const blocks = nodes.flatMap((node) => narrationBlockFor(scene, node as GenerationRecord) ?? []);
  const script = [trimmedText(args.prompt), ...blocks.map(({ text }) => text)].filter(Boolean).join("\n\n");
  const wanted = trimmedText(args.model);
  // No model, or one that `isMinimaxAudioModel` recognises, gives the default. This has to come
  // before the cut, because the length allowed depends on the model.
  const model = wanted && !isMinimaxAudioModel(wanted) ? wanted : SEED_AUDIO_MODEL;
  const spoken = clipAudioScript(script, audioMaxChars({ id: "", type: "audio", modelId: model }));
  // A script that was cut shows it in the title, so that nobody takes the speech for the whole
  // text.
  const title = `${trimmedText(args.title) || "AI 音频"}${spoken.length < script.length ? "（节选）" : ""}`;
  return { title, model, script, spoken, blocks, references: audioReferences(nodes) };
}

const NO_WORDS = "没有可念的内容：给一段文本，或用 reference_node_ids 连一个文本/表格节点";
/** Why there is nothing to pay for; nothing when there are words. */
export async function whyWordless(
  args: { prompt?: string; reference_node_ids?: unknown[] },
  { canvas }: Pick<AgentContext, "canvas">,
): Promise<string | undefined> {
  // Goes through the same steps as the tool itself but leaves the canvas and the gateway alone, so
  // it can be asked before anyone agrees to pay.
  const { script } = speechOf(args, await requireReferenceNodes(args.reference_node_ids, canvas));
  return script ? undefined : NO_WORDS;
}

/** Has a text read aloud. The task is followed like the user's own, so nothing here can lose it. */
export function createAudioTool({ gateway, generations, wait = sleep }: AudioToolOptions) {
  async function submit(args: Args, speech: Speech, nodeId: string, hand: Hand, context: AgentContext) {
    // The same object opens and closes the entry in the ledger, so both calls name the same node.
    const client = { nodeId, projectName: context.workspace };
    const { audios, voiceId: connectedVoice } = speech.references;
    const voiceDesc = trimmedText(args.voiceDesc);
    // The voice id given in the call comes first. A described voice then leaves the id empty, and
    // only without either does the connected speech lend its own. For the pitch, a `pitchRate` of
    // 0 counts as given and wins over `pitch`.
    const request = {
      model: speech.model,
      prompt: speech.spoken,
      voiceDesc,
      references: audios.map((audioData) => ({ audioData })),
      voiceId: trimmedText(args.voiceId) || (voiceDesc ? "" : connectedVoice),
      ...(args.emotion && { emotion: trimmedText(args.emotion) }),
      speed: args.speed,
      // The same, as the user's own cards send it.
      rate: args.speed,
      pitch: args.pitchRate ?? args.pitch,
      emotionMode: trimmedText(args.emotionMode) || "与音色参考音频相同",
      client,
    };
    hand.tell("正在提交音频任务");
    // Opened before the first try and closed in `finally`, so the ledger counts the submission as
    // under way through all the waiting for a free place, and never after it.
    generations.beginSubmit(client);
    try {
      // Takes a function, not a promise, so that the request can be made anew when the gateway was
      // busy. Without `await`, `finally` would close the entry while the request is still out.
      return await whenFree(() => gateway.synthesizeAudio(request), context, {
        wait,
        busy: () => hand.tell("音频并发或速率受限，正在排队等待空位…"),
      });
    } finally {
      generations.endSubmit(client);
    }
  }

  return withHand("generate_audio", "音频生成失败", async (args, hand, context) => {
    const speech = speechOf(args, await requireReferenceNodes(args.reference_node_ids, hand));
    const { title, model, script, spoken, blocks, references } = speech;
    if (!script) return { ok: false, error: NO_WORDS };
    // Like the check for words, this comes before the node is reserved, so a refused call leaves
    // nothing on the canvas.
    const stray = strayReference(references.audios, context.mediaDir);
    if (stray) return stray;
    // `awaitingTask` stays true until a task id is known; the patch after the submission clears
    // it.
    const node = {
      kind: "audio",
      title,
      prompt: spoken,
      modelId: model,
      status: "queued",
      awaitingTask: true,
      // So that another press on the card buys the same voice.
      audioVoiceDesc: trimmedText(args.voiceDesc),
      audioVoiceId: trimmedText(args.voiceId),
      audioRate: args.speed,
      audioPitch: args.pitchRate ?? args.pitch,
    };
    // Before the request, so that a paid speech has a place to land. If this fails, nothing has
    // been ordered.
    const node_id = await hand.reserve(node, "无法在画布上创建音频节点");

    async function make(): Promise<ToolResult> {
      try {
        const { taskId, pollUrl, reserved } = await submit(args, speech, node_id, hand, context);
        const task = { task_id: taskId, remotePollUrl: pollUrl, awaitingTask: false, follow: true };
        // Stored before any waiting: from here on the node knows its task, and the speech can
        // arrive without this call.
        await hand.call("canvas_patch_node", { id: node_id, status: "generating", progress: 5, ...task });
        // Whoever is at the window sees it arrive; a task goes on with it at once.
        const { unattended, canvas, workspace, signal } = context;
        // Undefined when somebody is at the window; the answer below then says that the speech is
        // queued.
        const made = unattended ? await whenSpoken(canvas, node_id, workspace, wait, signal) : undefined;
        if (made?.status === "error") {
          // The gateway is asked again, because a speech that failed on the canvas may still have
          // been made and charged.
          const charged = await mayBeCharged(gateway, taskId);
          return { ok: false, error: made.error || "音频生成失败", node_id, ...charged };
        }
        return {
          ok: true,
          title,
          node_id,
          task_id: taskId,
          credits: reserved ?? undefined,
          data: {
            title,
            model,
            poll_url: pollUrl,
            ...(!made && {
              queued: true,
              next_step: "正在合成，完成后会自动出现在这个节点上；不要重新提交，也不要说已经完成",
            }),
            script_chars: script.length,
            spoken_chars: spoken.length,
            truncated: spoken.length < script.length,
            references: {
              audios: references.audios.length,
              narration: blocks.map(({ id, type, title, chars }) => ({ id, type, title, chars })),
              skipped: references.skipped,
            },
          },
        };
      } catch (error) {
        const failure = failed(error, "音频生成失败");
        // Without this the node would stand there as queued for a task that never comes.
        await hand.call("canvas_patch_node", { id: node_id, status: "error", error: failure.error });
        return withAdvice({ ...failure, node_id });
      }
    }
    // `make` is already running when it is handed over. A stop ends the wait for it, not the work,
    // so the node is still brought up to date.
    return unlessStopped(make(), context.signal, "音频");
  });
}
