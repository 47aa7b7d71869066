import type { ChatAttachment } from "../../conversation/records";
import { readStoredJson, store } from "../../shell/storage";
import { type Canvas, extend } from "../core/canvas";
import { inner } from "./inner";

interface Draft {
  text: string;
  mentions: ChatAttachment[];
}

declare module "../core/canvas" {
  interface Canvas {
    /** The page goes before this could be sent: at the next start it stands before the project's begun message. */
    keepUnsent(projectName: string, unsent: Draft): void;
    /** Adds to the begun message of a project that is not shown any more; false when it is, and the text box has it. */
    addToLeftDraft(projectMark: string, add: (text: string) => string): boolean;
  }
}

const STORE_KEY = "kelvo-drafts-v1";
const TICK_MS = 1000;
/** Inline pictures would soon fill the page's storage. */
const MAX_MENTION = 20_000;

const isEmpty = ({ text, mentions }: Draft) => text === "" && mentions.length === 0;
const readDrafts = () => (readStoredJson(STORE_KEY) ?? {}) as Record<string, Draft | undefined>;

/** Messages that were begun: each waits in its project, also for the next start. */
export function installDrafts(canvas: Canvas) {
  const { state } = canvas;
  const drafts = new Map<string, Draft>();
  const chatInput = () => document.getElementById("chatInput") as HTMLTextAreaElement | null;

  /** Other pages keep theirs in the same place, so only the one that changed is written. */
  function write(name: string, draft?: Draft) {
    const { [name]: before, ...stored } = readDrafts();
    const mentions = draft?.mentions.filter((one) => JSON.stringify(one).length <= MAX_MENTION) ?? [];
    const kept = { text: draft?.text ?? "", mentions };
    if (!isEmpty(kept)) {
      stored[name] = kept;
      canvas.ui.keepProject(name);
    } else if (!before) return;
    if (JSON.stringify(before) !== JSON.stringify(kept)) store(STORE_KEY, JSON.stringify(stored));
  }

  /** Empty until a draft has been shown: before that an empty text box says nothing. */
  let written = "";
  function keepDraft(name: string) {
    const draft = { text: chatInput()?.value ?? "", mentions: [...canvas.ui.state.chatMentions] };
    if ((!written && isEmpty(draft)) || canvas.projectNames.isForgotten(name)) return;
    drafts.set(name, draft);
    const now = JSON.stringify([name, draft]);
    if (now !== written) write(name, draft);
    written = now;
  }

  function showDraft(name: string) {
    const { text, mentions } = drafts.get(name) ?? readDrafts()[name] ?? { text: "", mentions: [] };
    const input = chatInput();
    if (input) input.value = text;
    canvas.ui.clearChatMentions();
    canvas.ui.state.chatMentions.push(...mentions);
    canvas.ui.resetChatComposerState();
    written = JSON.stringify([name, { text, mentions }]);
  }

  function moveDraft(from: string, to?: string) {
    const draft = drafts.get(from) ?? readDrafts()[from];
    drafts.delete(from);
    write(from);
    if (!to) return;
    if (!draft) return;
    drafts.set(to, draft);
    write(to, draft);
  }

  function keepUnsent(name: string, { text, mentions }: Draft) {
    if (name === state.projectName) keepDraft(name);
    const begun = readDrafts()[name] ?? { text: "", mentions: [] };
    write(name, {
      text: [text, begun.text].filter(Boolean).join("\n"),
      mentions: [...mentions, ...begun.mentions],
    });
  }

  function addToLeftDraft(mark: string, add: (text: string) => string) {
    const name = canvas.resolveProjectName(mark);
    if (name === state.projectName) return false;
    // A deleted project has no name left, and nobody to read it.
    if (!name) return true;
    const { text, mentions } = drafts.get(name) ?? readDrafts()[name] ?? { text: "", mentions: [] };
    const draft = { text: add(text), mentions };
    drafts.set(name, draft);
    write(name, draft);
    return true;
  }

  const keepShown = () => keepDraft(state.projectName);
  setInterval(keepShown, TICK_MS);
  window.addEventListener("pagehide", keepShown);

  function showFirstDraft() {
    if (!written) showDraft(state.projectName);
  }

  extend(canvas, { keepUnsent, addToLeftDraft });
  extend(inner(canvas), { keepDraft, showDraft, showFirstDraft, moveDraft });
}
