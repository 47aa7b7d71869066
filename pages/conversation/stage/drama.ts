/*
 * Mirrors the decisions of a chat run as cards on the canvas and lets them be taken there. The
 * sync functions push a card in its open or settled form, for skills that qualify. Mounting goes
 * the other way: it resolves a card's reference to the entry that is still open in the chat and
 * puts that entry's controls into the card. The chat's records stay the one source of truth, so a
 * reference is looked up anew each time.
 */
import { type AnswerForm, answerForm } from "../../../common/questions";
import { isCommerceSkill } from "../../../common/skill-groups";
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { chatChoiceFields, choiceOptionName } from "../choice/options";
import type { AssistantEntry, QuestionEntry } from "../records";
import { chatStagePanelHtml, stagePauseOptionsFor } from "./panel";

/** How a card of the canvas names the decision that it mirrors. */
export interface DecisionRef {
  id: string;
  runId: string;
  /** Absent for a question. */
  nextStage?: number;
}

declare module "../../shell/shell" {
  interface Shell {
    /** Skills whose decisions are shown on the canvas too. */
    isCanvasDramaSkill(skillId: string): boolean;
    syncDramaQuestion(projectName: string, entry: QuestionEntry, open: boolean): void;
    syncDramaStage(projectName: string, entry: AssistantEntry, open: boolean, record?: string): void;
  }
}

const paragraphs = (parts: (string | undefined)[]) => parts.filter((part) => part?.trim()).join("\n\n");

/** What was chosen, as it was offered. */
function chosenDetail({ options = [], answer }: QuestionEntry): string {
  // The answer may be an option's label or its name from choiceOptionName. A list of answers
  // equals neither, so it gets no detail.
  const chosen = options.find((option) =>
    [option.label, choiceOptionName(option)].includes(answer as string),
  );
  if (!chosen) return "";
  const fields = chatChoiceFields(chosen).map(({ label, value }) => `${label} · ${value}`);
  return [chosen.description, ...fields].filter((line) => line?.trim()).join("\n");
}

const HEIGHTS: Record<AnswerForm["kind"], number> = { slider: 310, options: 450, words: 450 };

/** The decisions of short dramas stand beside what they decide about. */
export function installDramaDecisions(shell: Shell): void {
  const isCanvasDramaSkill = isCommerceSkill;

  function syncDramaQuestion(projectName: string, entry: QuestionEntry, open: boolean): void {
    const { id, runId, header, question, canvasSkillId = "" } = entry;
    if (!isCanvasDramaSkill(canvasSkillId)) return;
    const detail = open ? "" : chosenDetail(entry);
    // Wrapping and flattening lets one answer and several take the same path: "A" stays "A", and
    // ["A", "B"] becomes "A、B".
    const answer = [entry.answer ?? "本次选择已结束"].flat().join("、");
    const title = header || shell.skills.find((skill) => skill.id === canvasSkillId)?.name || "短剧带货";
    const text = open ? question : paragraphs([answer, detail, question]);
    const openHeight = HEIGHTS[answerForm(entry).kind];
    const height = open ? openHeight : detail ? 260 : 150;
    void canvas()?.syncDramaCard(projectName, { id, runId, title, text, height }, open);
  }

  function syncDramaStage(projectName: string, entry: AssistantEntry, open: boolean, record = ""): void {
    if (!isCanvasDramaSkill(entry.canvasSkillId ?? "")) return;
    const { doneTitle, primaryLabel } = stagePauseOptionsFor(entry);
    // A missing or unreadable stage number becomes 0. liveDramaDecision converts the pause's
    // number in the same way, or the card's reference would not match it.
    const nextStage = Number(entry.nextStage) || 0;
    const card = {
      id: `stage-${nextStage}`,
      runId: entry.resumeRunId ?? "",
      nextStage,
      title: doneTitle,
      text: open ? doneTitle : record || primaryLabel,
      height: open ? 250 : 130,
    };
    void canvas()?.syncDramaCard(projectName, card, open);
  }

  /** The decision as long as it can still be taken. */
  function liveDramaDecision(project: string, ref: DecisionRef): QuestionEntry | AssistantEntry | null {
    // Stage 0 is a valid reference, so the test is for undefined and not for a falsy value.
    if (ref.nextStage !== undefined) {
      const pause = shell.activeStagePause(project);
      const isSame = pause?.resumeRunId === ref.runId && (Number(pause.nextStage) || 0) === ref.nextStage;
      return isSame ? pause : null;
    }
    const asked = shell.getPendingQuestion(project);
    return asked && !asked.answered && asked.id === ref.id && asked.runId === ref.runId ? asked : null;
  }

  function mountDramaDecision(host: HTMLElement, project: string, ref: DecisionRef): void {
    const entry = liveDramaDecision(project, ref);
    if (!entry) return;
    // A card stays on the canvas; it must not answer for another decision or another project.
    const guard = (event: Event) => {
      if (project === shell.currentChatProject() && liveDramaDecision(project, ref)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    // Capturing on the host runs before the listeners of the controls inside and before the click
    // listener that bindStagePanel adds to the host, so a stale press reaches none of them. The
    // decision is checked at each event, since it may have been taken in the chat after the card
    // was mounted.
    for (const type of ["click", "submit"]) host.addEventListener(type, guard, true);
    if (entry.kind === "question") {
      host.append(shell.questionCardElement(entry, project, true));
      return;
    }
    host.innerHTML = chatStagePanelHtml(entry);
    shell.bindStagePanel(host);
  }

  Object.assign(shell, { isCanvasDramaSkill, syncDramaQuestion, syncDramaStage } satisfies Partial<Shell>);
  Object.assign(shell.replica, { liveDramaDecision, mountDramaDecision });
}
