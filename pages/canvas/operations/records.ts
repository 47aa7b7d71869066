/*
 * Turns canvas nodes into plain records for tools to read, and works out what a video card would
 * send if some of its settings were different. nodeSummary builds a short line first and adds
 * layout, counts and type-specific details only on request; nodeRecord starts from that same short
 * line, lays the readable fields over it and then adjusts the result by type. Both detailed forms
 * end in withoutGaps, so a value that does not apply is simply absent. videoInput puts the wanted
 * settings on a copy of the node, then derives the request, its wording for the user and the late
 * tasks from that one copy.
 */
import { canvasVideoModelId } from "../../../common/models/catalogue-rules";
import { goesAlong, manualReferences } from "../../../common/models/references";
import { normalizeVideoGatewayResolution } from "../../../common/models/resolution";
import { unsentReason } from "../../../common/models/unused-inputs";
import { audioSourceOf } from "../../../common/planning/long/records";
import { replaceMarkers } from "../../../common/prompts/prompt-tokens";
import { isRunning } from "../../../common/records/node-status";
import { type LateFilm, withPictureCount } from "../../../common/records/node-view";
import { asText, type Fields } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { clonePlain } from "../core/clone";
import { fieldsWhere } from "../core/fields";
import type { CanvasNode } from "../core/types";
import { AGENT_RUN } from "../generation/landing";
import { videoRequestOf, wasOrdered } from "../generation/video-request";
import { AGENT_CAMERA } from "../image-tools/panorama/camera";
import { copyId } from "../planners/long/frames";
import { isLongFilm, isLongGroup } from "../planners/long/group";
import { oldBeginning } from "../planners/long/look";
import { voiceOn } from "../planners/long/run/narration";
import { isWorkbench } from "../planners/workbench/records";
import { feedingOf, namePictures, numberPictures } from "./references";
import { nodeFieldsOf } from "./words";

/** How tools read nodes: a line or a short summary in a list, one whole record. */

const MEDIA = new Set(["panorama", "image", "video", "audio"]);

/**
 * Null and undefined become an empty string, so a summary's prompt is a string even where the node
 * has none. The length counts UTF-16 units, not whole characters.
 */
const cut = (value: unknown, length: number) => String(value ?? "").slice(0, length);
const short = (list: unknown) => (Array.isArray(list) ? list.slice(0, 8) : []);
const rows = (node: CanvasNode): unknown[] => (Array.isArray(node.rows) ? node.rows : []);

/** What only some kinds have to say; an absent value is left out. */
const OWN: Record<string, (node: CanvasNode, canvas: Canvas) => Record<string, unknown>> = {
  text: (node) => ({ text: cut(node.text, 240) }),
  link: (node) => ({
    url: cut(node.url, 240),
    platform: node.platform || undefined,
    resolvedMediaUrl: node.resolvedMediaUrl || undefined,
  }),
  // Gives the count even when it is 0, which the short line leaves out; being spread later, it
  // also replaces the number from there.
  subject: (node, canvas) => ({ memberCount: canvas.ensureSubjectNode(node).members.length }),
  // A panorama that nobody has turned yet reports the defaults, AGENT_CAMERA and 90, instead of
  // leaving them out.
  panorama: (node) => ({
    camera: node.camera ?? AGENT_CAMERA,
    panorama: true,
    fov: Math.round(node.panoramaCamera?.fov ?? 90),
  }),
  // rowCount is the full number, while the sample is small: a table of 20 rows with 10 cells each
  // gives 20 and three rows of eight cells. A row that is no array is shown as a single cell.
  table: (node) => ({
    columns: short(node.columns),
    rowCount: rows(node).length,
    rows: rows(node)
      .slice(0, 3)
      .map((row) => (Array.isArray(row) ? short(row) : [row]).map((cell) => cut(cell, 40))),
  }),
};

/**
 * Only undefined is taken out; null, 0, false and empty strings stay. That is why callers write
 * `|| undefined` for what should vanish when empty, and `?? null` for credits, which should be
 * seen as unset.
 */
const withoutGaps = (record: Record<string, unknown>) =>
  clonePlain(Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)));

/** For the agent: from the cards alone it cannot tell how a change reaches their film. */
const LONG_FILM = [
  "这个编组是一部长片，成片在编组外。改人物或场景：用 generate_image 重画「定妆参考」或「场景空镜」，标题照旧，提示词照原文只改要改的字；人还是同一个（只换衣服、发型这些），就把「定妆参考」自己也写进 reference_node_ids，脸才不变，提示词里不要提到它：那里的字会进每一段。新图换在原卡上，各段介绍这个人或场景的那句跟着改；画面里另外写到旧样子的字，各段用 canvas_update_node 改，起点帧重画时改。然后照「第 N 段起点帧」现在的提示词和上游图同样重画它们。没有这些卡的，和动作、结局一样改：用 canvas_update_node 只改那几段提示词里的字。哪一段开头第一眼的画面也变了（例如换了地点、时间或开头的动作），就把它已经画好的「第 N 段起点帧」也用 generate_image 重画，标题和上游图照旧，提示词照原文只改要改的字，不然成片还从旧画面开始；只改了后面的，或那张卡上没有提示词，就不用重画。",
  "改过的段要用 submit_video_node 重做，时长和画幅也在那里改；全部做好后，或者用户要成片时，用 video_stitch_clips 拼：只写这个编组的 group_id，声音、配乐和转场就都照这部长片的，成片在原来的卡上。换顺序、去掉一段或换配乐：用 video_stitch_clips 另拼一部。不要配乐，或者有旁白的换配乐：请用户点编组上的「BGM」，再拼一次。",
];
/**
 * For a film whose segments speak for themselves. Whether a new recording has replaced the voice
 * card shows in the node_id that comes back, and the next step depends on it.
 */
const OWN_VOICES =
  "台词写在各段的提示词里。换声音：用 generate_audio 录一段新音色，标题照旧写他那张「角色音色」卡的，另起标题则两段都留着。返回的 node_id 就是那张卡，他说话的各段重做后就是新声音；不是，先用 canvas_update_node 把新音色换进这几段。";
const ONE_VOICE =
  "台词由「旁白」音频卡统一念，各段不用重做。改词：用 canvas_update_node 改那张卡的提示词，再用 generate_audio 重念，title、prompt、voiceId、voiceDesc 和 speed 都照抄卡上现在的，model 写它的 modelId。换声音或念法：也用 generate_audio，title 和 prompt 照抄，想要的声音和语气写进 voiceDesc。念好后再拼一次。用户删过段的，念之前先拼：不花费积分，会说现在该念什么。换顺序或去掉一段时，把这张卡写进 audio_node_id，每句还在它的画面上。成片里默认听不到各段自己的声音。要谁自己开口说：从这张卡里删掉那几句再重念，把它们写进那几段的提示词再重做；从此每次拼，除了 group_id 还写 audio_node_id（这张卡）和 keep_clip_audio: true，旁白和他们才都听得到。";
/** Whoever is asked for a line would write it into a segment, where the film's button drowns it. */
const ORIGINAL_SOUND =
  "成片放的是沿用的原声，听不到各段自己的声音；表里的台词在 canvas_get_node 里是各段的 tableLine。要谁自己开口说：把台词写进那几段的提示词再重做，再由你拼：除了 group_id 还写 keep_clip_audio: true，拼出的是一张新卡，只有各段自己的声音。用户在编组上点「并发生成」或「缝合」，放的仍是原声。";
/**
 * The keys are the answers of audioSourceOf: noteOf indexes with them directly and has no
 * fallback, so a further kind of sound needs an entry here.
 */
const SOUNDS = { segments: OWN_VOICES, narration: ONE_VOICE, original: ORIGINAL_SOUND };

const WORKBENCH =
  "这个编组是视频复刻工作台。改台词：用 canvas_update_node 改「段 N 台词」的正文。改动作或画面：用 canvas_update_node 只改「段 N 出片」提示词里的字。换人物、商品或场景：用 generate_image 画好新图，再用 canvas_subject_op 拿掉对应主体卡里的旧图、放进新图。然后请用户重做变了的段：出过片的，在段上点「重跑本段」，先合成关键帧，满意后再点一次；还没有出过片的，照编组顶栏的按钮做。最后点「缝合」。换顺序、去掉一段或换配乐：用 video_stitch_clips 另拼一部。";

const REDRAWN =
  "重新生成图片用 generate_image，标题照旧，提示词和上游图照那张卡上现在的；重新生成分段用 submit_video_node。";

/**
 * Answers an object to be spread, so an empty one adds no note at all. The workbench is asked for
 * first; a long group without a sourceId gets no note.
 */
function noteOf(node: CanvasNode) {
  if (isWorkbench(node)) return { note: WORKBENCH };
  if (!isLongGroup(node) || !node.longform.sourceId) return {};
  const sound = SOUNDS[audioSourceOf(node.longform)];
  // join puts its argument between the elements. LONG_FILM has two, so the text reads: how to
  // change segments, how this film gets its sound, how to stitch. A third element would repeat the
  // sound part.
  return { note: isLongFilm(node) ? LONG_FILM.join(sound) : sound };
}

/** The task that was given up on a card, and may still bring its film. */
const lateTaskOf = ({ status, remoteTaskId, lateTaskId }: CanvasNode) =>
  (status === "error" ? remoteTaskId : lateTaskId) || undefined;

/** Who only reads of an error lays another card for a film that is paid for; its words tell whether it still comes. */
const endOf = (node: CanvasNode) =>
  node.status === "error" && lateTaskOf(node) ? { error: cut(node.error, 200) } : {};

/** What has been written is there, without a run or a medium. */
const isWritten = (node: CanvasNode) => rows(node).length > 0 || (node.type === "text" && !!node.text);

/** What was pasted from another project has left its source there. */
const originOf = (canvas: Canvas, node: CanvasNode) => canvas.nodeById(node.derivedFrom)?.id;

/**
 * With `detail` false the bare line comes back without passing through withoutGaps; nodeRecord
 * relies on this to lay its own fields over it.
 */
export function nodeSummary(canvas: Canvas, node: CanvasNode, detail = true): Fields {
  const { id, type } = node;
  const title = canvas.isGroup(node) ? (node.label ?? "") : node.title;
  // Counts the members as they lie on the node, without calling ensureSubjectNode. Anything but a
  // subject counts 0, which keeps memberCount out of the line.
  const { length: pictures = 0 } = node.type === "subject" ? (node.members ?? []) : [];
  // Spreading false or an empty object adds no key, so the optional parts are missing rather than
  // undefined. A text with words or a node with rows is ready whatever effectiveStatus would say.
  const line = {
    id,
    type,
    title,
    status: isWritten(node) ? "ready" : canvas.effectiveStatus(node),
    ...(node.hidden && { hidden: true }),
    ...(pictures > 0 && { memberCount: pictures }),
    ...noteOf(node),
    ...endOf(node),
  };
  if (!detail) return line;
  // The prompt is numbered before it is cut, so that the 400 characters are counted on what the
  // agent reads. upstreamCount counts edges alone: a photo that only lies on the card is not in
  // it.
  return withoutGaps({
    ...line,
    prompt: cut(numberPictures(canvas, node), 400),
    x: Math.round(node.x),
    y: Math.round(node.y),
    width: Math.round(node.width),
    height: Math.round(node.height),
    credits: node.credits ?? null,
    ...(canvas.isGroup(node) && {
      collapsed: !!node.collapsed,
      childCount: canvas.groupChildren(id).length,
      background: node.groupColor || "default",
    }),
    parentId: node.parentId || undefined,
    upstreamCount: canvas.state.edges.filter((edge) => String(edge.to) === id).length,
    hasSrc: MEDIA.has(type) ? !!node.src : undefined,
    ...OWN[type]?.(node, canvas),
    durationSec: (MEDIA.has(type) && type !== "panorama" && node.durationSec) || undefined,
    derivedFrom: originOf(canvas, node),
    derivedKind: node.derivedKind || undefined,
  });
}

/**
 * Later keys win here, so the order matters: short line, readable fields, the values computed for
 * agents, and last what depends on the type, which may also delete keys.
 */
export function nodeRecord(canvas: Canvas, node: CanvasNode, withPhotos = false): Fields {
  const upstream = feedingOf(canvas, node).flatMap(({ id, type, photo }) =>
    withPhotos || photo === undefined ? { id, type, photo } : [],
  );
  const beginning = oldBeginning(canvas, node);
  // derivedFrom and prompt have to follow the readable fields, or the raw values would win: an
  // origin that is not on this canvas, and markers instead of numbers.
  const record: Record<string, unknown> = {
    ...nodeSummary(canvas, node, false),
    ...Object.fromEntries(fieldsWhere(canvas, ({ isRead }) => isRead).map((name) => [name, node[name]])),
    derivedFrom: originOf(canvas, node),
    prompt: numberPictures(canvas, node),
    beginning: beginning ? beginning + REDRAWN : undefined,
    upstream,
    refVideos: manualReferences(canvas.scene, node, "video").map((one) => one.src),
  };
  // Only under the original sound do the lines of the table go unheard, so only there is the line
  // given apart; ORIGINAL_SOUND tells agents to look for it under this name.
  const film = canvas.nodeById(node.parentId);
  if (isLongGroup(film) && audioSourceOf(film.longform) === "original")
    record.tableLine = node.longform?.dialogue || undefined;
  const parts = node.joinedFrom ?? [];
  // For a video joined from v1 and the audio a1, `heard` is [a1]: the note names a1 as already
  // audible and v1 as the one to use for another voice. It replaces a note from the short line.
  const heard = parts.filter((id) => canvas.nodeById(id)?.type === "audio");
  // Laid under this one, another voice would speak at the same time.
  if (heard.length > 0)
    record.note = `音频 ${heard.join("、")} 已经在它的声音里。换配音时用配音之前的视频：${parts.filter((id) => !heard.includes(id)).join("、")}`;
  if (node.live?.outputs?.length) record.liveOutputs = node.live.outputs;
  // Whoever waits for an agent's reading would take the one before for it.
  if (node.type === "audio" && node.taskId?.startsWith(AGENT_RUN) && isRunning(node))
    for (const name of ["src", "resolvedMediaUrl", "path"]) delete record[name];
  // The voice of what it says now may be one that the model made up.
  if (node.type === "audio")
    Object.assign(record, voiceOn(node), { audioVoiceId: node.audioVoiceId || node.generatedVoiceId });
  if (node.type === "subject")
    record.members = canvas.ensureSubjectNode(node).members.map(({ name, src }) => ({ name, src }));
  if (node.type === "image") record.ratio = node.imageRatio;
  // The settings go by the names ratio and resolution under which videoInput takes them, so an
  // agent can hand back what it has read.
  if (node.type === "video") {
    record.ratio = node.videoRatio;
    record.seconds = node.videoSeconds;
    record.resolution = normalizeVideoGatewayResolution(node.videoResolution, node.videoTier);
  }
  // Has to come last, since the steps above set keys such as tableLine or ratio to undefined where
  // there is nothing to tell.
  return withoutGaps(record);
}

/**
 * The default covers only undefined; the `||` covers an empty title as well.
 */
const titleWithCount = (node: CanvasNode | undefined, title = "未命名") =>
  withPictureCount(title || "未命名", node?.members?.length);

/** What goes into a film, and its words, as its user knows them. */
function inWords(canvas: Canvas, film: CanvasNode) {
  const unused = canvas.unusedUpstream(film).map(({ id }) => id);
  // Only a video or audio without a source counts as empty. A picture that is not drawn yet is
  // still named, and so is a photo without a node, for which isSent passes an empty object.
  const isEmpty = ({ type, src }: Partial<CanvasNode>) => (type === "video" || type === "audio") && !src;
  const isSent = (id: string) => !unused.includes(id) && !isEmpty(canvas.nodeById(id) ?? {});
  const sent = film.references.filter(
    (reference) => goesAlong(reference) && !unsentReason(canvas.scene, film, reference),
  );
  // What its film has copied there goes by the name that it has on the card.
  const isCopied = (card: ReturnType<typeof feedingOf>[number]) =>
    sent.some(({ id, of }) => id === copyId(card) || (of !== undefined && card.pictures.includes(id)));
  const feeding = film.plevikShot ? [] : feedingOf(canvas, film);
  const cards = feeding.filter((card) => !isCopied(card));
  // A photo on the card can come out of both lists under the same id; the Set below names it once.
  const ids = [...cards, ...sent].map(({ id }) => id);
  const fed = canvas.referenceImagesFor(film);
  // The title of the node comes first, then the name that the reference has on the film, then that
  // among the pictures fed to it. If none is found, madeFrom says 未命名 and the prompt 失效引用.
  const titleOf = (id: string) =>
    canvas.nodeById(id)?.title || [...film.references, ...fed].find((reference) => reference.id === id)?.name;
  return {
    madeFrom: [...new Set(ids)].filter(isSent).map((id) => titleWithCount(canvas.nodeById(id), titleOf(id))),
    prompt: replaceMarkers(film.prompt ?? "", (id) => `@${titleOf(id) || "失效引用"}`),
  };
}

/** What the node's card would send, had it the settings that are named, and who is still owed that very order. */
export function videoInput(canvas: Canvas, node: CanvasNode, given: Fields) {
  const { prompt, model, ratio, resolution, video_subject_to_replace: videoSubjectToReplace } = given;
  const modelId = canvasVideoModelId(asText(model));
  const words = prompt ? namePictures(canvas, node, asText(prompt)) : undefined;
  const wishes = { ratio, resolution, prompt: words, modelId, videoSubjectToReplace };
  // A shallow copy that is never put into canvas.state: replacing its fields leaves the card
  // alone, but lists that the settings do not replace are shared with it.
  const wanted: CanvasNode = { ...node, ...nodeFieldsOf(canvas, "video", wishes, node) };
  canvas.ensureGeneration(wanted);
  // Runs over all video cards, not just this one, because the same order may be owed on another.
  const late = canvas.state.nodes.flatMap((one): LateFilm | [] => {
    const { id, type, title } = one;
    const task = type === "video" && lateTaskOf(one);
    return task ? { id, title, task, isSame: wasOrdered(one, canvas, wanted) } : [];
  });
  // owedTask is set only if this very card is owed exactly this order. When another card is owed
  // the same one, it appears in `late` with isSame, and owedTask stays undefined.
  return {
    videoInput: clonePlain(videoRequestOf(wanted, canvas)),
    inWords: inWords(canvas, wanted),
    owedTask: late.find(({ id, isSame }) => isSame && id === node.id)?.task,
    late: late.length > 0 ? late : undefined,
  };
}
