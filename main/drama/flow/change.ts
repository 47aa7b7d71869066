import { updatesFilm } from "../../../common/film-sentences";
import type { NodeView } from "../../../common/records/node-view";
import { asText } from "../../../common/values";
import { SUBMITS } from "../../agent/run/admission";
import { leftBefore, nodesOfFilm } from "../../agent/run/earlier-films";
import { addNote, openHostCard } from "../../agent/run/hosting";
import { passPicturesOn, videosOn } from "../../agent/run/redrawn";
import type { BatchEntry, Run, RunEnd, RunFlow } from "../../agent/run/state";
import { retellLook } from "../clips/retell";
import { markdownTable } from "../guard/briefs";
import { issueLines } from "../guard/edit-notice";
import {
  clipNumberOf,
  type DramaImageRecord,
  extractClipNumFromTitle,
  isOwnPicture,
  titleAndId,
} from "../pictures";
import { auditStoryboardDialogue } from "../storyboard/audit";
import type { StoryboardSnapshot } from "../storyboard/table";
import { beforeMessage } from "./before-message";
import {
  clipNames,
  clipsSince,
  clipsWithoutFrames,
  howToLay,
  isClip,
  isInFilm,
  missingFrames,
  nameOf,
  returnedFrames,
  unfitNote,
} from "./film";
import { clipsOf, noteOnTable, passLinesOn, presentName, readFilmed, takeWritten } from "./filmed";
import { compileClips, syncStoryboard, tookStoryboard } from "./handoffs";
import { takeLandedPictures } from "./landed";
import { secondsOf } from "./length";
import { forgetLostPictures } from "./lost";
import type { DramaOptions } from "./opening";
import { placeProductPhotos } from "./photos";
import type { Production } from "./production";
import {
  behindNote,
  newPictures,
  outdatedNote,
  type Redrawn,
  takeBack,
  takeRedrawn,
  takeRedrawnByHand,
} from "./redrawn";
import { framesBehind, tellRenewed } from "./sources";

/** A film that is done: the model does what the message asks, and the host only keeps the clips in step with it. */

/** Neither ordered nor in the user's own words. */
const isUntouched = ({ status, isReworded }: NodeView) => status === "empty" && !isReworded;

const nameAndId = ({ title, id }: NodeView) => `「${title}」(${id})`;

/** By their numbers: a copy may go on in the film's place. */
async function noteChanged(production: Production, entries: readonly BatchEntry[]) {
  const ids = entries.flatMap(({ toolName, args, result }) =>
    toolName === "canvas_update_node" && args.prompt && result.ok ? asText(args.id) : [],
  );
  const clips = ids.length > 0 ? await clipsOf(production) : [];
  const changed = clips.filter(({ id }) => ids.includes(id)).map(clipNumberOf);
  for (const clip of changed) production.guard.state.changedClips.add(clip);
  production.changesClips ||= changed.length > 0;
}

const isChanged = ({ guard }: Production, clip: NodeView) => guard.state.changedClips.has(clipNumberOf(clip));

/** Whether the storyboard was written once more as the message had found it. */
function isSavedAgain(production: Production): boolean {
  const { guard, filmed = null, tableFound = null } = production;
  const isSame = [tableFound, filmed].every((one) => {
    const { changed, gone } = clipsSince(production, one);
    return changed.length + gone.length === 0;
  });
  return isSame && tableFound?.title === guard.state.storyboardTableSnapshot?.title;
}

/**
 * Whether what was changed in the clips alone would be lost. With another length that its user names, or with other clips,
 * it is another film.
 */
function keepsChanges(production: Production, clips: NodeView[]): boolean {
  const { guard, filmed = null, namesLength } = production;
  const { storyboardTableSnapshot: table } = guard.state;
  const [old, seconds] = [filmed, table].map((one) => secondsOf(one, guard.isDuanju));
  const { added, gone } = clipsSince(production);
  const isOther = (namesLength && old !== seconds) || added.length + gone.length > 0;
  return clips.some((clip) => isChanged(production, clip)) && !isOther;
}

/** Only the model knows whether its user wants one of the changes back, and it may just have made that. */
function tellChanged({ run, guard, changesClips }: Production, changed: NodeView[]): undefined {
  if (changesClips) return;
  const { toolCalls } = run.state;
  const table = guard.state.storyboardTableSnapshot?.node_id;
  const hasMade = toolCalls
    .slice(run.passedOn)
    .some(({ isEarlier, sideEffect, node_id }) => !isEarlier && sideEffect !== "none" && node_id !== table);
  // Whoever now calls the film changed is asked to change it.
  if (!hasMade) run.passedOn = toolCalls.length;
  addNote(
    run,
    `分镜表和原来一样。${changed.map(nameAndId).join("、")}的提示词单独改过：要改回分镜里的写法，就用 canvas_get_node 读出来，用 canvas_update_node 只改用户说的地方。`,
  );
}

/** Waiting clips are written anew, unless that would cost money or words. `isWanted`: the message has led to it. */
async function passStoryboardOn(
  production: Production,
  before: StoryboardSnapshot | null,
  isWanted = true,
): Promise<RunEnd | undefined> {
  const { run, guard, filmed } = production;
  // One that the model has written anew may be another card, and does not know yet what the clips tell.
  if (filmed) await noteOnTable(production, filmed);
  const lacking = clipsWithoutFrames(production);
  if (lacking.length > 0) {
    const missing = isWanted ? missingFrames(production) : "";
    const order = missing && `${missing}原有的关键帧和新分镜对不上时，同一批里用原标题重画。`;
    const fact = `分镜里的 ${clipNames(lacking)} 还没有关键帧，各段还是照原来的分镜写的。`;
    addNote(run, `${order || fact}画好后，视频节点才照新分镜重写。`);
    // The film stays as it is, and what its user changes in it need not wait for them.
    if (!missing && before) await passLinesOn(production, before);
    return undefined;
  }
  const clips = await clipsOf(production);
  // Where only some have gone back to an earlier picture, the others' would come back to them.
  const isMixed = clips.some(({ upstream = [] }) =>
    upstream.some(({ id }) => guard.state.replacedImages.some(({ old }) => old.node_id === id)),
  );
  const mayCompile = guard.isDaihuoShipin && guard.isStage5CompleteForOneShot() && !isMixed;
  const changed = clips.filter((clip) => isChanged(production, clip) || clip.isReworded);
  if (changed.length > 0 && isSavedAgain(production)) return tellChanged(production, changed);
  if (!mayCompile || !clips.every(isUntouched) || keepsChanges(production, clips))
    return leaveToModel(production, clips);
  const { changed: retold, gone } = clipsSince(production);
  const isRetold = (clip: NodeView) => [...retold, ...gone].some((one) => isClip(one, clipNumberOf(clip)));
  // Of these the storyboard tells nothing new.
  const kept = clips.filter((clip) => isChanged(production, clip) && !isRetold(clip));
  // These are nobody's own words, though an undo may have changed them since they were last seen.
  for (const { id } of clips) await run.context.canvas.call("canvas_get_node", { id, told: true });
  const film = run.context.xijuGuard!;
  [film.renewed, film.kept] = [clips, kept].map((all) => all.map(({ id }) => id));
  const end = await compileClips(production);
  if (end?.stopReason !== "reply") return end;
  film.renewed = undefined;
  film.kept = undefined;
  // Nobody misses what has only gone with its clip.
  const isLost = (clip: NodeView) => isChanged(production, clip) && !kept.includes(clip);
  const lost =
    retold.length > 0 && clips.some(isLost)
      ? "以前只在视频节点里改过的地方，现在又是分镜里的写法：在回复里告诉用户。"
      : "";
  guard.state.changedClips = new Set(kept.map(clipNumberOf));
  // The message may lead to another storyboard.
  production.done.delete("hostStage6");
  // Who has typed it in themselves has not asked for an overview.
  if (!isWanted) production.closing = undefined;
  await dropClips(production, gone);
  addNote(
    run,
    `各段已照新分镜重写，不用再改。${lost}用户的消息里还有没做的，现在接着做；都做完了就直接回复。`,
  );
  return undefined;
}

/** The model changes what may not be written anew. A clip that the storyboard has got since is none of those. */
async function leaveToModel(production: Production, clips: NodeView[]): Promise<undefined> {
  const { added, gone } = clipsSince(production);
  const missing = added.filter((number) => !clips.some((clip) => clipNumberOf(clip) === number));
  // Who has dragged out what a shorter storyboard had lost would miss it in a longer one.
  const outside = clips.filter((clip) => added.includes(clipNumberOf(clip)) && !clip.parentId);
  // It also knows what such a clip was written from.
  production.filmed = (await readFilmed(production)) ?? production.filmed;
  await passLinesOn(production);
  await dropClips(production, gone);
  const unfit = unfitNote(production);
  const notes = [
    missing.length > 0 &&
      `分镜里的 ${clipNames(missing)} 还没有视频节点：${howToLay(production)}，segment_group 写「${nameOf(production)}」。`,
    outside.length > 0 &&
      `${outside.map(nameAndId).join("、")}在片子的分组框外面，「缝合」时不会拼进成片：在回复里请用户拖回去。`,
    unfit && `${unfit}用户没有要求时不要重画，在回复里告诉用户。`,
  ].filter(Boolean);
  if (notes.length > 0) addNote(production.run, notes.join(""));
}

/** A storyboard may have become shorter, and one press makes all clips that stand in the film's group. */
async function dropClips(production: Production, gone: readonly number[]) {
  const { run } = production;
  const lost = (await clipsOf(production)).filter((clip) => gone.includes(clipNumberOf(clip)));
  // The user may have ordered one while the others were written. What is paid for is theirs to leave out.
  const kept = lost.filter((clip) => clip.parentId && !isUntouched(clip)).map(nameAndId);
  if (kept.length > 0) {
    const fact = `分镜里已经没有${kept.join("、")}，但它们还在片子的分组框里，「缝合」时照样会拼进成片。`;
    addNote(run, `${fact}在回复里告诉用户：不要的就拖出分组框，拖回来就又在片子里。`);
  }
  const node_ids = lost.filter(isUntouched).map(({ id }) => id);
  if (node_ids.length === 0) return;
  const args = { action: "delete", node_ids };
  const tool = "canvas_graph_op";
  const card = { id: `drop-${run.state.steps}`, tool, title: "去掉分镜里没有了的分段" };
  const close = openHostCard(run, card, args);
  const { ok, error } = await run.context.canvas.call(tool, args);
  close({ ok, error });
}

/** The user has changed the storyboard, and wants something of the film that may be another thing. */
async function takeEditsOver(
  production: Production,
  before: StoryboardSnapshot | null,
): Promise<RunEnd | undefined> {
  const { run, guard } = production;
  const table = guard.state.storyboardTableSnapshot;
  const { changed, gone } = clipsSince(production);
  if (!table || changed.length + gone.length === 0) return undefined;
  const audit =
    guard.isDuanju && auditStoryboardDialogue(table, { includeStructure: true, said: guard.said });
  if (audit && !audit.passed) {
    const lines = [
      "用户改过的分镜没有通过质检，还没有写进视频节点：",
      ...issueLines(audit),
      "先把问题告诉用户；用户就要这样写时，用 canvas_update_node 把原话写进那一段。",
    ];
    addNote(run, lines.join("\n"));
    return undefined;
  }
  return passStoryboardOn(production, before, false);
}

const cellText = (cell: string) => cell.replace(/\s+/g, " ").replaceAll("|", "\\|");

/** The conversation of a film is too long to be kept whole, and holds older versions of what it is made of. */
async function tellParts(production: Production) {
  const { state } = production.guard;
  const { attachmentImageIds: photos, storyboardTableSnapshot: table } = state;
  const pictures = state.generatedImages.filter(isInFilm(production));
  const clips = await clipsOf(production);
  const told = (clip: NodeView) =>
    `${clip.title}(${clip.id}) ${clip.seconds ?? "?"} 秒${clip.status === "ready" ? "，已出片" : ""}${isChanged(production, clip) ? "（提示词单独改过，和分镜表不同的地方以它为准）" : ""}`;
  const parts = [
    pictures.length > 0 && `图片 ${pictures.map(titleAndId).join("、")}`,
    photos.size > 0 && `用户的产品照片 ${[...photos].join("、")}`,
    clips.length > 0 && `分段 ${clips.map(told).join("、")}`,
    table &&
      `分镜表「${table.title}」(${table.node_id})，改它时其余各行照抄：\n${markdownTable(table, cellText).join("\n")}`,
  ].filter(Boolean);
  if (parts.length > 0) addNote(production.run, `这部片子现在用的：${parts.join("；")}`);
}

/** It is paid for, and the user would look for it in the film in vain. */
async function tellUnused({ run }: Production, pictures: DramaImageRecord[]) {
  const inFilm = pictures.filter(({ title }) => !isOwnPicture(title));
  if (inFilm.length === 0) return;
  const used = (await videosOn(run)).flatMap(({ upstream = [] }) => upstream.map(({ id }) => id));
  const unused = inFilm.filter(({ node_id }) => !used.includes(node_id));
  if (unused.length === 0) return;
  addNote(
    run,
    `还没有分段用上 ${unused.map(titleAndId).join("、")}。片子里要看到它时，现在就用 canvas_get_node 读出那一段，用 canvas_update_node 的 reference_node_ids 把它换到旧图的位置；不换就在回复里告诉用户这张图没有用在片子里。`,
  );
}

/** Films may share a photo, and another one that is sent for this film is not theirs. */
function isOfOthers({ run, from }: Production) {
  const films = leftBefore(run).filter(({ runId }) => runId !== from?.runId);
  const own = from ? nodesOfFilm(from) : [];
  const others = films.flatMap(nodesOfFilm);
  return (id: string) => others.includes(id) && !own.includes(id);
}

async function passRedrawnOn(production: Production, redrawn: Redrawn[], told?: string) {
  if (redrawn.length === 0) return;
  const more = told ?? (await outdatedNote(production, redrawn));
  const nodes = new Map(redrawn.map(({ old, fresh }) => [old.node_id, fresh.node_id]));
  const retell = (prompt: string, pictures: string[]) =>
    redrawn.reduce((text, { old, fresh }) => retellLook(text, pictures, old, fresh), prompt);
  await passPicturesOn(production.run, nodes, retell, more, isOfOthers(production));
  await noteOnTable(production);
}

/** Answers whether there are keyframes among them for clips that are yet to come. */
async function passNewPicturesOn(production: Production): Promise<boolean> {
  const fresh = newPictures(production);
  await passRedrawnOn(production, takeRedrawn(production));
  const { added } = clipsSince(production);
  if (added.length === 0) await tellUnused(production, fresh);
  return fresh.some(({ title }) => added.includes(extractClipNumFromTitle(title)));
}

async function passHandDrawnOn(production: Production) {
  const redrawn = await takeRedrawnByHand(production);
  if (redrawn.length === 0) return;
  const frames = behindNote(await framesBehind(production));
  const notes = [
    "用户自己重画了图片。",
    ...redrawn.map(({ fresh }) => `「${fresh.title}」现在是：${fresh.drawn?.prompt || "用户自己的照片"}`),
    frames && `${frames}用户没有要求时不要重画它们，在回复里告诉用户。`,
  ];
  await passRedrawnOn(production, redrawn, notes.filter(Boolean).join("\n"));
}

/** The mark of a card's words, without the photos that were seen beside them. */
const wordsIn = (seen = "") => seen.split(" ")[0]!;

/** Words that come with an order stand on its card from then on. `known`: those that it may only repeat. */
function asWritten({ state }: Run, entry: BatchEntry, known: ReadonlySet<string>): BatchEntry {
  const { node_id, prompt } = entry.args;
  const id = asText(node_id);
  return entry.toolName === SUBMITS && prompt && !known.has(wordsIn(state.seen[id]))
    ? { ...entry, toolName: "canvas_update_node", args: { id, prompt }, result: { ok: true } }
    : entry;
}

export function changeFilm(production: Production, { saveMedia }: DramaOptions): Partial<RunFlow> {
  const { run, guard } = production;
  let hasWritten = false;
  const known = new Set([""]);
  /** The canvas may have changed meanwhile. */
  async function takeNews(): Promise<undefined> {
    if (await takeLandedPictures(production)) await passNewPicturesOn(production);
    await syncStoryboard(production);
  }
  return {
    begin: () =>
      beforeMessage(production, async () => {
        // What is drawn or placed from here on takes the place of what the clips show.
        await takeBack(production);
        const placed = await placeProductPhotos(production, saveMedia);
        await passRedrawnOn(production, placed);
        // With a new photo the model has just heard of them.
        const old = placed.length > 0 ? [] : await framesBehind(production);
        await forgetLostPictures(production);
        const left = guard.state.storyboardTableSnapshot;
        await takeNews();
        production.filmed =
          (await readFilmed(production)) ??
          (left ? { ...left, film: await presentName(production, isOfOthers(production)) } : undefined);
        if (!run.input.resume) await tellParts(production);
        await passHandDrawnOn(production);
        await tellRenewed(production, old);
        await noteOnTable(production);
        const end = await takeEditsOver(production, left);
        production.tableFound = guard.state.storyboardTableSnapshot;
        // Who has sent a photo, or asks for just this, has got it.
        const follows =
          production.follows &&
          clipsSince(production).changed.length === 0 &&
          (await clipsOf(production)).every(isUntouched);
        if (placed.length === 0 && !follows && !updatesFilm(run.input.message))
          run.passedOn = run.state.toolCalls.length;
        return end;
      }),
    async beforeStep() {
      await takeNews();
      for (const seen of Object.values(run.state.seen)) known.add(wordsIn(seen));
      return undefined;
    },
    async afterBatch(given: BatchEntry[]) {
      const entries = given.map((entry) => asWritten(run, entry, known));
      await noteChanged(production, entries);
      await noteOnTable(production);
      // What the same step has drawn is for the clips as it has them.
      const isNew = await tookStoryboard(production, entries);
      const isDrawn = await passNewPicturesOn(production);
      hasWritten ||= isNew;
      const returned = isNew && returnedFrames(production);
      if (returned) addNote(run, returned);
      const end = isNew || isDrawn ? await passStoryboardOn(production, production.tableBefore) : undefined;
      await takeWritten(production, entries);
      return end;
    },
    async closes(words) {
      const closing = await production.closing?.();
      return closing ? { end: { stopReason: "reply", reply: `${words}\n\n${closing}` } } : undefined;
    },
    isBehind: () => hasWritten && clipsSince(production).changed.length > 0,
    // A new storyboard alone changes no film.
    stage: () => (hasWritten ? { nextStep: missingFrames(production) } : undefined),
  };
}
