/*
 * Builds a run on which a test can call one piece of a step directly. Sparse tools are completed
 * and registered, `createRun` makes the run from them, and the result is then set to its first
 * step with the user's message as its whole conversation.
 */
import type { AgentEvent } from "../../../common/records/agent";
import { createToolRegistry } from "../tools";
import type { AgentTool } from "../types";
import { createRun } from "./agent";
import { type AgentRunInput, type AgentServices, type AgentSettings, DEFAULTS, type Run } from "./state";

export type TestTool = Partial<AgentTool> & Pick<AgentTool, "name" | "run">;

function registryOf(tools: TestTool[]) {
  const registry = createToolRegistry();
  const complete = tools.map((tool): AgentTool => {
    const { name } = tool;
    // The tool's own fields come last and win: `{ name: "draw", run }` gets the title "draw" and
    // one string argument.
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
  const input = { runId: "run-1", message: "画一只猫", ...options.input };
  const services = {
    registry: registryOf(options.tools ?? []),
    log: () => undefined,
    // A test that brings its own `emit` replaces this one, and `events` then stays empty.
    emit: (event) => void events.push(event),
    ...options.services,
  } as AgentServices;
  const run = createRun(services, { ...DEFAULTS, ...options.settings }, input);
  // `takeSteps` counts a step before taking it, so the first one runs with 1.
  run.state.steps = 1;
  run.limit.maxCredits = options.maxCredits ?? run.limit.maxCredits;
  run.conversation = [{ role: "user", content: input.message }];
  return Object.assign(run, { events });
}
