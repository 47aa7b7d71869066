/*
 * Gives the agent one tool that sends a canvas node or a local file to somebody through the
 * outbox. A call settles channel, recipient and token and starts reading its files at once. It
 * then waits for its turn in a queue shared by the calls to the same recipient on the same
 * channel, and sends the files one by one. Paths of existing files pass `permitted` first, while
 * tables and texts are written out as files here. Failures to read or send end as a result with
 * `ok: false`.
 */
import { statSync } from "node:fs";
import { basename, resolve } from "node:path";
import { isComing } from "../../common/records/node-status";
import { nodeIn } from "../../common/records/node-view";
import { cutTo, reasonOf, trimmedText } from "../../common/values";
import { createQueue } from "../base/queue";
import { defineTool, type ToolContext } from "../base/tools/record";
import { formatTableAsCsv } from "../stores/canvas-archive";
import { isSafeOutboundPath, type PermittedPlaces } from "../workspace/outbound-paths";
import { resolveNodeLocalFile, writeOutgoing } from "./local-files";
import type { Outbox } from "./outbox";

export interface ChannelToolOptions {
  outbox: Pick<Outbox, "sendChannelMedia">;
  /**
   * Asked anew by each call, so that a change of the permitted places counts from the next one.
   */
  places(): PermittedPlaces;
}

/**
 * "分镜/表" becomes "分镜_表"; a title of blanks alone becomes "export".
 */
const sanitizeExportName = (title: string) =>
  cutTo(title.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_").trim(), 48) || "export";

/**
 * The place is checked before the file is looked for, so a path outside is refused without telling
 * whether it exists. A folder counts as not found.
 */
function permitted(path: string, places: PermittedPlaces) {
  if (!isSafeOutboundPath(path, places))
    throw new Error("出于安全策略，仅允许发送软件媒体目录或已授权工作区内的文件");
  const filePath = resolve(path);
  if (!statSync(filePath, { throwIfNoEntry: false })?.isFile())
    throw new Error(`找不到本地文件：${filePath}`);
  return { filePath, fileName: basename(filePath) };
}

/** What is sent of a node. A photo that moves is several files for some phones, and stands still when sent as a picture. */
async function filesOfNode(id: string, workspace: string, { canvas }: ToolContext, places: PermittedPlaces) {
  const answer = await canvas.call("canvas_get_node", { id }, workspace ? { workspace } : {});
  const node = answer.ok && nodeIn(answer);
  if (!node) throw new Error(answer.error || `找不到画布节点 ${id}`);
  const exported = (untitled: string, extension: string, content: string) => {
    const fileName = sanitizeExportName(node.title || untitled) + extension;
    return [{ fileName, filePath: writeOutgoing(places.mediaDir, "wx-exp", `-${fileName}`, content) }];
  };
  if (node.type === "table") return exported("表格", ".csv", formatTableAsCsv(node));
  if (node.type === "text") return exported("文档", ".md", node.text ?? "");
  // Each file must pass by itself, and one that does not fails the whole node. `asFile` has it
  // sent as a file though it is a picture, and the output's name replaces the one on the disk.
  const photo = (node.liveOutputs ?? []).map(({ mediaUrl, name }) => ({
    ...permitted(resolveNodeLocalFile({ src: mediaUrl }, places.mediaDir), places),
    fileName: name,
    asFile: true,
  }));
  if (photo.length > 0) return photo;
  const path = resolveNodeLocalFile(node, places.mediaDir);
  if (!path)
    throw new Error(`节点「${node.title || id}」尚未产出可用的本地媒体文件（可能还在排队或未点生成）`);
  return [permitted(path, places)];
}

/**
 * Looks at the node afresh. One that is gone counts as not awaited, and `filesOfNode` then reports
 * it.
 */
async function isAwaited(id: string, workspace: string, { canvas }: ToolContext) {
  const node = nodeIn(await canvas.call("canvas_get_node", { id }, workspace ? { workspace } : {}));
  return !!node && isComing(node);
}

/** By their recipients: the calls of a step run side by side, and each file is to come below its own words. */
const queues = new Map<string, ReturnType<typeof createQueue>>();

/** With which the agent sends somebody a file. */
export const createChannelTools = ({ outbox, places }: ChannelToolOptions) => [
  defineTool({
    name: "channel_send_media",
    title: "向微信/消息通道发送图片、视频或文件",
    description:
      "通过已绑定的个人微信，把画布节点（图片、视频、音频、动态照片；表格导出为 .csv，文本导出为 .md）或媒体目录、工作区里已有的文件发给对方。对方在微信里想看生成的图片、视频，或想要文件时使用。",
    args: {
      node_id: { type: "string", maxLength: 120, desc: "要发送的画布节点" },
      workspace: { type: "string", maxLength: 80, desc: "节点所在的项目，默认当前画布" },
      file_path: { type: "string", maxLength: 600, desc: "本地文件路径；没有 node_id 时必填" },
      channel: { type: "string", enum: ["weixin", "qqbot"], desc: "默认这次对话的通道，或已登录的微信" },
      target_key: { type: "string", maxLength: 160, desc: "默认这次对话的对方，或默认接收人" },
      caption: { type: "string", maxLength: 1000, desc: "随文件发出的一句话" },
    },
    sideEffect: "external",
    inDramas: true,
    async run(args, context) {
      const chat = context.channelContext;
      const channel = args.channel || chat?.channel || "weixin";
      // Empty when the call goes to another channel than this chat's, so that neither the key nor
      // the token is carried over to it.
      const ownKey = chat?.channel === channel ? chat.targetKey : "";
      const targetKey = trimmedText(args.target_key) || ownKey;
      // A token opens one conversation, and no other.
      const contextToken = ownKey && targetKey === ownKey ? chat?.contextToken : "";
      const [id, path] = [trimmedText(args.node_id), trimmedText(args.file_path)];
      if (!id && !path) return { ok: false, error: "请传入 node_id（画布节点）或 file_path（本地文件路径）" };
      const workspace = trimmedText(args.workspace);
      const node = id ? { id, workspace: workspace || context.workspace } : undefined;
      // `undefined` means that the program will deliver the node itself. Being async, it turns
      // what `permitted` throws into a rejection, which reaches `failed` below.
      async function read() {
        const isOwn = channel === "weixin" && ownKey !== "" && targetKey === ownKey;
        if (isOwn && context.sendsLater?.(id) && (await isAwaited(id, workspace, context))) return undefined;
        return id ? filesOfNode(id, workspace, context, places()) : [permitted(path, places())];
      }
      async function send(files: Awaited<ReturnType<typeof read>>) {
        if (!files) return { ok: true, data: { next_step: "还在生成，做好后程序会自动发给对方，不用再发" } };
        const told = [];
        for (const [at, file] of files.entries()) {
          const to = { channel, targetKey, contextToken };
          // Words and node go with the first file alone, or a photo of two files would repeat
          // them.
          const first = at === 0 && { caption: args.caption, node };
          const sent = await outbox.sendChannelMedia({ ...to, ...file, ...first });
          // A file that may have arrived counts as sent, although its send has failed.
          if (sent.ok || sent.mayHaveArrived) context.markMediaSent?.(file.filePath);
          // The first failure ends the call: when the third file fails, the error says that 2 have
          // gone out.
          if (!sent.ok) {
            const before = at > 0 ? `已发出 ${at} 个文件，「${file.fileName}」没有发出：` : "";
            return { ok: false, error: before + (sent.error || "媒体发送失败") };
          }
          told.push({ kind: sent.kind, fileName: sent.fileName, bytes: sent.bytes });
        }
        return { ok: true, data: { channel, ...told[0], ...(told.length > 1 && { files: told }) } };
      }
      const key = `${channel}:${targetKey}`;
      const inTurn = queues.get(key) ?? createQueue();
      queues.set(key, inTurn);
      // Another call of the step may delete the node meanwhile.
      const files = read();
      // A read can fail while the call still waits for its turn, and Node would take that for an
      // unhandled rejection. The error is not lost: `await files` throws it again.
      files.catch(() => undefined);
      const failed = (error: unknown) => ({ ok: false, error: reasonOf(error) });
      return inTurn(async () => send(await files), context.signal).catch(failed);
    },
  }),
];
