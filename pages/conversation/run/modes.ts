/*
 * Keeps the choices for coming runs: the tools mode, step-by-step execution and whether its toggle
 * is shown. The stored values are read once at installation; after that the setters change the
 * value in memory, store it and return or redraw. The tools mode lives in the shared state, the
 * other two in this closure, so they are reached through the functions put on `shell.replica`.
 */
import type { Shell } from "../../shell/shell";
import { readStored, store } from "../../shell/storage";

const AGENT_TOOLS_KEY = "kelvo-agent-tools";
const STEP_BY_STEP_KEY = "kelvo-step-by-step";
const STEP_TOGGLE_KEY = "kelvo-step-toggle";
const TOOLS_MODES = ["auto", "on", "off"] as const;
type ToolsMode = (typeof TOOLS_MODES)[number];
/**
 * Anything but the three known words, a missing value included, becomes "auto", so stored or
 * passed values need no check beforehand.
 */
const toolsMode = (value: unknown): ToolsMode => TOOLS_MODES.find((mode) => mode === value) ?? "auto";

/** How the next run works: with tools or without, in one go or stage by stage. */
export function installRunModes(shell: Shell): void {
  const { state } = shell;
  state.agentTools = toolsMode(readStored(AGENT_TOOLS_KEY));
  // Also in effect where the browser keeps nothing.
  let stepByStep = readStored(STEP_BY_STEP_KEY) !== "off";
  // Hidden unless "on" was stored, the reverse of the step-by-step default above.
  let toggleVisible = readStored(STEP_TOGGLE_KEY) === "on";

  function setStepByStepMode(enabled: boolean): boolean {
    stepByStep = Boolean(enabled);
    store(STEP_BY_STEP_KEY, stepByStep ? "on" : "off");
    shell.renderComposerControls();
    shell.showToast(
      stepByStep
        ? "已开启分步执行：各阶段之间会自动换段清理上下文防卡顿"
        : "已关闭分步执行：长任务将连续跑完",
    );
    return stepByStep;
  }

  Object.assign(shell.replica, {
    agentToolsMode: () => state.agentTools,
    setAgentToolsMode(mode: unknown) {
      state.agentTools = toolsMode(mode);
      store(AGENT_TOOLS_KEY, state.agentTools);
      shell.showToast(
        state.agentTools === "off" ? "已切回旧对话模式（不调用工具）" : "已启用 Agent 工具模式",
      );
      return state.agentTools;
    },
    isStepByStepMode: () => stepByStep,
    setStepByStepMode,
    toggleStepByStepMode: () => setStepByStepMode(!stepByStep),
    isStepToggleVisible: () => toggleVisible,
    setStepToggleVisible(visible: boolean) {
      toggleVisible = Boolean(visible);
      store(STEP_TOGGLE_KEY, toggleVisible ? "on" : "off");
      shell.renderComposerControls();
    },
  });
}
