import type { Asked, Call } from "../asked";
import { calling, isHostNote, progressOf, skillIn } from "../progress";
import { partsIn } from "../recut";
import { fieldOf } from "../results";
import type { Picture } from "./clips";
import { HOME, LEAD, outlineIn, productIn, RIVAL } from "./story";

/** A staged film as far as the conversation shows it, which may be no more than the brief of a handoff. */

const CELL = '"((?:[^"\\\\]|\\\\.)*)"';
/**
 * Both patterns capture the same five cells, so rows come out alike from a tool call and from a
 * table. Escapes inside JSON cells stay as written.
 */
const JSON_ROW = new RegExp(`\\["(Shot \\d+[^"]*)",${CELL},${CELL},${CELL},${CELL}\\]`, "g");
const MARKDOWN_ROW = /^\| (Shot \d+.*?) \| (.*?) \| (.*?) \| (.*?) \| (.*?) \|$/gm;

const rowsIn = (text: string) =>
  [...text.matchAll(JSON_ROW), ...text.matchAll(MARKDOWN_ROW)].map((row) => row.slice(1));

const LEAD_PHOTO = /(?:[男女]主|主角)[^，。\n]{0,6}照片/;

/** "上次一键直出的片子太短" only speaks of it. */
const isOneShot = (clause: string) =>
  /^(?:⚡\s*)?(?:请|直接|剩下的?|后面|都|确认并)*一键直出(?:剩余全流程|一?[条部个支].*(?:短剧|视频))?吧?$/.test(
    clause.trim(),
  );

export function filmOf({ system, turns: all }: Asked) {
  const briefAt = all.findLastIndex(({ text }) => text.startsWith("[分步阶段交接]"));
  const firstResult = all.findIndex(({ text }) => text.startsWith("[tool:"));
  // What the user says while the film is being made belongs to it; before the first result there is only old talk.
  const wishAt = all
    .slice(0, firstResult < 0 ? undefined : firstResult)
    .findLastIndex(({ role, text }) => role === "user" && !isHostNote(text));
  // Without a brief or a wish the index is -1, and the slice keeps just the last turn.
  const turns = all.slice(briefAt >= 0 ? briefAt : wishAt);
  const progress = progressOf(turns);
  const { texts, results, answers } = progress;
  const [first = ""] = texts;
  const wish =
    briefAt >= 0 ? (first.match(/^- 原始创作需求：(.*)$/m)?.[1] ?? "") : first.split("\n\n附件：\n")[0];
  // Listed, attached and generated pictures are joined in this order below: a later one replaces
  // an earlier one of the same title but keeps its place in the list.
  const listed = [...first.matchAll(/^ {2}\S+ (\S+) \[\w+\] (\S+)/gm)].map(([, id, title]) => ({
    id,
    title,
  }));
  const parts = partsIn(texts, "图片").map(([title, id]) => ({ title, id }));
  const made = results("generate_image").map((result) => ({
    id: fieldOf(result, "node_id"),
    title: fieldOf(result, "title"),
  }));
  // The last text with rows replaces earlier storyboards whole; rows are not merged across texts.
  const rows = texts.map(rowsIn).findLast((found) => found.length > 0) ?? [];
  const picked = answers(/大纲/).at(-1) ?? "";
  const card = picked && texts.join("\n").match(new RegExp(`"label":"${picked}".*?\\]`))?.[0];
  const outline = outlineIn(card || texts.findLast((text) => text.includes("分镜剧本 · 《")) || "");
  // A film under way is as long as its storyboard.
  const told = rows.at(-1)?.[0].match(/–([\d.]+)s/)?.[1];
  // The answer stands before the wish, so the first match prefers it: 45秒 answered to a wish for
  // 30秒 gives 45. No match gives NaN, which fails the range test below and ends as 30, as does a
  // length outside 15 to 90.
  const seconds = Number(told ?? `${answers(/时长/).at(-1) ?? ""} ${wish}`.match(/(\d+)\s*(?:秒|s\b)/)?.[1]);
  const said = texts.filter((text) => !text.startsWith("[tool:")).join("\n");
  // Ids named here are dropped before titles are merged, so an older picture of the same title can
  // come back into use.
  const replaced = [...said.matchAll(/不再用 ([^。]*)/g)].flatMap(([, ids]) => ids!.split(", "));
  const photos = [...said.matchAll(/^- 图片「([^」]*)」（(?:画布节点|主体|.*?node_id 写) (\S+?)[ ）]/gm)];
  return {
    ...progress,
    turns,
    wish,
    system,
    skill: skillIn(system),
    /** The stage that a brief has opened; 0 without one. */
    handoff: briefAt >= 0 ? Number(first.match(/Stage[ -]0?(\d)/)?.[1]) : 0,
    // The host has read whether anything is to be seen first.
    isOneShot:
      !texts.some((text) => text.includes("但要先看过才往下做")) &&
      (texts.some((text) => text.includes("用户要的就是「一键直出」")) ||
        [wish, ...answers(/./)].some((text) => text.split(/[，。！；：\s]/).some(isOneShot))),
    seconds: seconds >= 15 && seconds <= 90 ? seconds : 30,
    product: productIn(wish),
    photo: [...texts.join("\n").matchAll(/(?:已在画布上，|原始产品参考图 )node_id：([^,。（]+)/g)].at(
      -1,
    )?.[1],
    lead: photos.findLast(([, title]) => /[男女]主|主角/.test(title!) || LEAD_PHOTO.test(said))?.[2],
    rows,
    name: outline.name,
    place: rows[0]?.[2]?.match(/，([\u4e00-\u9fa5]{2,4})里，/)?.[1] ?? outline.place,
    /** Of each title the newest. */
    pictures: [
      ...new Map(
        [...listed, ...parts, ...made]
          .filter(({ id }) => !replaced.includes(id))
          .map((picture): [string, Picture] => [picture.title, picture]),
      ).values(),
    ],
    // With a section asked for, a result of that section or one with an empty section field will
    // do; without one the path alone decides.
    paper: (name: string, section = "") =>
      results("read_skill_file").findLast(
        (result) =>
          fieldOf(result, "path").includes(name) &&
          [section, ""].includes(section && fieldOf(result, "section")),
      ),
  };
}

export type Film = ReturnType<typeof filmOf>;

const WHITE = "纯白无缝背景（#FFFFFF）。";

export function promptFor(title: string, product: string, place = HOME): string {
  if (title.includes("KF"))
    return `@图1 的${LEAD}与 @图2 的${RIVAL}在 @图3 的木桌两边对峙，中近景，神情紧绷（${title}）。`;
  if (title.includes("角色_1")) return `28 岁女性${LEAD}，穿米白色针织开衫。${WHITE}`;
  if (title.includes("角色_2")) return `56 岁女性${RIVAL}，穿酒红色外套。${WHITE}`;
  if (title.includes("场景"))
    return `${title.endsWith("B") ? "朝门" : "朝窗"}的${place}，一张木桌，午后的光。画面中空无一人。`;
  return title.includes("产品")
    ? `${product}。画面中仅出现一件完整单体商品。${WHITE}`
    : "一只橘猫蹲在餐桌边，窗口的侧光。单幅实拍画面，画面干净。";
}

/** What a wish wants to see in place of what is there. */
export const LOOK =
  /(?:[换改变]成|换上|穿上?|[换改]到|[换改](?=[^，。]*[衣衫裙裤装服袍帽鞋]))(?:一?[件身条个间片套])?([^，。！!；」「\s]{2,})/;

/**
 * A look replaces the part of the prompt it concerns: 红色风衣 turns 穿米白色针织开衫 into 穿红色风衣 and leaves
 * age and background alone. The replacements are functions, so a $ in the user's words is taken
 * literally.
 */
function redrawn(title: string, prompt: string, look = ""): string {
  if (!look) return `${prompt}换一个角度。`;
  if (title.includes("KF")) return `${prompt}${look}。`;
  if (title.includes("角色"))
    return /[衣衫裙裤装服袍帽鞋]/.test(look)
      ? prompt.replace(/穿[^。]*/, () => `穿${look}`)
      : prompt.replace("。", () => `，${look}。`);
  if (title.includes("场景")) return prompt.replace(/^.*?，/, () => `${look}，`);
  return title.includes("产品")
    ? prompt.replace(/^[^。]*/, () => look)
    : prompt.replace("。", () => `，${look}。`);
}

export const baseOf = ({ pictures }: Film) =>
  pictures
    .filter(({ title }) => /角色|场景/.test(title) && !title.includes("KF"))
    .sort((one, other) => rank(one) - rank(other));
const rank = ({ title }: Picture) =>
  ["角色_1", "角色_2", "场景_2A", "场景_2B"].findIndex((mark) => title.includes(mark));

/**
 * A product picture on the canvas goes before the user's photo, and at most one is returned.
 */
export const productOf = ({ pictures, photo }: Film): Picture[] =>
  [
    ...pictures.filter(({ title }) => title.includes("产品")),
    ...(photo ? [{ id: photo, title: "产品" }] : []),
  ].slice(0, 1);

/** One of them may be wanted with another look. */
export function drawing(film: Film, titles: string[], change?: { title: string; look?: string }) {
  // Number drops the leading zero of the title, so Clip02 finds the rows that start with Clip2｜.
  const showsProduct = (title: string) =>
    film.rows.some(
      ([, beat]) =>
        beat.startsWith(`Clip${Number(title.match(/Clip(\d+)/)?.[1])}｜`) && beat.includes("含产品"),
    );
  const calls = titles.map((title): Call => {
    const references = title.includes("KF")
      ? [...baseOf(film), ...(showsProduct(title) ? productOf(film) : [])]
      : title.includes("角色_1") && film.lead
        ? [{ id: film.lead }]
        : [];
    const prompt = promptFor(title, film.product, film.place);
    const args = {
      title,
      prompt: change?.title === title ? redrawn(title, prompt, change.look) : prompt,
      ratio: "9:16",
      reference_node_ids: references.map(({ id }) => id),
    };
    return { tool: "generate_image", args };
  });
  return calling(calls);
}
