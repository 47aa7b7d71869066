import type { Shell } from "../../shell/shell";
import { toolStateText } from "../cards/tool-card";
import { chatList, keepPinned } from "../messages/pinning";
import type { ReasoningEntry, ToolEntry } from "../records";
import { appendRailToolCard, replaceRailToolCard } from "./batches";
import { type RailEntry, setRailOpen, thinkingRailElement } from "./rail";
import { paintRailReasoning, railReasoningPart } from "./reasoning";
import { installRunTimer } from "./timer";

declare module "../../shell/shell" {
  interface Shell {
    /** `recordStatus` is what the run says of itself, for a group in progress. */
    thinkingRailElement(
      group: RailEntry[],
      options?: { recordStatus?: { text: string; runId: string } | null },
    ): HTMLElement | null;
    /**
     * Both write what is new into the running rail at the conversation's end, so that nothing else is drawn again.
     * False when there is no such rail: then the conversation has to be drawn.
     */
    patchTailRailReasoning(projectName: string, item: ReasoningEntry): boolean;
    patchTailRailTool(
      projectName: string,
      item: ToolEntry,
      mode?: "append" | "progress" | "replace",
    ): boolean;
  }
}

/** The running rail that ends the list; the streamed reply and the status line may follow it. */
function findTailRunningRail(list: Element | null): HTMLElement | undefined {
  const last = [...(list?.children ?? [])].findLast(
    (element) => !element.matches(".is-streaming, [data-agent-status]"),
  );
  return last?.matches(".chat-rail.is-running") ? (last as HTMLElement) : undefined;
}

/** There is something to see now. */
function revealTailRailBody(rail: HTMLElement): void {
  rail.querySelector(".chat-rail-chevron")!.removeAttribute("hidden");
  if (!rail.dataset.userToggled) setRailOpen(rail, true);
}

const byData = (root: Element, name: string, value: string) =>
  [...root.querySelectorAll<HTMLElement>(`[data-${name}]`)].find(
    (element) => element.getAttribute(`data-${name}`) === value,
  );

/** What the agent thinks and does, drawn as it happens. */
export function installThinkingRail(shell: Shell): void {
  installRunTimer(shell);

  /** Runs `change` on the tail rail of the shown project; its answer says whether the rail shows the item now. */
  function patch(projectName: string, change: (rail: HTMLElement, content: Element) => boolean): boolean {
    const list = chatList();
    const rail = projectName === shell.currentChatProject() ? findTailRunningRail(list) : undefined;
    if (!rail) return false;
    return keepPinned(list, () => change(rail, rail.querySelector(".chat-rail-content")!));
  }

  const patchTailRailReasoning = (projectName: string, item: ReasoningEntry): boolean =>
    patch(projectName, (rail, content) => {
      const shown = byData(content, "reasoning-id", item.id);
      if (shown?.matches(".chat-rail-reasoning") && (item.streaming || item.userExpanded)) {
        paintRailReasoning(shown, item);
      } else {
        const part = railReasoningPart(item);
        if (shown) shown.replaceWith(...part);
        else if (part.length > 0) {
          content.append(...part);
          revealTailRailBody(rail);
        }
      }
      if (item.streaming && !shell.state.runs[projectName]?.status?.text) {
        rail.querySelector(".chat-rail-label")!.textContent = "深度思考中";
      }
      return true;
    });

  const patchTailRailTool = (
    projectName: string,
    item: ToolEntry,
    mode: "append" | "progress" | "replace" = "append",
  ): boolean =>
    patch(projectName, (rail, content) => {
      const card = byData(content, "tool-id", item.id);
      if (mode === "append") {
        if (!card) {
          appendRailToolCard(content, item);
          revealTailRailBody(rail);
        }
        return true;
      }
      if (!card) return false;
      if (mode === "progress") card.querySelector(".chat-tool-state")!.textContent = toolStateText(item);
      else replaceRailToolCard(card, item);
      return true;
    });

  Object.assign(shell, {
    thinkingRailElement: (
      group: RailEntry[],
      { recordStatus }: { recordStatus?: { text: string; runId: string } | null } = {},
    ) => thinkingRailElement(shell, group, recordStatus),
    patchTailRailReasoning,
    patchTailRailTool,
  });
}
