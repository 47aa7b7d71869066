/*
 * Rebuilds a film as a storyboard in which every shot has a frame from the source, a text node
 * with its line and a video node. The source is read, listened to and cut into a schedule, the
 * plan panel lets the user confirm it, and only then are the frames captured and the nodes laid.
 * Submission is a separate step that takes whichever shots are still pending. Beside this path, a
 * hook on canvas changes renews the prompts of shots while their wording is still one that this
 * code produces itself. A source has one storyboard, and starting again shows the one that is
 * there.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import { whyAwaited } from "../../../../common/models/unused-inputs";
import { sum } from "../../../../common/values";
import { dataOf } from "../../../answer";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { wasOrdered } from "../../generation/video-request";
import { shortTitle } from "../../video-tools/jobs";
import { CANCEL, openDialog, paragraph, priceLine } from "../dialog";
import { holdSource } from "../group-work";
import {
  layEdge,
  layGroup,
  layNode,
  mediaSizeOf,
  moveToFreePlace,
  REPLICATE_CELL,
  replicateFrameSize,
  shotShape,
  showGroup,
} from "../laying";
import { type ConfirmedPlan, draftOf } from "../plan/flow";
import { openPlanPanel } from "../plan/panel";
import {
  newPersonFor,
  readSource,
  replicateDialogueParts,
  replicateListen,
  type SourceInfo,
  scheduleFor,
  sourceModelOf,
  videoToolsOf,
} from "../plan/source";
import { isShotPending, submitShots } from "../shot-runs";

/* 复刻分镜: each shot of a film is made anew from its first frame and its line. */

const REPLICATE_GAP = 36;

/**
 * Also the mark by which `promptFor` finds the person among the references. A node with another
 * title is described as something that may or may not be a person.
 */
const CHARACTER_TITLE = "角色参考 · 全部镜头";

/** The numbers of the pictures that take a place in the source shot: of whom the film was given, and of what else. */
interface Replacements {
  /**
   * Counted from 1, where 1 is the source shot, so a person has number 2 or higher. Zero stands
   * for none, as undefined does.
   */
  person?: number;
  others: number[];
}

/**
 * The wording depends on what is known: a certain person is named outright, no picture at all
 * means a new take of the same shot, and pictures of unknown content get a sentence for either
 * case.
 */
function replacing({ person, others }: Replacements): string[] {
  if (person)
    return [
      "Reference 1 is the source shot: keep its setting, props, background, lighting, shot size and camera angle.",
      `Reference ${person} defines the presenter's appearance: face, hair, skin tone and build.`,
      `Replace the person in Reference 1 with the person from Reference ${person}, holding the same pose and the same place in frame.`,
      ...others.map(
        (number) =>
          `If Reference ${number} shows no person, only its counterpart in Reference 1 makes way for it.`,
      ),
    ];
  if (others.length === 0)
    return [
      "Reference 1 is the source shot: keep its person, wardrobe, setting, framing, lighting and camera angle.",
      "Replay this shot as a new take: same blocking and same room, a fresh performance of the same lines.",
    ];
  return [
    "Reference 1 is the source shot: keep its framing, lighting, shot size and camera angle, and all that no other reference replaces.",
    ...others.map(
      (number) =>
        `If Reference ${number} shows a person, replace the person in Reference 1 with the person from Reference ${number}: face, hair, skin tone and build, in the same pose and the same place in frame. If Reference ${number} shows anything else, only its counterpart in Reference 1 makes way for it.`,
    ),
    "Where no other reference shows a person, the person in Reference 1 stays.",
  ];
}

/** The line is added at submission, from the shot's text node. */
const replicateShotPrompt = (given: Replacements) =>
  [
    ...replacing(given),
    "Natural micro-expressions, small breathing movements, unhurried blinks; the camera stays steady.",
  ].join(" ");

/**
 * Recognises a generated prompt by building it again: the reference numbers are read out of the
 * text, and the result must equal the text exactly. One changed character makes it the user's own.
 * An empty prompt equals neither form, so it is left alone too.
 */
function isUnwritten(prompt = "") {
  const numbers = (words: RegExp) => [...prompt.matchAll(words)].map(([, number]) => Number(number));
  const people = numbers(/the person from Reference (\d+)/g);
  const things = numbers(/If Reference (\d+) shows no person/g);
  // The two readings are pictures of unknown content, and a known person with others beside. For a
  // person at 2 and a cup at 3, people is [2] and things is [3], and the second reading gives the
  // text back. A prompt without either gives the plain retake.
  return [{ others: people }, { person: people[0], others: things }].some(
    (given) => prompt === replicateShotPrompt(given),
  );
}

/** What is connected to a shot may be a person or a cup, whatever its title. */
function promptFor(canvas: Canvas, shot: CanvasNode): string {
  // The position in this list plus one is the number by which the prompt calls a picture.
  const titles = canvas.videoImageReferences(shot).map(({ title, name }) => title || name || "");
  // The search starts behind the source frame, and a miss gives -1 + 1 = 0, which means no person.
  // With the titles frame, character and cup, person is 2 and others is [3].
  const person = titles.indexOf(CHARACTER_TITLE, 1) + 1;
  const others = titles.map((_, at) => at + 1).filter((number) => number > 1 && number !== person);
  return replicateShotPrompt({ person, others });
}

/** Another prompt would be another order, and a film that is paid for would be bought again. */
function isAwaited(canvas: Canvas, shot: CanvasNode): boolean {
  // On a finished shot the running task's id no longer counts, but a late task counts whatever the
  // status is.
  const task = (shot.status !== "ready" && shot.remoteTaskId) || shot.lateTaskId;
  return Boolean(task) && wasOrdered(shot, canvas);
}

/** A prompt that nobody has written into tells what is connected to its shot now. */
export function keepReplicatePrompts(canvas: Canvas) {
  canvas.hooks.changed.add(({ nodes }) => {
    let isChanged = false;
    for (const shot of nodes) {
      if (shot.type !== "video" || !shot.replicate || !isUnwritten(shot.prompt)) continue;
      const prompt = promptFor(canvas, shot);
      // Setting nothing when the text is already right also means that a pass without changes
      // draws nothing.
      if (prompt === shot.prompt || isAwaited(canvas, shot)) continue;
      shot.prompt = prompt;
      isChanged = true;
    }
    // Drawn once after the loop, however many shots have changed.
    if (isChanged) canvas.renderAll();
  });
}

export const replicateGroupOf = (canvas: Canvas, sourceId: string) =>
  canvas.state.nodes.find((node) => canvas.isGroup(node) && node.replicate?.sourceId === sourceId);

/**
 * Returns true when there was something to show, which tells the caller to stop.
 */
function showsExisting(canvas: Canvas, source: CanvasNode): boolean {
  const group = replicateGroupOf(canvas, source.id);
  if (!group) return false;
  showGroup(canvas, group);
  canvas.toast("这条视频已经展开过复刻分镜，直接改镜头或重跑就行");
  return true;
}

function layStoryboard(
  canvas: Canvas,
  source: CanvasNode,
  info: SourceInfo,
  { plan, dialogues }: ConfirmedPlan,
  frames: string[],
) {
  const given = newPersonFor(canvas, source);
  // A picture of anything else is still used as a replacement, but under its own name and without
  // the claim that it shows a person.
  const isPerson = given?.shows === "character";
  const { total, shots } = plan;
  canvas.pushHistory();
  const group = layGroup(canvas, source, {
    label: `复刻分镜 · ${shortTitle(source, 12)}`,
    groupColor: "purple",
    replicate: { sourceId: source.id, shotCount: shots.length, total, hasCharacter: isPerson },
  });
  const lay = (type: string, fields: Partial<CanvasNode>) =>
    layNode(canvas, type, { ...fields, parentId: group.id });
  const [left, top] = [Math.round(source.x + source.width + 120), Math.round(source.y)];
  const box = replicateFrameSize(info.width, info.height);
  const picture = { ...box, ...mediaSizeOf(info) };
  // At least as wide as the video node's 240, so neighbouring columns do not overlap even when the
  // frames are narrow.
  const column = Math.max(box.width, REPLICATE_CELL, 240);
  const title = isPerson ? CHARACTER_TITLE : given?.name;
  // Laid once at the left and connected to every shot, so swapping this one picture changes all of
  // them.
  const replacement = given && lay("image", { ...picture, title, src: given.src, x: left, y: top + 40 });

  shots.forEach(({ start, end, seconds }, at) => {
    const [shot, dialogue] = [at + 1, dialogues[at]];
    // Room for the replacement is kept even when there is none. With a box 200 wide and a column
    // of 240, the first shot stands at left + 236 and the second at left + 512.
    const x = left + Math.max(box.width, 170) + REPLICATE_GAP + at * (column + REPLICATE_GAP);
    const frame = lay("image", {
      ...picture,
      title: `镜头 ${shot} 场景帧 · ${replicateTimeLabel(start)}`,
      src: frames[at],
      x,
      y: top,
    });
    // Submission reads the spoken line from this node, so the user changes a shot's line by
    // editing the text here.
    const line = lay("text", {
      title: `镜头 ${shot} 台词`,
      text: dialogue,
      x,
      y: top + box.height + 26,
      width: column,
      height: 118,
    });
    // The line above starts 26 below the frame and is 118 high, so it ends at 144; starting at 178
    // leaves a gap of 34.
    const video = lay("video", {
      title: `镜头 ${shot} · 复刻`,
      x,
      y: top + box.height + 178,
      width: 240,
      height: 214,
      modelId: sourceModelOf(source),
      videoSeconds: seconds,
      videoTier: source.videoTier,
      videoRefOrder: [],
      ...shotShape(source, sourceModelOf(source), info),
      replicate: { sourceId: source.id, shot, start, end, lockedSeconds: true, dialogue },
    });
    // The order of the edges is the order of the references that the prompt counts.
    for (const input of [frame, line, replacement]) if (input) layEdge(canvas, input, video);
    // Has to come after the edges, because the prompt is worded from the pictures that are
    // connected.
    video.prompt = promptFor(canvas, video);
  });

  // The group takes its bounds from its children first, since a free place can only be looked for
  // once its size is known.
  canvas.syncGroupBounds(group);
  moveToFreePlace(canvas, group);
  showGroup(canvas, group, source.id);
  // The toast gets no ending when a thing was given: the hint on replacing a person is for
  // storyboards laid without any picture.
  const asBefore = given ? "" : " · 原样重拍（连一张人物图就能换人）";
  const mode = isPerson ? " · 换人保留场景" : asBefore;
  canvas.toast(`已展开 ${shots.length} 个镜头 · 原片 ${replicateTimeLabel(total)}${mode}`);
}

async function buildReplicateStoryboard(
  canvas: Canvas,
  source: CanvasNode,
  url: string,
  info: SourceInfo,
  confirmed: ConfirmedPlan,
) {
  // Asked again although the start has asked already: a storyboard may have appeared while the
  // panel was open.
  if (showsExisting(canvas, source)) return true;
  return holdSource(canvas, source, "读原片…", async ({ project, tell }) => {
    const { shots } = confirmed.plan;
    const frames: string[] = [];
    // Captured one after another, so that `frames[at]` belongs to `shots[at]` and the progress
    // text counts up. No node is laid until all frames are there.
    for (const [at, { start }] of shots.entries()) {
      tell(`截取镜头 ${at + 1}/${shots.length}…`);
      frames.push(
        (await dataOf(videoToolsOf(canvas).frame({ url, time: start }), `镜头 ${at + 1} 截帧失败`)).mediaUrl,
      );
    }
    // The source is looked up again because it may have changed during the captures; if it is
    // gone, the node known from before gives place and settings.
    await canvas.landIn(project, "planner", () =>
      layStoryboard(canvas, canvas.nodeById(source.id) ?? source, info, confirmed, frames),
    );
    return true;
  });
}

export async function startReplicateStoryboard(canvas: Canvas, source: CanvasNode) {
  if (showsExisting(canvas, source)) return;
  await holdSource(canvas, source, "读原片…", async ({ project, tell }) => {
    const { sourceUrl, info } = await readSource(canvas, source, project);
    // The order is fixed by what each step needs: the transcript shapes the schedule, and the
    // number of its shots decides into how many parts the dialogue is split.
    const { transcript, note } = await replicateListen(canvas, sourceUrl, { tell });
    const schedule = scheduleFor(canvas, sourceModelOf(source), { duration: info.duration, transcript });
    const { lines: written } = await replicateDialogueParts(canvas, source, schedule.shots.length, { tell });
    openPlanPanel(canvas, project, {
      title: "复刻分镜",
      icon: "film",
      unit: "镜",
      note,
      cost: "生成时使用视频额度",
      film: sourceUrl,
      draft: draftOf(schedule, written),
      // One filled line is enough to lay the storyboard. The stricter rule, that no pending shot
      // may be silent, is applied at submission.
      refusal: (lines) =>
        lines.some(Boolean) ? undefined : "每段台词都空着：填上要念的话，不填模型会自己编一段听不懂的",
      build: (confirmed) => buildReplicateStoryboard(canvas, source, sourceUrl, info, confirmed),
    });
  });
}

export async function runReplicateStoryboard(canvas: Canvas, group: CanvasNode) {
  const numberOf = (shot: CanvasNode) => shot.replicate?.shot ?? 0;
  const shots = canvas.groupChildren(group.id).filter((node) => node.type === "video" && node.replicate);
  // Sorted by shot number, so that the order on the canvas or in the list of nodes does not decide
  // which is submitted first.
  const pending = shots
    .filter((shot) => isShotPending(canvas, shot))
    .sort((a, b) => numberOf(a) - numberOf(b));
  // Tells a finished storyboard from a group that holds no shots at all.
  if (pending.length === 0)
    return canvas.toast(shots.length > 0 ? "这套分镜都已经出片了" : "这个编组里还没有待生成的镜头");
  // A single silent shot stops the whole batch, and the toast gives the numbers of all of them so
  // they can be filled in one go.
  const silent = pending.filter((shot) => !canvas.replicateDialogueOf(shot)).map(numberOf);
  if (silent.length > 0)
    return canvas.toast(`镜头 ${silent.join("、")} 的台词是空的：填上要念的话，不填模型会自己编`, "alert");
  // The first reason found for any pending shot holds back all of them.
  const awaited = pending.map((shot) => whyAwaited(canvas.scene, shot)).find(Boolean);
  if (awaited) return canvas.toast(awaited, "alert");

  async function run() {
    const taken = await submitShots(canvas, pending);
    if (taken > 0) canvas.toast(`已提交 ${taken} 个镜头，出片后可以拖进剪辑节点拼接`);
  }
  // A shot without a length counts as 0 seconds in the total.
  const seconds = sum(pending.map(({ videoSeconds = 0 }) => videoSeconds));
  openDialog(canvas, {
    title: "开始复刻",
    icon: "sparkles",
    body:
      paragraph(
        `将提交 ${pending.length} 个镜头，合计 ${seconds} 秒，使用视频额度。镜头时长继承原片，不能单独改；要改台词直接编辑画布上的台词节点。`,
      ) + priceLine(canvas, pending),
    actions: [CANCEL, { label: "开始生成", run }],
  });
}
