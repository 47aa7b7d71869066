// The steps of a shot study. This chat cannot see, so each description says that it is a stand-in.
import type { Turn } from "./asked";
import { fieldOf, hasFailed } from "./results";

/**
 * With 23 shots, `study` writes three briefs of 10, 10 and 3 shots, each followed by its own merge
 * command.
 */
const SHOTS_A_BRIEF = 10;
const STATE = {
  timing: { status: "measured", precisionSeconds: 0.04, method: "video-shots seed" },
  executionMode: "local-assisted",
  source: { rangeStartSeconds: 0 },
};

const standIn = ({ id, start, end }: { id: string; start: number; end: number }) => ({
  id,
  size: "medium",
  category: "subject",
  camera: "static",
  frame: `练习网关看不见画面，这是 ${start} 秒到 ${end} 秒的占位描述`,
  note: "声音未听取",
});

const call = (tool: string, args: object, thought: string) => ({ thought, tool, args });
const delegate = (thought: string, ...lines: string[]) => ({
  kind: "delegate",
  thought,
  brief: lines.join("\n"),
});
const write = (name: string, content: object) => `写入 ${name}：\n${JSON.stringify(content)}`;

/** Yields a step, is given its result, and ends with the reply. */
function* study(film: string, instructions: string): Generator<object, string, string> {
  const lines = instructions.match(/^node .+$/gm) ?? [];
  // Picks commands out of the skill's instructions by their words, in the order in which they
  // stand there. The film's name is put in by a function, because `replace` would give a `$` in a
  // plain string a special meaning.
  const commands = (words: RegExp) =>
    lines.filter((line) => words.test(line)).map((line) => line.replace("clip.mp4", () => film));

  function* read(rel: string): Generator<object, string, string> {
    // Each piece is asked for from the length of the text gathered so far, until a result no
    // longer says that it is truncated. Each piece is a step of its own, so a long file takes
    // several turns.
    for (let text = ""; ; ) {
      const piece = yield call("folder_read_file", { rel, offset: text.length }, `读 ${rel}`);
      text += fieldOf(piece, "text");
      if (!/"truncated":\s*true/.test(piece)) return text;
    }
  }

  yield delegate("先测量切点和运动", "依次运行：", ...commands(/ (?:seed|frames shots\.json|sheet) /));
  const { shots } = JSON.parse(yield* read("shots.json")) as { shots: Parameters<typeof standIn>[0][] };
  const sheet = yield call(
    "folder_import_to_canvas",
    { rel: "sheets/sheet-a01.jpg", title: "关键帧联系表" },
    "导入联系表",
  );
  yield call("canvas_get_node", { id: fieldOf(sheet, "node_id") }, "看联系表");
  for (let first = 0; first < shots.length; first += SHOTS_A_BRIEF) {
    const notes = { shots: shots.slice(first, first + SHOTS_A_BRIEF).map(standIn) };
    yield delegate("写入标注", write("notes.json", notes), ...commands(/merge-notes/));
  }
  const finishing = commands(/ validate |canvas-plan|build-report| render /);
  yield delegate("过门，做报告", write("analysis-state.json", STATE), ...finishing);
  const table = (yield* read("plan-1/canvas-table.md")).match(/^\| .+ \|$/gm) ?? [];
  const names = yield call(
    "read_skill_file",
    { id: "shot-by-shot-study", path: "references/vocabularies.md" },
    "查词表的中文名称",
  );
  const words = [...names.matchAll(/\| `([\w-]+)` \| ([^|]+?) \|/g)].map(([, key, name]) => [key, name]);
  // A key is replaced only as a whole word between spaces, slashes or the ends of the cell. The
  // lookahead leaves the closing separator in place, so that it can also open the next match.
  const inChinese = (cell: string) =>
    words
      .reduce(
        (text, [key, name]) => text.replace(new RegExp(`(^|[\\s/])${key}(?=$|[\\s/])`, "g"), `$1${name}`),
        cell,
      )
      .replace(/ \[[\w-]+\]/g, "")
      .replace("unverified", "待复核");
  // The second line of a Markdown table is its separator and is skipped. "| 1 | static |" loses
  // two characters at both ends and splits into "1" and "static".
  const [columns, , ...rows] = table.map((line) => line.slice(2, -2).split(" | ").map(inChinese));
  yield call(
    "canvas_write_table",
    { title: "03-逐镜分析表", columns, rows: rows.slice(0, 200) },
    "镜头表放上画布",
  );
  return `${film} 共 ${shots.length} 镜，镜头表已经放在画布上，报告是文件夹里的 report-1/index.html。时间是实测的；练习网关看不见画面，描述只是占位。`;
}

/** Walks the steps again with the results that the conversation holds, and answers the first one without a result. */
export function studyStep(film: string, instructions: string, after: Turn[]): object {
  // The generator starts afresh on each call and is fed the old results in order. Its steps must
  // therefore depend on nothing but the arguments and those results, and each step takes exactly
  // one result; otherwise results would reach the wrong `yield`.
  const steps = study(film, instructions);
  let step = steps.next();
  for (const { text } of after) {
    // `load_skill` ran before the study began and answers none of its steps.
    if (!/^\[tool:(?!load_skill)/.test(text)) continue;
    if (hasFailed(text) || /"status":\s*"(?:blocked|error)"/.test(text)) {
      return {
        thought: "先停下",
        reply: `拉片没有做完：${fieldOf(text, "summary") || fieldOf(text, "error")}`,
      };
    }
    step = steps.next(text);
  }
  return step.done ? { thought: "可以收尾了", reply: step.value } : step.value;
}
