import {
  longfilmAnchorIdea,
  longfilmAnchorPrompt,
  longfilmLooks,
  longfilmScenePrompt,
} from "../../../../../common/planning/long/shot-prompts";
import { isLaidOut } from "../../../../../common/planning/long/shot-reading";
import { stripPromptMarkers } from "../../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../../core/canvas";
import { NODE_HEADING } from "../../../core/constants";
import type { CanvasNode } from "../../../core/types";
import { type FilmSize, layNode, replicateFrameSize } from "../../laying";
import { ANCHOR_TITLE, SCENE_TITLE } from "../frames";
import type { LongNode } from "../group";
import type { PlannedFilm } from "./draft";

/* The pictures of a long film. */

function longfilmImageModelId(canvas: Canvas): string {
  const models = canvas.modelListFor("image");
  return (models.find(({ id }) => id === canvas.ui.state?.imageModelId) ?? models[0])?.id ?? "";
}

/** The box of a frame: as the reference is, else in the film's ratio. */
export function frameFit({ width, height }: FilmSize, ratio = "16:9") {
  if (!width || !height) {
    const [wide, high] = ratio.split(":").map((side) => 100 * Number(side));
    return replicateFrameSize(wide, high);
  }
  const scale = Math.min(1, 350 / Math.max(width, height));
  return {
    width: Math.max(120, Math.round(width * scale)),
    height: Math.max(90, Math.round(height * scale)) + NODE_HEADING,
  };
}

export const layPicture = (canvas: Canvas, group: LongNode, fields: Partial<CanvasNode>) =>
  layNode(canvas, "image", {
    parentId: group.id,
    modelId: longfilmImageModelId(canvas),
    imageRatio: group.longform.ratio,
    ...fields,
  });

/** Of those whom the user's own pictures may show, the director has only guessed. */
function describedPeople({ storyBible, anchorImage, characterImages }: PlannedFilm) {
  const { characters = [] } = storyBible ?? {};
  return characterImages.length > 0 ? [] : characters.slice(anchorImage ? 1 : 0);
}

/** How the people of a shot look, and whether it gets the lead's picture: else all would have the lead's face. */
export function castOf(film: PlannedFilm, names: string[] = []) {
  const [lead, ...others] = film.storyBible?.characters.map(({ name }) => name) ?? [];
  // A director who calls nobody by the names that they were given has not said who is in a shot.
  const isTold = film.shots.some(({ characters = [] }) =>
    characters.some((name) => name === lead || others.includes(name)),
  );
  return {
    looks: longfilmLooks(describedPeople(film), names),
    showsLead: Boolean(film.anchorImage) || !isTold || names.length === 0 || names.includes(lead),
  };
}

/** Else the lead is the user's first picture, or that of the reference. */
export const drawsLead = ({ anchorImage, source, keyframesFirst }: PlannedFilm) =>
  !anchorImage && source !== "ref" && keyframesFirst === true;

/** The scene in which the whole film plays. */
export const onlySceneOf = ({ storyBible, shots }: PlannedFilm) =>
  storyBible?.scenes.length === 1 && !shots.every(({ prompt }) => isLaidOut(prompt))
    ? storyBible.scenes[0]
    : undefined;

/** `known` are those of an earlier plan. */
export function layAnchors(
  canvas: Canvas,
  group: LongNode,
  film: PlannedFilm,
  known: { lead?: CanvasNode; scene?: CanvasNode },
) {
  const { anchorImage, storyBible, source, prompt } = film;
  const mark = { groupId: group.id };
  const [person] = storyBible?.characters ?? [];
  // The idea alone does not say how the director sees the lead.
  const idea = [
    stripPromptMarkers(longfilmAnchorIdea(prompt, source)),
    person && `${person.name}：${person.appearance}`,
  ];
  const look = anchorImage
    ? { src: anchorImage.src }
    : drawsLead(film) && { prompt: longfilmAnchorPrompt(idea.filter(Boolean).join("\n")) };
  const lead =
    known.lead ??
    (look ? layPicture(canvas, group, { ...look, title: ANCHOR_TITLE, longfilmAnchor: mark }) : undefined);
  const scene =
    known.scene ??
    (storyBible && onlySceneOf(film)
      ? layPicture(canvas, group, {
          title: SCENE_TITLE,
          prompt: longfilmScenePrompt(storyBible),
          longfilmSceneAnchor: mark,
        })
      : undefined);
  return { anchor: lead, scene };
}
