/*
 * Opens the conversation page for tests against a scripted main process. `openPane` puts a fake
 * canvas and desktop bridge under the page; each call of `runAgent` adds a `Run` to `runs`,
 * through which the test sends events and settles the promise the page waits on. `openQuestion`
 * builds on it: it sends one message, then lets the run that follows ask something. `settled`
 * stands between such steps, so that the page has taken in one before the next is made or checked.
 */
import { afterAll, vi } from "vitest";
import type { AgentEvent, AgentRefusal, AgentRunRequest, AgentRunSummary } from "../../common/records/agent";
import { openPage } from "../../tests/support/page";
import { desktop, signedIn } from "../shell/account/account.fixture";

export const summary = (change: Partial<AgentRunSummary> = {}): AgentRunSummary => ({
  ok: true,
  runId: "",
  reply: "好了",
  record: "",
  inVain: false,
  isFree: false,
  isForbidden: false,
  steps: 1,
  credits: 0,
  modelCredits: 0,
  toolCalls: [],
  refusedCalls: [],
  generatedMedia: [],
  workspace: "",
  questions: [],
  subtasks: [],
  stopReason: "reply",
  stepByStep: false,
  isStagePause: false,
  waitsForWord: false,
  nextStage: 0,
  stageLabel: "",
  stageDoneLabel: "",
  resumable: false,
  checkpointId: "",
  streamed: true,
  notice: "",
  model: "",
  requestedModel: "",
  resumed: false,
  resumeStep: 0,
  elapsedMs: 0,
  ...change,
});

/** A page's clocks run as long as the page; here that is as long as the file's tests. */
const clocks = vi.spyOn(globalThis, "setInterval");
afterAll(() => {
  // The spy lets each call through and records the handle it returned, so the timers can be
  // stopped although the page keeps them to itself.
  for (const { value } of clocks.mock.results) clearInterval(value);
});

/** A run as the main process holds it. */
export interface Run {
  request: AgentRunRequest;
  /**
   * The run's id is filled in first and `event` spread over it, so a test can also speak for
   * another run.
   */
  tell(event: { type: AgentEvent["type"]; [field: string]: any }): void;
  end(outcome?: Partial<AgentRunSummary>): Promise<void>;
  refuse(stopReason: AgentRefusal["stopReason"], error: string): Promise<void>;
}

/** The page with a conversation, a main process that does what the test says, and a canvas that shows `name`. */
export async function openPane({
  canvas = {},
  mirabo = {},
  signedOut = false,
}: {
  canvas?: Record<string, any>;
  mirabo?: Record<string, any>;
  signedOut?: boolean;
} = {}) {
  const runs: Run[] = [];
  // Does nothing until the page registers its listener. `tell` reads the variable at each call, so
  // it reaches the listener registered last.
  let hear = (_: any) => {};
  const runAgent = vi.fn(
    (request: AgentRunRequest) =>
      new Promise((resolve) => {
        // A request that resumes a run may carry its id in `resumeRunId` alone.
        const runId = request.runId ?? request.resumeRunId;
        runs.push({
          request,
          tell: (event) => hear({ runId, ...event }),
          async end(outcome = {}) {
            resolve(summary({ runId, ...outcome }));
            await settled();
          },
          async refuse(stopReason, error) {
            resolve({ ok: false, stopReason, error });
            await settled();
          },
        });
      }),
  );
  const cancelAgent = vi.fn(async () => ({ ok: true }));
  const page = {
    name: "甲",
    getProjectName: () => page.name,
    // The name changes first, because `getProjectName` reads it and must already give the new
    // project while the page draws.
    setProject(name: string) {
      page.name = name;
      window.replica!.renderChatSession!(name);
      window.replica!.syncChatBusyUi!();
      window.replica!.dispatchQueuedChat!();
    },
    flushSaveFor: vi.fn(async () => true),
    setDraft: vi.fn(),
    selection: (): { pressed: string[]; newest?: string } => ({ pressed: [] }),
    ...canvas,
  };
  const replica = await openPage({
    canvas: page,
    desktop: desktop({
      account: signedOut ? { session: async () => signedIn(null) } : {},
      mirabo: {
        runAgent,
        cancelAgent,
        missedRuns: async () => [],
        config: async () => ({ baseUrl: "https://gateway.example/v1" }),
        onAgentEvent: (listener: typeof hear) => void (hear = listener),
        ...mirabo,
      },
    }),
  });
  await settled();
  return { replica, page, runs, runAgent, cancelAgent };
}

/** A project whose run has asked something. */
export async function openQuestion(card: Record<string, any>, around: Parameters<typeof openPane>[0] = {}) {
  // This bridge takes the place of a `mirabo` in `around`; the two are not merged.
  const answerQuestion = vi.fn(async (): Promise<any> => ({ ok: true }));
  const pane = await openPane({ ...around, mirabo: { answerQuestion } });
  // Not awaited: the run it starts stays open until the test ends it.
  void pane.replica.sendChatMessage!("做个短片");
  await settled();
  const [run] = pane.runs;
  const question = {
    header: "时长",
    question: "多长？",
    options: [],
    multiple: false,
    allowCustom: true,
    skillId: "",
  };
  run.tell({ type: "agent:question", id: "q-1", step: 1, ...question, ...card });
  return { ...pane, run, answerQuestion };
}
export const option = (label: string, description = "", more = {}) => ({
  id: label,
  label,
  description,
  ...more,
});

/** What is under way in the page has come to rest. */
export async function settled() {
  // Each turn lets waiting promise callbacks run before the next timer fires; three turns also
  // cover work that sets a short timer of its own.
  for (let turn = 0; turn < 3; turn += 1) await new Promise((resolve) => setTimeout(resolve));
}

export const list = () => document.querySelector("#chatMessages")!;
export const toast = () => document.querySelector("#toastRegion")!.textContent;
