/*
 * Cuts speech out of a finished film, writes each returned clip to the canvas as an audio node,
 * and links those nodes to the videos named for later. Malformed ranges and unusable films end the
 * call before extraction. Linking comes last because it needs the ids of the written nodes. Thrown
 * errors become failed results in withHand, while a failed write returns its own, which keeps the
 * credits and the ranges found.
 */
import { isNobodyHeard } from "../../../common/task-failures";
import { fieldsOf, recordsOf } from "../../../common/values";
import type { ToolResult } from "../../base/tools/record";
import type { VideoTools } from "../../video";
import { withHand } from "../hand";
import { referenceIds } from "./references";

/** Cuts the voices out of a finished film, so that the same people sound the same in the next one. */
export const createVoiceTool = ({ extractDialogueVoices }: Pick<VideoTools, "extractDialogueVoices">) =>
  withHand("video_extract_voices", "提取视频角色音色失败", async (args, hand): Promise<ToolResult> => {
    // A shorter list than was given means that some entry was no record: three clips with one bad
    // entry stop here instead of going on as two.
    const spans = recordsOf(args.clips);
    // Without any the film would be listened to, and that costs.
    if (spans.length < (args.clips?.length ?? 0)) {
      return { ok: false, error: "clips 每项要写成 {label,start,end}，单位是秒；没有执行，也没有扣费" };
    }
    // Where the context has films set, this waits for a video still being made; otherwise one
    // without media throws here.
    const film = await hand.medium(args.video_node_id, ["video"], "不是已出片的视频节点");
    const read = await hand.call("canvas_get_node", { id: film.id, with_speakers: true });
    const work = hand.work("正在提取角色音色");
    const { clips, transcript, totalClipDurationSec, credits } = await extractDialogueVoices(
      {
        url: film.address,
        roles: args.roles?.length ? args.roles : recordsOf(fieldsOf(read.data).speakers),
        clips: spans,
        seconds: Number(args.seconds) || 0,
      },
      work,
    ).catch(async (error) => {
      // Else the next clips would wait for its voices for ever.
      if (spans.length === 0 && isNobodyHeard(error))
        await hand.call("canvas_note_node", { id: film.id, nobody_heard: true });
      // Thrown again so that no clips are read from a failed extraction.
      throw error;
    });
    const next = referenceIds(args.attach_to_video_node_ids);
    const placed: Record<string, unknown>[] = [];
    for (const { label, text, mediaUrl, durationSec, start, end } of clips) {
      const node = {
        kind: "audio",
        title: `角色音色 · ${label}`,
        prompt: text || `${label} 原声切片`,
        src: mediaUrl,
        durationSec,
        status: "ready",
        model: "视频原声切片",
        reference_node_ids: [film.id],
        voice_of: label,
        // The user waits for the next clips, and not for these.
        ...(next.length > 0 && { aside: true }),
      };
      const { ok, node_id, error } = await hand.call("canvas_write_node", node);
      if (!ok || !node_id) {
        // Holds the ranges of all clips, written or not: if the third of three fails, clips lists
        // three and placed the first two.
        const ranges = clips.map((clip) => ({ label: clip.label, start: clip.start, end: clip.end }));
        return {
          ok: false,
          error: `${error || `写入角色音色节点「${label}」失败`}\n提示：时间段已经找到，用 data.clips 重试不会再计费`,
          credits,
          data: { clips: ranges, placed },
        };
      }
      placed.push({ node_id, label, mediaUrl, durationSec, start, end, text });
    }
    const audio_node_ids = placed.map(({ node_id }) => String(node_id));
    const attached: string[] = [];
    const not_sent: object[] = [];
    // A video that cannot be updated is only missing from attached; the others are still tried.
    for (const id of next) {
      const joined = { id, append_reference_node_ids: audio_node_ids };
      const answer = await hand.call("canvas_update_node", joined);
      if (answer.ok) attached.push(id);
      // A clip takes only so many voices.
      not_sent.push(...recordsOf(answer.data?.not_sent).map((one) => ({ video_node_id: id, ...one })));
    }
    const data = {
      source_video_node_id: film.id,
      transcript,
      total_duration_sec: totalClipDurationSec,
      clips: placed,
      attached_video_node_ids: attached,
      ...(not_sent.length > 0 && { not_sent }),
    };
    return { ok: true, audio_node_ids, credits, data };
  });
