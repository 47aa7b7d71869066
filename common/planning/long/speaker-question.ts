import { outermostObject } from "../../lenient-json";
import { cutTo, isRecord } from "../../values";
import {
  type CalledSpeakers,
  type FilmTalk,
  nameKey,
  rootIn,
  speakersOf,
  UNSAID,
  voiceKey,
  voiceOwner,
} from "./film-speakers";
import { extractRoleTitleFromNode } from "./voice-roles";

/* What a model is asked about the names in a film that is made clip by clip. */

export const WHO_SPEAKS = "只判断一部片子里哪些称呼是同一个人，不改写它们，只输出一个 JSON 对象。";

const FORM = `输出 {"same":{"4":1},"names":{"3":"新娘"},"written":[]}。same 的意思是 4 号和 1 号是同一个人：只是换了称呼、衣服、神态或语气，或者那个声音是他的。称呼可能只剩名字、身份或外貌，也可能在一句话里，例如「女儿对爸爸说」是女儿。
同一段里的几句话可以是一个人说的，同时在场的两个人不是同一个人，把别人换掉的人和被换掉的人也不是。几个人一起说的，算第一个人的。片子里只有一个人说话，录好的人声就是他的；配乐、音效不是谁的。没有就写 {"same":{}}
names 给每个说话人一个短称呼，每人写一次；written 列出没有人说的：招牌、屏幕、字幕上的字和声响。`;

interface Row {
  key: string;
  text: string;
  /** The clips in which they speak. */
  in: number[];
  isOpen: boolean;
}

type Film = ReturnType<typeof speakersOf>;

/** Those of whom a clip tells. Whoever says a line in a sentence that only a reader understands may be told of nowhere else. */
function toldIn({ speaking, defined }: Film["told"][number]) {
  const others = speaking.some((one) => one.isUnclear) ? defined : [];
  const silent = others.filter((one) => speaking.every(({ key }) => key !== one.key));
  return [...speaking, ...silent.map((one) => ({ ...one, lines: [] }))];
}

function peopleIn({ titleOf, called = {} }: FilmTalk, film: Film): Row[] {
  const rows: Row[] = [];
  const textOf = ({ rawAlias, refNodeId, isUnclear, lines }: ReturnType<typeof toldIn>[number]) => {
    if (isUnclear) return rawAlias;
    const shown = extractRoleTitleFromNode({ title: refNodeId && titleOf(refNodeId) });
    const title = shown && !rawAlias.includes(shown) ? `（照片「${shown}」）` : "";
    const says = lines[0] ? `：「${cutTo(lines[0], 40)}」` : "";
    return `${cutTo(rawAlias, 80)}${title}${says}`;
  };
  for (const [at, clip] of film.told.entries())
    for (const one of toldIn(clip)) {
      const { key, subject } = one;
      const isOpen = called[key] === undefined;
      const known = rows.find((row) =>
        isOpen ? row.key === key : film.rootOf(row.key) === film.rootOf(key),
      );
      // Whoever is only told of in a sentence may be one of those who are defined there.
      const places = subject ? [at] : [];
      if (known) known.in.push(...places);
      else rows.push({ key, text: `第 ${at + 1} 段的${textOf(one)}`, in: places, isOpen });
    }
  return rows;
}

/** Beside them the voices of which nobody knows whose they are, or whose people have other names by now. */
function withVoices(people: Row[], { voices, called = {} }: FilmTalk, { told }: Film): Row[] {
  const rows = [...people];
  const isTold = (id: string, label: string) =>
    told.some(
      ({ speaking, defined }) =>
        speaking.some(({ name }) => name === label) || defined.some((one) => one.voices.includes(id)),
    );
  for (const { id, label, of, heard } of voices) {
    const owner = voiceOwner(called, id);
    const isKnown =
      owner === undefined
        ? isTold(id, label)
        : rows.some(({ key }) => rootIn(called, key) === rootIn(called, owner));
    const text = `声音「${label}」${of ? `（${cutTo(of, 80)}）` : ""}：念的是「${cutTo(heard, 40)}」`;
    if (!isKnown) rows.push({ key: owner ?? voiceKey(id), text, in: [], isOpen: owner === undefined });
  }
  return rows;
}

/** Who is the same, in pairs of numbers. */
function joined(
  rows: Row[],
  same: Record<string, unknown>,
  { voices, called = {} }: FilmTalk,
): CalledSpeakers {
  const open = rows.flatMap(({ key, isOpen }) => (isOpen ? [[key, key]] : []));
  const now: CalledSpeakers = { ...called, ...Object.fromEntries(open) };
  const isVoice = (key: string) => voices.some(({ id }) => voiceKey(id) === key);
  const isIn = (root: string) => rows.filter(({ key }) => rootIn(now, key) === root).flatMap((row) => row.in);
  for (const pair of Object.entries(same)) {
    const numbers = pair.map(Number).toSorted((a, b) => b - a);
    const [one, two] = numbers.map((number) => rows[number - 1]);
    if (!one || !two) continue;
    const [a, b] = [rootIn(now, one.key), rootIn(now, two.key)];
    // Two who speak in one clip are two, whatever anybody answers.
    if (a === b || isIn(a).some((at) => isIn(b).includes(at))) continue;
    // A voice is somebody's, and nobody a voice's.
    const [from, to] = isVoice(b) ? [b, a] : [a, b];
    if (isVoice(from) || called[from] === undefined) now[from] = to;
    else if (called[to] === undefined) now[to] = from;
  }
  return now;
}

/** What only a reader can tell of the film's names, and how their answer is noted; nothing where facts tell all. */
export function whoSpeaksIn(talk: FilmTalk) {
  const film = speakersOf(talk);
  const rows = withVoices(peopleIn(talk, film), talk, film);
  const areTwo = (one: Row, other: Row) => one.in.some((at) => other.in.includes(at));
  const isUnsure = (one: Row) => one.isOpen && rows.some((other) => other !== one && !areTwo(one, other));
  if (!rows.some(isUnsure)) return undefined;
  const listed = rows.map(({ text }, at) => `${at + 1}. ${text}`).join("\n");
  return {
    message: `一部片子里说话的人，和录好的声音：\n${listed}\n\n${FORM}`,
    read(answer: string): CalledSpeakers | undefined {
      const { same, names, written } = outermostObject(answer) ?? {};
      if (!isRecord(same)) return undefined;
      const now = joined(rows, same, talk);
      const saying = film.told.flatMap(({ speaking }) => speaking.map(({ key }) => key));
      for (const number of Array.isArray(written) ? written : []) {
        const row = rows[Number(number) - 1];
        if (row?.isOpen && saying.includes(row.key)) now[row.key] = UNSAID;
      }
      for (const [number, name] of Object.entries(isRecord(names) ? names : {})) {
        const key = rows[Number(number) - 1]?.key;
        if (key !== undefined && name) now[nameKey(rootIn(now, key))] ??= cutTo(`${name}`, 12);
      }
      return now;
    },
  };
}
