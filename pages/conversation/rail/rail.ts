/*
 * Turns a group of thinking, reasoning and tool entries into one collapsible element. Whether the
 * group counts as running is settled first; the head line, the timer and the default open state
 * follow from that, and the body is then filled in the group's order. The user's choice of open or
 * closed is written into an entry of the group, so drawing the same entries again keeps it. A
 * running rail registers its clock in `shell.railTimerNodes`, so the run timer must be installed
 * before such a rail is built.
 */
import { escapeHtml, icon } from "../../markup";
import type { Shell } from "../../shell/shell";
import type { ChatEntry, ReasoningEntry, ThinkingEntry, ThinkingStep, ToolEntry } from "../records";
import { appendRailToolCard } from "./batches";
import { formatRailDuration, formatRailTimerText, formatRailTimerTitle, isThinkingPaused } from "./clock";
import { railReasoningPart } from "./reasoning";

export type RailEntry = ThinkingEntry | ReasoningEntry | ToolEntry;

const isActiveTool = (entry: RailEntry): entry is ToolEntry =>
  entry.kind === "tool" && (entry.status === "running" || entry.status === "waiting");

export const isRailGroupRunning = (group: RailEntry[]): boolean =>
  group.some(
    (entry) =>
      isActiveTool(entry) ||
      (entry.kind === "thinking" && entry.running) ||
      (entry.kind === "reasoning" && entry.streaming),
  );

function railElapsedLabel(group: RailEntry[], thinking: ThinkingEntry | undefined): string {
  const total = group.reduce((sum, entry) => sum + (("elapsedMs" in entry && entry.elapsedMs) || 0), 0);
  // The run's own active time wins when it is known. Otherwise the entries' durations are added
  // up, so parallel calls of 2 s and 3 s read as 5s; a tool without a duration counts as 0.
  const elapsed = thinking?.elapsedMs || total;
  return elapsed > 0 ? formatRailDuration(elapsed, { round: true }) : "";
}

function railLabel(group: RailEntry[], running: boolean, thinking: ThinkingEntry | undefined): string {
  if (running) {
    // A waiting tool counts as active too, and of several active ones the latest in the group is
    // named.
    const tool = group.findLast(isActiveTool);
    if (tool) return `正在执行：${tool.title || tool.tool}`;
    const reasons = group.some((entry) => entry.kind === "reasoning" && entry.streaming);
    return reasons ? "深度思考中" : "正在思考中…";
  }
  const tools = group.filter((entry) => entry.kind === "tool").length;
  const elapsed = railElapsedLabel(group, thinking);
  return (tools > 0 ? `思考与执行 · ${tools} 步` : "思考过程") + (elapsed && `（${elapsed}）`);
}

function stepRow({ label, text, sub, state }: ThinkingStep): HTMLElement {
  const row = document.createElement("p");
  row.className = "chat-rail-step";
  row.classList.toggle("is-sub", sub);
  row.classList.toggle("is-question", label === "问你");
  if (state) row.classList.add(`is-${state}`);
  row.innerHTML =
    `<i class="chat-rail-dot"></i><span>${label ? `<code>${escapeHtml(label)}</code> ` : ""}` +
    `${escapeHtml(text || "（无说明）")}</span>`;
  return row;
}

/** Shows or hides the rail's body. */
export function setRailOpen(rail: Element, open: boolean): void {
  // The class, the chevron, aria-expanded and `hidden` have to change together: the click handler
  // reads the current state back from `is-collapsed`, while the body is really hidden by its own
  // attribute.
  rail.classList.toggle("is-collapsed", !open);
  rail.querySelector(".chat-rail-chevron")!.classList.toggle("is-collapsed", !open);
  rail.querySelector(".chat-rail-toggle")!.setAttribute("aria-expanded", String(open));
  rail.querySelector<HTMLElement>(".chat-rail-body")!.hidden = !open;
}

/**
 * One stretch of work: a line that says what goes on, and below it what was thought and done. Nothing for a group
 * that came to nothing.
 */
export function thinkingRailElement(
  shell: Shell,
  group: RailEntry[],
  recordStatus?: { text: string; runId: string } | null,
): HTMLElement | null {
  const thinking = group.find((entry) => entry.kind === "thinking");
  // Steps that came from tools are dropped before content is judged, so a run with nothing else to
  // show gets no rail once it is at rest.
  const steps = thinking?.steps.filter((step) => !step.fromTool) ?? [];
  const hasTools = group.some((entry) => entry.kind === "tool");
  const hasContent = hasTools || steps.length > 0 || group.some((entry) => entry.kind === "reasoning");
  const running = isRailGroupRunning(group) && !workMovedOn(shell, group);
  if (!running && !hasContent) return null;

  // Where the user's choice of open or closed is kept.
  const anchor = (thinking ?? group[0]) as Partial<ThinkingEntry>;
  const rail = document.createElement("div");
  rail.className = `chat-rail${running ? " is-running" : ""}`;
  if (anchor.railUserToggled) rail.dataset.userToggled = "1";
  // The run's status text replaces the derived label only while the rail runs; an empty text falls
  // through to railLabel.
  const label = (running && recordStatus?.text) || railLabel(group, running, thinking);
  rail.innerHTML =
    `<div class="chat-rail-head"><button type="button" class="chat-rail-toggle">${icon("sparkles")}` +
    `<span class="chat-rail-label">${escapeHtml(label)}</span>` +
    `${running ? `<span class="chat-thinking-dots" aria-hidden="true"><i></i><i></i><i></i></span>` : ""}` +
    `${icon("chevron-down", "chat-rail-chevron")}</button></div>` +
    // Read when the user goes there, not aloud with every word.
    `<div class="chat-rail-body" aria-live="off"><div class="chat-rail-content"></div></div>`;
  const content = rail.querySelector(".chat-rail-content")!;

  if (running) {
    const runId = thinking?.runId || recordStatus?.runId || "";
    rail.querySelector(".chat-rail-head")!.append(railTimer(shell, thinking, runId));
  }
  for (const entry of group) {
    if (entry.kind === "tool") appendRailToolCard(content, entry);
    else if (entry.kind === "reasoning") content.append(...railReasoningPart(entry));
    else if (entry === thinking) content.append(...steps.map(stepRow));
  }

  rail.querySelector(".chat-rail-chevron")!.toggleAttribute("hidden", running && !hasContent);
  // A running rail opens for any content, a resting one only if it holds tools, so finished
  // reasoning by itself starts closed. A choice made by the user overrides both, but a rail
  // without content stays closed.
  const byDefault = running ? hasContent : hasTools;
  setRailOpen(rail, hasContent && (anchor.railUserToggled ? Boolean(anchor.railOpen) : byDefault));
  rail.querySelector(".chat-rail-toggle")!.addEventListener("click", () => {
    // `hasContent` is fixed when the rail is built, whereas cards can be added to it later; the
    // child count lets the toggle work from then on.
    if (!hasContent && content.childElementCount === 0) return;
    anchor.railOpen = rail.classList.contains("is-collapsed");
    anchor.railUserToggled = true;
    rail.dataset.userToggled = "1";
    setRailOpen(rail, anchor.railOpen);
  });
  return rail;
}

/** After a question a run goes on in a rail of its own; the one before it is at rest. */
function workMovedOn(shell: Shell, group: RailEntry[]): boolean {
  // An active tool or streaming reasoning keeps its rail running. A thinking entry is left out,
  // because its flag covers the whole run and not this stretch.
  if (group.some((entry) => entry.kind !== "thinking" && isRailGroupRunning([entry]))) return false;
  const history: ChatEntry[] = shell.state.chatSessions[shell.currentChatProject()] ?? [];
  const last = history.findLast(({ kind }) => kind === "thinking" || kind === "reasoning" || kind === "tool");
  // Entries are compared by identity. With a history of run, tool 1, question, tool 2, the group
  // of run and tool 1 lacks the last work entry and has been left behind. A group whose first
  // entry is not in the current project's history never counts as such.
  return last !== undefined && history.includes(group[0]) && !group.includes(last as RailEntry);
}

function railTimer(shell: Shell, thinking: ThinkingEntry | undefined, runId: string): HTMLElement {
  const timer = document.createElement("span");
  timer.className = "chat-rail-timer";
  timer.setAttribute("role", "timer");
  Object.assign(timer.dataset, { railTimer: "1", railRunId: runId });
  // The clock is the run's, also in a rail that began after a question.
  const clock = thinking ?? shell.thinkingForRun(runId);
  // Without a clock the timer stays blank but carries its run id, by which the ticker can still
  // find an entry registered later.
  if (!clock) return timer;
  shell.railTimerNodes.set(timer, clock);
  const paused = isThinkingPaused(clock);
  timer.classList.toggle("is-paused", paused);
  timer.textContent = formatRailTimerText(clock);
  timer.title = formatRailTimerTitle(clock, paused);
  return timer;
}
