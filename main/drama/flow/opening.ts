import type { AgentAttachment, ToolCallRecord } from "../../../common/records/agent";
import { asText, type Fields, fieldsOf, isRecord, listOf } from "../../../common/values";
import { checkpointOf } from "../../agent/run/checkpoints";
import { addNote, adoptCalls, GO_ON } from "../../agent/run/hosting";
import { findTasks, messageText } from "../../agent/run/messages";
import { nodeIdOf } from "../../agent/run/opening";
import type { Checkpoint, Run } from "../../agent/run/state";
import { widenLimits } from "../../agent/run/tool-step";
import { ORIGINAL_PRODUCT_TITLE } from "../clips/specs";
import { createXijuGuard } from "../guard";
import { storyPrototypesIn } from "../guard/questions";
import { isRecreationSkill, LONG_DRAMA_SKILL_ID, resolveXijuSkillId } from "../guard/skills";
import { stageBefore } from "./pauses";
import type { Production } from "./production";

export interface DramaOptions {
  /** Puts bytes into the media folder. */
  saveMedia(request: { data: Uint8Array; prefix: string; ext: string }): Promise<{ mediaUrl: string }>;
}

const NEW_FILM =
  /目标时长\s*[:：]\s*\d+\s*秒。|产品\s*[:：]|(?:新的?|再[来做拍]|另[外做拍]|重新[做拍])一?[条部支个](?:新的?)?(?:短剧|片子|视频|带货)|换个?产品/;

const isPause = ({ stopReason }: Checkpoint) => stopReason === "stage_pause";

/** There are pictures, and no clip that uses them. */
export const isHalfDone = ({ generatedImages }: Fields, calls: readonly ToolCallRecord[] = []) =>
  listOf(generatedImages).length > 0 && !calls.some(({ tool, ok }) => tool === "generate_video" && ok);

/**
 * The film that the user's message is about: one that has paused, or that a stop, a failure or a question without an
 * answer has left half done. Without it every picture would be bought again.
 */
function filmToGoOnWith({ id, input, services, context, skillId }: Run): Checkpoint | undefined {
  if (input.resume || input.unattended || NEW_FILM.test(input.message)) return undefined;
  // A run that has only now loaded the skill has a checkpoint of its own already.
  const newest = services.runStore
    ?.list()
    .findLast(({ runId, workspace }) => runId !== id && workspace === context.workspace);
  const its = fieldsOf(newest?.xijuGuard);
  const chosen = skillId || resolveXijuSkillId({ message: input.message });
  if (!newest || !its.activeSkillId) return undefined;
  const isMeant = chosen ? chosen === its.activeSkillId : isPause(newest) || GO_ON.test(input.message);
  return isMeant && (isPause(newest) || isHalfDone(its, newest.toolCalls)) ? newest : undefined;
}

function takeOver({ run, guard, goesOn }: Production, film: Checkpoint) {
  const request = findTasks(run.conversation, [run.input.message])[0] ?? run.conversation.at(-1)!;
  run.userGoal = film.userGoal || run.userGoal;
  run.conversation = [...film.conversation];
  if (isPause(film) && !goesOn) {
    guard.state.stageQuestions.delete(stageBefore(Number(film.nextStage)));
    addNote(
      run,
      "用户还没有确认上一阶段，先不要进入下一阶段。请只按下面这条消息修改（改分镜：audit_dialogue 通过后 canvas_write_table；改图：用原标题重新 generate_image），改完简短回复即可。",
    );
  } else {
    adoptCalls(run, film);
  }
  run.conversation.push(request);
  // The old checkpoint would go on from a state that is no longer so.
  const { runStore } = run.services;
  if (runStore?.save(run.id, { ...checkpointOf(run), xijuGuard: guard.serialize() }))
    runStore.drop(film.runId);
}

async function placePhoto(
  { context }: Run,
  photo: AgentAttachment,
  title: string,
  { saveMedia }: DramaOptions,
): Promise<string> {
  let src = photo.src || photo.url || "";
  const inline = /^data:image\/(\w+);base64,/.exec(src);
  if (inline) {
    const data = Buffer.from(src.slice(inline[0].length), "base64");
    src = (await saveMedia({ data, prefix: "product", ext: `.${inline[1]}` })).mediaUrl;
  }
  const { ok, node_id, error } = await context.canvas.call("canvas_write_node", {
    kind: "image",
    title,
    src,
    status: "ready",
  });
  if (!ok || !node_id) throw new Error(`产品照片没能放到画布上：${error}`);
  return node_id;
}

/** Pictures and clips refer to nodes, and a pasted photo is none yet. */
export async function placeProductPhotos({ run, guard }: Production, options: DramaOptions) {
  const { attachmentImageIds } = guard.state;
  const photos = run.context.attachments.filter(({ kind, src, url }) => kind === "image" && (src || url));
  if (!guard.active || guard.isBaokuan || attachmentImageIds.size > 0 || photos.length === 0) return;
  for (const [index, photo] of photos.entries()) {
    attachmentImageIds.add(
      nodeIdOf(photo) ||
        (await placePhoto(run, photo, ORIGINAL_PRODUCT_TITLE.replace("1", `${index + 1}`), options)),
    );
  }
  addNote(
    run,
    `用户的产品照片已在画布上，node_id：${[...attachmentImageIds].join(", ")}。含产品的画面直接引用它。`,
  );
}

/** The run's guard, from its checkpoint, from the film that it goes on with, or new; undefined when no staged skill is in force. */
export function openProduction(run: Run): Production | undefined {
  const { input, services, context, skillId, skillPrompt } = run;
  const film = filmToGoOnWith(run);
  const kept = (film ?? input.resume)?.xijuGuard;
  const saved = isRecord(kept) ? kept : undefined;
  const sources = {
    skillId,
    skillPrompt,
    message: input.message,
    conversation: run.conversation.map(messageText),
    savedSkillId: asText(saved?.activeSkillId),
  };
  const [staged, isRefRec] = [resolveXijuSkillId(sources), isRecreationSkill(sources)];
  if (!staged && !isRefRec) return undefined;

  const guard = createXijuGuard({
    isRefRec,
    saved,
    skillId: staged,
    autoStagePipeline: input.autoStagePipeline,
    videoModelId: context.videoModelId,
    message: `${film?.userGoal ?? run.userGoal}\n${input.message}`,
    skillsAvailable: services.skills !== undefined,
    storyPrototypes: () =>
      storyPrototypesIn(
        services.skills?.readFile(LONG_DRAMA_SKILL_ID, "references/story-ideas.md").data?.content ?? "",
      ),
  });
  guard.state.isNewFilm ||= !saved && NEW_FILM.test(input.message);
  context.xijuGuard = guard;
  run.skillId ||= staged;
  run.skillPrompt ||= services.skills?.resolve(staged) ?? "";
  widenLimits(run);
  const from = film ?? input.resume ?? undefined;
  const goesOn = film ? GO_ON.test(input.message) : input.message === from?.message;
  const production: Production = {
    run,
    guard,
    from,
    goesOn,
    referenceBatch: 0,
    done: new Set(),
    isDeclined: false,
    lacksPictures: false,
    lacksClips: false,
  };
  if (film) takeOver(production, film);
  return production;
}
