/*
 * Turns the present state of a film into the next tool call, question or reply. A step reads what
 * the film already holds and gives an envelope for what is lacking, or a falsy value once nothing
 * is. Builders such as `read`, `ask` and `draw` make such steps, and `firstOf` runs a list of them
 * up to the first envelope, so the order of a list is the order of the work. No step keeps notes
 * of its own: progress is read again from results, answers and pictures at every call.
 */
import { asking, calling, nodesWait } from "../progress";
import { fieldOf } from "../results";
import { clipsOf, sixFields } from "./clips";
import { baseOf, drawing, type Film, productOf } from "./film";
import { COLUMNS, LEAD, placeOf, planOf, RIVAL, storyboardOf, titleOf } from "./story";

/** The steps of the staged skills. Each answers its envelope, or nothing when it is done. */
export type Step = (film: Film) => object | undefined | false;

/** Done before the stage that a brief has opened. */
export const before =
  (stage: number, ...steps: Step[]): Step =>
  (film) =>
    film.handoff < stage && firstOf(film, steps);

/**
 * Steps after the first envelope are not even called, so a step may count on what those before it
 * have brought in. A `false` from a `&&` chain counts as done, and an empty list gives undefined.
 */
export function firstOf(film: Film, steps: Step[]): object | undefined {
  for (const step of steps) {
    const envelope = step(film);
    if (envelope) return envelope;
  }
  return undefined;
}

/** Each is a path, or the beginning of one that the skill names, and after a "#" perhaps a section. */
export const read =
  (...papers: string[]): Step =>
  (film) => {
    // Papers that the film already has drop out as empty lists, so the rest are asked for together
    // in one round and only those still absent are asked for again.
    const calls = papers.flatMap((paper) => {
      const [name, section] = paper.split("#");
      // A name such as "Stage2" is only a beginning: the path runs on in the system text up to the
      // next backtick or double quote. Other names make a full path by themselves.
      const path = name.startsWith("Stage")
        ? film.system.match(new RegExp(`stages/${name}[^\`"]*`))?.[0]
        : `references/${name}.md`;
      return film.paper(name, section)
        ? []
        : { tool: "read_skill_file", args: { id: film.skill, path, section } };
    });
    return calls.length > 0 && calling(calls);
  };

/** Every staged skill begins with the calls of its first block. */
export const firstReads: Step = ({ system, results }) =>
  results("read_skill_file").length === 0 &&
  JSON.parse(system.match(/<skill[\s\S]*?```json\n(.*)/)?.[1] ?? "false");

/**
 * The header is also the pattern by which the answer is found again. It is read as a regular
 * expression, so brackets, dots and the like in it would change what it matches.
 */
export const ask =
  (header: string, question: string, options: string[], more = {}): Step =>
  (film) =>
    film.answers(new RegExp(header)).length === 0 && asking(header, question, options, more);

/**
 * In a one-shot film the wrapped step counts as done, and `firstOf` goes on to the next.
 */
export const unlessOneShot =
  (step: Step): Step =>
  (film) =>
    !film.isOneShot && step(film);

/**
 * Offers five outlines at a time, and five further ones as long as the latest answer asks for 换一批.
 */
export const outlines: Step = (film) => {
  const answers = film.answers(/大纲/);
  if (answers.length > 0 && !answers.at(-1)!.includes("换一批")) return undefined;
  const library = fieldOf(film.paper("story-ideas") ?? "", "content");
  // Splitting at the numbered headings leaves each chapter's title as its first line, from which
  // `placeOf` takes the place. Table rows need four cells, and the heading row is skipped by its
  // first cell, 原型名称.
  const archetypes = library
    .split(/^## \d+\. /m)
    .flatMap((chapter) =>
      [...chapter.matchAll(/^\| (?!原型名称)(.+?) \| (.+?) \| (.+?) \| (.+?) \|$/gm)].map(([, ...cells]) => [
        placeOf(chapter.split("\n")[0]),
        ...cells,
      ]),
    );
  const cards = [..."ABCDE"].map((letter, index) => {
    // Each answer moves the window by five: the first round shows entries 0 to 4, the second 5 to
    // 9, wrapping at the end of the list. With no entries the index is NaN, and `?? []` keeps the
    // destructuring from throwing.
    const [place, name, opening, rising, turn] =
      archetypes[(answers.length * 5 + index) % archetypes.length] ?? [];
    // The factors 2 and 3 share no divisor with 5, so the five cards get five different E and five
    // different P numbers. The fourth card (index 3) gets H4/E2/P5.
    const fields = {
      地点: place,
      钩子: opening,
      "40%失败": rising,
      "50%实测": `${LEAD}当面试给${RIVAL}看`,
      抽卡DNA: `H${index + 1}/E${((index * 2) % 5) + 1}/P${((index * 3) % 5) + 1}`,
    };
    return {
      label: `${letter}《${name}》`,
      description: `改编自原型「${name}」：${turn}`,
      fields: Object.entries(fields).map(([label, value]) => ({ label, value })),
    };
  });
  // The last option must contain the words that the check at the top looks for, or no second round
  // would start.
  return asking("Stage 2 大纲 5选1", "请选一套大纲。", [...cards, "换一批"]);
};

/** Only dramas write the table that they have had audited. */
export const isDrama = (skill: string) => skill.startsWith("duanju-") || skill === "daihuo-shipin";

/**
 * A drama needs two calls: the audit gets the rows, then the write names only the title and
 * `audited`. Other skills send their rows straight to the canvas. A table once written ends the
 * step.
 */
export function writtenTable(
  { results, name, skill }: Pick<Film, "results" | "name" | "skill">,
  rows: string[][],
): object | undefined {
  if (results("canvas_write_table").length > 0) return undefined;
  if (!isDrama(skill))
    return { tool: "canvas_write_table", args: { title: titleOf(name), columns: COLUMNS, rows } };
  // Only the latest report counts. The test is on the exact text, without a space after the colon,
  // and a report that fails it ends in a reply with its reason, not in another audit.
  const report = results("audit_dialogue").at(-1);
  if (!report) return { tool: "audit_dialogue", args: { columns: COLUMNS, rows } };
  if (!report.includes('"passed":true')) return { reply: `分镜没有通过质检：${fieldOf(report, "reason")}` };
  return { tool: "canvas_write_table", args: { title: titleOf(name), audited: true } };
}

export const table: Step = (film) => writtenTable(film, storyboardOf(film.seconds, film.product, film.place));

/** Only a drama's brief brings the storyboard along. */
export const recallTable: Step = ({ rows, texts, results }) =>
  rows.length === 0 &&
  results("canvas_get_node").length === 0 && {
    tool: "canvas_get_node",
    args: { id: texts[0].match(/画布已有文档节点.*\((\S+)\)/)?.[1] },
  };

/**
 * Pictures are told apart by exact title alone, so a title must come out the same at every call,
 * or its picture would be drawn again.
 */
export const draw =
  (titlesOf: (film: Film) => string[]): Step =>
  (film) => {
    const missing = titlesOf(film).filter(
      (title) => !film.pictures.some((picture) => picture.title === title),
    );
    return missing.length > 0 && drawing(film, missing);
  };

const CAST = [`角色_1_主角${LEAD}`, `角色_2_${RIVAL}`, "场景_2A"];
/**
 * A photo from the user takes the place of the drawn product picture.
 */
export const basePictures = (...more: string[]) =>
  draw(({ photo }) => [...CAST, ...more, ...(photo ? [] : ["产品_1"])]);

/** `each` tells how many a clip gets, by the number of clips and whether it shows the product. */
export const keyframes = (each: (clips: number, showsProduct: boolean) => number) =>
  draw(({ seconds }) =>
    planOf(seconds).flatMap(({ clip, product }, _, all) =>
      Array.from({ length: each(all.length, product) }, (_, index) => `Clip0${clip}_KF${index + 1}`),
    ),
  );

export const nineSlots = [
  draw(({ product, photo }) =>
    [...CAST.map((title, index) => `@图${index + 1}_${title}`), ...(photo ? [] : ["@图9_产品_1"])].map(
      (title) => `${title}_${product}`,
    ),
  ),
  draw(({ product }) =>
    [4, 5, 6, 7, 8].map((slot) => `@图${slot}_Clip0${slot < 6 ? 1 : 2}_KF${slot}_${product}`),
  ),
];

/**
 * A clip gets at most nine pictures: the base ones, then its own keyframes, with the product last.
 * The product's share is set aside first, so with one product picture the others are cut to eight
 * and the product is not crowded out.
 */
export const clipsFor = (film: Film) =>
  clipsOf(film.rows, (clip, showsProduct) => {
    const product = showsProduct ? productOf(film) : [];
    const own = film.pictures.filter(({ title }) => title.includes(`Clip0${clip}_`));
    return [...[...baseOf(film), ...own].slice(0, 9 - product.length), ...product];
  });

/**
 * Once any `generate_video` result is there, the wrapped step no longer runs, which keeps clips
 * from being placed twice.
 */
const unlessPlaced =
  (step: Step): Step =>
  (film) =>
    film.results("generate_video").length > 0 ? nodesWait(film) : step(film);

export const auditedClips = unlessPlaced((film) => {
  // The host has kept the prompts, and says how to place the clips that are missing.
  const placing = film.texts.join("\n").match(/^\[system\] 还有分段没有建成.*?(\{.*\})/m)?.[1];
  // The host's own call goes before the audit. Its JSON must stand on the same line as the note,
  // since the dot does not cross line breaks.
  if (placing) return JSON.parse(placing);
  const report = film.results("audit_video_prompt").at(-1);
  if (!report)
    return { tool: "audit_video_prompt", args: { segment_group: film.name, clips: clipsFor(film) } };
  if (!report.includes('"passed":true')) return { reply: `提示词没有通过审查：${fieldOf(report, "reason")}` };
  return { tool: "generate_video", args: { audited: true, segment_group: film.name } };
});

/**
 * Places the clips in one round without an audit, each call carrying its whole clip.
 */
export const plainClips = unlessPlaced((film) =>
  calling(
    clipsFor(film).map((clip) => ({ tool: "generate_video", args: { ...clip, segment_group: film.name } })),
  ),
);

export const singleClip = unlessPlaced(({ pictures }) => {
  const prompt = sixFields(
    ["<Subject 1>: 橘猫，来自 @图1。"],
    "橘猫偷吃被抓。",
    ["全程保持画面干净。", "[Shot 1] 前爪伸向盘沿。", "[Shot 2] At 00:06.000, 它抬头看镜头。"],
    "厨房底噪。",
  );
  return {
    tool: "generate_video",
    args: { title: "涨粉短片", prompt, seconds: 15, ratio: "9:16", reference_node_ids: [pictures[0].id] },
  };
});
