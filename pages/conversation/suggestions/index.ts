/*
 * Fills the place above the chat input with what is most pressing for the shown project: an open
 * question, else a stage pause, else a few suggestion bars. `updateChatSuggestion` makes that
 * choice, and `show` replaces the markup only when something else is to be shown. The bars carry
 * their index in `state.chatSuggestions`, which `acceptChatSuggestion` reads back, so list and
 * markup must come from the same update. A draft hides a pause and the bars, but not a question.
 */
import { escapeHtml, icon } from "../../markup";
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { store } from "../../shell/storage";
import { countdownBadgeHtml, ensureCountdownTicker } from "../choice/countdown";
import { chatChoicePanelHtml } from "../choice/panel";
import { AT_END, chatList, keepPinned } from "../messages/pinning";
import type { AssistantEntry } from "../records";
import { chatStagePanelHtml, stagePauseOptionsFor } from "../stage/panel";
import { type RetryAlternative, retryAlternativeOption } from "./alternative";
import { showCanvasMedia } from "./canvas-media";
import { type ChatSuggestion, fill, latestStep, nextSteps, resume } from "./rules";

/**
 * These exist on the shell only after `installSuggestions` has run to its end.
 */
declare module "../../shell/shell" {
  interface Shell {
    retryAlternativeOption(message: AssistantEntry): RetryAlternative | null;
    /** Whether something waits in the chat composer to be sent. */
    hasDraft(): boolean;
  }
}

const HIDDEN_KEY = "kelvo-chat-suggestions-hidden";
const MOST = 3;

function barsMarkup(suggestions: ChatSuggestion[]): string {
  const close = `<button type="button" class="icon-button small" data-suggestions-close aria-label="关闭推荐栏" title="关闭推荐栏（可在右上角对话选项中恢复）">${icon("x")}</button>`;
  const bars = suggestions.map(
    ({ label, text, action }, index) =>
      `<button type="button" class="suggestion is-${action}" data-suggestion="${index}" title="${escapeHtml(text)}">${action === "resume" ? icon("play") : ""}<span>${escapeHtml(label)}</span></button>`,
  );
  // A single bar that resumes a run is enough for the layout with a heading; bars that only fill
  // stay in a compact row.
  if (suggestions.every(({ action }) => action === "fill")) {
    return `<div class="suggestions is-compact">${bars.join("")}${close}</div>`;
  }
  return `<div class="suggestions"><header>继续当前任务${close}</header>${bars.join("")}</div>`;
}

/** The place above the input: what is most pressing for the shown project. */
export function installSuggestions(shell: Shell): void {
  const { state } = shell;
  const area = document.getElementById("chatSuggestion");
  const input = document.getElementById("chatInput") as HTMLTextAreaElement | null;
  // Mentions count as a draft even without text; blanks alone do not.
  const hasDraft = () => Boolean(input?.value.trim()) || state.chatMentions.length > 0;

  /** The newest reply from which a run can go on. */
  const lastFailedMessage = (projectName: string) =>
    (state.chatSessions[projectName] ?? []).findLast(
      (entry): entry is AssistantEntry =>
        !entry.kind &&
        entry.role === "assistant" &&
        Boolean(entry.resumeRunId && (entry.failed || entry.canResume || entry.stagePause)),
    );

  function chatSuggestionsFor(projectName: string, media: readonly { kind: string }[]): ChatSuggestion[] {
    const history = state.chatSessions[projectName] ?? [];
    const stopped = lastFailedMessage(projectName);
    // A stopped run is offered only while it is the latest step. Once a tool, a subtask or another
    // reply follows it, the usual next steps return.
    if (!stopped || stopped !== latestStep(history)) return nextSteps(history, media);
    if (stopped.stagePause) {
      const { primaryLabel, secondaryLabel, reviseText } = stagePauseOptionsFor(stopped);
      return [resume(primaryLabel), fill(secondaryLabel, reviseText)];
    }
    const other = retryAlternativeOption(shell, stopped);
    return [
      resume("从断点继续刚才那一步（不重读画布）"),
      ...(other ? [resume(other.suggestionLabel, other.model)] : []),
      fill("只回答，先不要动画布", "先不要调用任何工具，只用文字回答我上一条问题。"),
    ];
  }

  /** What the area shows; it is drawn anew only for something else, so that nobody loses their place in it. */
  let shown: unknown = "";
  // `what` is compared by identity: the question or the pause itself, or the markup string for
  // bars. An empty string hides the area.
  function show(what: unknown, label: string, markup: string): void {
    if (what === shown) return;
    shown = what;
    // Read before the change, because replacing the markup removes a focused button and its focus
    // with it.
    const { activeElement } = document;
    const hadFocus = activeElement === input || area!.contains(activeElement);
    // The conversation gets the room that is left; who reads its end goes on seeing it.
    const change = () => {
      area!.hidden = !what;
      area!.setAttribute("aria-label", label);
      area!.innerHTML = markup;
    };
    keepPinned(chatList(), change, AT_END);
    // A question takes the place of the text box, and its keyboard.
    const place = area!.querySelector<HTMLElement>("[data-choice-keys]") ?? input!;
    // Focus moves only if it was here before, so an update never takes it from elsewhere on the
    // page.
    if (hadFocus) place.focus({ preventScroll: true });
  }

  function updateChatSuggestion(projectName = shell.currentChatProject()): void {
    const project = shell.currentChatProject();
    // An update for a project in the background draws nothing; its state is read when it is shown.
    if (!area || !input || projectName !== project) return;
    const isNew = !state.chatSessions[project]?.length;
    // A conversation with entries passes no media, which also removes the line about the canvas.
    const media = isNew ? (canvas()?.projectAssets() ?? []) : [];
    showCanvasMedia(media);

    const choice = shell.isChoiceCollapsed(project) ? null : shell.pendingChoice(project);
    document.getElementById("chatComposer")?.classList.toggle("is-choosing", !!choice);
    const paused = choice ? null : shell.activeStagePause(project);
    // Typing ends the countdown for good: once the box is emptied, the panel returns without a
    // badge.
    if (paused && hasDraft()) shell.clearStagePauseAutoTimer(project, { clearBadge: true });
    const pause = hasDraft() ? null : paused;
    // Emptied before a panel is shown, so that no bar of an earlier update can still be accepted.
    state.chatSuggestions = [];
    if (choice || pause) {
      // For what is already shown, `show` returns before it uses the markup, so none is built.
      if (choice) show(choice, "需要你选择一个选项", choice === shown ? "" : chatChoicePanelHtml(choice));
      else show(pause, "选择下一步阶段操作", pause === shown ? "" : chatStagePanelHtml(pause!));
      // Written at each update, since `show` leaves a panel alone whose deadline may have changed.
      const badge = countdownBadgeHtml((choice ?? pause)!);
      area.querySelector("[data-choice-wait]")!.innerHTML = badge;
      if (badge) ensureCountdownTicker(shell);
      return;
    }
    if (!shell.isChatBusy(project) && !state.suggestionsDismissed) {
      state.chatSuggestions = chatSuggestionsFor(project, media).slice(0, MOST);
    }
    // The list stays filled while a draft hides the bars, which is why `acceptChatSuggestion` also
    // checks `area.hidden`.
    const markup = state.chatSuggestions.length > 0 && !hasDraft() ? barsMarkup(state.chatSuggestions) : "";
    show(markup, markup && "可选操作", markup);
  }

  function acceptChatSuggestion(index = 0): boolean {
    // Anything that is no number falls back to the first bar.
    const suggestion = state.chatSuggestions[Number(index) || 0];
    if (!suggestion || !area || area.hidden) return false;
    if (suggestion.action === "fill") {
      canvas()?.setDraft(suggestion.text);
      return true;
    }
    // Looked up at the press, not when the bars were drawn, so the run resumed is the newest one
    // that can go on.
    const stopped = lastFailedMessage(shell.currentChatProject());
    if (!stopped) {
      shell.showToast("没有可续跑的断点，重新发一条指令即可", "alert");
      return false;
    }
    void shell.resumeChatRun(stopped.resumeRunId!, suggestion.model);
    return true;
  }

  function setChatSuggestionsDismissed(dismissed: boolean, projectName?: string): void {
    state.suggestionsDismissed = Boolean(dismissed);
    store(HIDDEN_KEY, dismissed ? "1" : "0");
    updateChatSuggestion(projectName);
  }

  // Bound once to the area, because the bars inside are replaced with each new markup.
  area?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>("[data-suggestion], [data-suggestions-close]");
    // The index is still a string here, so "0" is truthy and the first bar works.
    if (button?.dataset.suggestion) acceptChatSuggestion(Number(button.dataset.suggestion));
    else if (button) {
      setChatSuggestionsDismissed(true);
      shell.showToast("已关闭推荐栏，可在右上角「对话选项」中重新开启");
    }
  });
  if (area) shell.bindStagePanel(area);
  input?.addEventListener("input", () => updateChatSuggestion());

  Object.assign(shell, {
    hasDraft,
    retryAlternativeOption: (message: AssistantEntry) => retryAlternativeOption(shell, message),
  });
  Object.assign(shell.replica, { updateChatSuggestion, setChatSuggestionsDismissed, acceptChatSuggestion });
}
