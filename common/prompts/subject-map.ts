import { findNames } from "../names-in-text";
import { promptMarkers } from "./prompt-tokens";
import * as words from "./subject-words";

/*
 * Structured video prompts number their subjects ("<Subject 2>") and define each in a line of "subject_definitions".
 * These readers find out which reference picture a subject is, and what the picture shows.
 */

interface Picture {
  title?: string;
  name?: string;
}
type SubjectKind = "keyframe" | "scene" | "product" | "character";

export interface SubjectMap {
  /** Subject → picture slot, counted from 1. */
  bySubject: Map<number, number>;
  charSubjects: Set<number>;
  sceneSubjects: Set<number>;
  productSubjects: Set<number>;
  keyframeSubjects: Set<number>;
  actorBySubject: Map<number, string>;
  /** The first line that defines each slot. */
  lineBySlot: Map<number, string>;
}

const SUBJECT = /<Subject\s*(\d+)>/i;
const titleOf = (picture: Picture) => picture.title || picture.name || "";
const SOURCE = /^(?:来自|from)\s*@?(?:<ref:[^<>]*>|图\d+)\s*的?\s*[,，:：]?\s*/i;
const ROLE_LABEL =
  /^(?:Protagonist|Antagonist|Supporting character|Character white[- ]backdrop portrait|Character|(?:角色白底|角色|人物)[_-]?)\s*/i;

export const cleanSubjectRoleDesc = (text: string): string =>
  text
    .trim()
    .replace(SOURCE, "")
    .replace(ROLE_LABEL, "")
    .replace(SOURCE, "")
    .replace(/@<ref:[^<>]*>|@图\d+/g, "")
    .replace(/^[,，、:：\-\s]+/, "")
    .trim();

/** What a definition line calls its subject. */
function calledIn(line: string): string {
  const definition = line.trim().replace(/^<Subject\s*\d+>\s*(?:[(（][^)）]*[)）])?\s*[:：]?\s*/i, "");
  const [head = ""] = cleanSubjectRoleDesc(definition).split(/[，,。；;：:\n（(]/);
  return head.trim();
}

const isSceneTitle = (title: string) =>
  words.SCENE.test(words.withoutProfessions(title)) || words.ONLY_SCENE.test(title);

/** The actor's name in a definition line; empty when the line names none. */
export function extractSubjectActorAlias(line: string): string {
  const name = calledIn(line);
  return name.length < 2 || name.length > 24 || words.NOT_A_NAME.test(words.withoutProfessions(name))
    ? ""
    : name;
}

function kindOf(written: string, head: string, subject: number): SubjectKind {
  // A person's line may well say that the picture's background is of no use.
  const line = words.withoutProfessions(written).replace(/不(?:提供|包含)[^，,。；;]*/g, "");
  const name = calledIn(written);
  if (words.KEYFRAME_LINE.test(line)) return "keyframe";
  const isScene = words.SCENE.test(line) || words.isEnglishRoom(name);
  if (isScene && !words.PERSON_IN_SCENE.test(head + line.slice(0, 32))) return "scene";
  const isPerson = words.isStaff(name) || words.PERSON_LINE.test(line);
  const isProduct = words.PRODUCT_LINE.test(line) || (subject === 4 && !isPerson);
  return isProduct && !words.NOT_A_PRODUCT.test(head) ? "product" : "character";
}

/** Whether a picture's title speaks of the subject that a line defines. */
function fits(title: string, { line, kind }: { line: string; kind: SubjectKind }, people: string[]): boolean {
  switch (kind) {
    case "character":
      return findNames(title, [extractSubjectActorAlias(line)], people).length > 0;
    case "scene":
      return isSceneTitle(title) || line.includes(title.replace(/^场景[_\s·-]*/, ""));
    case "product":
      return words.FITS_PRODUCT.test(words.withoutProfessions(title));
    case "keyframe":
      return words.FITS_KEYFRAME.test(title);
  }
}

/** `slots` knows pictures by the ids that reference tokens carry; `pictures` are the slots that there are. */
export function parseSubjectDefinitionsMap(
  definitions: string | undefined,
  slots?: ReadonlyMap<string, number>,
  pictures: { img: Picture; slot: number }[] = [],
): SubjectMap {
  const map: SubjectMap = {
    bySubject: new Map(),
    charSubjects: new Set(),
    sceneSubjects: new Set(),
    productSubjects: new Set(),
    keyframeSubjects: new Set(),
    actorBySubject: new Map(),
    lineBySlot: new Map(),
  };
  const sets = {
    character: map.charSubjects,
    scene: map.sceneSubjects,
    product: map.productSubjects,
    keyframe: map.keyframeSubjects,
  };
  const exists = (slot: number) => pictures.length === 0 || slot <= pictures.length;
  const claimed = new Set<number>();

  const rows = (definitions ?? "").split("\n").flatMap((untrimmed) => {
    const line = untrimmed.trim();
    const subject = Number(SUBJECT.exec(line)?.[1] ?? Number.NaN);
    if (Number.isNaN(subject)) return [];
    const kind = kindOf(line, line.split(/[:：]/)[0], subject);
    sets[kind].add(subject);
    const alias = kind === "character" ? extractSubjectActorAlias(line) : "";
    if (alias) map.actorBySubject.set(subject, alias);

    const named = slots?.get(promptMarkers(line)[0]?.refId ?? "") ?? 0;
    const written = Number(/@图(\d+)/.exec(line)?.[1] ?? 0);
    const slot = named || (exists(written) ? written : 0);
    if (slot) claimed.add(slot);
    return { line, subject, kind, slot };
  });

  const people = [...map.actorBySubject.values()];
  for (const row of rows) {
    const free = () => {
      const open = pictures.filter(({ img, slot }) => !claimed.has(slot) && fits(titleOf(img), row, people));
      // 小美家的客厅 shows 小美 only where no other picture does.
      const shows = open.find(({ img }) => row.kind !== "character" || !isSceneTitle(titleOf(img)));
      return shows ?? open[0];
    };
    const own = () =>
      exists(row.subject) && !(pictures.length > 0 && claimed.has(row.subject)) ? row.subject : 0;
    const slot = row.slot || free()?.slot || own();
    if (!slot) continue;
    claimed.add(slot);
    map.bySubject.set(row.subject, slot);
    if (!map.lineBySlot.has(slot)) map.lineBySlot.set(slot, row.line);
  }
  return map;
}

/** The actor whom a picture shows, by its title or by the subject of its slot; empty when there is none. */
function extractImageActorAlias(picture: Picture, slot: number, map?: SubjectMap): string {
  const title = titleOf(picture).trim();
  const isThing = words.NO_ACTOR_TITLE.test(words.withoutProfessions(title));
  if (isThing || (isSceneTitle(title) && !words.PERSON_TITLE.test(title))) return "";
  const named = /(?:角色白底|角色|主角|配角|人物)[_·:\s-]+([^\s_·:(（-]{2,6})/.exec(title)?.[1];
  if (named && !/全部分镜|参考图/.test(named)) return named;
  if (!map) return "";
  const things = [map.sceneSubjects, map.productSubjects, map.keyframeSubjects];
  const found = [...map.actorBySubject].find(
    ([subject, alias]) =>
      map.bySubject.get(subject) === slot &&
      !things.some((kind) => kind.has(subject)) &&
      (!title || title.includes(alias) || words.CHARACTER_TITLE.test(title)),
  );
  return found?.[1] ?? "";
}

export interface PictureMeaning {
  isKf: boolean;
  isOpeningPurePlotKf: boolean;
  isLateProductKf: boolean;
  isScene: boolean;
  isProd: boolean;
  isChar: boolean;
  /** Of a character. */
  alias: string;
  title: string;
}

/** What a reference picture shows, by its title and by the line that defines its slot. */
export function classifyVideoRefMeta(picture: Picture, slot: number, map?: SubjectMap): PictureMeaning {
  const title = titleOf(picture);
  const line = map?.lineBySlot.get(slot) ?? "";
  const stands = (subjects: Set<number> | undefined) =>
    [...(subjects ?? [])].some((subject) => (map?.bySubject.get(subject) ?? subject) === slot);

  const isKf = words.KEYFRAME_TITLE.test(title) || stands(map?.keyframeSubjects);
  const isScene =
    !isKf && ((isSceneTitle(title) && !words.PERSON_TITLE.test(title)) || stands(map?.sceneSubjects));
  const isProd =
    !isKf &&
    !isScene &&
    (words.PRODUCT_TITLE.test(title) ||
      (/^(?:产品|商品)(?:$|[_\s·-])/.test(title) && !words.CHARACTER_TITLE.test(title)) ||
      (stands(map?.productSubjects) && !/主角|配角|对手|场景/.test(title)));
  const isChar =
    !isKf &&
    !isScene &&
    !isProd &&
    (words.CHARACTER_TITLE.test(title) || stands(map?.charSubjects) || /角色|人物|年龄|岁/.test(line));
  const both = `${title} ${line}`;
  const isOpeningPurePlotKf = isKf && !words.LATE.test(both) && words.OPENING.test(both);
  const isLateProductKf = isKf && !isOpeningPurePlotKf;
  const alias = isChar ? extractImageActorAlias(picture, slot, map) : "";
  return { alias, isKf, isOpeningPurePlotKf, isLateProductKf, isScene, isProd, isChar, title };
}
