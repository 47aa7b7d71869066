/*
 * Puts a run together by hand, field by field, so that a test can call a piece of a step without
 * starting an agent. The test's tools go into a fresh registry, its settings are laid over
 * `DEFAULTS`, and both end up in one record that already stands at step 1. The tool context comes
 * last, since it is made from that record.
 */
import type { AgentEvent } from "../../../common/records/agent";
import { createToolRegistry } from "../tools";
import type { ToolDefinition } from "../types";
import { createToolContext } from "./context";
import { type AgentRunInput, type AgentServices, type AgentSettings, DEFAULTS, type Run } from "./state";

export type TestTool = Partial<ToolDefinition> & Pick<ToolDefinition, "name" | "run">;

function registryOf(tools: TestTool[]) {
  const registry = createToolRegistry();
  const complete = tools.map((tool): ToolDefinition => {
    const { name } = tool;
    // Defaults stand before the spread, so a test names only what matters to it; a `sideEffect` of
    // its own replaces "none".
    return {
      title: name,
      description: name,
      args: { prompt: { type: "string" } },
      sideEffect: "none",
      ...tool,
    };
  });
  registry.setToolGroup("test", complete);
  return registry;
}

interface TestRunOptions {
  tools?: TestTool[];
  input?: Partial<AgentRunInput>;
  services?: Partial<AgentServices>;
  settings?: Partial<AgentSettings>;
  maxCredits?: number;
}

/** A run for the pieces of a step, without the loop around them. */
export function testRun(options: TestRunOptions = {}): Run & { events: AgentEvent[] } {
  const events: AgentEvent[] = [];
  // A `runId` or `message` from the test reaches the run's id, goal, first message and events, as
  // all of them read it from here.
  const input = { runId: "run-1", message: "画一只猫", ...options.input };
  const settings = { ...DEFAULTS, ...options.settings };
  // The cast hides what is absent: a piece that needs `protocol` or `canvas` finds undefined
  // unless the test passes it.
  const services = {
    registry: registryOf(options.tools ?? []),
    log: () => undefined,
    ...options.services,
  } as AgentServices;
  const run: Omit<Run, "context"> = {
    id: input.runId,
    input,
    services,
    settings,
    startedAt: Date.now(),
    state: {
      steps: 1,
      cancelled: false,
      toolCredits: 0,
      modelCredits: 0,
      toolCalls: [],
      questions: [],
      subtasks: [],
      repeats: new Map(),
      unclear: {},
      nudges: 0,
      invalid: 0,
      generatedMedia: [],
      pausedMs: 0,
    },
    limit: {
      maxSteps: settings.maxSteps,
      maxCredits: options.maxCredits ?? settings.maxCredits,
      contextChars: settings.contextCharBudget,
    },
    model: { preferred: "", active: "", actual: "", strikes: {}, effort: "", notice: "" },
    conversation: [{ role: "user", content: input.message }],
    userGoal: input.message,
    skillId: "",
    skillPrompt: "",
    retryableFailures: new Map(),
    auditedTable: null,
    // Collects on the run itself, so a test's `services.emit` is not called from here.
    emit: (event) => void events.push({ ...event, runId: input.runId } as AgentEvent),
  };
  return Object.assign(run, { context: createToolContext(run), events });
}
