/*
 * Turns successful tool calls into changes of the guard's state, so that later checks know what
 * was read, audited, written and drawn. Control enters at recordToolSuccess, which unwraps the
 * result, picks a recorder by tool name from one of two tables and hands it the guard with a
 * Success. Staged runs and re-created reference videos use different tables, though some recorders
 * serve both. The recorders change the shared GuardState in place and return nothing. Order
 * matters between calls: a new shot table or film picture voids earlier video audits, so audits
 * count only if they come after.
 */
import type { Behind, Drawn } from "../../../common/planning/own-photos";
import { asText, at, type Fields, fieldsOf, listOf, recordsOf, trimmedText } from "../../../common/values";
import { extractCharacterTopAttireSignature } from "../appearance";
import { clipsOf } from "../clips/audit";
import { readyPrompt } from "../clips/normalize";
import { plannedSpan } from "../clips/picture-checks";
import {
  analyzeXijuImageCall,
  clipNumberOf,
  type DramaImageRecord,
  extractClipNumFromTitle,
  findMatchingImageSlotIndex,
  type ImageCategory,
  normaliseRefIds,
  ofCategory,
  slotNumberOf,
  summarizeImageAnchor,
} from "../pictures";
import {
  clipShowsProduct,
  extractNormalizedDialogueRows,
  extractStoryboardDialoguesFromTable,
  type GivenTable,
  isRefRecTableDialogueText,
  isStoryboardTable,
  STORYBOARD_TITLE,
  tableOf,
} from "../storyboard/table";
import { cellsOf, hashPromptText, positive } from "../text";
import { isBesideFilm, isOtherShape } from "./beside";
import { stageMarkersOf } from "./skills";
import {
  clipOptionsOf,
  type Guard,
  type GuardState,
  rememberArtifact,
  rememberAuditedDialogue,
  voidVideoAudits,
} from "./state";

/** What each successful call adds to the guard's memory. */
interface Success {
  args: Fields;
  result: Fields;
  data: Fields;
  nodeId: string;
}
type Recorder = (guard: Guard, success: Success) => void;

export function rememberLines(state: GuardState, table: GivenTable) {
  // A table in which no dialogue is found leaves the earlier lines standing instead of emptying
  // them.
  const lines = extractStoryboardDialoguesFromTable(table);
  if (lines.length > 0) state.storyboardDialogues = lines;
}

/** The breakdown of a source may be silent, and is followed like a storyboard. */
export const tellsShots = ({ isRefRec }: Guard, table: GivenTable) =>
  isStoryboardTable(table) || (isRefRec && cellsOf(table.columns).some((name) => name.includes("镜")));

const rememberAudio: Recorder = ({ state }, { result, nodeId }) => {
  // A call that lists no audio_node_ids counts as one audio, by its own node id.
  for (const id of normaliseRefIds(result.audio_node_ids ?? nodeId)) state.audioNodeIds.add(id);
};

const auditedDialogue: Recorder = ({ state }, { args, data }) => {
  // An audit of this narrower scope leaves both flags and the snapshots as they were.
  if (data.scope === "dialogue") return;
  // A failed audit takes back an earlier pass, but the snapshots that passed before stay.
  state.auditedDialogue = data.passed === true;
  if (!state.auditedDialogue) return;
  const snapshot = extractNormalizedDialogueRows(args.rows, args.columns);
  if (snapshot.totalRows > 0) rememberAuditedDialogue(state, snapshot);
  // True only while no snapshot is held: a pass without rows, after one that had rows, leaves it
  // false.
  state.auditedDialogueAny = state.auditedDialogueSnapshots.length === 0;
};

const auditedClips: Recorder = (guard, { args, data }) => {
  const { state } = guard;
  const failed = recordsOf(data.issues).map(({ clip_index }) => clip_index);
  // A failure that names no clip cannot be pinned to one, so nothing is recorded. If it names
  // some, the others still count: of three clips with one issue at clip_index 2, clips 1 and 3 are
  // remembered.
  if (data.passed !== true && failed.length === 0) return;
  const clips = clipsOf(args);
  for (const [index, clip] of clips.entries()) {
    const given = trimmedText(clip.prompt);
    // Indexes in the issues count from 1, the loop's from 0.
    if (!given || failed.includes(index + 1)) continue;
    const prompt = readyPrompt(given, clipOptionsOf(guard));
    const promptHash = hashPromptText(prompt);
    // Both wordings are kept, as given and as made ready, so that a later prompt can be matched in
    // either form.
    state.auditedVideoHashes.add(hashPromptText(given)).add(promptHash);
    // What a clip says of itself comes before what the call says for all its clips.
    const own = (name: string) => trimmedText(clip[name]) || trimmedText(args[name]);
    // A clip that is audited again by itself must not take the place of the first.
    const segment_index = clipNumberOf({ ...clip, title: own("title") }) || index + 1;
    const clip_key = `segment-${segment_index}`;
    // Auditing a segment again overwrites its entry under the same key. Without seconds of its
    // own, a clip takes the rounded span planned in the storyboard, and 12 if there is none.
    state.auditedVideoClips.set(clip_key, {
      clip_key,
      segment_index,
      prompt,
      promptHash,
      title: own("title") || `Clip ${index + 1}`,
      seconds:
        positive(own("seconds")) ||
        Math.round(plannedSpan(state.storyboardTableSnapshot, segment_index)?.seconds ?? 12),
      ratio: own("ratio") || "9:16",
      reference_node_ids: normaliseRefIds(clip.reference_node_ids ?? args.reference_node_ids),
      ...(Array.isArray(clip.dialogue_lines) && { dialogue_lines: clip.dialogue_lines.map(asText) }),
      ...(own("segment_group") && { segment_group: own("segment_group") }),
      ...(trimmedText(clip.resolution) && { resolution: trimmedText(clip.resolution) }),
    });
  }
  // Set when a pass had no clip with a prompt, and so no hash to remember. Once set it holds until
  // voidVideoAudits.
  state.auditedVideoAny ||= data.passed === true && clips.every((clip) => !trimmedText(clip.prompt));
};

/** One that lies on the canvas is the film's own. */
export function takeStoryboard({ state }: Guard, table: Fields) {
  state.wroteStoryboard = true;
  rememberLines(state, table);
  rememberArtifact(state, { node_id: asText(table.id), kind: "table", title: asText(table.title) });
}

const wroteTable: Recorder = (guard, { args, nodeId }) => {
  const { state, isDuanju } = guard;
  const title = (asText(args.title) || STORYBOARD_TITLE).slice(0, 80);
  // Flag and artifact are set for a table of any kind; only one that tells shots and has rows goes
  // on to replace the snapshot.
  state.wroteStoryboard = true;
  rememberArtifact(state, { node_id: nodeId, kind: "table", title });
  // Rows that are not arrays are dropped here, so a table made only of such rows counts as empty
  // below.
  const table = tableOf({ columns: args.columns, rows: listOf(args.rows).filter(Array.isArray) });
  if (!tellsShots(guard, args) || table.rows.length === 0) return;
  if (isDuanju) rememberLines(state, table);
  state.storyboardTableSnapshot = {
    node_id: nodeId || (state.storyboardTableSnapshot?.node_id ?? ""),
    title,
    ...table,
  };
  // Remembered clips may have taken their seconds from the former snapshot, so they must go with
  // it.
  voidVideoAudits(state);
};

const stitchedGrid: Recorder = ({ state, isDuanju }, { args, nodeId: node_id }) => {
  if (!node_id) return;
  // Withdraws the user's confirmation of stage 4, even when the node turns out to be known
  // already.
  if (isDuanju) state.stageQuestions.delete(4);
  if (state.generatedImages.some((image) => image.node_id === node_id)) return;
  const title = asText(args.title) || "@图3_九宫格";
  state.generatedImages.push({
    node_id,
    title,
    category: "keyframe",
    isPurePlotKeyframe: !/产品|入场|实测|转化|卖点/.test(title),
  });
};

/**
 * Tested on title and prompt together, while FACE is tested on the prompt alone and overrules it.
 * "手部特写，不露脸" is faceless, because the lookbehind keeps 不露脸 from counting as a face; "手部特写，她抬头" is
 * not, because of 抬头.
 */
const MACRO = /30cm|手部特写|仅露手|不露脸|无脸|俯拍微距|桌面微距|局部手部|手部微距/i;
const FACE = /正脸|(?<!不)露脸|半身|中近景|怼脸|眉眼|神情|眼神|咬肌|抬头|张口|嘴角/;

/** What a base picture shows, and its film says of it. */
export function lookOf(category: ImageCategory, drawn: Drawn) {
  const { prompt } = drawn;
  // Only a character also gets a signature of the top it wears; other categories carry just the
  // anchor.
  const visualAnchor = summarizeImageAnchor(prompt, category);
  return category === "base_character"
    ? { drawn, visualAnchor, topAttireSig: extractCharacterTopAttireSignature(prompt) }
    : { drawn, visualAnchor };
}

function describeImage(
  { generatedImages, attachmentImageIds, storyboardTableSnapshot: table }: GuardState,
  args: Fields,
): Omit<DramaImageRecord, "node_id"> {
  const { title, category, prompt, refIds, isPurePlotKeyframe } = analyzeXijuImageCall(
    args,
    generatedImages,
    attachmentImageIds,
  );
  if (category === "keyframe") {
    // References to known characters are listed apart in charRefIds, but stay in refIds too.
    const people = ofCategory(generatedImages, "base_character").map(({ node_id }) => node_id);
    const isFaceless = MACRO.test(`${title} ${prompt}`) && !FACE.test(prompt);
    return {
      title,
      category,
      isPurePlotKeyframe,
      refIds,
      charRefIds: refIds.filter((id) => people.includes(id)),
      behind: {},
      ...(isFaceless && { isFacelessMacro: true }),
      isOfProduct: clipShowsProduct(table, extractClipNumFromTitle(title)),
    };
  }
  // The address is not known here; madeImages fills src for each file once it has the result.
  return { title, category, ...lookOf(category, { prompt, src: "" }) };
}

/** One that is drawn from the old pictures alone is as old as before. Given another, too, it would else never be new. */
function stillBehind({ behind = {}, refIds: before = [] }: DramaImageRecord, refIds: string[] = []): Behind {
  // With earlier references a and b and behind {a: a}, a redraw from a alone keeps the entry. A
  // redraw from a and c returns an empty object, since c is new. Entries whose two ids differ are
  // dropped either way.
  const isAsBefore = refIds.every((id) => before.includes(id));
  return Object.fromEntries(
    Object.entries(behind).filter(([id, shown]) => isAsBefore && id === shown && refIds.includes(id)),
  );
}

const madeImages: Recorder = (guard, { args, result, data, nodeId }) => {
  const { state, isDuanju, isShitidian, isBaokuan } = guard;
  const images = state.generatedImages;
  // Node ids can stand in three places of a result, and one call may have made several pictures.
  const ids = normaliseRefIds([nodeId, ...listOf(data.node_ids), ...listOf(result.node_ids)]);
  // A picture beside the film is filed as "other" and leaves audits, the stage 4 confirmation and
  // the film's ratio untouched.
  const isBeside = isBesideFilm(guard, args);
  const described: Omit<DramaImageRecord, "node_id"> = isBeside
    ? { title: trimmedText(args.title) || "AI 图片", category: "other" }
    : describeImage(state, args);
  if (!isBeside) {
    // The user has not seen this one yet.
    if (isDuanju || isShitidian || isBaokuan) state.stageQuestions.delete(4);
    voidVideoAudits(state);
    state.customRatio ||= isOtherShape(args.ratio);
  }
  for (const [index, node_id] of ids.entries()) {
    // Each picture takes the url of its own file entry; without one, the url of the whole result
    // serves.
    const { url } = recordsOf(data.files).find((file) => file.node_id === node_id) ?? data;
    // The later keys overrule the spread ones. Two pictures of a call titled "A" become "A#1" and
    // "A#2", so that the second does not take the slot of the first.
    const record = {
      ...described,
      ...(described.drawn && { drawn: { ...described.drawn, src: asText(url) } }),
      node_id,
      title: ids.length > 1 ? `${described.title}#${index + 1}` : described.title,
    };
    const place = findMatchingImageSlotIndex(images, record.title);
    // A picture beside the film may replace only another of its kind. If its title matches a film
    // picture's slot, it is appended instead, unless its node is already known.
    if (place >= 0 && (!isBeside || images[place].category === "other")) {
      // Must run before the slot is overwritten, because it reads the references of the old
      // record.
      if (record.behind) record.behind = stillBehind(images[place], record.refIds);
      images[place] = record;
    } else if (!images.some((image) => image.node_id === node_id)) images.push(record);
  }
  // Sorted only when each title has a slot number; a single one without leaves the order of
  // arrival.
  if (isShitidian && images.every(({ title }) => slotNumberOf(title) > 0))
    images.sort((one, other) => slotNumberOf(one.title) - slotNumberOf(other.title));
};

const STAGED = new Map<string, Recorder>([
  [
    "read_skill_file",
    ({ state, refusedPictures }, { args, data }) => {
      // Pictures refused earlier may be tried again once a document has been read.
      refusedPictures.clear();
      for (const marker of stageMarkersOf(asText(data.path ?? args.path), asText(data.section)))
        state.readStages.add(marker);
    },
  ],
  ["audit_dialogue", auditedDialogue],
  ["audit_video_prompt", auditedClips],
  ["canvas_write_table", wroteTable],
  [
    "canvas_write_node",
    ({ state }, { args, nodeId }) =>
      rememberArtifact(state, { node_id: nodeId, kind: "node", title: asText(args.title) || "画布文本卡片" }),
  ],
  ["generate_audio", rememberAudio],
  ["video_extract_voices", rememberAudio],
  ["stitch_image_grid", stitchedGrid],
  ["generate_image", madeImages],
]);

/**
 * Handles the film tools of a re-creation. Durations are kept by node id, and
 * validateRefRecVideoArgs later uses the same ids to tell films from pictures among a clip's
 * references.
 */
const editedFilm: Recorder = (guard, success) => {
  const { args, data, nodeId } = success;
  const films = guard.state.refRecVideoNodes;
  const action = trimmedText(args.action);
  if (action === "extract_audio") rememberAudio(guard, success);
  else if (action === "slice") {
    // Ids and clips are paired by position: the second id takes the durationSec of the second
    // clip.
    for (const [index, id] of normaliseRefIds(data.node_ids ?? nodeId).entries())
      films.set(id, positive(at(data, "clips", index, "durationSec")));
  } else if (nodeId && positive(data.durationSec)) films.set(nodeId, positive(data.durationSec));
};

const RECREATING = new Map<string, Recorder>([
  [
    "canvas_write_table",
    (guard, success) => {
      wroteTable(guard, success);
      // Once a table had dialogue this stays true, even if a later one has none.
      guard.state.refRecHadTableDialogue ||= isRefRecTableDialogueText(success.args.rows);
    },
  ],
  ["generate_audio", rememberAudio],
  ["video_extract_voices", rememberAudio],
  [
    "canvas_get_node",
    ({ state }, { data }) => {
      if (data.type === "video") state.refRecVideoNodes.set(asText(data.id), positive(data.durationSec));
      if (data.type === "audio") state.audioNodeIds.add(asText(data.id));
    },
  ],
]);

/**
 * Failed or empty results, and runs with neither a staged skill nor a re-creation, change nothing.
 * Tools without a recorder are passed over.
 */
export function recordToolSuccess(guard: Guard, tool: string, args: Fields, given: unknown) {
  const result = fieldsOf(given);
  if (!given || result.ok === false || !(guard.active || guard.isRefRec)) return;
  // The table comes first; editedFilm serves only film tools that have no entry there.
  const record = guard.isRefRec
    ? (RECREATING.get(tool) ?? (guard.editsFilms(tool) ? editedFilm : undefined))
    : STAGED.get(tool);
  record?.(guard, { args, result, data: fieldsOf(result.data), nodeId: asText(result.node_id) });
}
