/*
 * Judges a question card before it reaches the user. False claims about the product are looked for
 * in each active family; the remaining checks concern only the duanju family in strict order, and
 * only until the storyboard is written. There the card is first assigned to a stage by its
 * wording, options and slider, and then measured against what has been read and confirmed so far.
 * Outline cards are finally compared with the story library and with one another. An empty string
 * lets the card through, and any other text is the refusal.
 */
import type { QuestionCard, QuestionOption } from "../../../common/records/agent";
import { falseClaim } from "../efficacy";
import { detectGenreRuleViolation, genreRefusal } from "../genre-rules";
import { distinct, foundMeant } from "../text";
import { FORCED_RECONCILIATION_RE } from "../words";
import type { Guard } from "./state";

/** Which stage a question card belongs to, and whether the model may ask it now. */

const within = (most: number) => `[^。！？\\n]{0,${most}}`;
/**
 * The ways are joined without brackets, so a constant with its own `|`, such as ONE_OF_FIVE, needs
 * a group around it when it is built into a longer pattern. Matching ignores case.
 */
const anyOf = (...ways: string[]) => new RegExp(ways.join("|"), "i");

const ONE_OF_FIVE = "5\\s*选\\s*1|五选一";
const PICKS_OUTLINE = `选${within(12)}大纲|大纲${within(12)}(?:选|确认|过闸)`;
/**
 * Tested on the header alone, where a short phrase is telling. OUTLINE_TEXT also sees the question
 * and therefore demands fuller wording.
 */
const OUTLINE_HEADER = anyOf(ONE_OF_FIVE, "大纲卡片", PICKS_OUTLINE, "Stage\\s*2\\s*[·:：—-]?\\s*大纲");
const OUTLINE_TEXT = anyOf(
  `请(?:从\\s*5\\s*套${within(12)})?\\s*(?:${ONE_OF_FIVE}|选[择定]?(?:其中)?[一1]?套?大纲)`,
  `以下[为是]?\\s*5\\s*套${within(12)}大纲`,
  "大纲卡片墙",
);
const STAGE_1 = anyOf(
  `选题材|[按从]\\s*22\\s*大${within(12)}题材${within(12)}(?:推荐|筛出|匹配表)`,
  "推荐题材|换一批题材",
  `[请先]确认${within(12)}时长`,
  "拖动滑杆|进[入行]\\s*Stage\\s*2|Stage\\s*1",
);
/**
 * Loose signs such as 抽卡, which count only when the card does not look like stage 1.
 */
const STAGE_2 = anyOf(ONE_OF_FIVE, PICKS_OUTLINE, "5\\s*套|A[–-]E|抽卡|质量闸");
const APPROVAL_LABEL = /确认(?:当前|这份)?分镜|分镜确认|进入\s*Stage\s*4/i;
const APPROVAL_TEXT = anyOf(
  "请确认(?:已完成的)?(?:逐镜)?分镜",
  `已(?:按|为你)?(?:生成|完成)${within(20)}分镜`,
);
const STORYBOARD_MENTION =
  /逐镜分镜|分镜方案|分镜表|确认分镜|进入\s*Stage\s*4|Clip\s*0?1[\s\S]{0,60}Clip\s*0?2/i;

/**
 * A title in 《》 is not enough: the description must name a source, or a field must carry one of
 * the outline labels. 《第1套》 with 改编自原型「婆媳同护」 qualifies.
 */
const isOutlineCard = ({ label, description, fields = [] }: QuestionOption) =>
  /《.+》/.test(label) &&
  (/改编自|原型|母本/.test(description) ||
    fields.some((field) => /钩子|失败形态|40%失败|50%实测|翻面|抽卡DNA/i.test(field.label)));

export function classifyDuanjuQuestion({ header, question, options, slider }: QuestionCard) {
  const meta = `${header} ${question}`;
  // Options that steer the dialogue, such as 换一批 or 一键直出, are no outlines and would distort the
  // counts below.
  const concreteOpts = options.filter(
    ({ label }) => label && !/换一批|重抽|一键直出|取消|自定义|重新|修改|补充/.test(label),
  );
  // Three different titles are needed, so one title repeated on several cards does not make an
  // outline card.
  const hasOutlineCards = distinct(concreteOpts.filter(isOutlineCard).map(({ label }) => label)).length >= 3;
  const explicitStage2OutlineCue =
    !slider && (hasOutlineCards || OUTLINE_HEADER.test(header) || OUTLINE_TEXT.test(meta));
  // A slider settles it as stage 1, since it also rules out the outline cue above.
  const looksStage1 = slider !== undefined || (!explicitStage2OutlineCue && STAGE_1.test(meta));
  const approves =
    [header, ...options.map(({ label }) => label)].some((text) => APPROVAL_LABEL.test(text)) ||
    APPROVAL_TEXT.test(question);
  // A mere mention of the storyboard is weak evidence, and outlines may well speak of clips, so it
  // is ignored on such cards.
  const mentions =
    !looksStage1 && !hasOutlineCards && STORYBOARD_MENTION.test(meta + JSON.stringify(options));
  // The results can overlap, and the caller has to choose the order. Without other signs, four
  // concrete options are taken for an outline choice.
  return {
    concreteOpts,
    explicitStage2OutlineCue,
    looksStage1,
    looksStage2Outline:
      explicitStage2OutlineCue || (!looksStage1 && (STAGE_2.test(meta) || concreteOpts.length >= 4)),
    looksStage3Confirm: !slider && (approves || mentions),
  };
}

/** The first column of the library's tables. */
export const storyPrototypesIn = (library: string) =>
  new Set(
    library
      .split("\n")
      .filter((line) => line.startsWith("|"))
      .map((line) => line.split("|").map((piece) => piece.trim()))
      .flatMap((pieces) => (pieces.length >= 4 && !/^(?:原型名称|-*)$/.test(pieces[1]) ? pieces[1] : [])),
  );

/** A library with fewer has not been read properly, and proves nothing. */
const LEAST_PROTOTYPES = 20;
/**
 * All of these must have been read before outlines may be offered.
 */
export const OUTLINE_MARKERS = ["stage-02-story-ideas", "stage-02-draw", "stage-02"];
export const STORYBOARD_MARKERS = ["stage-03-struct", "stage-03-qc"];

function unboundOutlines({ storyPrototypes, dramaGenre }: Guard, cards: string[]): string {
  const names = [...storyPrototypes()];
  // One list of names per card, so that it can be told whether the names are spread over the cards
  // or crowded into one.
  const used = cards.map((card) => names.filter((name) => card.includes(name)));
  const [bound, different] = [used.filter(({ length }) => length > 0).length, distinct(used.flat()).length];
  // Both counts are needed. Five names on one card give 1 bound and 5 different; one name on five
  // cards gives 5 and 1. Either is refused.
  if (names.length < LEAST_PROTOTYPES || cards.length < 3 || (bound >= 3 && different >= 3)) return "";
  const example = dramaGenre
    ? `「${dramaGenre.name}」（章节：${dramaGenre.storyIdeaSections.join(" / ")}）`
    : "家庭伦理的「母亲离家 / 婆媳同护 / 遗产条件 / 礼物拿错 / 偏心真相」";
  return `拦截：Stage 2 各大纲选项卡片内部未真正绑定真实剧情库（references/story-ideas.md，共 ${names.length} 个爆款原型）！当前仅 ${bound} 张选项卡命中了 ${different} 个不重复的库内原型（要求 ≥3 张不同选项卡各自在 label / description / fields 内明确绑定 1 个不重复的库内原名，如 ${example}）。严禁把原型名全塞进同一张卡或只挂在题干括号里而把 5 张卡写成「婆婆立规矩+泼茶擦桌」换皮！请按各原型真实三锚点（开场异常 → 升级机制 → 结尾反转）重写选项卡后再发起 question。`;
}

function sameOutlines(cards: string[]): string {
  // foundMeant rather than a bare test, so that an outline saying 绝不握手言和 is not refused for the
  // words it rejects.
  const peace = cards.map((card) => foundMeant(FORCED_RECONCILIATION_RE, card)).find(Boolean);
  if (peace) {
    return `拦截（禁止包饺子和解结局）：Stage 2 大纲选项中出现强行和解/洗白/破冰团圆套路（「${peace}」）！严禁包饺子剧情，请改为冷硬爽感收口（当众打脸失势、拿回筹码划清边界带货离场，或反派拉下脸嘴硬抢货但关系不原谅不和好）后重发 question。`;
  }
  // Only the first draw of a card counts, in one spelling: `h1-e2·p3` becomes H1/E2/P3. A card
  // without a draw adds nothing.
  const draws = cards.flatMap(
    (card) =>
      /(H\d+)[^a-z\d]{0,6}(E\d+)[^a-z\d]{0,6}(P\d+)/i.exec(card)?.slice(1).join("/").toUpperCase() ?? [],
  );
  // Two cards may share a draw; the third makes it a repetition.
  const repeated = draws.find((dna) => draws.filter((other) => other === dna).length >= 3);
  return repeated
    ? `拦截：Stage 2 多张大纲卡重复使用了同一组抽卡 DNA「${repeated}」（未按 draw-engine.md 步长跳位去重）！请严格按宿主随机种子按位跳位，保证 5 套大纲的 H/E/P/X/反派 DNA 互不重复。`
    : "";
}

function unreadOutlineRules({ isDaihuoShipin, stageFiles }: Guard): string {
  const rules = isDaihuoShipin
    ? stageFiles[2]
    : "references/draw-engine.md、references/outline-quality-gate.md、references/stage2-3-topic-and-script.md";
  return `拦截：Stage 2 尚未调用 read_skill_file 读取真实剧情原型库（references/story-ideas.md）与抽卡/大纲规范（${rules}），严禁凭空编造大纲！请立刻并行调用 read_skill_file 读取后再基于真实原型库抽卡出 5 套大纲。`;
}

function unreadBrief({ isDaihuoShipin, stageFiles, stageFileSkillId }: Guard): string {
  return isDaihuoShipin
    ? `拦截：Stage 1 尚未调用 read_skill_file 读取 ${stageFiles[1]} 完成产品价值拆解，严禁直接向用户发提问！请立刻调用 read_skill_file(id="${stageFileSkillId}", path="${stageFiles[1]}") 读取。`
    : "拦截：Stage 1 尚未调用 read_skill_file 读取 references/stage1-product-value.md 与 references/topics.md 完成产品价值拆解（F→P / A1–A5）与 22 题材匹配，严禁直接向用户发提问！请立刻并行调用 read_skill_file 读取。";
}

function unwrittenStoryboard({ state, isDaihuoShipin, stageFiles }: Guard): string {
  // With both sets of rules read, only the audit and the table are still due; otherwise the text
  // sends the model to the rules first.
  if (STORYBOARD_MARKERS.every((marker) => state.readStages.has(marker))) {
    return "拦截：Stage 3 尚未完成 audit_dialogue 质检与 canvas_write_table 落表，严禁跳过落表直接发起分镜确认提问！请先调用 audit_dialogue 通过后再调用 canvas_write_table 写入画布。";
  }
  const rules = isDaihuoShipin
    ? ` ${stageFiles[3]} `
    : "双审规范（references/stage3-storyboard-audit.md 与 references/dialogue-qc.md）";
  return `拦截：Stage 3 尚未读取${rules}并完成 audit_dialogue 质检与 canvas_write_table 落表，严禁跳过落表直接发起分镜确认提问！请先按顺序调用工具把完整分镜表写到画布。`;
}

/** Such a line names what the outlines avoid. */
const BLACKLIST_LINE = /黑名单|严禁使用|禁用[^，。；]{0,12}老梗|避开[^，。；]{0,12}套路/;

export function validateQuestion(guard: Guard, card: QuestionCard): string {
  const { readStages, stageQuestions, wroteStoryboard } = guard.state;
  // Without this, a line listing forbidden clichés would be refused for the very words it warns
  // against.
  const asked = card.question.split("\n").filter((line) => !BLACKLIST_LINE.test(line));
  const text = [card.header, ...asked, JSON.stringify(card.options)].join("\n");
  // Comes before the family and stage checks, so it also applies after the storyboard is written
  // and when the order is not strict.
  const claim = guard.active && falseClaim(text, guard.said);
  if (claim) {
    return `拦截：question 选项中出现违背物理常识的虚假功效描写（「${claim.matched}」——${claim.reason}）！严禁编造跨品类伪功效，请按商品真实物理能力重写大纲选项后再调用 question。`;
  }
  if (!guard.isDuanju || !guard.strictSequence || wroteStoryboard) return "";
  // A confirmed stage 1 normally proves that the brief was dealt with. For a drama genre it is
  // marked as confirmed from the start and proves nothing, so stage 2 must be confirmed as well.
  if (
    !readStages.has("stage-01") &&
    (!stageQuestions.has(1) || (guard.isDramaGenre && !stageQuestions.has(2)))
  )
    return unreadBrief(guard);

  const { concreteOpts, looksStage1, looksStage2Outline, looksStage3Confirm } = classifyDuanjuQuestion(card);
  // No storyboard exists at this point, so a card asking for its approval is refused outright.
  // This must come before the outline checks, because such a card may look like both.
  if (looksStage3Confirm) return unwrittenStoryboard(guard);
  // Outlines are judged only between the two confirmations, after stage 1 and before stage 2;
  // other cards pass.
  if (
    !stageQuestions.has(1) ||
    stageQuestions.has(2) ||
    looksStage1 ||
    !looksStage2Outline ||
    card.options.length === 0
  )
    return "";
  if (!OUTLINE_MARKERS.every((marker) => readStages.has(marker))) return unreadOutlineRules(guard);
  // The whole option is serialized, so a prototype named in the label, the description or a field
  // counts alike.
  const cards = concreteOpts.map((option) => JSON.stringify(option));
  // The first non-empty refusal wins, so the model gets one thing to correct at a time.
  return (
    unboundOutlines(guard, cards) ||
    genreRefusal(detectGenreRuleViolation(text, guard.dramaGenre), "大纲中") ||
    sameOutlines(cards)
  );
}
