import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import type { NodeView } from "../../../common/records/node-view";
import { addNote, openHostCard } from "../../agent/run/hosting";
import { passPicturesOn, videosOn } from "../../agent/run/redrawn";
import type { BatchEntry, RunEnd, RunFlow } from "../../agent/run/state";
import { retellLook } from "../clips/retell";
import { markdownTable } from "../guard/briefs";
import { issueLines } from "../guard/edit-notice";
import { type DramaImageRecord, isOwnPicture, titleAndId } from "../pictures";
import { auditStoryboardDialogue } from "../storyboard/audit";
import type { Table } from "../storyboard/table";
import { beforeMessage } from "./before-message";
import {
  clipNames,
  clipsWithoutFrames,
  isInFilm,
  missingFrames,
  noteDeclined,
  plannedClips,
  returnedFrames,
  unfitNote,
} from "./film";
import {
  clipsOf,
  type Filmed,
  isChanged,
  keepFilmed,
  noteFilmed,
  noteLooks,
  passLinesOn,
  readFilmed,
  retime,
} from "./filmed";
import { compileClips, keepAuditedTable, syncStoryboard, tookStoryboard } from "./handoffs";
import { takeLandedPictures } from "./landed";
import { forgetLostPictures } from "./lost";
import type { DramaOptions } from "./opening";
import { placeProductPhotos } from "./photos";
import type { Production } from "./production";
import {
  framesBehind,
  newPictures,
  outdatedNote,
  type Redrawn,
  takeRedrawn,
  takeRedrawnByHand,
} from "./redrawn";

/** A film that is done: the model does what the message asks, and the host only keeps the clips in step with it. */

/** Neither ordered nor in the user's own words. */
const isUntouched = ({ status, isReworded }: NodeView) => status === "empty" && !isReworded;

interface StoryboardChange {
  /** What the storyboard said before it. */
  before: Table | null | undefined;
  /** The user's message has led to it. */
  isWanted: boolean;
}

/** Waiting clips are written anew, unless that would cost money or words. */
async function passStoryboardOn(
  production: Production,
  filmed: Filmed | undefined,
  { before, isWanted }: StoryboardChange,
): Promise<RunEnd | undefined> {
  if (filmed) await keepFilmed(production, filmed);
  const lacking = clipsWithoutFrames(production);
  production.awaitsFrames = lacking.length > 0;
  production.clipsDue = plannedClips(production).length;
  if (production.awaitsFrames) {
    const missing = isWanted ? missingFrames(production) : "";
    const order = missing && `${missing}原有的关键帧和新分镜对不上时，同一批里用原标题重画。`;
    const fact = `分镜里的 ${clipNames(lacking)} 还没有关键帧，各段还是照原来的分镜写的。`;
    addNote(production.run, `${order || fact}画好后，视频节点才照新分镜重写。`);
    // The film stays as it is, and what its user changes in it need not wait for them.
    if (!missing && isChanged(production, before)) await passLinesOn(production, filmed, before);
    return undefined;
  }
  const clips = await clipsOf(production, filmed);
  const isFree = clips.every(isUntouched);
  if (!production.guard.isDaihuoShipin || !isFree) {
    const isTold = await passLinesOn(production, filmed);
    const added = tellAdded(production, filmed, clips);
    const unfit = unfitNote(production);
    if (unfit) addNote(production.run, `${unfit}用户没有要求时不要重画，在回复里告诉用户。`);
    const [known, planned] = [filmed?.rows.map(extractRowClipNumber) ?? [], plannedClips(production)];
    const isGone = ({ segment_index = 0 }: NodeView) =>
      known.includes(segment_index) && !planned.includes(segment_index);
    const gone = planned.length > 0 ? clips.filter((clip) => isUntouched(clip) && isGone(clip)) : [];
    if (gone.length > 0) await dropClips(production, gone);
    production.clipsDue = isTold ? 0 : clips.length - gone.length + added;
    return undefined;
  }
  const end = await compileClips(production);
  if (end?.stopReason !== "reply") return end;
  // The message may lead to another storyboard.
  production.done.delete("hostStage6");
  production.clipsDue = 0;
  const written = production.guard.getAuditedVideoClips().map(({ segment_index }) => segment_index);
  await dropClips(
    production,
    clips.filter(({ segment_index = 0 }) => !written.includes(segment_index)),
  );
  return end;
}

/** A clip that the storyboard has got since is none of those that could be changed. Answers how many are to be laid. */
function tellAdded(production: Production, filmed: Filmed | undefined, clips: NodeView[]): number {
  const known = filmed?.rows.map(extractRowClipNumber) ?? [];
  const added = plannedClips(production).filter((clip) => !known.includes(clip));
  if (!filmed || added.length === 0) return 0;
  // Paid for, it outlasts a shorter storyboard, and the film may get its length back.
  const isLaid = (clip: number) => clips.some(({ segment_index }) => segment_index === clip);
  const [laid, missing] = [added.filter(isLaid), added.filter((clip) => !isLaid(clip))];
  const notes = [
    laid.length > 0 &&
      `${clipNames(laid)} 以前拍过，视频节点还在：不要另建，用 canvas_get_node 读出来，和新分镜不一样的地方才用 canvas_update_node 改。`,
    missing.length > 0 &&
      `分镜里的 ${clipNames(missing)} 还没有视频节点：写好提示词，用 generate_video 建出来，segment_group 写「${filmed.film}」。`,
  ];
  addNote(production.run, notes.filter(Boolean).join(""));
  return missing.length;
}

/** A storyboard may have become shorter, and one press makes all clips that stand in the film's group. */
async function dropClips({ run }: Production, rest: NodeView[]) {
  if (rest.length === 0) return;
  // The user may have ordered one while the others were written.
  const present = await videosOn(run);
  const untouched = present.filter(isUntouched).map(({ id }) => id);
  const node_ids = rest.map(({ id }) => id).filter((id) => untouched.includes(id));
  if (node_ids.length === 0) return;
  const args = { action: "delete", node_ids };
  const card = { id: `drop-${run.state.steps}`, tool: "canvas_graph_op", title: "去掉分镜里没有了的分段" };
  const close = openHostCard(run, card, args);
  const { ok, error } = await run.context.canvas.call(card.tool, args);
  close({ ok, error });
}

/** The user has changed the storyboard, and wants something of the film that may be another thing. */
async function takeEditsOver(
  production: Production,
  filmed: Filmed | undefined,
  before: Table | null,
): Promise<RunEnd | undefined> {
  const { run, guard } = production;
  const table = guard.state.storyboardTableSnapshot;
  if (!table || !filmed || !isChanged(production, filmed)) return undefined;
  const audit =
    guard.isDuanju && auditStoryboardDialogue(table, { includeStructure: true, said: guard.said });
  if (audit && !audit.passed) {
    const decide = "先把问题告诉用户；用户就要这样写时，用 canvas_update_node 把原话写进那一段。";
    addNote(
      run,
      ["用户改过的分镜没有通过质检，还没有写进视频节点：", ...issueLines(audit), decide].join("\n"),
    );
    return undefined;
  }
  const end = await passStoryboardOn(production, filmed, { before, isWanted: false });
  if (end?.stopReason !== "reply") return end;
  addNote(
    run,
    "视频节点已照用户改过的分镜重写，不用再改。现在只处理用户的消息；它要的就是这件事时，直接回复。",
  );
  return undefined;
}

const cellText = (cell: string) => cell.replace(/\s+/g, " ").replaceAll("|", "\\|");

/** The conversation of a film is too long to be kept whole, and holds older versions of what it is made of. */
async function tellParts(production: Production) {
  const { run, guard } = production;
  const { attachmentImageIds: photos, storyboardTableSnapshot: table } = guard.state;
  const pictures = guard.state.generatedImages.filter(isInFilm(production));
  const clips = await clipsOf(production, await readFilmed(production));
  const parts = [
    pictures.length > 0 && `图片 ${pictures.map(titleAndId).join("、")}`,
    photos.size > 0 && `用户的产品照片 ${[...photos].join("、")}`,
    clips.length > 0 &&
      `分段 ${clips.map(({ title, id, seconds }) => `${title}(${id}) ${seconds ?? "?"} 秒`).join("、")}`,
    table && `分镜表 ${table.node_id}，改它时其余各行照抄：\n${markdownTable(table, cellText).join("\n")}`,
  ].filter(Boolean);
  const content = `这部片子现在用的：${parts.join("；")}`;
  if (parts.length > 0) addNote(run, content);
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

/** Whoever rewrites a clip knows the storyboard as it is now. */
async function hasRewrittenClip(production: Production, filmed: Filmed | undefined, entries: BatchEntry[]) {
  const done = entries.filter(({ result }) => result.ok);
  const written = done.filter(({ toolName, args }) => toolName === "canvas_update_node" && args.prompt);
  const clips = written.length > 0 ? await clipsOf(production, filmed) : [];
  const rewritten = clips.filter(({ id }) => written.some(({ args }) => args.id === id));
  // The host will write those that wait for keyframes.
  if (!production.awaitsFrames) for (const clip of rewritten) await retime(production, filmed, clip);
  return rewritten.length > 0 || done.some(({ toolName }) => toolName === "generate_video");
}

export function changeFilm(production: Production, options: DramaOptions): Partial<RunFlow> {
  let hasLooked = false;
  let hasWritten = false;
  let hasLaid = false;
  /** The model may write another table, which knows nothing of the clips. */
  let filmed: Filmed | undefined;
  /** Answers whether any were drawn. */
  async function passNewPicturesOn(): Promise<boolean> {
    const fresh = newPictures(production);
    const redrawn = takeRedrawn(production);
    if (redrawn.length > 0) await passRedrawnOn(redrawn, outdatedNote(production, redrawn));
    if (!production.awaitsFrames) await tellUnused(production, fresh);
    return fresh.length > 0;
  }
  async function passHandDrawnOn() {
    const redrawn = await takeRedrawnByHand(production);
    if (redrawn.length === 0) return;
    const looks = redrawn.map(
      ({ fresh }) => `「${fresh.title}」现在是：${fresh.drawn?.prompt || "用户自己的照片"}`,
    );
    const frames = framesBehind(
      production,
      redrawn.map(({ fresh }) => fresh.node_id),
    );
    const told = frames && `${frames}用户没有要求时不要重画它们，在回复里告诉用户。`;
    await passRedrawnOn(redrawn, ["用户自己重画了图片。", ...looks, told].filter(Boolean).join("\n"));
  }
  async function passRedrawnOn(redrawn: Redrawn[], more: string) {
    await passPicturesOn(
      production.run,
      new Map(redrawn.map(({ old, fresh }) => [old.node_id, fresh.node_id])),
      (prompt, pictures) =>
        redrawn.reduce((text, { old, fresh }) => retellLook(text, pictures, old, fresh), prompt),
      more,
    );
    await noteLooks(production);
  }
  return {
    async begin() {
      await beforeMessage(production, async () => {
        const products = await placeProductPhotos(production, options.saveMedia);
        if (products.length > 0) await passRedrawnOn(products, outdatedNote(production, products));
        await forgetLostPictures(production);
        if (!production.run.input.resume) await tellParts(production);
      });
      return undefined;
    },
    async beforeStep() {
      const lookAtFilm = async () => {
        if (await takeLandedPictures(production)) await passNewPicturesOn();
        const left = production.guard.state.storyboardTableSnapshot;
        await syncStoryboard(production);
        if (hasLooked) return undefined;
        hasLooked = true;
        filmed = await readFilmed(production);
        production.film = filmed?.film;
        await passHandDrawnOn();
        return takeEditsOver(production, filmed, left);
      };
      return hasLooked ? lookAtFilm() : beforeMessage(production, lookAtFilm);
    },
    async afterBatch(entries: BatchEntry[]) {
      keepAuditedTable(production.run, entries);
      noteDeclined(production, entries);
      const isRewritten = await hasRewrittenClip(production, filmed, entries);
      if (isRewritten && (await clipsOf(production, filmed)).length >= production.clipsDue) {
        await noteFilmed(production, filmed?.film);
        filmed = await readFilmed(production);
        production.clipsDue = 0;
      }
      const isDrawn = (await passNewPicturesOn()) && production.awaitsFrames;
      const isNew = await tookStoryboard(production, entries);
      hasWritten ||= isNew;
      const before = isNew ? production.tableBefore : filmed;
      const returned = isNew ? returnedFrames(production, before) : "";
      if (returned) addNote(production.run, returned);
      const end =
        isNew || isDrawn ? await passStoryboardOn(production, filmed, { before, isWanted: true }) : undefined;
      if (end?.stopReason !== "reply") return end;
      hasLaid = true;
      addNote(
        production.run,
        "各段已照新分镜重写，不用再改。消息里还有没做的，现在接着做；都做完了就直接回复。",
      );
      return undefined;
    },
    async closes(words) {
      const { closing } = production;
      return hasLaid && closing
        ? { end: { stopReason: "reply", reply: `${words}\n\n${await closing()}` } }
        : undefined;
    },
    isBehind: () => hasWritten && production.clipsDue > 0,
    // A new storyboard alone changes no film.
    stage: () =>
      hasWritten && production.awaitsFrames ? { nextStep: missingFrames(production) } : undefined,
  };
}
