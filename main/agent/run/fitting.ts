import {
  compactToolMessageText,
  conversationChars,
  countConversationImages,
  findTasks,
  isSkillDocToolMessage,
  isToolResultMessage,
  messageChars,
  messageText,
  omissionNote,
  splitConversationSegments,
  stripImagesFromMessage,
  withContextNote,
} from "./messages";
import type { Message } from "./state";

const SHRUNK = "…（已压缩）";
const OLD_DOC = "…（较早阶段文档已自动摘要省略）";
/** What is left of a skill's document that was followed already. */
const DOC_CAP = 320;
/** So many of the newest documents the model may still be working by. */
const KEPT_DOCS = 6;
const TOOL_IMAGE = "[较早工具图片已省略，如需复看可重新调用 canvas_get_node]";
const USER_IMAGE = "[较早的历史图片已省略]";
/** Longer documents are shortened even while they are in use. */
const WHOLE_DOC_CHARS = 28_000;
const LONGEST_BATCH = 12;

export interface PruneOptions {
  keepTailSegments?: number;
  /** The gateway found the request too large. */
  aggressive?: boolean;
  maxToolImages?: number;
  maxUserImages?: number;
  /** Not even the first message and the task keep their pictures. */
  dropHeadImages?: boolean;
  /** The words of the run's tasks. Their messages are never left out. */
  tasks?: readonly string[];
}

export interface ShrinkOptions {
  aggressive?: boolean;
  /** Not even the newest results are spared. */
  shrinkLatestTool?: boolean;
}

export interface FitOptions extends PruneOptions, ShrinkOptions {
  systemChars?: number;
  minConversationChars?: number;
}

const isCompacted = (message: Message) => messageText(message).includes("已自动摘要省略");

/** Where the newest `keep` whole documents begin; -1 when there are fewer. */
function findNthLatestSkillDocIndex(list: readonly Message[], keep: number): number {
  let left = keep;
  return list.findLastIndex((message) => {
    if (isSkillDocToolMessage(message) && !isCompacted(message)) left -= 1;
    return left === 0;
  });
}

/** Shortens what lies before the recent segments, and holds the number of pictures down. */
export function pruneOutsideRecentSegments(list: readonly Message[], options: PruneOptions = {}): Message[] {
  const { aggressive = false, dropHeadImages = false, tasks = [] } = options;
  const keep = Math.max(1, options.keepTailSegments ?? 4);
  const recentFrom =
    list.length -
    splitConversationSegments(list)
      .slice(-keep)
      .reduce((sum, segment) => sum + segment.length, 0);
  const docsFrom = findNthLatestSkillDocIndex(list, KEPT_DOCS);
  const heads = [list[0], ...findTasks(list, tasks)];
  const isHead = (index: number) => heads.includes(list[index]);

  const pruned = list.map((message, index) => {
    const isDoc = isSkillDocToolMessage(message);
    if (isDoc && index < docsFrom)
      return compactToolMessageText(message, aggressive ? 300 : DOC_CAP, OLD_DOC);
    if (index >= recentFrom) return message;
    if (isToolResultMessage(message)) {
      const bare = stripImagesFromMessage(message, TOOL_IMAGE);
      return isDoc && !aggressive ? bare : compactToolMessageText(bare, aggressive ? 300 : 1200, SHRUNK);
    }
    return message.role === "user" && !isHead(index) ? stripImagesFromMessage(message, USER_IMAGE) : message;
  });

  let toolRoom = Math.max(0, options.maxToolImages ?? (aggressive ? 1 : 4));
  let userRoom = Math.max(0, options.maxUserImages ?? (aggressive ? 1 : 4));
  for (let index = pruned.length - 1; index >= 0; index -= 1) {
    const message = pruned[index]!;
    const images = countConversationImages([message]);
    if (images === 0 || message.role !== "user") continue;
    if (isToolResultMessage(message)) {
      if (images <= toolRoom || index === pruned.length - 1) toolRoom -= images;
      else pruned[index] = stripImagesFromMessage(message, TOOL_IMAGE);
    } else if (!isHead(index) || dropHeadImages) {
      if (images <= userRoom) userRoom -= images;
      else pruned[index] = stripImagesFromMessage(message, USER_IMAGE);
    }
  }
  return pruned;
}

/** Shortens tool results, oldest first, until the list fits. */
export function shrinkOldToolResults(
  list: readonly Message[],
  budget: number,
  { aggressive = false, shrinkLatestTool = false }: ShrinkOptions = {},
): Message[] {
  const shrunk = [...list];
  const batch = shrunk.length - 1 - shrunk.findLastIndex((message) => !isToolResultMessage(message));
  const spared = shrinkLatestTool ? 0 : Math.max(aggressive ? 1 : 2, Math.min(batch, LONGEST_BATCH));
  const candidates = shrunk
    .map((_, index) => index)
    .filter((index) => index < shrunk.length - spared && isToolResultMessage(shrunk[index]!));
  const docsFrom = findNthLatestSkillDocIndex(shrunk, aggressive ? 2 : KEPT_DOCS);
  let chars = conversationChars(shrunk);

  /** Answers whether the list fits. */
  function pass(change: (message: Message, index: number) => Message): boolean {
    for (const index of candidates) {
      if (chars <= budget) return true;
      const before = shrunk[index]!;
      const after = change(before, index);
      chars += messageChars(after) - messageChars(before);
      shrunk[index] = after;
    }
    return chars <= budget;
  }

  const isUsed = shrunk.map(
    (message, index) =>
      !aggressive &&
      isSkillDocToolMessage(message) &&
      index >= docsFrom &&
      messageChars(message) <= WHOLE_DOC_CHARS,
  );
  const fits =
    pass((message, index) =>
      index < docsFrom && isSkillDocToolMessage(message)
        ? compactToolMessageText(message, DOC_CAP, OLD_DOC)
        : message,
    ) || pass((message) => stripImagesFromMessage(message, TOOL_IMAGE));
  if (fits) return shrunk;
  for (const cap of aggressive ? [800, 400, 200] : [1200, 600]) {
    const done = pass((message, index) =>
      isUsed[index] ? message : compactToolMessageText(message, cap, SHRUNK),
    );
    if (done) break;
  }
  return shrunk;
}

/**
 * Holds a conversation within the characters of a request. The beginning, the task and the newest segments stay;
 * what lies between goes in whole segments, so that no call loses its result.
 */
export function fitConversation(list: Message[], budget: number, options: FitOptions = {}): Message[] {
  if (!(budget > 0)) return list;
  const { systemChars = 0, aggressive = false, tasks = [] } = options;
  const least = Math.max(1000, options.minConversationChars ?? (aggressive ? 6000 : 16_000));
  const room = systemChars > 0 ? Math.max(least, budget - systemChars) : budget;
  const keep = Math.max(1, options.keepTailSegments ?? (aggressive ? 2 : 4));

  const pruned = pruneOutsideRecentSegments(list, { ...options, keepTailSegments: keep });
  if (!aggressive && conversationChars(pruned) <= room) return pruned;
  const segments = splitConversationSegments(pruned);
  if (segments.length <= keep + 1) return shrinkOldToolResults(pruned, room, options);

  const [[first, ...begun] = [], ...later] = segments;
  const given = findTasks(pruned, tasks);
  const left = [
    withContextNote(first!, omissionNote(segments.length - keep - 1)),
    ...begun,
    ...later.slice(0, -keep).flatMap((segment) => segment.filter((message) => given.includes(message))),
    ...later.slice(-keep).flat(),
  ];
  const fits = !aggressive && conversationChars(left) <= room;
  return fits ? left : shrinkOldToolResults(left, room, options);
}
