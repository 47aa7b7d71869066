/*
 * Draws the shown project's history into the chat list with as few changes to the page as it can.
 * A draw collects the wanted elements in order, reusing finished bubbles and resting rails,
 * measures the reader's place, swaps the elements and then restores that place or goes to the end.
 * Streamed text and the status line come after the swap, because the swap removes whatever the
 * history didn't yield. The caches and the name of the last drawn project live as long as the
 * installation.
 */
import { canBeChosen } from "../../../common/questions";
import { at, fieldsOf } from "../../../common/values";
import type { Shell } from "../../shell/shell";
import { subtaskCardElement } from "../cards/subtask-card";
import { assistantMarkdownElement } from "../markdown";
import { isRailGroupRunning, type RailEntry } from "../rail/rail";
import type { AssistantEntry, ChatEntry, QuestionEntry, RunRecord, UserEntry } from "../records";
import { messageActions } from "./actions";
import { attachmentRow } from "./attachments";
import { AT_END, chatList, isChatNearBottom, scrollChatToBottomIfPinned } from "./pinning";
import { resultLine } from "./result";

declare module "../../shell/shell" {
  interface Shell {
    renderAgentBudget(projectName?: string): void;
  }
}

type Message = UserEntry | AssistantEntry;
type RailStatus = RunRecord["status"] | undefined;

const QUIET_MS = 500;

const RAIL_KINDS = new Set<unknown>(["thinking", "reasoning", "tool"]);
/**
 * Takes undefined as well, so a group that reaches the end of the history simply stops there.
 */
const isRailEntry = (entry: ChatEntry | undefined): entry is RailEntry => RAIL_KINDS.has(entry?.kind);

/** Makes the elements the list's only ones; those that are in place already are not touched. */
function place(list: Element, elements: HTMLElement[]): void {
  // Strays go first so that the rest move up to their own index. From a, b, c to a, c, d only b is
  // removed and d inserted.
  const kept = new Set<Element>(elements);
  for (const child of [...list.children]) if (!kept.has(child)) child.remove();
  for (const [index, element] of elements.entries()) {
    if (list.children[index] !== element) list.insertBefore(element, list.children[index] ?? null);
  }
}

/** All that a rail at rest shows of an entry, as far as it can still change. */
const railState = (entry: RailEntry): string => {
  // Steps and text count by length, which keeps the key short however long the reasoning is.
  const { kind, status, elapsedMs, error, steps, text } = fieldsOf(entry);
  return [kind, status, elapsedMs, error, at(steps, "length"), at(text, "length")].join();
};

/** What is there already when a conversation is opened is not read out. */
function openQuietly(list: HTMLElement): void {
  // Must be set before the elements are inserted, or they would be announced.
  list.ariaLive = "off";
  setTimeout(() => {
    list.ariaLive = "polite";
  }, QUIET_MS);
}

/**
 * A list that is hidden with its page forgets its place, and would begin at its oldest message when it is shown. One that
 * becomes lower would hide its end from whoever reads there.
 */
function keepEndInSight(list: HTMLElement): void {
  // Zero stands for not yet measured and for hidden alike; both lead to the end once the list has
  // a height.
  let before = 0;
  new ResizeObserver(() => {
    const height = list.clientHeight;
    // A list that shrinks from 500 to 400 leaves a reader at its end 100 away, within the 500 -
    // 400 + 2 allowed. When it grows the limit turns negative and nothing is scrolled.
    const wasAtEnd = before === 0 || isChatNearBottom(list, before - height + AT_END);
    scrollChatToBottomIfPinned(list, height > 0 && wasAtEnd);
    before = height;
  }).observe(list);
}

/** Draws the shown project's conversation. */
export function installChatSession(shell: Shell): void {
  const { state } = shell;
  /** Bubbles that will not change: their pictures stay loaded, and nobody hears them read out again. */
  const settled = new WeakMap<Message, HTMLElement>();
  // Keyed by the first entry of a group. A null rail is remembered too.
  const restingRails = new WeakMap<RailEntry, { state: string; rail: HTMLElement | null }>();
  // Empty at first, so the first draw counts as opening a conversation.
  let drawnProject = "";

  function bubble(message: Message): HTMLElement {
    // A reply with a run to resume is built anew on each draw, since its buttons depend on more
    // than the message. Others are cached by object: changing one in place doesn't show, replacing
    // it does.
    const mayChange = message.role === "assistant" && Boolean(message.resumeRunId);
    const element = (!mayChange && settled.get(message)) || newBubble(message);
    if (!mayChange) settled.set(message, element);
    return element;
  }

  function railOf(group: RailEntry[], status: RailStatus): HTMLElement | null {
    const isRunning = isRailGroupRunning(group);
    // Covers the whole group, so an entry that joins later changes the key even though the first
    // entry is the same.
    const now = group.map(railState).join("|");
    const drawn = restingRails.get(group[0]);
    if (!isRunning && drawn?.state === now) return drawn.rail;
    const rail = shell.thinkingRailElement(group, { recordStatus: isRunning ? status : null });
    // Forgotten while it runs, so that its final state is drawn once it rests.
    if (isRunning) restingRails.delete(group[0]);
    else restingRails.set(group[0], { state: now, rail });
    return rail;
  }

  function newBubble(message: Message): HTMLElement {
    const element = document.createElement("div");
    if (message.role === "user") {
      element.className = "chat-user";
      const chips = attachmentRow(message);
      if (chips) element.append(chips);
      if (message.content) {
        const text = document.createElement("span");
        // Set as text, so tags the user typed are shown literally.
        text.textContent = message.content;
        element.append(text);
      }
      return element;
    }
    const marks = { "is-failed": message.failed, "is-resumable": message.canResume };
    element.className = "chat-assistant";
    for (const [name, on] of Object.entries({ ...marks, "is-stage-pause": message.stagePause })) {
      element.classList.toggle(name, Boolean(on));
    }
    // An empty reply keeps its state classes but gets neither body nor buttons.
    if (!message.content) return element;
    const body = assistantMarkdownElement(message.content);
    element.append(body, messageActions(shell, message, body));
    return element;
  }

  /** The choice panel above the input shows it. */
  function isInPanel(entry: QuestionEntry, projectName: string): boolean {
    if (entry.answered || !canBeChosen(entry)) return false;
    const shown = shell.isChoiceCollapsed(projectName) ? null : shell.pendingChoice(projectName);
    // Two questions without an id would look alike, so an empty id matches only the very same
    // object.
    return !!shown && (shown === entry || (entry.id !== "" && shown.id === entry.id));
  }

  function renderChatSession(projectName = shell.currentChatProject()): void {
    const list = chatList();
    // Callers may name any project; only the one on screen is drawn.
    if (!list || projectName !== shell.currentChatProject()) return;
    const history = state.chatSessions[projectName] ?? [];
    const record = shell.runRecord(projectName);
    const newest = history.findLast((entry) => !entry.kind && entry.role === "assistant");
    const drawn: (HTMLElement | null | undefined)[] = [];
    let railRuns = false;

    for (let index = 0; index < history.length; index += 1) {
      const entry = history[index];
      if (isRailEntry(entry)) {
        const group = [entry];
        // `index` moves along with the group. With rail entries at 0 to 2 and a reply at 3 it
        // stops at 2, and the outer loop goes on at 3.
        for (let next = history[index + 1]; isRailEntry(next); next = history[index + 1]) {
          group.push(next);
          index += 1;
        }
        const rail = railOf(group, record?.status);
        // A running rail already shows the status, so the line at the end is then left out.
        railRuns ||= !!rail?.matches(".is-running");
        drawn.push(rail);
      } else if (entry.kind === "question") {
        if (!isInPanel(entry, projectName)) drawn.push(shell.questionCardElement(entry, projectName));
      } else if (entry.kind === "subtask") drawn.push(subtaskCardElement(entry));
      else {
        drawn.push(bubble(entry));
        if (entry === newest) drawn.push(resultLine(history, index));
      }
    }
    // Measuring a list that nobody has read yet would lay out the whole canvas that opens beside it.
    const opens = drawnProject !== projectName || list.childElementCount === 0;
    // Near the end means following along; only a reader further up keeps a place.
    const stays = !opens && !isChatNearBottom(list);
    const top = stays ? list.scrollTop : 0;
    // Must be measured before the swap, which can take this element out of the list.
    const written = stays ? list.querySelector<HTMLElement>(".is-streaming") : null;
    const begins = written?.offsetTop ?? 0;
    // Counts as being read when it begins above the middle of the view: with top 800 and height
    // 600, before 1100.
    const isRead = written && begins < top + list.clientHeight / 2;
    if (drawnProject !== projectName) openQuietly(list);
    drawnProject = projectName;
    place(
      list,
      drawn.filter((element) => !!element),
    );
    if (record?.streamText) shell.paintStreamedReply(projectName);
    if (record?.status && !railRuns) list.append(shell.agentStatusLine(record.status.text, record.status));
    // Whoever reads what was being written goes on at the same line: what the run had shown above it may be gone.
    const answer = isRead && [...list.querySelectorAll<HTMLElement>(".chat-assistant")].at(-1);
    // If the text began at 900 and the finished answer begins at 700, a reader at 1000 is moved to
    // 800 and sees the same line.
    if (stays) list.scrollTop = top + (answer ? answer.offsetTop - begins : 0);
    else if (opens) requestAnimationFrame(() => scrollChatToBottomIfPinned(list));
    else scrollChatToBottomIfPinned(list);
    shell.updateChatSuggestion(projectName);
    shell.renderChatQueue(projectName);
    shell.renderAgentBudget(projectName);
    shell.ensureRailTimerTicker();
    const asks = history.some((entry) => entry.kind === "question" && !entry.answered);
    // An open question calls for the user only while the project is still busy.
    shell.callToPane(asks && shell.isChatBusy(projectName));
  }

  function renderAgentBudget(projectName = shell.currentChatProject()): void {
    const line = document.getElementById("agentBudget");
    if (!line || projectName !== shell.currentChatProject()) return;
    // Rounded to hundredths, so sums of fractions show no stray digits; an amount that rounds to
    // zero hides the line.
    const spent = Math.round((state.agentSpent?.[projectName] ?? 0) * 100) / 100;
    line.hidden = spent <= 0;
    line.textContent = `Agent 已用 ${spent} 点`;
    line.title =
      "点：图片、视频和文本额度折算成的同一种单位，额度本身仍按张、秒、次扣。只算打开窗口以来 Agent 自己下的单；你在画布上点「生成」的花费在账号页里";
  }

  function resetAgentBudget(projectName = shell.currentChatProject()): void {
    delete state.agentSpent?.[projectName];
    renderAgentBudget(projectName);
  }

  const list = chatList();
  // Observed once, at installation; later draws change only the list's children.
  if (list) keepEndInSight(list);
  Object.assign(shell.replica, { renderChatSession, renderAgentBudget, resetAgentBudget });
}
