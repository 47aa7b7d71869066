import { latestEntries } from "../../../common/latest-entries";
import type { AgentAttachment, AgentHistoryEntry, RunNode } from "../../../common/records/agent";
import { type NodeView, nodesIn, withPictureCount } from "../../../common/records/node-view";
import { asText, listOf, recordsOf } from "../../../common/values";
import { findOnCanvas, isMedium, nodeIdOf, outsideNote } from "./attached";
import { resolveNodeImageUrl } from "./digests";
import { messageText, normalizeMessageEntry } from "./messages";
import { documentLine, inParts, labelOf, nameOf, onCanvas } from "./opening";
import type { AgentServices, AgentSettings, Message, Run } from "./state";
import { truncate } from "./texts";

/** What a conversation holds when a run begins: what was said, given and agreed, and what runs have made. */

/** Of each old text so much is there, however long the newer ones are. */
const LEAST_CHARS = 6000;
const OLDER = 1 / 4;
/** A request carries no more pictures of earlier messages. */
const PICTURES = 4;
const TOLD = 24;
/** Of what nobody has spoken of; a planner lays dozens of frames at once. */
const LATER = 8;
const MEDIA = new Set(["image", "panorama", "video", "audio"]);

const attachmentsOf = ({ attachments }: AgentHistoryEntry) =>
  recordsOf(attachments) as unknown as AgentAttachment[];
const entriesOf = ({ input }: Run) => recordsOf(input.history) as AgentHistoryEntry[];

/** After a restart only the address of a picture is left. */
async function withPictures(services: AgentServices, entry: AgentHistoryEntry, most: number) {
  const pictures = attachmentsOf(entry).filter(({ kind }) => kind === "image");
  const seen = pictures.slice(0, most).map(async (picture) => {
    const address = picture.src || picture.url || "";
    return {
      ...picture,
      src: /^https?:/i.test(address) ? address : await resolveNodeImageUrl(services, address),
    };
  });
  return { ...entry, attachments: await Promise.all(seen) };
}

function documentsOf(entry: AgentHistoryEntry, room: number): string {
  let left = room;
  const lines = attachmentsOf(entry)
    .filter((one) => !isMedium(one))
    .map((one) => {
      // Its user may have changed it since.
      if (nodeIdOf(one)) return `- ${labelOf(one)}：现在的内容用 canvas_get_node 读`;
      left -= one.text?.length ?? 0;
      if (one.text) return documentLine(one, Math.max(LEAST_CHARS, left + one.text.length));
      return `- ${labelOf(one)}${!one.url ? "（正文没有留下，需要时请用户再附上一次）" : ` ${one.url ?? ""}`.trimEnd()}`;
    });
  return lines.length > 0 ? `[system] 用户的上一条消息附有：\n${lines.join("\n")}` : "";
}

const sizeOf = (entry: AgentHistoryEntry) =>
  [entry.content, entry.answer, ...attachmentsOf(entry).map(({ text }) => text)].join("").length;

/**
 * The latest messages, and older ones as long as a part of the request holds them all: the run's own work needs the
 * rest. What was agreed on cards comes along.
 */
function toldOf(entries: AgentHistoryEntry[], { historyLimit, contextCharBudget }: AgentSettings) {
  const latest = entries.length - latestEntries(entries, historyLimit).length;
  let room = contextCharBudget * OLDER;
  const from = entries.findLastIndex((entry, at) => {
    room -= sizeOf(entry);
    return at < latest && room < 0;
  });
  const agreed = entries.slice(0, from + 1).filter(({ kind, answer }) => kind === "question" && answer);
  return [...agreed.slice(-TOLD), ...entries.slice(from + 1)];
}

const olderTalk = new WeakSet<Message>();
/** What lies behind the latest messages is known, but orders nothing: a length or a product there was another film's. */
export const isOlderTalk = (message: Message) => olderTalk.has(message);

/** The earlier messages with what came with them: the newest whole, as long as the run has room for them. */
export async function earlierMessages(run: Run): Promise<Message[]> {
  const { settings, services } = run;
  const found: Message[] = [];
  let room = settings.contextCharBudget;
  let pictures = PICTURES;
  const take = (text: string) => {
    room -= text.length;
    return text;
  };
  const cut = (text: string) => take(truncate(text, Math.max(LEAST_CHARS, room)));

  const entries = toldOf(entriesOf(run), settings);
  const latest = new Set(latestEntries(entries, settings.historyLimit));
  let recent = 0;
  for (const entry of entries.toReversed()) {
    const isAnswer = entry.kind === "question";
    const said = isAnswer ? { ...entry, role: "user", content: asText(entry.answer) } : entry;
    const { role, content } = said;
    if (role !== "user" && role !== "assistant") continue;
    const documents = role === "user" ? take(documentsOf(said, room)) : "";
    if (documents) found.push({ role: "user", content: documents });
    // The beginning keeps its own.
    const most = entry === entries[0] ? PICTURES : pictures;
    const seen = role === "user" ? await withPictures(services, said, most) : said;
    pictures -= seen.attachments?.length ?? 0;
    const text = typeof content === "string" ? cut(content) : content;
    const message = normalizeMessageEntry({ ...seen, content: text }, { maxTextChars: 0 });
    if (message) found.push(message);
    if (isAnswer) found.push({ role: "assistant", content: cut(asText(entry.content)) });
    if (latest.has(entry)) recent = found.length;
  }
  const messages = found.reverse().map(inParts);
  for (const message of messages.slice(0, messages.length - recent)) olderTalk.add(message);
  return messages;
}

/** Whether anything came with it that 「它」 or 「这张」 may be. */
const holds = (entry: AgentHistoryEntry) =>
  attachmentsOf(entry).some(isMedium) || nodesOf(entry).length > 0 || pressedOf(entry).length > 0;

/** What was attached is named by its node, if it has one there. Answers what lies on the canvas. */
export async function lookAtCanvas(run: Run, made: readonly RunNode[]): Promise<Map<string, NodeView>> {
  const listed = await run.context.canvas.call("canvas_list_nodes", {}).catch(() => undefined);
  const nodes = new Map(nodesIn(listed).map((node) => [node.id, node]));
  // A canvas that does not answer has lost nothing.
  findOnCanvas(run, (id) => !listed?.ok || nodes.has(id), made);
  return nodes;
}

/** What lies on the canvas, if anything of it was spoken of. */
export async function spokenOf(run: Run): Promise<Map<string, NodeView>> {
  const { context, input } = run;
  const entries = entriesOf(run);
  const given = [...entries, { attachments: context.attachments, pressed: input.pressed }];
  const isHeld = given.some((entry) => holds(entry) || attachmentsOf(entry).length > 0);
  return isHeld ? lookAtCanvas(run, entries.flatMap(nodesOf)) : new Map();
}

/** What lies on the other canvases to which runs have gone over, by their names. */
async function otherCanvases(run: Run, entries: readonly AgentHistoryEntry[]) {
  const { canvas, workspace: here } = run.context;
  const names = new Set(
    entries.flatMap(({ workspace }) => (workspace && workspace !== here ? workspace : [])),
  );
  const lists = [...names].map(async (workspace) => {
    const listed = await canvas.call("canvas_list_nodes", {}, { workspace }).catch(() => undefined);
    return [workspace, new Map(nodesIn(listed).map((node) => [node.id, node]))] as const;
  });
  return new Map(await Promise.all(lists));
}

const SENT = "- 用户发来：";
const nodesOf = ({ nodes }: AgentHistoryEntry) => recordsOf(nodes) as unknown as RunNode[];
const pressedOf = ({ pressed }: Pick<AgentHistoryEntry, "pressed">) => listOf(pressed).map(String);
/** What was pressed, sent and made; empty for what was sent and lies on no canvas. */
const heldBy = (entry: AgentHistoryEntry) => [
  ...pressedOf(entry),
  ...attachmentsOf(entry).filter(isMedium).map(nodeIdOf),
  ...nodesOf(entry).flatMap(({ id, from }) => (from ? [] : id)),
];
/** What comes with the message: pressed, attached, or just sent to the phone; empty for what lies on no canvas. */
export function givenWith({ attachments, pressed, history = [] }: Run["input"]): string[] {
  const sent = history.slice(history.findLastIndex(({ role }) => role) + 1);
  return [
    ...pressedOf({ pressed }),
    ...attachmentsOf({ attachments }).map(nodeIdOf),
    ...sent.flatMap(nodesOf).map(({ id }) => id),
  ];
}

const nodeName = ({ id, type, title, label, memberCount }: NodeView, where = onCanvas(id)) =>
  nameOf(type, withPictureCount(title || label || "", memberCount), where);
const onOther = (canvas: string, { id }: NodeView) =>
  `（在另一个画布「${canvas}」上，节点 ${id}；要用它先 canvas_switch_project 过去）`;

/** One choice, which may be of several. */
export const pressedLine = (nodes: readonly NodeView[]) => {
  const names = nodes.slice(0, TOLD).map((node) => nodeName(node));
  return names.length > 0 ? `- 用户选中：${names.join("、")}` : "";
};

/** What lies on the canvas and neither runs nor messages have told: dropped there, or made on its card. */
function untold(nodes: ReadonlyMap<string, NodeView>, told: ReadonlySet<string>): NodeView[] {
  const media = [...nodes.values()].filter(({ type, hidden }) => MEDIA.has(type) && !hidden);
  // Who speaks of what is gone does not mean something else.
  if (told.size > 0 && !media.some(({ id }) => told.has(id))) return [];
  return media.filter(({ id, status }) => !told.has(id) && status === "ready").slice(-LATER);
}

/** What was dropped, pressed, sent and made, in the order in which it happened; what is gone is left out. */
function heldMedia(
  entries: readonly AgentHistoryEntry[],
  nodes: ReadonlyMap<string, NodeView>,
  others: Awaited<ReturnType<typeof otherCanvases>>,
): string[] {
  const places = new Map([...nodes.keys()].map((id, place) => [id, place]));
  let dropped = untold(nodes, new Set(entries.flatMap(heldBy)));
  const told = new Set<string>();
  // A clip that takes a picture drawn anew is not what was spoken of.
  const wasTold = ({ id }: NodeView) => Number(told.has(id));
  const lines = entries.flatMap((entry, at) => {
    // The canvas lists what came first before what came later.
    const known = [...heldBy(entry), entry.newest ?? ""].map((id) => places.get(id) ?? -1);
    const reach = at === entries.length - 1 ? nodes.size : Math.max(...known);
    const before = dropped.filter(({ id }) => places.get(id)! <= reach);
    dropped = dropped.slice(before.length);
    const pressed = pressedOf(entry).flatMap((id) => nodes.get(id) ?? []);
    const sent = attachmentsOf(entry).filter(
      (one) => isMedium(one) && (outsideNote(one) || nodes.has(nodeIdOf(one))),
    );
    const { workspace = "" } = entry;
    const own = nodesOf(entry).filter(({ from }) => !from);
    const made = own
      .flatMap(({ id }) => nodes.get(id) ?? [])
      .sort((one, other) => wasTold(other) - wasTold(one));
    for (const id of heldBy(entry)) told.add(id);
    const elsewhere = own.flatMap(({ id }) => others.get(workspace)?.get(id) ?? []);
    return [
      ...before.map((node) => `- 画布上另有的：${nodeName(node)}`),
      ...[pressedLine(pressed)].filter(Boolean),
      ...sent.map((one) => SENT + labelOf(one)),
      ...made.map((node) => `- 运行生成或修改：${nodeName(node)}`),
      ...elsewhere.map((node) => `- 运行生成或修改：${nodeName(node, onOther(workspace, node))}`),
    ];
  });
  const newestFirst = [...new Set(lines.reverse())];
  // Nobody can make a photo of the user's again.
  const sent = newestFirst.slice(TOLD).filter((line) => line.startsWith(SENT));
  return [...newestFirst.slice(0, TOLD), ...sent.slice(0, TOLD)].reverse();
}

/** The nodes that were sent or pressed last, as long as no run has made anything since. */
export function pointedAt({ attachments = [], pressed, history = [] }: Run["input"]): string[] {
  const entries = [...history, { attachments, pressed }];
  const last = entries.findLast(holds) ?? {};
  const sent = attachmentsOf(last).filter(isMedium);
  return sent.length > 0 ? sent.map(nodeIdOf) : pressedOf(last);
}

const HELD =
  "到现在为止的素材，按先后排列，最新的在最后。用户说「它」「这张」「刚才那张」或没有说是哪一个时，指他这次附上的；没有附上，就指最后一个合适的：";
/** That part of the notes which tells what the words of a message may mean. */
export const heldIn = (conversation: readonly Message[]) =>
  conversation
    .flatMap((message) => messageText(message).split(HELD)[1] ?? [])
    .map((media) => HELD + media)
    .at(-1) ?? "";

/** What the next words may be about. Inside the old replies the model would take it for its own words, and write the like. */
export async function notesOnEarlier(run: Run, nodes: ReadonlyMap<string, NodeView>): Promise<string> {
  const entries = entriesOf(run);
  const record = entries.findLast(({ role }) => role === "assistant")?.record;
  const skillId = entries.findLast((entry) => entry.skillId)?.skillId;
  const { pressed } = run.input;
  const media = heldMedia([...entries, { pressed }], nodes, await otherCanvases(run, entries));
  return [
    record && `上一次运行的记录：${record}`,
    skillId &&
      !run.skillId &&
      `这段对话最近一次按技能 ${skillId} 工作。用户这条消息是在回答它或接着做时，先用 load_skill 载入这个技能，再继续。`,
    media.length > 0 && HELD,
    ...media,
  ]
    .filter(Boolean)
    .join("\n");
}
