/*
 * Listens for clicks on the whole document and turns data attributes into calls to the shell,
 * through one table for controls anywhere on the page and one for those inside the picker. A click
 * outside an open picker closes it first; then at most one action runs, and the picker's table is
 * tried only if the page's had no match. Closing hides the popover and resets the picker's state
 * in one place, which the shell also offers to other code.
 */
import type { Shell } from "../shell";
import type { ComposerScope } from "../state";

/**
 * A click in one of these does not count as outside the picker, and closing takes the open look
 * from all of them.
 */
const TRIGGERS = "[data-home-action], [data-chat-action], [data-composer-hint]";

type Action = [attribute: string, run: (value: string, element: HTMLElement) => unknown];

/** The composer's floating picker and chips, wherever they are drawn; their owner does the work. */
export function installComposerPopover(shell: Shell): void {
  const { state } = shell;
  const popover = document.getElementById("composerPicker");

  function closeComposerPicker({ keepInsertion = false } = {}): void {
    // Must be read before the popover is hidden and the state cleared. The trigger gets the focus
    // back only if it was inside the popover; otherwise the user has moved on and keeps their
    // place.
    const trigger = popover?.contains(document.activeElement) ? state.pickerTrigger : null;
    if (popover) popover.hidden = true;
    trigger?.focus();
    state.composerPicker = null;
    state.composerQuery = "";
    state.pickerTrigger = null;
    // The insertion names the text box in which the picker was called up by typing; a caller that
    // still has to write there keeps it.
    if (!keepInsertion) state.composerInsertion = null;
    shell.hideSkillPreview();
    for (const trigger of document.querySelectorAll(TRIGGERS)) {
      trigger.classList.remove("open");
      // Some of them open nothing.
      if (trigger.hasAttribute("aria-expanded")) trigger.setAttribute("aria-expanded", "false");
    }
  }

  function clearSkill(): void {
    Object.assign(state, { skillId: "", skillScope: "", skillFromComposer: false, composerGhost: null });
    shell.renderComposerControls();
    const input = document.getElementById("chatInput") as HTMLTextAreaElement | null;
    if (input) shell.renderComposerFlair(input);
    shell.showToast("已移除当前技能");
  }

  function previewMention(id: string, element: HTMLElement): void {
    // Without a scope the chat is meant, and the id is sought only among that scope's mentions.
    const scope = (element.dataset.previewScope as ComposerScope) || "chat";
    const mentions = scope === "home" ? state.homeMentions : state.chatMentions;
    const attachment = mentions.find((mention) => mention.id === id);
    if (attachment) shell.openAttachmentPreview(attachment);
  }

  function replaceMention(id: string, element: HTMLElement): void {
    // Noted before the file dialog opens, because the file input itself cannot tell which
    // attachment it is to replace.
    state.replacingAttachment = { scope: (element.dataset.mentionScope as ComposerScope) || "chat", id };
    document.getElementById("attachmentReplaceInput")?.click();
  }

  // The first match wins, as in the picker's table. An empty data-cancel-queue stands for the
  // project shown.
  const pageActions: Action[] = [
    ["data-cancel-queue", (name) => shell.cancelQueuedChat(name || shell.shownProjectName())],
    ["data-clear-chat-skill", clearSkill],
    ["data-agent-cancel", (runId) => shell.requestAgentCancel(runId)],
    ["data-chat-stop", () => shell.requestAgentCancel("")],
    ["data-preview-mention", previewMention],
    ["data-replace-mention", replaceMention],
    [
      "data-remove-mention",
      (id, element) => shell.removeChatMention(id, element.dataset.mentionScope as ComposerScope),
    ],
  ];

  // Looked up at each use, since the panel around it may have been drawn again.
  const skillMore = () => document.getElementById("skillMoreMenu");

  const pickerActions: Action[] = [
    ["data-close-picker", () => closeComposerPicker()],
    [
      "data-skill-more",
      (_, element) => {
        const list = skillMore();
        if (!list) return;
        list.hidden = !list.hidden;
        element.setAttribute("aria-expanded", String(!list.hidden));
      },
    ],
    [
      "data-skill-tab",
      (tab) => {
        state.skillTab = tab;
        // The cursor is a position in the old tab's list and means nothing in the new one.
        state.skillCursor = 0;
        shell.refreshComposerPanel();
      },
    ],
    ["data-skill-action", (action) => shell.handleSkillAction(action)],
    [
      "data-model-tab",
      (tab) => {
        state.modelTab = tab;
        shell.refreshComposerPanel();
      },
    ],
    ["data-model-action", (action) => shell.handleModelAction(action)],
    ["data-thinking-id", (id) => shell.chooseThinking(id)],
    ["data-model-id", (id, element) => shell.chooseModel(element.dataset.modelType ?? "", id)],
    ["data-v3-model-index", (index) => shell.chooseV3Model(index)],
    ["data-skill-id", (id) => shell.chooseSkill(id)],
    ["data-mention-id", (id) => shell.chooseMentionAsset(id)],
    [
      "data-mention-folder-path",
      (absPath, { dataset }) =>
        shell.chooseFolderMentionAsset({
          folderId: dataset.mentionFolderId ?? "",
          absPath,
          name: dataset.mentionFolderName ?? "",
          kind: dataset.mentionFolderKind || "text",
        }),
    ],
  ];

  // Says whether an action was started, not whether it succeeded: a promise it returns is not
  // awaited. An attribute without a value passes "".
  function runFirst(target: Element, actions: Action[]): boolean {
    for (const [attribute, run] of actions) {
      const element = target.closest<HTMLElement>(`[${attribute}]`);
      if (!element) continue;
      void run(element.getAttribute(attribute) ?? "", element);
      return true;
    }
    return false;
  }

  document.addEventListener("click", (event) => {
    const target = event.target as Element;
    const inside = target.closest("#composerPicker");
    // The text box where an "@" or "/" is typed follows its caret by itself.
    const typing = state.composerInsertion && target.id === state.composerInsertion.inputId;
    // Comes before the actions, so a picker that one of them opens is not closed by the same
    // click.
    if (!inside && !typing && !target.closest(TRIGGERS) && state.composerPicker) closeComposerPicker();
    if (runFirst(target, pageActions) || !inside) return;
    const list = skillMore();
    // The button that toggles this menu is exempt: otherwise the menu would be hidden here and its
    // action would show it again at once.
    if (list && !list.hidden && !target.closest("[data-skill-more], #skillMoreMenu")) {
      list.hidden = true;
      inside.querySelector("[data-skill-more]")?.setAttribute("aria-expanded", "false");
    }
    runFirst(target, pickerActions);
  });

  Object.assign(shell, { closeComposerPicker });
}
