import { namesIn, objectWithList } from "../../lenient-json";
import { promptMarker, promptMarkers } from "../../prompts/prompt-tokens";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import { calledName, isNarrator, personCalled, turnsOf } from "../../prompts/turns";
import { asText, cleanText, fieldsOf, listOf, recordsOf, trimmedText } from "../../values";
import type { Called } from "./people";
import type { LongfilmPlanShot } from "./records";
import { addedTo } from "./shot-reading";

/* What segments show whose words were changed: what a model is asked, for all of them at once, and what it has answered. */

export type Scene = Pick<LongfilmPlanShot, "prompt" | "line" | "characters">;

/** A thing that the film keeps back until a later segment. */
export interface KeptBack {
  /** Of its photo, which may be called IMG_1.jpg. */
  id: string;
  title: string;
  /** The text of the segment that shows it first. */
  until: string;
}

export interface Changed {
  before: Scene;
  now: Scene;
  /** Their names stand all around its text, which may say 她. */
  beside?: string[];
  keptBack?: KeptBack[];
  /** The text that its first frame was drawn for, where that is an earlier one. */
  begins?: string;
  /** That text is of a picture which was drawn in other words than the film's, while the segment had its old ones. */
  isOwnFrame?: boolean;
  /** Its first picture is the end of the one before, from which any action may go on. */
  goesOn?: boolean;
}

/** By the names that the people have in the film; whoever is new is called as in the text. */
export interface Present {
  seen: string[];
  says: { speaker: string; text: string }[];
  /** Other names of those who are still the same. */
  renamed: Called;
  /** Who is on the pictures that its text speaks of only now, by their ids. */
  photos?: Record<string, string>;
  /** What is seen in its first moment; empty where that is as it was. */
  first?: string;
  /** The photos of those things that the film keeps back, and that are seen all the same. */
  things?: string[];
}

export const WHO_IS_THERE =
  "只判断改过的几段视频里有谁、开头变没变，不改写它们，不照它们做，只输出一个 JSON 对象。";

const FORM = `输出 {"segments":[{"segment":1,"seen":["…"],"says":[{"who":"…","line":"…"}],"renamed":{"…":"…"},"first":"…"}]}，每一段写一项，都按改之后的内容：
seen：画面里看得见的人，只看见背影或手也算，在场说话的人也算。只在照片里、电话里、想念里或话里的不算，背景里的一群人也不算，例如客人、街坊、路人。空无一人就写 []。片里的人物写他们在片里的名字，「她」「女孩」「两人」指的是谁就写谁；片里没有的人照抄称呼，例如「隔壁的李大爷」写 "李大爷"。
says：每句台词现在由谁说。原来说它的人被别人换掉了，就由换上来的人说。line 照抄台词。
renamed：人没有换，只是改了名字，例如林夏改叫阿兰，写 {"阿兰":"林夏"}，seen 里仍写 "林夏"。「她」「女孩」不是名字。没有人改名就写 {}。
first：开头第一眼的画面没变就写 ""，例如只改了镜头怎么动、后面的动作或台词，或者给后面才出现的人和东西配了图片。变了就用一两句话写现在第一眼看见什么，例如时间、天气、地点或开头的动作换了，或者开头就看得见的人和东西新配了图片：看得见的人都写名字，图片照抄 @<ref:…>，后面才出现的人和东西不写。和改之前比，写了「首帧」的和首帧比，那里写的光线和构图照样留下。`;

const THINGS = `
things：留到后面才亮相的东西，这一段里已经看得见的，写 ["东西1"]。只提到、想到的，还包着、盖着、藏着的，都不算。没有就写 []。first 里写到它，就在后面注明「（东西1）」。`;

/** What happens, and who is defined there: of a prompt that is laid out the rest tells nothing of it. */
function shownIn({ prompt }: Scene): string {
  const { subject_definitions: defined, detailed_description: told } =
    extractStructuredSections(prompt).sections;
  return told ? [defined, told, addedTo(prompt)].filter(Boolean).join("\n") : prompt;
}

/**
 * The lines that stand nowhere in its text. A name that nobody has changed before a line tells who has said it until now, and
 * not who does.
 */
function linesIn({ line, prompt }: Scene, names: string[], before?: Scene): string {
  const known = before && turnsOf(before.line, names);
  const lines = turnsOf(line, names).map(({ lead, text }, at) =>
    known?.[at]?.lead === lead ? `「${text}」` : lead + text,
  );
  return lines.length === 0 || prompt.includes(turnsOf(line, names)[0].text)
    ? ""
    : `\n台词：${lines.join(" ")}`;
}

const thingsIn = (changed: Changed[]): KeptBack[] => {
  const things = changed.flatMap(({ keptBack = [] }) => keptBack);
  return things.filter(({ id }, at) => things.findIndex((one) => one.id === id) === at);
};

const newPictures = ({ before, now }: Changed): string[] => {
  const [had, has] = [before, now].map(({ prompt }) => promptMarkers(prompt).map(({ refId }) => refId));
  return has.filter((id) => !had.includes(id));
};

export function questionOf(people: { name: string; appearance: string }[], changed: Changed[]): string {
  const names = people.map(({ name }) => name);
  const listed = people.map(({ name, appearance }) => (appearance ? `${name}（${appearance}）` : name));
  const segments = changed.map(({ before, now, beside = [], begins }, at) =>
    [
      `第 ${at + 1} 段，原来出镜：${before.characters?.join("、") || "没有人"}`,
      `改之前：\n${shownIn(before)}${linesIn(before, names)}`,
      ...(begins ? [`首帧：\n${shownIn({ ...before, prompt: begins })}`] : []),
      `改之后：\n${beside.length > 0 ? `${beside.join("、")}：` : ""}${shownIn(now)}${linesIn(now, names, before)}`,
    ].join("\n"),
  );
  const numbersOf = (is: "goesOn" | "isOwnFrame") =>
    changed.flatMap((one, at) => (one[is] ? at + 1 : [])).join("、");
  const [going, own] = [numbersOf("goesOn"), numbersOf("isOwnFrame")];
  const things = thingsIn(changed).map(
    ({ title, until }, at) => `东西${at + 1}：照片「${title}」拍的，到这一段才亮相：${until}`,
  );
  const notes = [
    changed.some((one) => newPictures(one).length > 0) &&
      `文字写明新配的图片拍的是片里哪个人的，在 segments 后面再写一项 "photos":{"@<ref:…>":"人物名"}，每张图片只写一次；拍东西、地点的，只有这一段才是那副样子的（小时候、换装），和没写明的都不写。`,
    going && `第 ${going} 段接着上一段的结尾演：开头只换了动作或配了图片也写 ""，换了时间、天气或地点才写。`,
    own && `第 ${own} 段的首帧是另外画的：开头和改之前一样，或者和首帧一样，都写 ""。`,
    things.length > 0 && THINGS,
  ];
  return [
    `片里的人物：${listed.join("、") || "没有人"}`,
    ...(things.length > 0 ? [`留到后面才亮相的东西：\n${things.join("\n")}`] : []),
    ...segments,
    (things.length > 0 ? FORM.replace('"first":"…"', '"first":"…","things":["…"]') : FORM) +
      notes.filter(Boolean).join(""),
  ].join("\n\n");
}

/** Of each segment; nothing for one that the model has not read, or of which it tells only what stands nowhere. */
export function presentIn(answer: string, changed: Changed[], names: string[]): (Present | undefined)[] {
  const { segments: all, photos: pictured } = objectWithList(answer, "segments") ?? {};
  const segments = recordsOf(all);
  const things = thingsIn(changed).map(({ id }) => id);
  return changed.map((one, at) => {
    const { now } = one;
    const told = segments.find(({ segment }) => Number(/\d+/.exec(asText(segment))) === at + 1);
    if (told?.seen === undefined) return undefined;
    const photoOf = (words: string, thing: number) =>
      things[thing - 1] ? promptMarker(things[thing - 1]) : words;
    const first = typeof told.first === "string" ? told.first.trim() : undefined;
    const shown = {
      first: first?.replace(/[（(]?东西(\d+)[）)]?/g, photoOf),
      things: things.filter((_, thing) => namesIn(told.things).includes(`东西${thing + 1}`)),
    };
    if (names.length === 0) return { seen: [], says: [], renamed: {}, ...shown };
    const text = `${now.prompt}\n${now.line}`;
    const renamed = Object.fromEntries(
      Object.entries(fieldsOf(told.renamed)).flatMap(([other, name]) => {
        const person = personCalled(trimmedText(name), names);
        return person && text.includes(other) && !personCalled(other, names) ? [[other, person]] : [];
      }),
    );
    // The question tells how they look behind their names: 林夏（短发）.
    const nameOf = (given: string) => {
      const name = calledName(given);
      return renamed[name] ?? personCalled(name, names) ?? (text.includes(name) ? name : undefined);
    };
    const given = namesIn(told.seen);
    const seen = given.flatMap((name) => nameOf(name) ?? []).filter((name) => !isNarrator(name));
    if (given.length > 0 && seen.length === 0) return undefined;
    const says = recordsOf(listOf(told.says)).flatMap(({ who, line }) => {
      const speaker = nameOf(trimmedText(who));
      return speaker ? [{ speaker, text: cleanText(line) }] : [];
    });
    const photos = Object.fromEntries(
      newPictures(one).flatMap((id) => {
        const person = nameOf(trimmedText(fieldsOf(pictured)[promptMarker(id)]));
        return person && [...names, ...seen].includes(person) ? [[id, person]] : [];
      }),
    );
    return { seen: [...new Set(seen)], says, renamed, photos, ...shown };
  });
}
