/*
 * Builds the text that the model gets for the next step of a storyboard draft. buildDraftPrompt
 * asks phaseOf which step is due and hands the draft, the rules text and the last error to the
 * plan, repair or batch writer. Each writer returns lines in which false or an empty string means
 * nothing to say, and those are dropped before joining. The stage's part of the rules is found by
 * its heading, with a fallback when it is missing. The draft is only read here.
 */
import { distinct } from "../text";
import { type Batch, fastClipLimit, nextBatch, phaseOf, TOOL } from "./draft";
import { clipOfShot, type PlannedClip, productFlag, type StoryboardDraft } from "./draft-rows";
import { extractSpeakerPrefix } from "./lines";
import { localizedRepairIssues, repairRange } from "./repairs";
import { TOO_SHORT, UNDERSTATED } from "./shot-checks";
import { COLUMNS } from "./table";

/** What the model is told at each step of a draft. It sees nothing else, so each prompt stands alone. */

type Lines = (string | false)[];
const json = JSON.stringify;
const rowsFormat = (phase: string) => `格式 {"tool":"${TOOL}","args":{"phase":"${phase}","rows":[[...]]}}。`;

/**
 * Cuts the rules at lines that begin with "## " and returns the body under the one whose whole
 * first line equals the heading. Text before the first such line is skipped, and deeper headings
 * such as "### " stay inside their section. A missing or empty section gives "", which lets
 * callers choose a fallback with ||.
 */
function stageRules(rules: string, heading: string): string {
  const section = rules
    .split(/^## /m)
    .slice(1)
    .find((text) => text.split(/\r?\n/)[0] === heading);
  return section?.slice(heading.length).trim() ?? "";
}

const TESTS =
  "每次实测在同一镜里写出施加的动作和可见结果，并按 A 编号核销；处理掉前面埋下的危机道具；保留对手的质疑和否认。";
const LAST_CALL = "全片收尾由主角说一句带行动动词的短 CTA，≤10 字并留 ≥1s 静默。";

/**
 * A batch of several clips gets one part for each kind of clip in it, while a single clip gets
 * exactly one text. The reveal is tested before the ending, so when the film's only product clip
 * is also its last, the first batch of that clip gets the reveal and later batches get the ending.
 */
function beatRule({ clips, first }: Batch, isLast: boolean, revealsProduct: boolean): string {
  if (clips.length > 1) {
    const parts: Lines = [
      clips.some(({ product }) => !product) &&
        "**无产品纯剧 Clip**：全片前 40% 不出现目标产品、替代品、品类词和提前的泼洒；40%–50% 常规解法失败，局面走到绝境。",
      clips.some(({ product }) => product) &&
        `**含产品实测 Clip**：50% 处首个含产品 Clip 以约 0.5s 声学真空开场；${TESTS}`,
      isLast && `**末段翻面与收束**：85% 之后对手先在剧情里演出购买或嘴硬否认；${LAST_CALL}`,
    ];
    return parts.filter(Boolean).join(" ");
  }
  if (!clips[0].product)
    return "**本段节拍（无产品纯剧）。** 落实本段节拍：冲突、代价和旁人的反应；画面与台词都不出现目标产品、替代品或品类词；守住本段的节拍和时码。";
  if (revealsProduct && first === clips[0].first)
    return `**本段节拍（50% 首次亮品与实测）。** 亮品前留约 0.5s 声学真空；${TESTS}价格、刻度和材质只用产品台账里有的。`;
  if (!isLast) return `**本段节拍（含产品实测）。** 实测要有因果；${TESTS}证据只取自产品台账。`;
  return `**本段节拍（末段翻面与收束）。** 延续实测的因果；85% 之后对手在剧情里回应：看得见的购买、嘴硬地要同款，或让出筹码，反派不对观众喊橱窗、链接或下单；点出前面铺垫过的购买入口，${LAST_CALL}`;
}

function scopedBatchRules(rules: string, batch: Batch, isLast: boolean, revealsProduct: boolean): string {
  // Only the rules line that starts with "**节拍和实测。**" is swapped for the text of this batch. When
  // that line is absent, no beat text is added.
  const body = (stageRules(rules, "按回执写镜") || rules).replace(/^\*\*节拍和实测。\*\*.*/m, () =>
    beatRule(batch, isLast, revealsProduct),
  );
  const hurry =
    "简短思考后直接把镜头写成 JSON 调用。括号里的字数由宿主校正，全片景别和微表情比例由宿主合表后审核，不要反复清点，也不要替本批之外的 Clip 斟酌。";
  // The sentence about the film's last shot is cut for batches outside the last clip; left in, it
  // would ask them for a closing line too early.
  return `${isLast ? body : body.replace(/全片最后一镜.*?静默。/, "")}\n${hurry}`;
}

/**
 * Makes example clips that keep to the time rules of submitPlan. For 45 s, mid is 23: the first
 * half ends at 12 and 23, the second at 34 and 45. Rounding mid up keeps the product from entering
 * before the true half, 22.5 s.
 */
function buildPlanFormatExample(duration: number) {
  const whole = duration >= 15 ? duration : 60;
  const mid = Math.ceil(whole / 2);
  if (whole <= 30) {
    return [
      { end: mid, shots: whole <= 15 ? 2 : 4, beat: "纯剧冲突升级与常规解法失败", product: false },
      { end: whole, shots: whole <= 15 ? 3 : 5, beat: "亮品实测翻面与收口", product: true },
    ];
  }
  const half = (from: number, to: number, shots: number, [beat, lastBeat]: string[], product: boolean) => {
    // One clip for each started 15 s: a half of 30 s gives 2 clips, one of 31 s gives 3.
    const count = Math.max(1, Math.ceil((to - from) / 15));
    const early = Array.from(
      { length: count - 1 },
      (_, index) => from + Math.round(((to - from) * (index + 1)) / count),
    );
    return [
      ...early.map((end) => ({ end, shots, beat, product })),
      { end: to, shots, beat: lastBeat, product },
    ];
  };
  return [
    ...half(0, mid, 3, ["纯剧冲突升级", "常规解法失败推至绝境"], false),
    ...half(mid, whole, 4, ["50%首次亮品物理实测", "亮品实测翻面与收口"], true),
  ];
}

function planPrompt(
  { duration, lengths = [], likeliest, brief, fastMode }: StoryboardDraft,
  rules: string,
  correction: string,
): Lines {
  // A duration of 0 is not settled yet: the example then uses the likeliest length or 60, while
  // crisis and half are 0 and go unused. For 60 s they are 24 and 30.
  const [target, crisis, half] = [duration || likeliest || 60, Math.round(0.4 * duration), duration / 2];
  const pieces =
    duration <= 30
      ? "强烈推荐 2 段（如 30s：Clip1 0–15s，4–5 镜，无产品；Clip2 15–30s，4–5 镜，含产品）"
      : "每段 10–15 秒";
  const args = {
    phase: "plan",
    title: "分镜剧本 · 《标题》",
    duration: target,
    continuity: "主角名、对手名、道具与承接",
    clips: buildPlanFormatExample(target),
  };
  return [
    `先只规划全片，不写镜头和台词。目标时长 ${duration || "按用户要求（15–90）"} 秒。只返回一个 JSON 工具调用。`,
    duration === 0 &&
      lengths.length > 0 &&
      `用户先后说过 ${lengths.join("、")} 秒。只有说整片的才是全片时长，说某一段、某个镜头或产品的不算；说整片的有几个时，以最后说的为准；格式里的 duration 只是例子。`,
    duration === 0 &&
      lengths.length === 0 &&
      !!likeliest &&
      `用户没有说时长：接着以前的片子拍，就和那一部一样长；另拍一部，就是 ${likeliest} 秒。`,
    `用户要求及已选题材、大纲\n${brief}`,
    stageRules(rules, "先定全片") || "用绝对秒数规划，每个 Clip 4–15 秒，产品最早在 50% 处的新 Clip 入场。",
    duration > 0 &&
      `硬约束：0–${crisis}s 只做纯剧情升级；包含 ${crisis}–${half}s 的 Clip 演常规解法失败；落在 0–${half}s 内的 Clip 一律 product:false；首个含产品 Clip 从 ${half}s 或更晚开始；最后一段恰好结束于 ${duration}s。`,
    duration === 0 &&
      "硬约束：整片的前一半 product:false，先演纯剧情升级，再演常规解法失败；首个含产品 Clip 从一半处或更晚开始；最后一段恰好结束于全片时长。",
    "没有商品、店铺或服务要推广时，product 只标出局面翻转的那一半：照样从一半处起写 true，演剧情自己的翻转，不要编出商品。",
    duration === 0 && fastMode && "每段 10–15 秒，不要切出 4–6 秒的碎段。",
    duration > 0 && fastMode && `最多 ${fastClipLimit(duration)} 个 Clip，${pieces}，不要切出 4–6 秒的碎段。`,
    correction,
    `格式 ${json({ tool: TOOL, args })}。end 是整片的绝对结束秒数。`,
  ];
}

const TAIL_ADVICE =
  "改写成一句 10–13 字的自然口语（不能 ≤8 字，也不能超过 14 字），最多一个逗号，口播秒数标 2.3–2.8s，句首不要称呼或叹词停顿，余下时间留给可见动作。";

function repairPrompt(draft: StoryboardDraft, rules: string, correction: string): Lines {
  const range = repairRange(draft);
  // The clips go through distinct before they are mapped: shots of one clip find the same object
  // in the plan, while mapped copies would each be a new object.
  const beats = distinct(range.map((shot) => clipOfShot(draft, shot)!)).map(({ clip, beat }) => ({
    clip,
    beat,
  }));
  const tails = range.filter((shot) => clipOfShot(draft, shot)!.last === shot);
  const issues = localizedRepairIssues(draft)
    .filter(({ shot }) => range.includes(shot))
    // The usual advice would make a tail too long.
    .map((issue) =>
      tails.includes(issue.shot) && [TOO_SHORT, UNDERSTATED].includes(issue.issue_type)
        ? { ...issue, suggestion: TAIL_ADVICE }
        : issue,
    );
  return [
    "短剧带货分镜局部返修。只返回一个合法的 JSON 工具调用。",
    `全片 ${draft.duration}s，同一分镜承接：${draft.continuity}`,
    `相关 Clip 节拍 ${json(beats)}`,
    stageRules(rules, "局部返修") ||
      "保留镜号、时码、Clip 和产品状态；一镜一位说话人、一句台词、一组口播秒数和字数。",
    tails.length > 0 &&
      `本批分段尾镜：${tails.join("、")}。尾镜台词写 10–13 字（不能 ≤8 字，也不能超过 14 字），最多一个逗号；全片最后一镜 ≤10 字并留 ≥1s 静默；只标真实的口播秒数，其余写成动作。`,
    "台词问题只改台词格，微表情问题只改画面格，同一镜两者都有才都改。",
    `本批双审反馈 ${json(issues)}`,
    `本批原行（完整五列） ${json(range.map((shot) => draft.rows[shot - 1]))}`,
    `只修改第 ${range.join("、")} 镜，并且全部返回，每镜是一个五格数组。`,
    correction,
    "简短思考，输出合法 JSON，字符串里不要写英文双引号；字数由宿主校正。",
    rowsFormat("repair"),
  ];
}

function clipLines({ clips, first, last }: Batch): string[] {
  // The bracket stays open here; each use below closes it, the list only after adding when the
  // tail shot must end.
  const facts = (clip: PlannedClip) =>
    `Shot ${clip.first}–${clip.last}（${clip.start}–${clip.end}s，${productFlag(clip)}`;
  if (clips.length > 1) {
    return [
      `本批跨 ${clips.length} 个 Clip（第 ${first}–${last} 镜），请守住每段的边界和节拍：`,
      ...clips.map(
        (clip) =>
          `- Clip${clip.clip}：${facts(clip)}，尾镜 Shot ${clip.last} 须于 ${clip.end}s 结束）｜节拍：${clip.beat}`,
      ),
    ];
  }
  const [clip] = clips;
  return [
    `Clip${clip.clip} 的节拍：${clip.beat}。本段是 ${facts(clip)}）。`,
    last === clip.last
      ? `第 ${last} 镜是本段尾镜，必须结束于 ${clip.end}s。`
      : `第 ${last} 镜不是尾镜，必须在 ${clip.end}s 之前结束，给后面 ${clip.last - last} 镜留出时间。`,
  ];
}

const EXAMPLE_ROW = [
  "Shot 1｜0–3s",
  "Clip1｜冲突起手｜无产品",
  "85mm单人特写·过肩正反打急推，动作+微表情(瞬态音)",
  "角色【怒斥】「台词正文」2.8s（12字）",
  "推动冲突/A1核销",
];

function batchPrompt(draft: StoryboardDraft, rules: string, correction: string): Lines {
  const batch = nextBatch(draft);
  if (!batch) return ["分镜已收齐，宿主将审核整表。"];
  const { first, last, start, clips } = batch;
  // No clip after the batch means that the batch lies in the film's last clip, though more batches
  // of that clip may follow.
  const following = clipOfShot(draft, clips.at(-1)!.last + 1);
  const revealsProduct = clips.includes(draft.clips!.find(({ product }) => product)!);
  // Rows without a speaker are dropped before the last four are taken, so the names can reach back
  // further than four shots.
  const speakers = draft.rows
    .map((row) => extractSpeakerPrefix(row[3]))
    .filter(Boolean)
    .slice(-4);
  return [
    `只写第 ${first}–${last} 镜，全片 ${draft.duration}s。只返回一个 JSON 工具调用。`,
    `用户要求与产品依据\n${draft.batchBrief || draft.brief}`,
    `人物、道具承接：${draft.continuity}`,
    ...clipLines(batch),
    following ? `下一段节拍：${following.beat}` : "本批已覆盖全片最后一个 Clip。",
    `本批从 ${start}s 开始。`,
    `上一镜（仅承接） ${json(draft.rows.at(-1) ?? [])}`,
    speakers.length > 0 && `最近发言顺序 ${speakers.join(" → ")}，注意轮流说话，保持交锋。`,
    `固定五列（数组，不传表头） ${COLUMNS.join(" / ")}`,
    `单行示例 ${json(EXAMPLE_ROW)}。镜号和时间不要拆成两列；单人特写、过肩正反打和 30cm 微距交替使用，全片至少 2 镜正反打或特写，平淡中景不超过 45%。`,
    scopedBatchRules(rules, batch, !following, revealsProduct),
    correction,
    `恰好 ${last - first + 1} 行（第 ${first}–${last} 镜），不多不少；输出严格的 JSON；台词用中文引号「」或“”，字符串里不要出现未转义的英文双引号。`,
    rowsFormat("batch"),
  ];
}

export function buildDraftPrompt(draft: StoryboardDraft, rules: string, lastError = ""): string {
  const write = { plan: planPrompt, repair: repairPrompt, batch: batchPrompt }[phaseOf(draft)];
  // An empty lastError stays empty here and is filtered out with the other unused lines.
  return write(draft, rules, lastError && `上一请求需修正：${lastError}`)
    .filter(Boolean)
    .join("\n");
}
