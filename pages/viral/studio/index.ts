/*
 * Assembles the studio tab around one desk, which holds the segment being edited and is shared by
 * the helpers for materials, writing, orders, jobs and submission. The markup is drawn from the
 * desk's state. Input comes back through the tables of fields and actions; an edited field changes
 * the segment, and the desk then stores the draft and draws again. A timer keeps asking for the
 * results of work that was ordered earlier.
 */
import type { TemplateShot } from "../../../common/records/viral";
import { confirmRemoval } from "../../shell/dialog-parts";
import type { Tab, Workshop } from "../workshop";
import { createDesk } from "./desk";
import { createDailyScheduleFromStudio, openPublishWithJob } from "./hand-offs";
import { createJobs } from "./jobs";
import { createMaterials } from "./materials";
import { createOrders } from "./orders";
import {
  adaptedOf,
  buildCopyTextFromShots,
  productOf,
  type SegmentData,
  SHARED_FIELDS,
  type Stage,
  writeShot,
} from "./segment";
import { createShelves } from "./shelves";
import { write } from "./stored";
import { createSubmission } from "./submit";
import { createTemplateTaker } from "./templates";
import { changeVideoModel, refreshDraft, updateShotTiming } from "./timing";
import { studioMarkup } from "./views";
import { createWriting } from "./writing";

const POLL_MS = 6000;

/** Fields that are stored as they are typed or chosen. */
const PLAIN_FIELDS: (keyof SegmentData)[] = [
  ...([
    "productName",
    "sellingPoints",
    "forbiddenClaims",
    "extraDirection",
    "marketMode",
    "adaptModelId",
  ] as const),
  ...(["imageModelId", "imageRatio", "imageQuality", "videoTier", "videoRatio"] as const),
  ...(["audioVoiceId", "audioVoiceDesc", "audioPitch"] as const),
];

/** A template is shot anew with the user's product, one segment at a time. */
export function createStudioTab(workshop: Workshop) {
  const { shell, toast, warn, focus } = workshop;
  const desk = createDesk(workshop);
  const { state } = desk;
  // The order follows what each helper needs: orders and materials take the shelves, and
  // submission takes the jobs.
  const shelves = createShelves(workshop, desk);
  const jobs = createJobs(workshop, desk);
  const orders = createOrders(workshop, desk, shelves);
  const materials = createMaterials(workshop, desk, shelves);
  const writing = createWriting(workshop, desk);
  const submission = createSubmission(workshop, desk, jobs);

  // Wraps a change to the edited segment in what has to follow it. The draft is refreshed first,
  // so that the check of the quote sees the final data, and desk.changed comes last to store and
  // draw the whole.
  const editing =
    (change: (data: SegmentData, value: string, at: number) => unknown) =>
    (value: string, at = 0) => {
      // Looked up at each call, because showing another segment puts a new object into the state;
      // one held from before would take edits that nobody sees.
      const { data } = state.current;
      change(data, value, at);
      // Typing into the video prompt sets promptEdited, and from then on other edits no longer
      // refresh the draft here.
      if (data.stage === "generate" && !data.promptEdited) refreshDraft(data);
      if (!submission.isQuoted()) state.quote = null;
      desk.changed();
    };
  // For edits to the script's words: they are marked as written for the product as it stands now.
  const written = (change: (data: SegmentData, value: string, at: number) => unknown) =>
    editing((data, value, at) => {
      data.writtenFor = productOf(data);
      change(data, value, at);
    });
  const shotField = (name: keyof TemplateShot) =>
    written((data, value, at) => {
      writeShot(data.shots[at], name, value);
      data.shotsChanged = true;
    });

  function showStage(stage: string) {
    if (desk.isBusy("batch")) return;
    state.current.data.stage = stage as Stage;
    if (stage === "generate") refreshDraft(state.current.data);
    desk.changed();
    focus("viralStageTitle", "viralStages");
  }

  function startNextStudioSegment() {
    if (desk.isBusy()) return warn("请在当前操作完成后开始下一段。");
    // Without a source the index is NaN, which equals nothing even after adding 1, so no neighbour
    // is found and a fresh segment begins. From index 0 the search is for index 1.
    const index = state.current.data.sourceSegment?.index ?? Number.NaN;
    const next = desk.group().find(({ data }) => data.sourceSegment?.index === index + 1);
    if (next) desk.restoreSegment(next.id, { stage: "generate" });
    else if (desk.putAside()) {
      // Reached only when the present draft has been stored or held nothing to keep. If storage
      // was full, putAside has already warned and the draft stays in place.
      desk.resetStudioSegment();
      toast("已开始下一段，商品、主播、背景与音色继续沿用。");
    }
    focus("viralStageTitle", "viralStages");
  }

  function removeSegment(id: string) {
    // Late results are delivered to a segment by its id, so it has to exist until they have
    // arrived.
    if (orders.isAwaitedBy(id)) return warn("这一段还有素材在生成，请稍后再删除。");
    confirmRemoval(shell, {
      title: "删除视频段",
      text: "<p>这一段的脚本、提示词、首帧和配音会从合成台移除，无法恢复。已提交的视频不受影响。</p>",
      action: "删除",
      run() {
        // The answer is false when the shorter list could not be written; the old list then stays
        // in force and the dialog is told.
        const isRemoved = desk.saveSegments(state.saved.filter((one) => one.id !== id));
        desk.changed();
        return isRemoved;
      },
    });
  }

  const tab: Tab = {
    markup: () =>
      studioMarkup({
        desk,
        shelves,
        data: state.current.data,
        jobs: jobs.list(),
        isQuoted: submission.isQuoted(),
      }),
    opened: shelves.stock,
    dropped: materials.dropPhotos,
    // An edit by itself only stores the draft. For a segment with a source, this save is what
    // carries a changed shared field to the others of its group.
    committed(field) {
      if (state.current.data.sourceSegment && SHARED_FIELDS.some((shared) => shared === field))
        desk.saveCurrentSegment();
    },
    fields: {
      ...Object.fromEntries(
        PLAIN_FIELDS.map((name) => [name, editing((data, value) => Object.assign(data, { [name]: value }))]),
      ),
      language: editing((data, language) => {
        data.language = language;
        write("language", language);
      }),
      audioModelId: editing((data, modelId) => {
        data.audioModelId = modelId;
        shelves.stock();
      }),
      videoModelId: editing(changeVideoModel),
      videoMode: editing((data, mode) => (data.videoMode = Number(mode))),
      videoSeconds: editing((data, seconds) => updateShotTiming(data, seconds)),
      keyframePrompt: written((data, keyframePrompt) => Object.assign(data, { keyframePrompt })),
      audioScript: written((data, audioScript) => Object.assign(data, { audioScript })),
      videoPrompt: written((data, videoPrompt) => Object.assign(data, { videoPrompt, promptEdited: true })),
      useRefVideo: editing((data, on) => (data.useRefVideo = !!on)),
      keyframe: editing((data, on, at) => (data.generatedImages[at].checked = !!on)),
      shotVisual: shotField("visual"),
      shotCamera: shotField("camera"),
      shotSpoken: shotField("spoken"),
      shotSeconds: editing((data, value, at) => {
        // Zero, negative numbers and text that is no number leave the shot alone. The wrapper
        // still draws again, from the length that was kept.
        if (!(Number(value) > 0)) return;
        data.shots[at].durationSec = Number(value);
        // A shot that is alone is the whole film.
        updateShotTiming(data, data.shots.length === 1 ? value : data.videoSeconds, at);
      }),
    },
    actions: {
      stage: showStage,
      // Passes on the id alone, since the second parameter of restoreSegment is an object of
      // options.
      segment: (id) => desk.restoreSegment(id),
      removeSegment,
      next: startNextStudioSegment,
      photos: materials.pickPhotos,
      // The place arrives as text; compared without Number it would equal no index, and no photo
      // would go.
      removePhoto: (at) =>
        materials.setMaterials({
          productImages: state.current.data.productImages.filter((_, place) => place !== Number(at)),
        }),
      // Anything but "character" counts as "hands-only", so no other value gets into the segment
      // from here.
      mode: (mode) => materials.setMaterials({ presenterMode: mode === "character" ? mode : "hands-only" }),
      presenter: materials.choosePresenter,
      scene: () => materials.pickFixedMedia("image"),
      voice: () => materials.pickFixedMedia("audio"),
      // The value names the material to be emptied.
      clear: (field) => materials.setMaterials({ [field]: null }),
      clone: materials.cloneVoice,
      // An id that is not among the segment's takes is ignored, and the voice reference stays as
      // it was.
      useTake(id) {
        const take = state.current.data.generatedAudios.find((one) => one.id === id);
        if (take) materials.setMaterials({ voiceReference: { src: take.src, name: take.name } });
      },
      syncLines: editing((data) => (data.audioScript = buildCopyTextFromShots(data.shots))),
      keyframe: orders.generateStudioKeyframe,
      take: orders.generateStudioAudio,
      adapt: writing.runAiAdapt,
      compile: writing.compileCurrentShotsToH3Prompt,
      optimize: writing.optimizeStudioVideoPrompt,
      batch: writing.optimizeSourceSegments,
      // The focus moves only once the check has settled, and not at all if it rejects.
      quote: () => submission.step1QuoteChecklist().then(() => focus("viralConfirm")),
      confirm: () => submission.step2ConfirmSubmitVideo().then(() => focus("viralStudioJobs")),
      daily: () => createDailyScheduleFromStudio(workshop, desk),
      publish(id) {
        const job = jobs.list().find((one) => one.id === id);
        // The film may belong to a segment other than the one on screen, so its words are looked
        // up there; the edited one steps in only if that segment is not found. Words stored with
        // the job itself take precedence over both.
        const { data } = desk.segmentOf(job?.segmentId) ?? state.current;
        return job && openPublishWithJob(workshop, job, job.publishCopy ?? adaptedOf(data)?.publishCopy);
      },
    },
  };

  // Both lookups start without waiting for each other. A failed collection of takes is passed over
  // in silence, as the next round asks again.
  function poll(atStart = false) {
    void jobs.pollPendingVideoJobs({ atStart });
    orders.collectTakes().catch(() => undefined);
  }
  setInterval(() => poll(), POLL_MS);
  // Once the whole page stands, which these may draw.
  queueMicrotask(() => {
    // The only round that passes atStart as true; those of the timer leave it false.
    poll(true);
    void orders.resumePictures();
  });

  return { ...tab, ...createTemplateTaker(workshop, desk) };
}
