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

/** What only a reader can tell of the film's names, and how their answer is noted; nothing where facts tell all. */
export function whoSpeaksIn(talk: FilmTalk) {
  const { voices, titleOf, called = {} } = talk;
  const film = speakersOf(talk);
  const { told } = film;
  const all = told.flatMap(({ speaking }) => speaking);
  const rows: Row[] = [];
  const isVoice = (key: string) => voices.some(({ id }) => voiceKey(id) === key);
  for (const [at, { speaking, defined }] of told.entries()) {
    // Whoever says a line in a sentence that only a reader understands may be told of nowhere else.
    const others = speaking.some((one) => one.isUnclear) ? defined : [];
    const silent = others
      .filter((one) => speaking.every(({ key }) => key !== one.key))
      .map((one) => ({ ...one, lines: [] }));
    for (const { key, rawAlias, refNodeId, subject, isUnclear, lines } of [...speaking, ...silent]) {
      const isOpen = called[key] === undefined;
      const known = rows.find((row) =>
        isOpen ? row.key === key : film.rootOf(row.key) === film.rootOf(key),
      );
      // Whoever is only told of in a sentence may be one of those who are defined there.
      const places = subject ? [at] : [];
      if (known) known.in.push(...places);
      if (known) continue;
      const shown = extractRoleTitleFromNode({ title: refNodeId && titleOf(refNodeId) });
      const title = shown && !rawAlias.includes(shown) ? `（照片「${shown}」）` : "";
      const says = lines[0] ? `：「${cutTo(lines[0], 40)}」` : "";
      const text = isUnclear ? rawAlias : `${cutTo(rawAlias, 80)}${title}${says}`;
      rows.push({ key, text: `第 ${at + 1} 段的${text}`, in: places, isOpen });
    }
  }
  for (const { id, label, of, heard } of voices) {
    const owner = voiceOwner(called, id);
    const isKnown =
      owner !== undefined && rows.some(({ key }) => rootIn(called, key) === rootIn(called, owner));
    const isNamed = told.some(({ defined }) => defined.some((one) => one.voices.includes(id)));
    if (isKnown || (owner === undefined && (isNamed || all.some(({ name }) => name === label)))) continue;
    const text = `声音「${label}」${of ? `（${cutTo(of, 80)}）` : ""}：念的是「${cutTo(heard, 40)}」`;
    rows.push({ key: owner ?? voiceKey(id), text, in: [], isOpen: owner === undefined });
  }
  const areTwo = (one: Row, other: Row) => one.in.some((at) => other.in.includes(at));
  const isUnsure = (one: Row) => one.isOpen && rows.some((other) => other !== one && !areTwo(one, other));
  if (!rows.some(isUnsure)) return undefined;
  const listed = rows.map(({ text }, at) => `${at + 1}. ${text}`).join("\n");
  return {
    message: `一部片子里说话的人，和录好的声音：\n${listed}\n\n${FORM}`,
    read(answer: string): CalledSpeakers | undefined {
      const { same, names, written } = outermostObject(answer) ?? {};
      if (!isRecord(same)) return undefined;
      const now: CalledSpeakers = { ...called };
      const rootNow = (key: string) => rootIn(now, key);
      const isIn = (root: string) => rows.filter(({ key }) => rootNow(key) === root).flatMap((row) => row.in);
      for (const { key, isOpen } of rows) if (isOpen) now[key] = key;
      for (const pair of Object.entries(same)) {
        // A voice is somebody's, and nobody a voice's.
        const [two, one] = pair
          .map(Number)
          .toSorted((a, b) => a - b)
          .map((number) => rows[number - 1]);
        if (!one || !two) continue;
        const [a, b] = [rootNow(one.key), rootNow(two.key)];
        // Two who speak in one clip are two, whatever anybody answers.
        if (a === b || isIn(a).some((at) => isIn(b).includes(at))) continue;
        const [from, to] = isVoice(b) ? [b, a] : [a, b];
        if (isVoice(from) || called[from] === undefined) now[from] = to;
        else if (called[to] === undefined) now[to] = from;
      }
      for (const number of Array.isArray(written) ? written : []) {
        const row = rows[Number(number) - 1];
        if (row?.isOpen && all.some(({ key }) => key === row.key)) now[row.key] = UNSAID;
      }
      for (const [number, name] of Object.entries(isRecord(names) ? names : {})) {
        const key = rows[Number(number) - 1]?.key;
        if (key !== undefined && name) now[nameKey(rootNow(key))] ??= cutTo(`${name}`, 12);
      }
      return now;
    },
  };
}
