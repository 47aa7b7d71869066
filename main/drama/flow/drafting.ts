/*
 * Has the model write a film's storyboard piece by piece. setupStoryboardDraft starts a draft or
 * takes up a saved one, ownStep supplies the prompt for the next piece, and `take` checks the
 * reply and puts the accepted outcome in place of the draft. A complete draft goes to `review`,
 * which writes the table to the canvas or leaves issues for the repair steps. All these share the
 * draft, the rules text, the last error and the counters held by createDrafting. Setup has to come
 * first: until the rules are loaded, ownStep offers nothing.
 */
import { outermostObject } from "../../../common/lenient-json";
import { cutTo, type Fields, fieldsOf, recordsOf } from "../../../common/values";
import { saveCheckpoint } from "../../agent/run/checkpoints";
import { openHostCard } from "../../agent/run/hosting";
import { answersIn } from "../../agent/run/questions";
import type { OwnStep, RunEnd } from "../../agent/run/state";
import { runCalls } from "../../agent/run/tool-step";
import { wishesIn } from "../../agent/unattended";
import { detectGenreRuleViolation } from "../genre-rules";
import type { XijuGuard } from "../guard";
import { STORYBOARD_MARKERS } from "../guard/questions";
import { auditStoryboardDialogue } from "../storyboard/audit";
import { batchShotIds, phaseOf, submitDraft, TOOL } from "../storyboard/draft";
import { buildDraftPrompt } from "../storyboard/draft-prompts";
import type { StoryboardDraft } from "../storyboard/draft-rows";
import { likeliestLength, USUAL_SECONDS } from "../storyboard/lengths";
import { repairRange, storyboardReviewIssues } from "../storyboard/repairs";
import type { AuditIssue } from "../storyboard/shot-checks";
import { COLUMNS } from "../storyboard/table";
import { distinct } from "../text";
import { wantedLength } from "./length";
import { type Paper, paperText, preloadUnread } from "./papers";
import { orderOf, stagePauseAt } from "./pauses";
import { frameNotice, type Production } from "./production";

/**
 * So many stalls end the run. A stall is a review that lowers the issue count no further, or a
 * full set of refused replies; both add to the same counter.
 */
const STORYBOARD_REPAIR_LIMIT = 3;
/** So many refused submissions in a row count as one repair that brought nothing. */
const REFUSALS_A_STALL = 3;
const SYSTEM = `你是短剧带货的分镜编剧。每次只回答一个 JSON 对象：{"tool":"${TOOL}","args":{…}}，不写任何别的文字。`;
const LONG_DRAMA_PAPERS: Paper[] = [
  ["stage2-3-topic-and-script", "Stage 3"],
  ["stage3-storyboard-audit"],
  ["dialogue-qc"],
];

/**
 * In one-shot mode, having read stage-02 stands in for the stage question. setupStoryboardDraft
 * still demands the question itself, so the one-shot branch alone starts no draft here.
 */
export const stage03MissingStoryboard = (guard: XijuGuard) =>
  guard.isDuanju &&
  !guard.state.wroteStoryboard &&
  (guard.hasStageQuestion(2) || (guard.state.oneShotMode && guard.hasReadStage("stage-02")));

const cardOf = ({ label, description, fields }: Fields) => ({ label, description, fields });

/** The cards that the user has picked, with all that stood on them; all the outlines for who tells in words which. */
function selectedCards({ run, guard }: Production): string[] {
  const isRetold = guard.state.stageChoices.some(({ shots }) => shots);
  return answersIn(run.conversation).flatMap(({ question: asked, answer }, index, all) => {
    if (!asked || !answer) return [];
    const { question, options } = asked;
    const cards = recordsOf(options).map(cardOf);
    // An answer is either the bare label or a JSON list. For the label A, both `A` and `["A","B"]`
    // match; of a list only the first entry counts.
    const picked = cards.find(
      ({ label }) => answer === label || answer.startsWith(`[${JSON.stringify(label)}`),
    );
    if (picked) return cutTo(JSON.stringify({ ...picked, question }), 1800);
    // Only the last answer chooses the outline: who says 你定 may have said it of the topic, too. A story told again has none.
    return index === all.length - 1 && !isRetold
      ? `给用户看过这几套大纲，他的回答是「${answer}」，照他说的写：${JSON.stringify(cards)}`
      : [];
  });
}

function newDraft(production: Production): StoryboardDraft {
  const { run, guard, earlierPeople } = production;
  const choices = guard.state.stageChoices.filter(({ stage }) => stage === 1 || stage === 2);
  const summaries = choices.map(({ summary }) => summary);
  const shots = choices.map((choice) => choice.shots);
  const cards = selectedCards(production);
  const wishes = wishesIn(run.input.extraSystemRules);
  const order = orderOf(guard, run.userGoal);
  const said = [...guard.state.saidBefore, run.userGoal, ...guard.state.laterWishes];
  // 0 means that no length is assumed. `likeliest` falls back on this value when the user's words
  // and the set lengths yield nothing.
  const usual = guard.isDaihuoShipin ? USUAL_SECONDS : 0;
  // Empty parts drop out before joining. With a single picked card, `cards.at(-2)` is undefined
  // and the batch brief simply goes without it.
  const joined = (limit: number, ...parts: (string | undefined)[]) =>
    cutTo(parts.filter(Boolean).join("\n"), limit);
  // A wanted length wins over everything. Without one, a film with earlier people gets duration 0,
  // and the usual length then survives only in `likeliest`.
  return {
    fastMode: guard.isDaihuoShipin,
    // Those who may not be wanted come last: nothing that was chosen is cut off for them.
    brief: joined(5000, ...said, wishes, ...summaries, ...cards.slice(-2), ...shots, earlierPeople),
    batchBrief: joined(1800, order, wishes, choices.find(({ stage }) => stage === 1)?.summary, cards.at(-2)),
    lengths: guard.state.filmSeconds,
    likeliest: likeliestLength(guard.state.filmSeconds, said) || usual,
    // The next episode may be as long as the last one.
    duration: wantedLength(production) ?? (earlierPeople ? 0 : usual),
    rows: [],
  };
}

/** The host has the model write the storyboard in small pieces, each checked at once, and then reviews the whole. */
export function createDrafting(production: Production) {
  const { run, guard } = production;
  // Without a saved draft `rows` is no array, so `draft` stays undefined until setup makes a new
  // one.
  const saved = fieldsOf(run.input.resume?.storyboardDraft);
  let draft = Array.isArray(saved.rows) ? (saved as unknown as StoryboardDraft) : undefined;
  let rules = "";
  let lastError = "";
  // Infinity lets the first review count as progress whatever it finds. The counters are not part
  // of the saved draft, so a resumed run starts them afresh.
  let [fewestIssues, stalls, refusals] = [Number.POSITIVE_INFINITY, 0, 0];

  // Needs a draft. Names at most seven distinct shots, leaving out issues that belong to no shot,
  // and falls back from suggestion to reason to the last refusal for its advice.
  function stalled(): RunEnd {
    const { issues = [] } = draft!;
    const shots = distinct(issues.map(({ shot }) => shot))
      .filter(Boolean)
      .slice(0, 7);
    const left = shots.length > 0 ? `剩余镜号：${shots.join("、")}。` : "";
    const advice = issues[0]?.suggestion || issues[0]?.reason || lastError;
    return {
      stopReason: "error",
      error: `分镜连续 ${STORYBOARD_REPAIR_LIMIT} 次返修未减少问题，已保留目前的分镜和双审结果。${left}${advice}`,
    };
  }

  function stall(): RunEnd | undefined {
    stalls += 1;
    return stalls >= STORYBOARD_REPAIR_LIMIT ? stalled() : undefined;
  }

  function recordStoryboardRepairProgress(issues: AuditIssue[]): RunEnd | undefined {
    // No answer of the model could be accepted.
    if (repairRange(draft!).length === 0) return stalled();
    // Several issues of one type in one shot count once: two of the same type in shot 4 and one in
    // shot 5 make 2.
    const count = distinct(issues.map(({ shot, issue_type }) => `${shot} ${issue_type}`)).length;
    // An equal count is no progress. Counts of 5, 5, 6 leave two stalls; a 4 would then clear
    // them, while another 5 would end the run.
    if (count >= fewestIssues) return stall();
    [fewestIssues, stalls] = [count, 0];
    return undefined;
  }

  const genreIssues = (rows: string[][]): AuditIssue[] =>
    rows.flatMap((row, index) => {
      const hit = detectGenreRuleViolation(row.join("。"), guard.dramaGenre);
      return hit
        ? { shot: index + 1, issue_type: hit.rule, reason: `命中「${hit.matched}」`, suggestion: hit.reason }
        : [];
    });

  /** Audits the whole table; one that passes is written to the canvas. */
  async function review({ title, rows }: StoryboardDraft): Promise<RunEnd | undefined> {
    const table = { columns: COLUMNS, rows };
    const report = auditStoryboardDialogue(table, { includeStructure: true, said: guard.said });
    const issues = storyboardReviewIssues(rows, [...report.issues, ...genreIssues(rows)]);
    // `issues` and `passed` must follow the spread, so that they replace the report's own values
    // and a genre violation alone fails the review.
    const data = { ...report, issues, passed: issues.length === 0, scope: "storyboard" };
    openHostCard(run, { id: `review-${run.state.steps}`, tool: "audit_dialogue", title: "质检分镜台词" })({
      ok: true,
      data,
    });
    // `ok` only says that the audit ran; its verdict is `passed` in the data. It is therefore
    // recorded for a failed table, too.
    guard.recordToolSuccess("audit_dialogue", table, { ok: true, data });
    // Must precede the progress check, since `stalled` reads the issues from `draft`, not from its
    // caller.
    draft = { ...draft!, issues };
    saveCheckpoint(run);
    if (!data.passed) return recordStoryboardRepairProgress(issues);

    const calls = [{ tool: "canvas_write_table", args: { title: cutTo(title!, 80), ...table } }];
    const end = await runCalls(run, { calls, thought: "分镜已通过双审，写入画布" });
    // The guard's flag decides whether the table was written, not what runCalls returned. Checked
    // before `end`, it reports a failed write even if the call also ended the run.
    if (!guard.state.wroteStoryboard)
      return { stopReason: "error", error: "分镜已通过审核，但没能写入画布。分镜已保留，可以继续" };
    const preview = `完整分镜已通过结构与台词审核，表格已写入画布。${frameNotice(production)}`;
    return end ?? stagePauseAt(production, 4, preview);
  }

  // An accepted reply replaces the draft; a refused one leaves it as it was and keeps its error
  // for the next prompt. Undefined means that the run has no reason to end here.
  async function take(content: string): Promise<RunEnd | undefined> {
    const before = draft!;
    const action = run.services.protocol.parseEnvelope(content);
    const call = action.action === "call" ? action.calls.find(({ tool }) => tool === TOOL) : undefined;
    const unreadable = {
      ok: false,
      error: `没有收到可读的 ${TOOL} 调用，请只输出一个合法的 JSON 工具调用。`,
    } as const;
    // Asked for nothing but this call, a model may write its arguments alone.
    const alone = fieldsOf(call ? undefined : outermostObject(content));
    // A bare object counts only if it has `clips` or `rows`; any other JSON is refused as
    // unreadable.
    const args = call?.args ?? ((alone.clips || alone.rows) && alone);
    const outcome = args ? submitDraft(before, args) : unreadable;
    // Taken from the draft as it was before the reply, so the card names the shots that were asked
    // for, not the next ones.
    const shots = targetShots(before);
    const title = {
      plan: "规划全片分段",
      batch: `写第 ${shots[0]}–${shots.at(-1)} 镜`,
      repair: `返修第 ${shots.join("、")} 镜`,
    }[phaseOf(before)];
    lastError = outcome.ok ? "" : outcome.error;
    openHostCard(run, { id: `draft-${run.state.steps}`, tool: TOOL, title })({
      ok: outcome.ok,
      error: lastError,
    });
    refusals = outcome.ok ? 0 : refusals + 1;
    // Refusals 3, 6 and 9 in a row each add a stall, so nine of them end a run that had no stall
    // before.
    if (!outcome.ok) return refusals % REFUSALS_A_STALL === 0 ? stall() : undefined;
    draft = outcome.draft;
    // An accepted repair keeps the stalls, because only the review can tell whether it helped.
    // Clearing them here would let useless repairs go on without reaching the limit.
    if (phaseOf(before) !== "repair") stalls = 0;
    if (outcome.complete) return review(draft);
    saveCheckpoint(run);
    return undefined;
  }

  const targetShots = (one: StoryboardDraft) =>
    phaseOf(one) === "repair" ? repairRange(one) : batchShotIds(one);
  const current = () => (rules && !guard.state.wroteStoryboard ? draft : undefined);

  return {
    current,
    // Unlike `current`, this does not ask for the rules, so a restored draft is kept even if the
    // run breaks off before setup.
    saved: () => (guard.state.wroteStoryboard ? undefined : draft),

    /** Begins the draft when the outline is chosen, and takes up one that a break has left. */
    async setupStoryboardDraft(): Promise<RunEnd | undefined> {
      // A table that was audited without a host draft is left alone; otherwise the host would
      // begin a second storyboard beside it.
      const isDue =
        guard.hasStageQuestion(2) && stage03MissingStoryboard(guard) && !(run.auditedTable && !draft);
      if (!isDue || run.state.cancelled || current()) return undefined;
      await preloadUnread(
        production,
        ...(guard.isDaihuoShipin ? [["stage3-script"] as Paper] : LONG_DRAMA_PAPERS),
      );
      // Leaving here keeps `rules` empty, so a later call can try again.
      if (!guard.hasReadStage("stage-03", ...STORYBOARD_MARKERS)) return undefined;
      rules = paperText(production, guard.isDaihuoShipin ? "stage3-script" : "stage3-batch-rules");
      if (!rules) return undefined;
      draft ??= newDraft(production);
      // Complete means one row for each shot up to the last clip's end, such as 12 rows when it
      // ends at shot 12. A new draft has no clips, and 0 never equals undefined, so it is not
      // reviewed.
      const isComplete = draft.rows.length === draft.clips?.at(-1)?.last;
      return isComplete ? review(draft) : undefined;
    },

    ownStep(): OwnStep | undefined {
      const now = current();
      if (!now) return undefined;
      // Fixed when the step is made, so timing events still tell the phase asked for after `take`
      // has replaced the draft.
      const about = {
        step: run.state.steps,
        storyboardPhase: phaseOf(now),
        targetShots: targetShots(now).length,
      };
      return {
        system: SYSTEM,
        prompt: buildDraftPrompt(now, rules, lastError),
        call: (attempt) => ({
          textPhase: "duanju-storyboard",
          onTiming: (timing) => run.emit({ ...timing, ...about, attempt, type: "agent:model_timing" }),
        }),
        take,
      };
    },
  };
}
