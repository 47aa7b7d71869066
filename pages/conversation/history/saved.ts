import { type AnswerForm, answerForm } from "../../../common/questions";
import { asNumber, asText, type Fields, isRecord } from "../../../common/values";
import type { ChatEntry } from "../records";

/** Long enough for a year's work; the tool cards of a run alone are dozens of entries. */
export const MAX_PERSISTED_CHAT_ITEMS = 3000;

const MAX_URL = 2000;
const records = (value: unknown): Fields[] =>
  Array.isArray(value) ? value.filter(isRecord).map((record) => ({ ...record })) : [];

/** The named fields as the texts that they are drawn as: one odd value must not hide a whole conversation. */
const texts = (entry: Fields, ...fields: string[]) =>
  Object.fromEntries(
    fields
      .filter((field) => entry[field])
      .map((field) => [field, isRecord(entry[field]) ? JSON.stringify(entry[field]) : asText(entry[field])]),
  );

/** Media lie in the media folder or on the web; a whole file as an inline address would bloat the project. */
const isPersistableChatUrl = (value: unknown): value is string =>
  typeof value === "string" &&
  value.trim().length <= MAX_URL &&
  /^(?:kelvo-[a-z]+|https?):\/\//i.test(value.trim());

/** A bounded copy of what a tool took or gave. */
export function compactToolPayloadForUi(value: unknown, maxStrLen = 420): unknown {
  if (typeof value === "string") {
    return value.length > maxStrLen
      ? `${value.slice(0, maxStrLen)}…（共 ${value.length} 字，界面已摘要折叠）`
      : value;
  }
  if (Array.isArray(value)) {
    const items = value.slice(0, 20).map((item) => compactToolPayloadForUi(item, maxStrLen));
    return value.length > 20 ? [...items, `…（共 ${value.length} 项）`] : items;
  }
  if (!isRecord(value)) return value;
  const nested = Math.min(maxStrLen, 240);
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      compactToolPayloadForUi(member, typeof member === "string" ? maxStrLen : nested),
    ]),
  );
}

/** Without its text: a document that went with a message does not travel inside the project. */
function sanitizeChatAttachment(attachment: unknown): Fields | null {
  if (!isRecord(attachment)) return null;
  const { id = "", kind = "", title = "", name = "", type = "", mime = "", url, src, poster } = attachment;
  const saved: Fields = { id, kind, title, name, type, mime };
  if (url) saved.url = String(url).trim().slice(0, MAX_URL);
  if (isPersistableChatUrl(src)) saved.src = src.trim();
  if (isPersistableChatUrl(poster)) saved.poster = poster.trim();
  return saved;
}

const attachments = (value: unknown) =>
  Array.isArray(value) ? value.flatMap((one) => sanitizeChatAttachment(one) ?? []) : [];

function withAttachments(entry: Fields, message: Fields) {
  for (const field of ["mentions", "attachments"]) {
    const list = attachments(entry[field]);
    if (list.length > 0) message[field] = list;
  }
  if (Array.isArray(entry.pressed) && entry.pressed.length > 0) message.pressed = entry.pressed.map(asText);
  if (entry.newest) message.newest = asText(entry.newest);
  return message;
}

function savedReply(entry: Fields, message: Fields) {
  const keep = (fields: string[], as: (value: unknown) => unknown) => {
    for (const field of fields) if (entry[field]) message[field] = as(entry[field]);
  };
  keep(["failed", "canResume", "stagePause", "hasImages"], () => true);
  keep(["nextStage", "resumeStep"], asNumber);
  if (records(entry.nodes).length > 0) message.nodes = records(entry.nodes);
  const named = [
    "meta",
    "model",
    "record",
    "skillId",
    "workspace",
    "canvasSkillId",
    "resumeRunId",
    "stageLabel",
    "stageDoneLabel",
  ];
  return Object.assign(message, texts(entry, ...named));
}

/** What a question offers beside its options, which are kept in any case. */
function savedForm(form: AnswerForm): Fields {
  switch (form.kind) {
    case "slider":
      return { slider: { ...form.slider, presets: records(form.slider.presets) } };
    case "options":
    case "words":
      return {};
  }
}

const savedByKind: Record<string, (entry: Fields) => Fields | null> = {
  thinking(entry) {
    const steps = records(entry.steps);
    if (steps.length === 0) return null;
    return {
      kind: "thinking",
      runId: entry.runId ?? "",
      steps,
      running: false,
      open: Boolean(entry.open),
      startedAt: asNumber(entry.startedAt),
      finishedAt: asNumber(entry.finishedAt),
      pausedMs: asNumber(entry.pausedMs),
      pauseStartedAt: 0,
    };
  },
  reasoning: ({ content, ...entry }) =>
    asText(entry.text).trim() ? { ...entry, ...texts(entry, "text"), streaming: false } : null,
  tool(entry) {
    const { status, args, data } = entry;
    const saved: Fields = {
      ...entry,
      ...texts(entry, "tool", "title", "note", "thought", "error"),
      status: status === "running" || status === "waiting" ? "interrupted" : status || "done",
    };
    if (args !== undefined) saved.args = compactToolPayloadForUi(args, 600);
    if (data !== undefined) saved.data = compactToolPayloadForUi(data, 420);
    return saved;
  },
  question(entry) {
    const { id = "", runId = "", header = "", title = "", question = "", canvasSkillId, options } = entry;
    const saved: Fields = { kind: "question", id, runId, header, title, question };
    if (canvasSkillId) saved.canvasSkillId = canvasSkillId;
    saved.options = Array.isArray(options)
      ? options.map((option) => (isRecord(option) ? { ...option } : option))
      : [];
    Object.assign(saved, savedForm(answerForm(entry)));
    saved.allowCustom = entry.allowCustom !== false;
    saved.answered = Boolean(entry.answered);
    if (entry.answer !== undefined) saved.answer = entry.answer;
    return withAttachments(entry, saved);
  },
  subtask(entry) {
    const { taskId = "", agent = "", brief = "", status, steps, result } = entry;
    const { filesChanged } = isRecord(result) ? result : {};
    return {
      kind: "subtask",
      taskId,
      agent,
      brief: asText(brief),
      status: status === "running" ? "interrupted" : status || "done",
      steps: records(steps),
      ...(isRecord(result) && {
        result: {
          ...result,
          ...texts(result, "summary", "error"),
          ...(filesChanged !== undefined && { filesChanged: records(filesChanged) }),
        },
      }),
    };
  },
};

/** An entry as the project document carries it, with nothing in progress; null for what is not worth a place. */
export function sanitizeChatEntry(entry: unknown): ChatEntry | null {
  if (!isRecord(entry)) return null;
  const { kind, role, content } = entry;
  if (typeof kind === "string" && Object.hasOwn(savedByKind, kind)) {
    return savedByKind[kind](entry) as ChatEntry | null;
  }
  if (role !== "user" && role !== "assistant") return null;
  const message = { role, content: typeof content === "string" ? content : "" };
  return (role === "user"
    ? withAttachments(entry, message)
    : savedReply(entry, message)) as unknown as ChatEntry;
}

/** What only tells how a run worked. */
const isWorking = ({ kind }: ChatEntry) => kind === "tool" || kind === "reasoning" || kind === "thinking";

/** The newest entries. What was said and agreed stays longest: the oldest cards of work make room first. */
export function savedEntries(entries: unknown): ChatEntry[] {
  const saved = Array.isArray(entries) ? entries.flatMap((entry) => sanitizeChatEntry(entry) ?? []) : [];
  let surplus = saved.length - MAX_PERSISTED_CHAT_ITEMS;
  if (surplus <= 0) return saved;
  return saved.filter((entry) => !isWorking(entry) || surplus-- <= 0).slice(-MAX_PERSISTED_CHAT_ITEMS);
}
