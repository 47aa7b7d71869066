/*
 * Takes the document and configuration that the page provides as globals and offers the other page
 * modules lookups on them. The shot list and total length are worked out once at loading, so a
 * later change to the document would not reach the total. Lookups fall back to a plain value when
 * a key is unknown.
 */
import {
  castName,
  lengthOf,
  type ShotRecord,
  type ShotsDoc,
  shotsOf,
  subjectsOf,
  textOf,
} from "../../study/document";
import { entryOf } from "../../study/markup";
import type { PageConfig } from "../config";

// The shell binds both before this script.
declare const DOC: ShotsDoc;
declare const CFG: PageConfig;

export const doc = DOC;
export const config = CFG;
export const { words } = CFG;
export const SHOTS = shotsOf(DOC);
export const total = lengthOf(DOC);

/**
 * The cast hides the null that getElementById gives for an absent id, so callers must name
 * elements the shell really contains.
 */
export const byId = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
export const shotById = (id?: string) => SHOTS.find((shot) => shot.id === id);
/**
 * Null, undefined and text that is no number all become 0, so sums and toFixed work.
 */
export const secondsOf = (shot: ShotRecord) => Number(shot.seconds) || 0;
/**
 * A total of 0 would otherwise give NaN or Infinity as a width.
 */
export const percentOf = (seconds: number) => (total ? (seconds / total) * 100 : 0);
export const namesOf = (shot: ShotRecord) => subjectsOf(shot).map((id) => castName(DOC, id));

/**
 * A term the table lacks is shown by its own key, so an unlisted category stays readable.
 */
export const label = (table: keyof PageConfig["labels"], key: unknown) =>
  entryOf(CFG.labels[table], key) ?? textOf(key);
export const colorOf = (colors: Record<string, string>, key: unknown) => entryOf(colors, key) ?? "#c4cfaa";

export type Letter = "a" | "b";

/** Empty for a keyframe that is not there. */
export const frameAddress = (id: string, letter: Letter) =>
  entryOf(CFG.frames, id)?.includes(letter) ? `${CFG.frameDir}/${id}${letter}.jpg` : "";
export const frameName = (id: string, letter: Letter) =>
  `${id} ${letter === "a" ? words.frameA : words.frameB}`;
