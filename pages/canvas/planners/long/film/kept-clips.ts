import { videoCapsOf } from "../../../../../common/models/catalogue-rules";
import { goesAlong, isAddedPicture } from "../../../../../common/models/references";
import { withFilmNames } from "../../../../../common/planning/long/people";
import { keptWithClip, type LongfilmPlanShot } from "../../../../../common/planning/long/records";
import { asRewritten } from "../../../../../common/planning/long/rewritten";
import { picturesInOrder } from "../../../../../common/planning/long/segment-pictures";
import { isWrittenAlike } from "../../../../../common/planning/long/structured-split";
import { replaceMarkers } from "../../../../../common/prompts/prompt-tokens";
import { saysWhoSpeaks } from "../../../../../common/prompts/speech";
import { isLaidOut, soundOf } from "../../../../../common/prompts/structured-prompt";
import { hundredths } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import { setFields } from "../../../core/set-fields";
import type { CanvasNode, Reference } from "../../../core/types";
import { isShotReady } from "../../shot-runs";
import { renamePictures } from "../copies";
import {
  type LongNode,
  longfilmAnchorNode,
  longformFrameRows,
  longformShots,
  spanOf,
  turnsIn,
  writePrompt,
} from "../group";
import { replacedGroup } from "../planning";
import { isSameIdea, type LongfilmDraft, type PlannedFilm, wordsIn } from "./draft";

type Row = ReturnType<typeof longformFrameRows>[number] & {
  /** It was made in a lower quality than is chosen now: it is made again as it was. */
  isPoorer?: boolean;
};

/** How a clip was made: its card has the settings of the plan that has kept it, or that is to make it again. */
const makingOf = ({
  src,
  durationSec,
  mediaKind,
  madeFrom,
  modelId,
  videoTier,
  longform: { made },
}: LongNode) =>
  made && (!src || made.src === src) ? made : { src, durationSec, mediaKind, madeFrom, modelId, videoTier };

/** As a model makes it of what was chosen. */
const ratioOf = (canvas: Canvas, { modelId, videoRatio, videoOrientation }: Partial<CanvasNode>) =>
  canvas.ensureGeneration({ type: "video", modelId, videoRatio, videoOrientation }).videoRatio;

/** One that was made for a narration holds its lips still. What its user has written there since is still to be filmed. */
function saysItsLine(canvas: Canvas, group: LongNode, shot: LongNode) {
  const prompt = shot.longform.written || shot.prompt || "";
  if (shot.longform.structured && saysWhoSpeaks(prompt)) return true;
  return turnsIn(canvas, group, shot).every(({ text }) => soundOf(prompt).includes(soundOf(text)));
}

/** The finished clips that a film like this one would order again. */
function clipsOf(canvas: Canvas, film: LongfilmDraft): Row[] {
  const { node, mode, source, audioSource } = film;
  const old = replacedGroup(canvas, film);
  if (!old) return [];
  const chosen = { ...node, modelId: canvas.longfilmShotModel(node, mode, source).modelId };
  const [ratio, tier] = [ratioOf(canvas, chosen), canvas.videoTierOf(chosen)];
  // Another model sets its usual quality by itself.
  const isUsual = tier === videoCapsOf(chosen.modelId)?.defaultTier;
  const isPoorer = (video: LongNode) => {
    const { modelId, videoTier = "" } = makingOf(video);
    const isChosen = modelId === chosen.modelId || !isUsual;
    // One model's 1080p is another's 1088p.
    const isLower = Number.parseInt(videoTier, 10) + 8 < Number.parseInt(tier, 10);
    return !video.imported && isChosen && isLower;
  };
  /** Whoever thinks again before it is ordered wants the same film, too, and has paid for the first quality. */
  const isDue = ({ src, longform: { made } }: LongNode) => Boolean(made?.src) && !src;
  const wired = picturesInOrder(film);
  const isWired = ({ id, of = id, src }: { id: string; of?: string; src?: string }) =>
    wired.some((one) => one.id === of || one.src === src);
  const card = longfilmAnchorNode(canvas, old);
  /** Also the lead's card has the user's picture, unless it was drawn or changed. */
  const showsGone = ({ references, longform: { usesAnchor } }: LongNode) =>
    references.some(({ id, of, src }) => id.startsWith("lf-char-") && !isWired({ id, of, src })) ||
    (usesAnchor &&
      card &&
      !card.prompt &&
      !card.imported &&
      !isWired({ ...card, of: card.longfilmAnchor?.photo?.id }));
  const isAlike = (video: LongNode) =>
    video.imported ||
    (ratioOf(canvas, video) === ratio &&
      !showsGone(video) &&
      (audioSource !== "segments" || saysItsLine(canvas, old, video)));
  let end = 0;
  return longformFrameRows(canvas, old)
    .map((row) => {
      end = hundredths(end + spanOf(row.video));
      // A deleted segment leaves the others the place that they had; only an idea's film has moved up.
      return source === "idea" ? { ...row, start: hundredths(end - spanOf(row.video)) } : row;
    })
    .filter(({ video }) => (isShotReady(video) || isDue(video)) && isAlike(video))
    .map((row) => ({ ...row, isPoorer: isPoorer(row.video) }));
}

const isRewritten = ({ written }: PlannedFilm, row: LongfilmPlanShot) =>
  written !== undefined && JSON.stringify(written[row.index]) !== JSON.stringify(wordsIn(row));

/**
 * The finished clip that each row keeps: one whose stretch is unchanged is not bought again, unless the user has written
 * something else for it.
 */
export function keptClips(canvas: Canvas, film: PlannedFilm): (Row | undefined)[] {
  const clips = clipsOf(canvas, film);
  const { longform: old = undefined } = replacedGroup(canvas, film) ?? {};
  const isNear = (a = 0, b = 0) => hundredths(Math.abs(a - b)) <= 0.05;
  /** Whoever writes one more shot, or corrects a word that is read out, has changed none of the others. */
  const isSame = ({ prompt, given = prompt, line }: LongfilmPlanShot, { longform }: LongNode) => {
    if (old && isSameIdea(old, film)) return true;
    if (film.source === "script") return soundOf(line) === soundOf(longform.dialogue);
    const planned = old?.plan?.shots.find(({ index }) => index === longform.index);
    return (
      isLaidOut(given) &&
      [planned?.given, planned?.prompt].some((one) => one !== undefined && isWrittenAlike(one, given))
    );
  };
  return film.shots.map((row) =>
    isRewritten(film, row)
      ? undefined
      : clips.find(
          ({ start, video }) =>
            isNear(start, row.start) && isNear(start + spanOf(video), row.end) && isSame(row, video),
        ),
  );
}

/** Of a finished film of the same idea; of another, when a new plan with these rows keeps some of its clips. */
export function bibleToKeep(canvas: Canvas, draft: LongfilmDraft & Partial<PlannedFilm>) {
  const { shots } = draft;
  const old = replacedGroup(canvas, draft)?.longform;
  const isKept =
    old && isSameIdea(old, draft)
      ? clipsOf(canvas, draft).length > 0
      : shots && keptClips(canvas, { ...draft, shots } as PlannedFilm).some(Boolean);
  return (isKept && old?.storyBible) || undefined;
}

/** As people read them: a picture's name stands for it. */
const withPictureNames = (text: string, { references }: LongNode) =>
  replaceMarkers(text, (id) => references.find((one) => one.id === id)?.name ?? "");

/**
 * What the director of a film like the finished one is told of its clips: at other times they would be paid again. One of
 * another length is a story of its own, and so is one with a picture that none of them shows.
 */
export function toldClips(canvas: Canvas, draft: LongfilmDraft, modelMax: number): string[] {
  const old = replacedGroup(canvas, draft);
  if (!old || !isSameIdea(old.longform, draft) || Math.round(old.longform.total ?? 0) !== draft.target)
    return [];
  const shown = longformShots(canvas, old).flatMap((shot) => canvas.videoImageReferences(shot));
  if (picturesInOrder(draft).some(({ src }) => !shown.some((one) => one.src === src))) return [];
  const clips = clipsOf(canvas, draft).filter(({ video }) => spanOf(video) <= modelMax);
  const told = clips.map(({ start, video }) => {
    const { rawPrompt = "", dialogue = "" } = video.longform;
    const span = spanOf(video);
    return `${start}–${hundredths(start + span)} 秒（seconds 写 ${span}）：${withPictureNames(rawPrompt, video)} ${dialogue}`;
  });
  return told.length > 0 ? ["片里已拍好的分段照旧，起止时间和内容都不变：", ...told] : [];
}

/**
 * What the table tells is what the film will show: a row whose clip stays has that clip's words, also when it is made again
 * before the table is opened once more.
 */
export function withKeptWords(canvas: Canvas, film: PlannedFilm): PlannedFilm {
  const old = replacedGroup(canvas, film);
  const kept = keptClips(canvas, film);
  const pictures = picturesInOrder(film);
  const names = film.storyBible?.characters.map(({ name }) => name) ?? [];
  const shots = film.shots.map((row, at): LongfilmPlanShot => {
    const video = kept[at]?.video;
    const { longform, references = [] } = video ?? {};
    if (!video || !longform?.rawPrompt) return row;
    const { rawPrompt, dialogue: line = "", beats, characters, isRead, sfx } = longform;
    // The user's own storyboard is split as it was, but for a line that they have corrected on the clip's card.
    if (longform.structured) {
      const told = line ? asRewritten({ ...row, line }, row, names, film.storyBible?.called) : row;
      return told.prompt === row.prompt ? row : { ...told, given: row.given ?? row.prompt };
    }
    const named = (text: string) => withPictureNames(text, video);
    return {
      ...row,
      line,
      characters,
      isRead,
      sfx,
      places: pictures.filter(({ src }) => references.some((one) => one.src === src)).map(({ id }) => id),
      notYet: references.flatMap((one) => (goesAlong(one) ? [] : (one.of ?? []))),
      prompt: named(rawPrompt),
      beats: beats?.length ? beats.map((beat) => ({ ...beat, prompt: named(beat.prompt) })) : undefined,
      firstFramePrompt: "",
    };
  });
  const written = shots.map((row, at) =>
    isRewritten(film, film.shots[at]) ? film.written![row.index] : wordsIn(row),
  );
  if (!old || !kept.every(Boolean)) return { ...film, shots, written };
  const { storyBible } = old.longform;
  // The old story knows nothing of a song that is wired in since.
  const songs = Object.entries(film.storyBible?.materials ?? {}).filter(([, is]) => is === "music");
  const materials = { ...Object.fromEntries(songs), ...storyBible?.materials };
  return { ...film, shots, written, storyBible: storyBible && { ...storyBible, materials } };
}

const resultOf = ({ src, durationSec, mediaKind, madeFrom }: Partial<CanvasNode>): Partial<CanvasNode> => ({
  src,
  durationSec,
  mediaKind,
  madeFrom,
  status: "ready",
  progress: 100,
});

/**
 * It keeps its first frame, and the words and photos that it was made from, also a poorer one that is made again. Answers
 * how many stay.
 */
export function reuseClips(
  canvas: Canvas,
  rows: { frame?: CanvasNode; shot: LongNode }[],
  clips: (Row | undefined)[],
  { source, storyBible }: PlannedFilm,
  ...[oldLead, lead]: (CanvasNode | undefined)[]
): number {
  const isPortrait = ({ id }: Reference) => id.startsWith("lf-char-");
  // What it only remembers of the old film's cards has a new card.
  const isPhoto = (one: Reference) =>
    isPortrait(one) || isAddedPicture(one) || canvas.nodeById(one.id)?.type === "image";
  return rows.filter(({ frame, shot }, at) => {
    const { video: old, frame: oldFrame, isPoorer } = clips[at] ?? {};
    if (!old) return false;
    const { dialogue, ...kept } = keptWithClip(old.longform);
    const names = storyBible?.characters.map(({ name }) => name) ?? [];
    const { line, ...told } = withFilmNames({ ...kept, line: dialogue }, names, storyBible?.called);
    const spoken = source === "script" ? dialogue : line;
    Object.assign(shot.longform, told, { dialogue: spoken, made: makingOf(old) });
    // What its user has changed there since is still to be filmed.
    const { written = old.prompt ?? "", readAs = written } = old.longform;
    writePrompt(shot, written, readAs);
    shot.prompt = old.prompt;
    const others = shot.references.filter((one) => !isPortrait(one));
    setFields(shot, isPoorer ? {} : resultOf(old.src ? old : makingOf(old)), {
      references: [...old.references.filter(isPhoto), ...others],
    });
    if (frame && oldFrame && isShotReady(oldFrame)) {
      const { prompt, longfilmWritten, references } = oldFrame;
      const { told, drawn } = oldFrame.longfilmFrame ?? {};
      const longfilmFrame = frame.longfilmFrame && { ...frame.longfilmFrame, told, drawn };
      setFields(frame, resultOf(oldFrame), { prompt, longfilmWritten, references, longfilmFrame });
    }
    const renamed = new Map<string | undefined, CanvasNode | undefined>([
      [oldLead?.id, lead],
      [oldFrame?.id, frame],
    ]);
    for (const node of [shot, frame]) if (node) renamePictures(node, renamed);
    // Another photo may have taken the lead's place there.
    if (old.longform.usesAnchor === false) {
      shot.longform.usesAnchor = false;
      const drawn = [shot.id, frame?.src && frame.id];
      canvas.state.edges = canvas.state.edges.filter(
        ({ from, to }) => from !== lead?.id || !drawn.includes(to),
      );
    }
    return !isPoorer;
  }).length;
}
