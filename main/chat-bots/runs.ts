import { randomBytes } from "node:crypto";
import type {
  AgentAttachment,
  AgentHistoryEntry,
  AgentRefusal,
  AgentRunRequest,
  AgentRunSummary,
  ConfirmAnswer,
  ConfirmRequest,
  GeneratedMedia,
} from "../../common/records/agent";
import type { BotChannel } from "../../common/records/chat-bots";
import { isNodeGone } from "../../common/records/node-view";
import { cleanText, cutTo, reasonOf } from "../../common/values";
import type { CanvasBridge } from "../agent/canvas-bridge";
import { onCanvas } from "../agent/run/opening";
import { NOTHING_DONE, stepOf } from "../agent/run/truth";
import type { AgentRunOverrides } from "../agent/runs";
import {
  AFTER_NEWS,
  answerUnasked,
  CHAT_LIMIT,
  FILM_WAIT,
  isSignedIn,
  numberedProject,
  type PrepareProject,
  startWhenFree,
  watchPayer,
  whenCanvasAnswers,
  withRecord,
} from "../agent/unattended";
import { classifyFileKind, sniffMediaExtension } from "../base/file-kinds";
import type { KnowledgeBase } from "../stores/knowledge-base";
import { type InboundMessage, pause, troubleOf } from "./client";
import { createMadeFiles, type MadeFilesOptions, RECEIVED } from "./made-files";
import { createOrders, type Order, placeOf } from "./orders";
import { type Outbox, type SendFailure, type SentNode, splitText } from "./outbox";
import { conversationOf } from "./senders";
import type { BotStore, Conversation } from "./store";

export interface ChatRunOptions extends MadeFilesOptions {
  canvas: Pick<CanvasBridge, "call" | "onMade">;
  runTask(request: AgentRunRequest, overrides: AgentRunOverrides): Promise<AgentRunSummary | AgentRefusal>;
  prepareProject: PrepareProject;
  /** Whether a tool's only effect outside the canvas is that it costs credits. */
  onlyCosts(tool: string): boolean;
  /** Who pays at this moment. */
  payer(): string | null;
  saveMedia(bytes: Uint8Array, prefix: string, extension: string): Promise<{ mediaUrl: string }>;
  knowledge: Pick<KnowledgeBase, "countsText" | "list" | "search">;
  log(line: string): void;
  wait?(ms: number): Promise<unknown>;
}

const MAX_PICTURES = 6;
const MAX_FILES = 6;
/** Far more than a run reads: which of it counts, it decides itself. */
const HISTORY_ENTRIES = 200;
/** For a platform that cannot be reached. */
const OFFLINE_WAIT = 24 * 3_600_000;
const LOOK_AGAIN = 30_000;
const PROJECTS = { weixin: "微信对话", qqbot: "QQ 对话" };
const KNOWLEDGE = /^[/／]知识库\s*(.*)$/s;

type Say = (text: string) => Promise<void>;
type Follow = () => Promise<void>;

const SWITCHED_OFF = "远程控制没有开启。请在电脑上的 Kelvo Design「定时任务 → 消息通道」里打开。";
const OTHERS_BOT = "电脑上现在登录的不是开启远程控制的账号，没有执行，也没有花费积分。";
const ONLY_TEXT = "目前只能接收文字和图片。";
const isReadable = ({ text, pictures, hasOther }: InboundMessage) =>
  !hasOther && (text !== "" || pictures.length > 0);
const NO_BUTTONS =
  "【系统自动答复】当前处于远程聊天窗口模式，无法弹出交互按钮；请自行择优推进或用纯文本简要询问用户。";
const RULES = {
  weixin: `用户正在手机微信里和你对话，看不到画布。回复用简短的纯文本，不用 Markdown。这次生成的图片、视频和音频会在回复之后自动发给对方，你删掉的草稿不发；表格、文本和已有的节点用 channel_send_media 发送。你这次画的图又裁剪、抠图或放大了，就先删掉原来那张再回复，除非对方两张都要；对方自己的照片不是草稿，不要删。`,
  qqbot: `用户正在 QQ 里和你对话，看不到画布。回复用简短的纯文本，不用 Markdown。QQ 只能收到文字：做了图片或视频，就告诉对方放在哪个项目里。`,
};
/** A scheduled task knows nothing of the conversation in which it was ordered. */
function rulesFor(channel: BotChannel, targetKey: string, maxCredits: number): string {
  const notice = `用 schedule_create 建的提醒或定时任务，结果会发到这个对话，对方不要时 notify_channels 写 []；要让已有的任务也发到这里，用 schedule_update 写 ["${channel}:${targetKey}"]。`;
  const media = `到时还要把做好的图片或视频发给对方，就在任务的 prompt 里写明：用 channel_send_media 发送，target_key 是 ${targetKey}。`;
  const later = channel === "weixin" ? "发给" : "告诉";
  const films = `视频还在生成就先回复，不用等，做好后程序会自动${later}对方。成片之后还要接着加工、拼接或发布，才给 submit_video_node 写 wait: true，等它做好再继续。`;
  const budget = `这条消息最多花 ${maxCredits} 点。做视频前先算：首帧和各段视频加起来要超过它、对方还不知道的，先不做，用 reply 写明大约要多少点，可以在哪里调高：${CHAT_LIMIT}；每一段都付得起的，再告诉对方也可以分几条消息做。说好分开做的，每条消息只建、只提交付得起的几段。已有成片的换不掉：留着它，要重做就另建一个视频节点。`;
  // There each picture comes as a message of its own.
  const photos = "任务要用对方之前发来的照片，就把它的 node_id 写进 attachment_node_ids。";
  return `${RULES[channel]}\n${films}\n${budget}\n${notice}${photos}${channel === "weixin" ? media : ""}`;
}

/** Answers the messages of approved senders: one after the other in each conversation. */
export function createChatRuns(
  options: ChatRunOptions & { userData: string; store: BotStore; outbox: Outbox },
) {
  const { store, outbox, canvas, prepareProject, knowledge, log } = options;
  const orders = createOrders(options.userData, log);
  const { filesOf, landedFor, spoken } = createMadeFiles(options);
  canvas.onMade((made) => {
    const order = orders.noteMade(made);
    // A run may have gone over to another project; should the program end now, its files are looked for there.
    if (order) keepProject(order.channel, order.targetKey, made.workspace);
  });
  const queues = new Map<string, Promise<unknown>>();
  /** Messages whose turn has not come, with their words. */
  const waiting = new Map<Order, string>();
  const stopped = new AbortController();
  const { wait = (ms: number) => pause(ms, stopped.signal) } = options;

  function knowledgeAnswer(query: string): string {
    const entries = query ? knowledge.search({ query, limit: 5 }) : knowledge.list({ limit: 5 });
    const lines = entries.map(
      ({ title, content }, index) => `${index + 1}. ${title}：${cutTo(cleanText(content), 80)}`,
    );
    const found =
      entries.length > 0 ? `知识库里和「${query}」有关的条目：` : `知识库里没有和「${query}」有关的条目。`;
    const counts = knowledge.countsText();
    const all = counts ? `创作知识库${counts}` : "创作知识库还是空的。";
    return [query ? found : all, ...lines].join("\n");
  }

  /**
   * On the phone a message is the only way to call something off. Each is heard in the step that asks for a price next,
   * by all that this step would buy.
   */
  function newsFor({ channel, targetKey, senderId }: Order) {
    const heard = new Map<Order, string>();
    return (callId: string): string => {
      const step = stepOf(callId);
      const news = [...waiting].filter(
        ([other]) =>
          other.channel === channel &&
          other.targetKey === targetKey &&
          other.senderId === senderId &&
          (heard.get(other) ?? step) === step,
      );
      for (const [other] of news) heard.set(other, step);
      const words = news.map(([, text]) => `「${text}」`).join("");
      return words && `你刚才又发来${words}`;
    };
  }

  /** Numbered on: each comes alone, and is later called the third. */
  async function attachmentsOf(
    { pictures }: InboundMessage,
    history: AgentHistoryEntry[],
  ): Promise<AgentAttachment[]> {
    const attachments: AgentAttachment[] = [];
    const last = history.findLast((entry) => entry.attachments?.length)?.attachments?.at(-1);
    const before = Number(/\d+$/.exec(last?.title ?? "")?.[0] ?? 0);
    for (const download of pictures.slice(0, MAX_PICTURES)) {
      const bytes = await download(stopped.signal).catch((error) => {
        throw new Error(`图片没有收到：${troubleOf(error)}`);
      });
      const extension = sniffMediaExtension(bytes) ?? "";
      if (classifyFileKind(`picture${extension}`) !== "image") throw new Error("收到的文件不是可用的图片");
      const { mediaUrl } = await options.saveMedia(bytes, RECEIVED, extension);
      const id = `file-${randomBytes(3).toString("hex")}`;
      attachments.push({ id, kind: "image", title: `图片${before + attachments.length + 1}`, src: mediaUrl });
    }
    return attachments;
  }

  const keep = (channel: BotChannel, targetKey: string, what: Partial<Conversation>) =>
    store.change((file) => Object.assign(conversationOf(file[channel], targetKey) ?? {}, what));

  /** The newest last. A run writes down its turn when it ends: what has come to the phone meanwhile stays before that. */
  function remember(channel: BotChannel, targetKey: string, entries: AgentHistoryEntry[]) {
    const { history = [] } = conversationOf(store.read()[channel], targetKey) ?? {};
    try {
      keep(channel, targetKey, { history: [...history, ...entries].slice(-HISTORY_ENTRIES) });
    } catch (error) {
      log(`[channel] 没能记下对话：${reasonOf(error)}`);
    }
  }

  /** 「这张」 is what has come to the phone last, also when a scheduled task has sent it. */
  const noteShown = (channel: BotChannel, targetKey: string, { id, workspace }: SentNode) =>
    remember(channel, targetKey, [{ kind: "sent", nodes: [{ id }], workspace }]);

  /** For a project in which work has been done: what came of it stands, whether or not this can be noted. */
  function keepProject(channel: BotChannel, targetKey: string, workspace: string) {
    if (conversationOf(store.read()[channel], targetKey)?.workspace === workspace) return;
    try {
      keep(channel, targetKey, { workspace });
    } catch (error) {
      log(`[channel] 没能记下对话的项目：${reasonOf(error)}`);
    }
  }

  /** Never the canvas that the window shows. */
  async function projectOf(channel: BotChannel, targetKey: string): Promise<string> {
    const kept = conversationOf(store.read()[channel], targetKey)?.workspace;
    if (kept && (await prepareProject(kept, true))) return kept;
    const workspace = await numberedProject(prepareProject, PROJECTS[channel]);
    keep(channel, targetKey, { workspace });
    return workspace;
  }

  /** Whoever has ordered something must get it, also when the connection was lost meanwhile. */
  async function whenOnline<Sent extends { ok: true } | SendFailure>(send: () => Promise<Sent>) {
    let sent = await send();
    for (let left = OFFLINE_WAIT; !sent.ok && sent.isOffline && left > 0; left -= LOOK_AGAIN) {
      await wait(LOOK_AGAIN);
      if (stopped.signal.aborted) break;
      sent = await send();
    }
    return sent;
  }

  async function sendFiles({ channel, targetKey }: Order, files: string[], workspace: string, say: Say) {
    // QQ takes none.
    if (channel !== "weixin") return;
    for (const filePath of files.slice(0, MAX_FILES)) {
      const delivery = await whenOnline(() => outbox.sendChannelMedia({ channel, targetKey, filePath }));
      if (!delivery.ok) await say(`有一个文件可能没有发出，它在项目「${workspace}」里：${delivery.error}`);
    }
    const left = files.length - MAX_FILES;
    if (left > 0) await say(`一次最多发 ${MAX_FILES} 个文件，另外 ${left} 个在项目「${workspace}」里。`);
  }

  const orderedBy = (wanted: string, { toolCalls }: AgentRunSummary) => [
    ...new Set(
      toolCalls.flatMap(({ ok, tool, node_id, isEarlier }) =>
        ok && tool === wanted && node_id && !isEarlier ? String(node_id) : [],
      ),
    ),
  ];

  /** Without those that the run has joined or edited: what came of them is sent, if it is left. */
  function filmsOf(result: AgentRunSummary, isLeft: (id: string) => boolean): string[] {
    const works = result.generatedMedia.flatMap(({ nodeId, path, url }) =>
      isLeft(nodeId) && classifyFileKind(path || url) === "video" ? nodeId : [],
    );
    const madeFrom = (ids: string[]) =>
      result.toolCalls.flatMap(({ node_id, from = [] }) => (ids.includes(node_id ?? "") ? from : []));
    const used = new Set(madeFrom(works));
    // What was joined, marked and then deleted has come of its clips all the same.
    for (const id of used) if (!isLeft(id)) for (const source of madeFrom([id])) used.add(source);
    return orderedBy("submit_video_node", result).filter((id) => isLeft(id) && !used.has(id));
  }

  /** An undo may have brought some of what a run has deleted back. */
  async function deletedBy(order: Order, { toolCalls, workspace }: AgentRunSummary): Promise<string[]> {
    const ids = [...new Set(toolCalls.flatMap(({ deletedIds = [] }) => deletedIds))];
    const read = (id: string) =>
      canvas.call("canvas_get_node", { id }, { workspace: placeOf(order, workspace, id) });
    const answers = await Promise.all(ids.map(read));
    return ids.filter((_, at) => isNodeGone(answers[at]!));
  }

  /**
   * What a run has made, and what of it is still to come, without the drafts that it has deleted. Where nothing else is left,
   * it was only not to stay on the canvas.
   */
  async function workOf(order: Order, result: AgentRunSummary) {
    const deleted = await deletedBy(order, result);
    const worksOf = (isLeft: (id: string) => boolean) => ({
      media: result.generatedMedia.filter(({ nodeId }) => isLeft(nodeId)),
      coming: {
        speeches: orderedBy("generate_audio", result).filter(isLeft),
        films: filmsOf(result, isLeft),
      },
    });
    const left = worksOf((id) => !deleted.includes(id));
    const isEmpty = left.media.length + left.coming.speeches.length + left.coming.films.length === 0;
    return isEmpty ? worksOf(() => true) : left;
  }

  /** What a reply leaves to the project; the next message may ask for just that. */
  function heldBack(made: GeneratedMedia[], files: string[]): string {
    const left = files.slice(MAX_FILES).flatMap((file) => {
      const media = made.find(({ path, url: src }) => filesOf([{ path, src }])[0] === file);
      return media ? `「${media.title}」${onCanvas(media.nodeId)}` : [];
    });
    return left.length > 0 ? `\n（还没有发给对方：${left.join("、")}）` : "";
  }

  /** A run only orders its speeches; they are done some time after its reply, and so are most films. */
  async function sendLater(
    order: Order,
    /** Where its run has ended. */
    ended: string,
    { speeches, films }: { speeches: string[]; films: string[] },
    sent: Set<string>,
    say: Say,
  ) {
    const { channel, targetKey } = order;
    async function follow(id: string, name: string, most?: number) {
      const workspace = placeOf(order, ended, id);
      const { made, error } = await spoken(id, workspace, wait, stopped.signal, most);
      if (stopped.signal.aborted) return;
      if (error) return say(`${name}没有发出：${error}`);
      const title = made[0]?.title ? `「${made[0].title}」` : "";
      if (channel !== "weixin") return say(`${name}${title}做好了，在项目「${workspace}」里。`);
      const files = filesOf(made, sent);
      await sendFiles(order, files, workspace, say);
      if (files.length > 0) noteShown(channel, targetKey, { id, workspace });
    }
    async function bring(ids: string[], ...what: [name: string, most?: number]) {
      for (const id of ids) {
        await follow(id, ...what);
        if (stopped.signal.aborted) return;
        // It does not come again should the program end before the rest is there.
        order.made = order.made?.filter((one) => one !== id);
        orders.note(order);
      }
    }
    await bring(speeches, "语音");
    await bring(films, "视频", FILM_WAIT);
  }

  /** The program ended before the answer was sent. Its sender is told so once, and nothing is begun again. */
  async function tellInterrupted(order: Order, say: Say): Promise<Follow | void> {
    const { channel, senderId, targetKey, preview, runId, answer } = order;
    const { whitelist } = store.read()[channel];
    const present = conversationOf(store.read()[channel], targetKey)?.workspace ?? "";
    let files: string[] = [];
    let coming: { speeches: string[]; films: string[] } = { speeches: [], films: [] };
    try {
      if (runId) ({ files, coming } = await landedFor(order, present, stopped.signal));
    } catch (error) {
      log(`[channel] 没能查看「${preview}」做好的内容：${reasonOf(error)}`);
    }
    const workspace = placeOf(order, present);
    if (stopped.signal.aborted) return;
    // Before anything is sent: it must not come twice. What is still to come is waited for again at the next start.
    const made = [...coming.speeches, ...coming.films];
    if (made.length > 0) {
      delete order.answer;
      order.made = made;
      orders.note(order);
    } else orders.settle(order);
    if (!whitelist.includes(senderId)) return;
    const isSent = channel === "weixin";
    const facts = [
      files.length > 0 && (isSent ? "已经做好的随后发给你" : `已经做好的在项目「${workspace}」里`),
      made.length > 0 && (isSent ? "还在生成的做好后发给你" : `还在生成的做好后在项目「${workspace}」里`),
    ].filter(Boolean);
    const outcome = !runId
      ? "还没有开始，需要的话请重新发一次。"
      : facts.length === 0
        ? `没有找到做好的内容，但可能已经计费。请先在电脑上看看项目「${workspace}」，再决定要不要重发。`
        : `${facts.join("；")}，不要重复下单。`;
    await say(answer ?? `电脑上的程序中途退出了，「${preview}」没有做完。${outcome}`);
    await sendFiles(order, files, workspace, say);
    return () => sendLater(order, workspace, coming, new Set(files), say);
  }

  async function processPeerMessage(order: Order, message: InboundMessage, say: Say) {
    const { channel } = order;
    const { senderId, targetKey, text, contextToken } = message;
    waiting.delete(order);
    // An approval can be taken back while a message waits, or while its run works.
    const isApproved = () =>
      store.read()[channel].whitelist.includes(senderId) && store.read()[channel].enabled;
    if (stopped.signal.aborted || !isApproved()) return;
    if (!store.read().remoteControl.enabled) return say(SWITCHED_OFF);
    const command = KNOWLEDGE.exec(text);
    if (command) return say(knowledgeAnswer(command[1].trim()));
    if (!isReadable(message)) return say(ONLY_TEXT);

    const owner = store.read()[channel].owner || (options.payer() ?? "");
    if (!(await isSignedIn(owner, options.payer, stopped.signal, wait))) return say(OTHERS_BOT);
    if (owner !== store.read()[channel].owner) store.change((file) => void (file[channel].owner = owner));

    const history = conversationOf(store.read()[channel], targetKey)?.history ?? [];
    const attachments = await attachmentsOf(message, history);
    const workspace = await projectOf(channel, targetKey);
    await whenCanvasAnswers(canvas, workspace, stopped.signal);
    if (stopped.signal.aborted) return;
    const { signal, mayGoOn } = watchPayer(options.payer, stopped.signal, owner);
    const sent = new Set<string>();
    const films = new Set<string>();
    const hearNews = newsFor(order);
    const runId = `chat-run-${Date.now().toString(36)}-${randomBytes(3).toString("hex")}`;
    const { maxCredits } = store.read().remoteControl;
    const isWanted = () => mayGoOn() && isApproved() && store.read().remoteControl.enabled;
    function confirm(request: ConfirmRequest): ConfirmAnswer {
      if (!isWanted()) return false;
      const reason = hearNews(request.id);
      return reason
        ? { approve: false, reason, advice: AFTER_NEWS }
        : answerUnasked(request, options.onlyCosts);
    }
    async function start() {
      order.runId = runId;
      orders.note(order);
      const answer = await options.runTask(
        { runId, message: text, attachments, history, workspace, stream: false, maxCredits },
        {
          unattended: true,
          suppressGlobalEmit: true,
          channelContext: { channel, targetKey, peerId: senderId, contextToken },
          films,
          sendsLater: (id) => films.has(id) || orders.awaits(order, id),
          markMediaSent: (file) => void sent.add(file),
          extraSystemRules: rulesFor(channel, targetKey, maxCredits),
          confirm: async (request) => confirm(request),
          hearNews,
          askQuestion: async () => NO_BUTTONS,
          signal,
        },
      );
      if (answer.stopReason !== "busy") return answer;
      // Should the program end while this waits, nothing has begun.
      delete order.runId;
      orders.note(order);
      return answer;
    }
    const result = await startWhenFree(start, isWanted, wait);
    if (stopped.signal.aborted) return;
    if (!("steps" in result)) return say(`没有完成：${result.error}`);
    const { stopReason, reply, error, record, inVain, nodes, skillId } = result;
    const answer =
      stopReason === "reply" ? reply || "已完成。" : `没有完成：${error || reply || "任务已停止"}`;
    const { media, coming } = await workOf(order, result);
    const made = media.map(({ path, url: src }) => ({ path, src }));
    const files = channel === "weixin" ? filesOf(made, sent) : [];
    const content = answer + heldBack(media, files);
    remember(channel, targetKey, [
      { role: "user", content: text, attachments },
      { role: "assistant", content, record, nodes, skillId, workspace: result.workspace },
    ]);
    // Talk needs no word of it that nothing was made.
    const isNews = record !== NOTHING_DONE || inVain;
    order.answer = isNews ? withRecord(answer, record) : answer;
    orders.note(order);
    await say(order.answer);
    if (stopped.signal.aborted) return;
    delete order.answer;
    orders.note(order);
    await sendFiles(order, files, result.workspace, say);
    keepProject(channel, targetKey, result.workspace);
    if (stopped.signal.aborted) return;
    // What has been sent does not come again should the program end before the rest is there.
    order.made = [...coming.speeches, ...coming.films];
    orders.note(order);
    return () => sendLater(order, result.workspace, coming, sent, say);
  }

  /**
   * Does the work of an order when those before it in its conversation are done. What it answers is still to follow, and
   * holds up nobody.
   */
  function enqueue(order: Order, work: (say: Say) => Promise<Follow | void>, replyTo?: string) {
    const { channel, targetKey } = order;
    async function say(text: string) {
      for (const piece of splitText(text)) {
        const said = await whenOnline(() => outbox.sendText({ channel, targetKey, replyTo }, piece));
        if (!said.ok) return log(`[channel] ${channel} 回复没有送达：${said.error}`);
      }
    }
    const key = `${channel}:${targetKey}`;
    const tell = (error: unknown) => say(`没有完成：${reasonOf(error)}`);
    const done = (queues.get(key) ?? Promise.resolve()).then(() => work(say)).catch(tell);
    queues.set(key, done);
    void done
      .then((follow) => {
        if (queues.get(key) === done) queues.delete(key);
        return follow?.();
      })
      .catch(tell)
      .then(() => {
        // What the program's end cuts off is told of at its next start.
        if (!stopped.signal.aborted) orders.settle(order);
      });
  }

  return {
    add(channel: BotChannel, message: InboundMessage) {
      const { id, senderId, targetKey, text } = message;
      const order: Order = {
        channel,
        id,
        senderId,
        targetKey,
        preview: cutTo(cleanText(text), 40) || "图片",
      };
      orders.note(order);
      // What the program answers by itself changes no work; nobody hears a voice message.
      const words = cutTo(cleanText(text), 200) || (isReadable(message) ? "图片" : "");
      if (words && !KNOWLEDGE.test(text)) waiting.set(order, words);
      enqueue(order, (say) => processPeerMessage(order, message, say), id);
    },
    /** A notice that found its platform offline waits as a reply does, also over the program's end. */
    sendLater(channel: BotChannel, targetKey: string, text: string) {
      const bot = store.read()[channel];
      const { senders = [] } = conversationOf(bot, targetKey) ?? {};
      const senderId = senders.find((id) => bot.whitelist.includes(id)) ?? "";
      const at = new Date().toLocaleString("zh-CN", { dateStyle: "medium", timeStyle: "short" });
      const answer = `（补发 ${at} 的通知）\n${text}`;
      const order: Order = { channel, id: "", senderId, targetKey, preview: "", answer };
      orders.note(order);
      enqueue(order, (say) => say(answer));
    },
    noteShown,
    /** For when a channel is connected: those who wait for an answer since an earlier start hear what became of it. */
    catchUp(channel: BotChannel) {
      const waiting = orders.left.filter((order) => order.channel === channel);
      for (const order of waiting) {
        orders.left.splice(orders.left.indexOf(order), 1);
        enqueue(order, (say) => tellInterrupted(order, say));
      }
    },
    projectMoved: orders.projectMoved,
    stop: () => stopped.abort(),
  };
}
