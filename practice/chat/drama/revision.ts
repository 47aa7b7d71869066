/*
 * Answers a user who wants something changed in a film under way or done: a picture, a spoken
 * line, the length or a cover. The user's last word marks a point in the turns, and the calls made
 * after it tell how much of the change is carried out, so the same functions run again on later
 * requests until nothing is missing. Notes from the host widen the work to outdated keyframes and
 * clips. A falsy result passes the request to the next candidate. Positions are used on both turns
 * and texts, so the two have to run in parallel.
 */
import { calling, isHostNote, isOfDoneFilm, type Progress, progressOf } from "../progress";
import { clipsIn, NUMBER, numeral, OPEN_WISH, recut } from "../recut";
import type { Picture } from "./clips";
import { drawing, type Film, LOOK } from "./film";
import { clipsFor, isDrama, type Step, writtenTable } from "./steps";
import { LEAD, RIVAL, storyboardOf } from "./story";

const OPEN_ENDING = { reply: "结尾想怎么收？把最后一句写给我就行，例如：最后一句改成「这一次我不走了」。" };

/** What the user wants changed in a film that is there or waits for a word. */

const numberIn = (wish: string, counted: string) =>
  numeral(wish.match(new RegExp(`(?:第\\s*)?(${NUMBER})\\s*(?:个|张|幅)?(?:${counted})`))?.[1]);

/** By its title, by its place in the film, or by what it shows. */
function pictureMeant(wish: string, pictures: Picture[]): Picture | undefined {
  // Clip02_KF1 and "clip 2 kf1" both become clip2kf1; the zero of Clip10 stays because a digit
  // stands before it.
  const compact = (text: string) => text.toLowerCase().replace(/[\s_]|(?<!\d)0/g, "");
  const titled = pictures.findLast(({ title }) => compact(wish).includes(compact(title)));
  if (titled) return titled;
  const clip = numberIn(wish, "段|片段|分段");
  const frames = pictures
    .filter(({ title }) => title.includes("KF") && (clip === 0 || title.startsWith(`Clip0${clip}_`)))
    .sort((one, other) => one.title.localeCompare(other.title));
  const frame = numberIn(
    wish.replace(new RegExp(`第?\\s*${NUMBER}\\s*(?:片|分)?段`), ""),
    "图|关键帧|画面|首帧",
  );
  // A keyframe word without a number means the first frame. A number beyond the frames gives
  // undefined here and does not fall through to the words below.
  if (frame > 0 || /关键帧|首帧/.test(wish)) return frames[Math.max(1, frame) - 1];
  // The first match counts, so 对手的衣服 means the rival although 衣服 alone means the lead. 背景音 is kept
  // out because it is about sound.
  const shown: [RegExp, string][] = [
    [new RegExp(`${RIVAL}|婆婆|对手|配角`), "角色_2"],
    [new RegExp(`${LEAD}|[主女]角|女主|衣服|[裙衫]|外套|发型`), "角色_1"],
    [/场景|背景(?!音)|地点|环境/, "场景_2A"],
    [/(?:产品|商品)[图换]/, "产品"],
  ];
  const mark = shown.find(([words]) => words.test(wish))?.[1];
  const isShown = ({ title }: Picture) => !!mark && title.replace(/^@图\d+_/, "").startsWith(mark);
  return pictures.length === 1 ? pictures[0] : pictures.find(isShown);
}

const secondsIn = (wish: string) =>
  Number(wish.match(/(\d+)\s*秒/)?.[1] ?? 60 * numeral(wish.match(new RegExp(`(${NUMBER})\\s*分钟`))?.[1]));

const quoted = (text: string) => [...text.matchAll(/「(.+?)」/g)].map(([, title]) => title);

/** Where the user's last word stands, and its first line. */
function wishIn({ turns }: Film): { at: number; wish: string } {
  // Index 0 holds the first wish or the brief and is passed over. When nothing has been said
  // since, at is -1 and the wish is empty, so the tests on its words fail.
  const at = turns.findLastIndex(
    ({ role, text }, index) =>
      index > 0 && role === "user" && (!isHostNote(text) || /^\[question_answer\]/.test(text)),
  );
  return { at, wish: turns[at]?.text.split("\n")[0].replace("[question_answer] ", "") ?? "" };
}

/** What the host has found out about a film that is done, which stands before the wish, and what it has said since. */
function toldIn({ texts }: Film, at: number): string[] {
  const begun = texts.findLastIndex((text) => text.startsWith("[system] 这部片子已经在画布上"));
  return texts.slice(begun < 0 ? at : begun).filter((text) => text.startsWith("[system] "));
}

/** A cover is no part of the film: the host refuses it once, and takes it when it is asked for again. */
export const cover: Step = (film) => {
  const { at, wish } = wishIn(film);
  const title = wish
    .match(/[画做要来].*?(封面|海报)|(封面|海报).*[画做要来]/)
    ?.slice(1)
    .find(Boolean);
  if (!title) return undefined;
  const { results, error } = progressOf(film.turns.slice(at));
  if (results("generate_image").length > 0) return { reply: `${title}已经画好，就在画布上。` };
  const prompt = `${film.product}的${title}，${LEAD}捧着它看向镜头`;
  // The refused call has to be repeated unchanged, which works because title and prompt derive
  // from the film and the wish alone. Any other error gives false and is left to nextStep.
  return (
    (!error || error.includes("原样再提交")) && {
      tool: "generate_image",
      args: { title, prompt, ratio: "9:16" },
    }
  );
};

/** The host has found pictures missing that the film needs. */
export const lost: Step = (film) => {
  const at = film.texts.findLastIndex((text) => text.startsWith("[system] 画布上已经没有"));
  const titles = [...(film.texts[at] ?? "").split("（")[0].matchAll(/「(.+?)」/g)].map(([, title]) => title);
  const since = progressOf(film.turns.slice(at)).results("generate_image").join();
  // The quotes are part of the search, so a drawn Clip01_KF10 does not pass for Clip01_KF1.
  const missing = titles.filter((title) => !since.includes(`"${title}"`));
  return missing.length > 0 && drawing(film, missing);
};

/** Its user was told that keyframes are from before a change, and wants them drawn anew. */
const offered: Step = (film) => {
  const { at, wish } = wishIn(film);
  const last = film.turns.slice(0, at).findLast(({ role }) => role === "assistant")?.text;
  const titles = quoted(last?.match(/关键帧(「.*」).*告诉我/)?.[1] ?? "");
  if (titles.length === 0 || !/重[画绘]/.test(wish) || pictureMeant(wish, film.pictures)) return undefined;
  const drawn = progressOf(film.turns.slice(at)).results("generate_image").join();
  const missing = titles.filter((title) => !drawn.includes(`"${title}"`));
  return missing.length > 0 ? drawing(film, missing) : { reply: "关键帧已经重画，各段也用上了。" };
};

/** Its user has put other photos on the cards that it was drawn from, and wants them in it. */
function renewed(film: Film): object | undefined {
  const { at, wish } = wishIn(film);
  const order = toldIn(film, at)
    .join("\n")
    .match(/照它更新时，现在就用原标题重画(.*)；没有要求/)?.[1];
  if (!order || !/更新/.test(wish)) return undefined;
  const drawn = progressOf(film.turns.slice(at)).results("generate_image").join();
  // The order comes in stages parted by 画好以后. The first stage with an undrawn title is sent alone,
  // so later pictures wait for those they follow.
  const steps = order
    .split("画好以后")
    .map((step) => quoted(step).filter((title) => !drawn.includes(`"${title}"`)));
  const next = steps.find(({ length }) => length > 0);
  const lead = order.match(/角色_1[^」]*」（引用 ([^、）]+)/)?.[1] ?? film.lead;
  return next
    ? drawing({ ...film, lead }, next)
    : { reply: "照换过的图重画好了，各段也用上了，重新生成就能看到。" };
}

/** Of a film that is done its clips may be changed, too. */
export function changeOfDone(film: Film): object | undefined {
  const { at, wish } = wishIn(film);
  const since = film.turns.slice(at);
  const told = toldIn(film, at).join("\n");
  const anew = renewed(film);
  if (anew) return anew;
  if (
    /更新/.test(wish) &&
    /^(?:\[system\] (?:各段已照新分镜重写|分镜已改。「.*的提示词已换上新台词。已经)|用户自己重画了图片)/m.test(
      told,
    )
  ) {
    const outdated = told.match(/^关键帧「.*」还是照旧图画的/m)?.[0];
    const more = outdated ? `${outdated}，要一起换就告诉我重画。` : "";
    return { reply: `各段已经照改过的内容更新，重新生成就能看到。${more}` };
  }
  const drawn = progressOf(since).results("generate_image").length > 0;
  const isOfClips = !/[「图]|关键帧|台词/.test(wish);
  // The order matters: missing pictures come first, so the reply about redrawn ones is reached
  // when none is left, and recut is tried before revision can take the wish for a new length or an
  // unnamed picture.
  return (
    (/更新|补/.test(wish) && lost(film)) ||
    (/更新/.test(wish) && drawn && { reply: "删掉的图片已经补画，各段也用上了。" }) ||
    offered(film) ||
    (isOfClips && recut(wish, since, clipsIn(film.texts))) ||
    revision(film) ||
    (/改|换|调|加|去掉|删|[短长快慢多少大小亮暗]一?[点些]|[段句镜]|台词/.test(wish) && !/[?？]\s*$/.test(wish)
      ? OPEN_WISH
      : undefined)
  );
}

/** The story in another length. Lines that the user has changed stay theirs. */
function resized({ rows, seconds, product, place }: Film, length: number): string[][] {
  // The storyboard of the old length shows which generated line each row started from. If it gave
  // A to shot 3 and the user made that B, a new row with A gets B; a line not found in it stays as
  // generated.
  const before = storyboardOf(seconds, product, place);
  return storyboardOf(length, product, place).map((row) => {
    const own = rows[before.findIndex(([, , , cell]) => cell === row[3])];
    return own ? row.with(3, own[3]) : row;
  });
}

/** Where the host does not write the clips anew, they follow a storyboard of another length one by one. */
function relaid(film: Film, { texts, results }: Progress, rows: string[][]): object | undefined {
  if (!texts.some((text) => text.includes("还没有写进视频节点"))) return undefined;
  const [ids, clips] = [clipsIn(film.texts), clipsFor({ ...film, rows })];
  // With two nodes and three clips, the first two clips overwrite the nodes; the third is
  // generated in a later round, once the updates have results and a segment_group is known.
  const kept = clips.slice(0, ids.length).map(({ prompt, reference_node_ids }, index) => ({
    tool: "canvas_update_node",
    args: { id: ids[index], prompt, reference_node_ids },
  }));
  if (results("canvas_update_node").length === 0) return calling(kept);
  const segment_group = texts.join("\n").match(/segment_group 写「(.+?)」/)?.[1];
  const added = segment_group ? clips.slice(ids.length) : [];
  if (added.length === 0 || results("generate_video").length > 0) return undefined;
  if (!isDrama(film.skill))
    return calling(added.map((clip) => ({ tool: "generate_video", args: { ...clip, segment_group } })));
  return results("audit_video_prompt").length === 0
    ? { tool: "audit_video_prompt", args: { segment_group, clips: added } }
    : { tool: "generate_video", args: { audited: true, segment_group } };
}

/** The picture that is meant, else the first line of the storyboard. */
export const revision: Step = (film) => {
  const { turns, pictures, rows } = film;
  const { at, wish } = wishIn(film);
  const isChange = /调整|修改|改|重[绘画]|换|不满意/.test(wish);
  const isLine = /台词|那?句/.test(wish);
  const named = isChange && !isLine ? pictureMeant(wish, pictures) : undefined;
  const isAdded = /[加补]一?句/.test(wish);
  if (isChange && /结尾|结局/.test(wish) && !wish.includes("「")) return OPEN_ENDING;
  // Words for a shot, clip or line switch the length off, so 第2镜改成3秒 does not resize the film.
  const length = /[镜段句「]|Clip|一下/.test(wish) ? 0 : secondsIn(wish);
  const isMeant =
    isAdded ||
    /调整|修改|改成|重绘|不满意/.test(wish) ||
    (isChange && isLine && wish.includes("「")) ||
    (length > 0 && isOfDoneFilm(turns));
  if (!named && (rows.length === 0 || !isMeant)) return undefined;
  const redraws = named || (pictures.length > 0 && !wish.includes("「"));
  if (redraws && !named && !length && !/重[绘画]|不满意/.test(wish)) return OPEN_WISH;

  const since = progressOf(turns.slice(at));
  const notes = toldIn(film, at);
  const clips = notes.flatMap((text) => quoted(text.match(/(「.*)的视频节点已改用新图/)?.[1] ?? ""));
  const outdated = notes.flatMap((text) =>
    quoted(text.match(/^(?:\[system\] )?关键帧(「.*」)还是照旧图/m)?.[1] ?? ""),
  );
  const spokenIn = notes.flatMap((text) => quoted(text.match(/(「.*)的提示词已换上新台词/)?.[1] ?? ""));
  const reply = [
    "已经按你的意见改好了。",
    clips.length > 0 ? `「${[...new Set(clips)].join("」「")}」也换成了新图，重新生成后就能看到。` : "",
    spokenIn.length > 0 ? `「${spokenIn.join("」「")}」也换上了新台词，重新生成后就能听到。` : "",
  ];
  // Who has answered a card with a wish is asked again, unless they have agreed to what follows.
  const agreed = film.texts.findLast((text) => text.startsWith("[system] 用户同意往下做")) ?? "";
  const card =
    !agreed && turns[at]?.text.startsWith("[question_answer]") && turns[at - 1]?.text.match(/\{.*\}/s)?.[0];
  const answer = card ? (JSON.parse(card) as object) : { reply: reply.join("") };
  // Here undefined lets the road continue, for a user who has already agreed to go on after the
  // change.
  const done = agreed.includes("改完就接着做") ? undefined : answer;
  if (length) {
    const table = resized(film, length);
    const drawn = since.results("generate_image").join();
    const unfit = notes
      .flatMap((text) =>
        quoted(text.match(/^\[system\] 关键帧(「.*」)是照原来的分镜画的.*现在就用原标题/)?.[1] ?? ""),
      )
      .filter((title) => !drawn.includes(`"${title}"`));
    // The storyboard is written before the keyframes are redrawn, and they are drawn with the new
    // rows, since drawing reads from them whether a clip shows the product.
    const step =
      writtenTable({ ...film, results: since.results }, table) ??
      (unfit.length > 0 ? drawing({ ...film, rows: table }, unfit) : undefined);
    if (step || !named) return step ?? relaid(film, since, table) ?? done;
  }
  if (redraws) {
    const drawn = since.results("generate_image").join();
    const { title } = named ?? pictures.at(-1)!;
    // The picture that is meant goes together with the keyframes reported as outdated; the look is
    // applied to that picture alone.
    const missing = [title, ...outdated].filter((one) => !drawn.includes(`"${one}"`));
    const look = wish.match(LOOK)?.[1];
    return missing.length > 0 ? drawing(film, missing, { title, look }) : done;
  }
  // Two quotes are the old line and the new one. A single quote is the new line, and unless a shot
  // already speaks it, the shot is found by 最后 or by number. Without a quote a stock line is used.
  const [old, line = old ?? "今天这本账必须交出来"] = quoted(wish);
  const spoken = rows.findIndex((row) => row[3].includes(`「${old}」`));
  const numbered = Math.max(1, numberIn(wish, "句|镜")) - 1;
  const isLast = (isAdded && !/开头/.test(wish)) || /最后|结尾|结局/.test(wish);
  // A quoted line that is found outranks 最后, which outranks a number; without a number, numbered
  // is 0, the first shot.
  const shot = spoken >= 0 ? spoken : isLast ? rows.length - 1 : numbered;
  // What stands before the quote, such as the speaker, is kept. 加一句「别回来」 on a last shot with 「你走」
  // gives 「你走，别回来」.
  const changed = rows.map((row, index) =>
    index === shot
      ? row.with(
          3,
          row[3].replace(/「(.*?)」.*/, (_, said) => `「${isAdded ? `${said}，` : ""}${line}」`),
        )
      : row,
  );
  // Passing the results since this wish keeps an earlier write of the storyboard from passing for
  // this change.
  return writtenTable({ ...film, results: since.results }, changed) ?? done;
};
