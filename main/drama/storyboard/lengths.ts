import { DRAMA_START } from "../../../common/film-sentences";
import { clamp } from "../../../common/values";

/** How long a film is to be, as people write it. */

export const FILM_SECONDS = { min: 15, max: 90 };
/** Of a film whose user names no length. */
export const USUAL_SECONDS = 30;
export const possibleLength = (seconds: number) => clamp(seconds, FILM_SECONDS.min, FILM_SECONDS.max);

const DIGITS = "零一二三四五六七八九";
const COUNT = `\\d+(?:\\.\\d+)?|[${DIGITS}两十百]+`;
const TIME = new RegExp(
  `(?<![\\d.几${DIGITS}两十百])(?:(半|${COUNT})\\s*(?:分钟|min\\b|分(?=半|\\s*(?:${COUNT})\\s*秒))(?:(半)钟?|\\s*(${COUNT})\\s*秒)?|(${COUNT})\\s*(?:秒|s\\b))`,
  "gi",
);

/** "四十五" is 45. */
function figure(text: string): number {
  if (/\d/.test(text)) return Number(text);
  const [, hundreds, tens, ones = ""] = /^(?:(.?)百零?)?(?:(.?)十)?(.?)$/.exec(text) ?? [];
  const digit = (char: string) => (char === "两" ? 2 : DIGITS.indexOf(char));
  const times = (unit: number, char?: string) => (char === undefined ? 0 : unit * (char ? digit(char) : 1));
  return times(100, hundreds) + times(10, tens) + (ones ? digit(ones) : 0);
}

const SEGMENT = new RegExp(`第\\s*(${COUNT})\\s*段`);
/** "第十二段" is the twelfth; 0 when the text names none. */
export const segmentIn = (text: string) => figure(SEGMENT.exec(text)?.[1] ?? "");

const timesIn = (text: string) =>
  [...text.matchAll(TIME)].map((match) => {
    const [all, minutes = "", half, rest = "", seconds = ""] = match;
    return {
      seconds:
        (minutes === "半" ? 30 : 60 * figure(minutes)) + (half ? 30 : 0) + figure(rest) + figure(seconds),
      before: text.slice(0, match.index),
      after: text.slice(match.index + all.length),
    };
  });

/** Such a clause gives a part of the film its length. */
const PART = /第.{1,3}[段镜句幕]|每[段镜句幕]|(?:clip|shot|镜)\s*\d/i;
const clausesIn = (text: string) =>
  text.split(/[，,。；;！!？?、·\n]/).filter((clause) => !PART.test(clause));

const ALONE = /^(?:左右|以内|的|吧)*$/;

/** Any time in a text that a drama can last: what is said of its product is among them, but not that in its name. */
export const lengthsIn = (text: string): number[] =>
  clausesIn(text)
    .flatMap(timesIn)
    .filter(({ before, after }) => !/产品\s*[:：]\s*\S*$/.test(before) || ALONE.test(after.trim()))
    .map(({ seconds }) => seconds)
    .filter((seconds) => seconds === possibleLength(seconds));

/** 0 when the text names no such length. */
export const durationFrom = (text: string): number => lengthsIn(text)[0] ?? 0;

const MAKES =
  /(?:(?:时长|片长|总长|成片|[全整]片)[^\d，]{0,6}|[拍剪]成?|做成?|改[成到为]?|[长短压缩剪减延]到|[条部支个])\s*$/;
const FILM = /^(?:左右|以内)?(?:的[^的]{0,4}|[^的]{0,2})(?:短剧|视频|短片|片子|广告)/;
const FILM_BEFORE = /(?:短剧|视频|短片|片子|广告)[要是共]?$/;
/** "结尾延长到20秒" */
const OF_PART = /(?:开头|结尾|特写|[个一]镜)[^，]{0,6}$/;

function saidOfFilm(text: string): number[] {
  return clausesIn(text)
    .flatMap(timesIn)
    .filter(({ before: given, after }) => {
      const before = given.trim();
      if (ALONE.test(after.trim()) && FILM_BEFORE.test(before)) return true;
      return (MAKES.test(before) && !OF_PART.test(before)) || FILM.test(after);
    })
    .map(({ seconds }) => seconds);
}

/** What is surely the film's length; the newest is the last. "一分钟速热的暖手宝" may be as long as any other. */
const surelyOfFilm = (text: string): number[] => {
  const alone = clausesIn(text)
    .flatMap(timesIn)
    .filter(({ before, after }) => /(?:^|\s)$/.test(before) && ALONE.test(after.split(/\s/)[0]));
  return [...alone.map(({ seconds }) => seconds), ...saidOfFilm(text)];
};
export const tellsFilmLength = (text: string) => surelyOfFilm(text).length > 0;

/** Of the times that were named the one that the film most likely has: what was chosen, unless words surely tell another. */
export const likeliestLength = (lengths: readonly number[], said: readonly string[]): number =>
  said.flatMap(surelyOfFilm).findLast((seconds) => lengths.includes(seconds)) ?? lengths[0] ?? 0;

/**
 * The length that the text gives the film and no drama can have; 0 when there is none. The user's own words go before
 * those that the skills page has written for them, but a few seconds are then those of a part.
 */
export function impossibleLength(text: string): number {
  const own = text.replace(DRAMA_START, "");
  if (lengthsIn(own).length > 0) return 0;
  const hasLength = lengthsIn(text).length > 0;
  const [long] = saidOfFilm(own).filter((seconds) => !hasLength || seconds > FILM_SECONDS.max);
  return long ?? (hasLength ? 0 : (saidOfFilm(text)[0] ?? 0));
}
