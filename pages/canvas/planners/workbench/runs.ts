import type { VoiceClips } from "../../../../common/channels/video-tools";
import { turnOf } from "../../../../common/planning/replicate/dialogue";
import { isNarrator, lineReader, NARRATOR } from "../../../../common/prompts/turns";
import { reasonOf } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { mayInterrupt } from "../dialog";
import { holdGroup, refusesAsBusy } from "../group-work";
import { layNode, removeNodes } from "../laying";
import { videoToolsOf } from "../plan/source";
import { isShotPending, isShotReady, isShotRunning } from "../shot-runs";
import { editWorkbench } from "./compile";
import { relayoutPlevikGroup } from "./layout";
import {
  hasFreshKeyframe,
  hasNewVoice,
  isPlevikShotStale,
  plevikActiveSlotsForShot,
  plevikLaneOf,
  plevikLines,
  plevikRoles,
  plevikShots,
  plevikSlotSrc,
  plevikSlots,
  plevikVoices,
  roleName,
  type Segment,
  type Workbench,
  workbenchOf,
} from "./records";
import { askForKeyframes, openPlevikReview, showReview } from "./review";

/* Which segments go to the review, and how the first one hands its voices on. Nothing is submitted here. */

/** `again`: also those that are finished, and outdated. */
export function runPlevikShots(
  canvas: Canvas,
  group: Workbench,
  mode: "all" | "first" | "rest",
  { again = false } = {},
) {
  if (refusesAsBusy(canvas, group)) return;
  const segments = plevikShots(canvas, group);
  if (segments.length === 0) return canvas.toast("工作台里还没有镜头", "alert");
  const meant = { all: segments, first: segments.slice(0, 1), rest: segments.slice(1) }[mode];
  const targets = meant.filter(
    (segment) =>
      isShotPending(canvas, segment) || (again && isShotReady(segment) && isPlevikShotStale(segment)),
  );
  if (targets.length === 0) canvas.toast("目标分段都已经出片了");
  else openPlevikReview(canvas, group, targets);
}

/** Also one that is finished: that is how it is made again. */
export function runPlevikShot(canvas: Canvas, segment: Segment) {
  const group = workbenchOf(canvas, segment);
  if (!group || refusesAsBusy(canvas, group)) return;
  if (isShotRunning(canvas, segment)) return canvas.toast("这一段已在队列中");
  const isPlain = plevikActiveSlotsForShot(canvas, group, segment).length === 0 || group.plevik.skippedSynth;
  if (isPlain || hasFreshKeyframe(canvas, segment)) openPlevikReview(canvas, group, [segment]);
  else askForKeyframes(canvas, group, [segment], { skip: () => showReview(canvas, group, [segment]) });
}

/** Who speaks in the segment, with what they say, so that their voice can be found. Where nobody is named it may be any role. */
function speakersOf(canvas: Canvas, group: Workbench, segment: Segment) {
  const roles = plevikRoles(canvas, group);
  const names = roles.map(roleName);
  const people = [...names, ...(group.plevik.speakers ?? [])];
  const lines = plevikLines(canvas, group);
  const read = lineReader(people, { lines: [...lines.values()] });
  const entries = read(lines.get(segment.id) ?? "").flatMap(({ speaker, text }) =>
    speaker ? { speaker, line: text } : [],
  );
  const speaking = roles.flatMap(({ title }, at) => {
    const turn = turnOf(names[at], entries, names);
    return turn ? { name: title, lineHint: turn.line } : [];
  });
  // A narrator or a passer-by keeps their voice, and lends it to nobody.
  const [other] = entries;
  if (speaking.length === 0 && other)
    return [{ name: isNarrator(other.speaker) ? NARRATOR : other.speaker, lineHint: other.line }];
  return speaking.length > 0 ? speaking : roles.map(({ title }) => title);
}

const layVoices = (canvas: Canvas, workbench: Workbench, clips: VoiceClips["clips"]) =>
  editWorkbench(canvas, workbench, (group) => {
    const parentId = group.id;
    removeNodes(canvas, plevikVoices(canvas, group));
    if (!plevikLaneOf(canvas, group, "voice")) {
      layNode(canvas, "label", {
        title: "③ 锁定音色样本（自动绑定第 2..N 段）",
        plevikLane: "voice",
        parentId,
      });
    }
    group.plevik.voiceNodeIds = clips.map(({ label, mediaUrl: src, durationSec, text: prompt }, at) => {
      const role = label || `角色 ${at + 1}`;
      const fields = {
        title: `音色样本 · ${role}`,
        src,
        durationSec,
        prompt,
        model: "第 1 段原生音色",
        parentId,
      };
      const slot = plevikSlots(canvas, group).find(({ title }) => title === label);
      const from = slot && { slotId: slot.id, slotSrc: plevikSlotSrc(slot) };
      return layNode(canvas, "audio", { ...fields, plevikVoice: { groupId: parentId, role, ...from } }).id;
    });
    relayoutPlevikGroup(canvas, group, true);
  });

/** Without voices the rest can be made all the same, so its review opens either way. */
export async function extractPlevikVoiceAndRunRest(canvas: Canvas, group: Workbench) {
  const [first] = plevikShots(canvas, group);
  if (!first || !isShotReady(first)) return canvas.toast("请先完成第 1 段出片，再提取角色音色", "alert");
  const roles = speakersOf(canvas, group, first);
  const again = hasNewVoice(canvas, group);

  const holding = { kind: "voices", label: "提取第 1 段角色音色…", sourceId: group.plevik.sourceId };
  const project = await holdGroup(canvas, group, holding, async (work) => {
    try {
      const answer = await videoToolsOf(canvas).extractVoices({
        url: await canvas.videoLocalUrl(first),
        roles,
      });
      const clips = answer.ok ? answer.data.clips.slice(0, 3) : [];
      if (clips.length > 0) {
        await work.land((now) => layVoices(canvas, now, clips));
        canvas.toast(`已锁定 ${clips.length} 段原生音色，请核对剩余分段，确认后再生成`);
      } else
        canvas.toast(
          `${(!answer.ok && answer.error.message) || "第 1 段未检测到可用对白"}，将直接并发出剩余段`,
          "alert",
        );
    } catch (error) {
      canvas.toast(`音色提取跳过（${reasonOf(error) || "无可用对白"}），直接出剩余段`, "alert");
    }
    void canvas.ui.refreshAccountSession();
    return work.project;
  });
  if (project && mayInterrupt(canvas, project)) runPlevikShots(canvas, group, "rest", { again });
}
