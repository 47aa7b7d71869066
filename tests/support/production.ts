import type { Page } from "puppeteer-core";
import type { AgentRunRequest, AgentRunSummary } from "../../common/records/agent";
import { decide, openProject } from "./hands";

export const nodesOf = (page: Page, type: string) =>
  page.evaluate((type) => window.canvasDemo!.getState().nodes.filter((node) => node.type === type), type);

const CHOICE = "[data-choice-label]";

/** Approves every price until the page shows this. */
export async function approveUntil(page: Page, selector = CHOICE) {
  while (await page.waitForSelector(`#toolConfirmApprove, ${selector}`)) {
    if (!(await page.$("#toolConfirmApprove"))) return;
    await decide(page);
  }
}

/** The answers that the open question offers. */
export async function offered(page: Page): Promise<string[]> {
  await approveUntil(page);
  return page.$$eval(CHOICE, (all) => all.map((one) => one.getAttribute("data-choice-label")!));
}

export async function choose(page: Page, label: string) {
  const answered = "#chatMessages .chat-question.is-answered";
  const { length } = await page.$$(answered);
  await page.$eval(`[data-choice-label="${label}"]`, (button) => (button as HTMLElement).click());
  await page.waitForFunction(
    (answered, before) => document.querySelectorAll(answered).length > before,
    {},
    answered,
    length,
  );
}

/**
 * Runs the agent in a project of its own, behind the conversation's back: every price is approved, and a question
 * gets the first of `answers` that is left, else its first option.
 */
export async function attend(
  page: Page,
  request: AgentRunRequest & { workspace: string },
  answers: string[] = [],
) {
  await openProject(page, request.workspace);
  return page.evaluate(
    async (request, answers) => {
      const { mirabo } = window.kelvoDesktop!;
      const asked: string[] = [];
      const refusals: string[] = [];
      const stop = mirabo.onAgentEvent((event) => {
        if (event.type === "agent:confirm")
          void mirabo.answerConfirm({ id: event.id, runId: event.runId, approve: true });
        if (event.type === "agent:tool_result" && !event.ok) refusals.push(`${event.tool}: ${event.error}`);
        if (event.type !== "agent:question") return;
        asked.push(event.header);
        const answer = answers.shift() || (event.options[0]?.label ?? "30秒");
        void mirabo.answerQuestion({ id: event.id, runId: event.runId, answer });
      });
      const summary = (await mirabo.runAgent({ ...request, stream: false })) as AgentRunSummary;
      stop();
      return { ...summary, asked, refusals };
    },
    request,
    answers,
  );
}
