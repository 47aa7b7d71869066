import { setTimeout as sleep } from "node:timers/promises";
import { namesIn, outermostObject, textIn } from "../../common/lenient-json";
import { normalizePlatform, normalizeTagTokenList, PLATFORM_CONFIG } from "../../common/platforms";
import type { AgentRunSummary, GeneratedMedia, ToolCallRecord } from "../../common/records/agent";
import type { PublishPostRequest, PublishPostResult } from "../../common/records/browser";
import { type NodeView, nodeIn } from "../../common/records/node-view";
import type { AutoPublish, ScheduledTask } from "../../common/records/schedules";
import { cutTo, reasonOf } from "../../common/values";
import { whenFree } from "../agent/generation/busy";
import type { ToolRegistry } from "../agent/types";
import { classifyFileKind } from "../base/file-kinds";
import type { RunCanvas } from "../base/tools/record";
import type { KnowledgeBase } from "../stores/knowledge-base";
import { type Films, lacksSome, nodesOfCalls } from "./films";
import { fillTemplate } from "./words";

export interface PublisherOptions {
  registry: Pick<ToolRegistry, "get">;
  canvas: RunCanvas;
  publishSocialPost(request: PublishPostRequest, signal?: AbortSignal): Promise<PublishPostResult>;
  /** Asks a language model. */
  ask(request: { system: string; message: string }): Promise<{ content: string; credits: number | null }>;
  knowledge: Pick<KnowledgeBase, "upsert">;
  now?: () => number;
  wait?(ms: number): Promise<unknown>;
}

export type Publishing = AutoPublish & { isPaused?: boolean };

interface PublishOrder {
  run: Pick<AgentRunSummary, "toolCalls" | "generatedMedia" | "chosen" | "reply">;
  workspace: string;
  /** What was made after the agent had ended. */
  films?: Films;
  /** False after a stop or a change of account. */
  mayGoOn(): boolean;
  /** What the task says of it by now. */
  publishing(): Publishing;
  /** Ends a post that has not been submitted yet. */
  signal?: AbortSignal;
  /** What writing the text has cost, and what became, or may have become, of the posts. */
  onStep(credits: number, lines?: Record<string, string>): void;
}

interface Work {
  id: string;
  src: string;
}

/** One film, or pictures; without any it says why. */
interface Works extends Pick<PublishPostRequest, "postType"> {
  works: Work[];
  missing?: string;
}

const NOTHING = "没有可发布的成片或图片";
const none = (missing = NOTHING): Works => ({ postType: "video", works: [], missing });
const film = (src: string, id = ""): Works => ({ postType: "video", works: [{ id, src }] });
const photos = (works: Work[]): Works => ({ postType: "image", works: works.slice(0, MAX_PICTURES) });
const tooMany = (films: number) => none(`这次有 ${films} 条视频，一次只能发布一条，没有发布`);
const whyOff = ({ isPaused }: Publishing) => `${isPaused ? "任务已暂停" : "自动发布已关闭"}，没有发布`;
const UNWORKED = "最后一步处理没有成功，没有发布";

export type Publish = (
  task: ScheduledTask,
  order: PublishOrder,
) => Promise<{ report: string; error: string }>;

const MAX_PICTURES = 9;
const JOINS = "video_stitch_clips";
const ORDERS = ["generate_video", "submit_video_node"];
/** They lay films among other things. */
const LAYS_CARDS = new Set(["canvas_write_node", "image_live_photo"]);
const BRINGS = "folder_import_to_canvas";
const WRITES = ["canvas_write_node", "canvas_update_node"];

const WRITE_COPY = `你为短视频和图文平台写发布文案。读者是观众：不要提到任务、指令、画布、积分或制作过程。
只输出一个 JSON 对象：{"title":"20 字以内的标题","content":"200 字以内的正文","tags":["话题"]}`;

/** What is longer is an article or a script, and half a text must not go out. */
const LONGEST_POST = 1500;
const KEEP_COPY =
  "这些文本里有要发的文案时，不要另写，也不要改写：标题、正文和话题都照抄，正文不限字数，标题超过 20 字才缩短。没有时不用它们，照常写。";

/** Of a post that the program's end has cut off. */
const CUT_OFF = { direct: "可能已经发布", draft: "可能已存草稿", preview: "没有发布" };

/** What became of a post, for the user; `isKept` when the platform has it now. */
function outcomeOf(result: PublishPostResult) {
  if (!result.ok) {
    return { words: result.needLogin ? "需要登录" : result.error || "发布失败", isKept: false };
  }
  if (result.clickedPublish) return { words: "已发布", isKept: true };
  return result.savedDraft ? { words: "已存草稿", isKept: true } : { words: "已填好，未发布", isKept: false };
}

const idsOf = ({ node_ids, node_id }: Pick<ToolCallRecord, "node_ids" | "node_id">) =>
  node_ids ?? node_id ?? [];

/** Whether the same clips were joined anew, perhaps with one more or less. */
function isJoinedAnew({ from: earlier = [] }: ToolCallRecord, { from: later = [] }: ToolCallRecord) {
  return earlier.every((id) => later.includes(id)) || later.every((id) => earlier.includes(id));
}

/** A numbered picture that is drawn anew takes the old one's place on the canvas. */
const isRedrawn = (old: GeneratedMedia, later: GeneratedMedia) =>
  later.tool === "generate_image" && old.nodeId !== "" && later.nodeId === old.nodeId;

/** Nodes that are no work by themselves any more, or are gone. */
function usedUpBy(calls: ToolCallRecord[], isEdit: (tool: string) => boolean): Set<string> {
  const used = calls.flatMap((call, at) => {
    const { tool, from = [], deletedIds = [] } = call;
    const isOld = (one: ToolCallRecord) => tool === JOINS && one.tool === JOINS && isJoinedAnew(one, call);
    const used = [...(isEdit(tool) ? from : []), ...calls.slice(0, at).filter(isOld).flatMap(idsOf)];
    // A planned film is joined anew on its own card.
    const later = calls.slice(at).flatMap((one) => (one.tool === JOINS ? idsOf(one) : []));
    return [...deletedIds, ...used.filter((id) => !later.includes(id))];
  });
  return new Set(used);
}

/** An agent may try to join shots that the program has made, and joined, only after its run. */
function withoutEarlyJoins({ run: { toolCalls }, films }: PublishOrder): ToolCallRecord[] {
  const shots = new Set(toolCalls.filter(({ tool }) => tool === "generate_video").flatMap(idsOf));
  const isEarly = ({ tool, ok, from = [] }: ToolCallRecord) =>
    tool === JOINS && !ok && from.every((id) => shots.has(id));
  return films?.report ? toolCalls.filter((call) => !isEarly(call)) : toolCalls;
}

/** The files of the project's folder that these works are, or were made from. */
function filesBehind(works: Work[], calls: ToolCallRecord[]): string[] {
  const behind = new Set(works.map(({ id }) => id));
  const files: string[] = [];
  for (const { file, from = [], ...call } of calls.toReversed()) {
    if (![idsOf(call)].flat().some((id) => behind.has(id))) continue;
    for (const id of from) behind.add(id);
    if (file) files.unshift(file);
  }
  return files;
}

/** Takes what a run has made to the task's platforms. */
export function createPublisher({
  registry,
  canvas,
  publishSocialPost,
  ask,
  knowledge,
  now = Date.now,
  wait = sleep,
}: PublisherOptions) {
  const isFilmTool = (tool: string) => ORDERS.includes(tool) || registry.get(tool)?.leaves === "edited film";
  /** What it was given is no work by itself any more, but its result. */
  const isEdit = (tool: string) => registry.get(tool)?.leaves?.startsWith("edited") === true;
  const lacksEdit = (calls: ToolCallRecord[]) =>
    lacksSome(calls, ...calls.flatMap(({ tool }) => (isEdit(tool) ? tool : [])));

  const filled = (template: string, { name, schedule }: ScheduledTask) =>
    fillTemplate(template, { taskName: name, at: new Date(now()), timeZone: schedule.timezone }).trim();

  /** What the run has chosen itself, as it is now; what else it has made is not asked about. */
  async function chosenWorks(chosen: string[], { run, workspace }: PublishOrder): Promise<Works> {
    const onThem = run.toolCalls.filter(({ from = [] }) => from.some((id) => chosen.includes(id)));
    if (lacksEdit(onThem)) return none(UNWORKED);
    const makes = (tool: string) =>
      isFilmTool(tool) || isEdit(tool) || LAYS_CARDS.has(tool) || tool === BRINGS;
    const own = new Set([
      ...run.generatedMedia.map(({ nodeId }) => nodeId),
      ...run.toolCalls.filter(({ tool }) => makes(tool)).flatMap(idsOf),
    ]);
    // What lay on the canvas before is the user's, and perhaps for nobody else.
    if (chosen.some((id) => !own.has(id))) return none("选定的作品不是这次做的，没有发布");
    const works: Work[] = [];
    for (const id of new Set(chosen)) {
      const node = nodeIn(await canvas.call("canvas_get_node", { id }, { workspace }));
      const src = node?.status === "ready" && node.src;
      if (!src) return none("选定的作品没有做好，或已经不在画布上，没有发布");
      works.push({ id, src });
    }
    const clips = works.filter(({ src }) => classifyFileKind(src) === "video");
    if (clips.length > 1) return tooMany(clips.length);
    return clips[0] ? film(clips[0].src, clips[0].id) : photos(works);
  }

  /** What the run has made and not worked on further; of films, only when one is left. */
  async function newWorks(order: PublishOrder): Promise<Works> {
    const { run, workspace, films } = order;
    if (lacksEdit(withoutEarlyJoins(order))) return none(UNWORKED);
    // Its pictures were only meant for the film.
    if (lacksSome(run.toolCalls, "generate_video")) return none("有镜头没有建成视频节点，没有发布");
    if (films?.film) return film(films.film);
    const calls = run.toolCalls.filter(({ ok }) => ok);
    const usedUp = usedUpBy(calls, isEdit);
    const left = async (isMeant: (tool: string) => boolean) => {
      const own = calls.filter(({ tool }) => isMeant(tool));
      const nodes = workspace ? await nodesOfCalls(canvas, own, workspace) : [];
      return nodes.filter(({ id }) => !usedUp.has(id));
    };
    const ofType = (nodes: NodeView[], wanted: string) => nodes.filter(({ type }) => type === wanted);

    const shots = ofType(await left((tool) => isFilmTool(tool) || LAYS_CARDS.has(tool)), "video");
    const isFilm = (call: ToolCallRecord) =>
      isFilmTool(call.tool) && [idsOf(call)].flat().some((id) => !usedUp.has(id));
    // Its pictures do not stand in for a film that cannot be found.
    if (shots.length === 0 && calls.some(isFilm)) return none("画布上找不到这次的视频，没有发布");
    const media = run.generatedMedia.filter(
      (one, at, all) => !usedUp.has(one.nodeId) && !all.slice(at + 1).some((later) => isRedrawn(one, later)),
    );
    const addresses = new Set(media.map(({ url, path }) => url || path));
    const pictures = [...addresses].filter((address) => classifyFileKind(address) === "image");
    // Where it has made nothing itself, what it has brought in is its work.
    const brought = shots.length + pictures.length > 0 ? [] : await left((tool) => tool === BRINGS);
    const clips = [...shots, ...ofType(brought, "video")];
    if (clips.some(({ src, status }) => !src || status !== "ready"))
      return none("有视频还没有生成，没有发布");
    if (clips.length > 1) return tooMany(clips.length);
    if (clips.length === 1) return film(clips[0].src!, clips[0].id);
    if (lacksSome(run.toolCalls, "generate_image")) return none("有图片没有生成，没有发布");
    const own = pictures.map((src) => ({
      src,
      id: media.find(({ url, path }) => src === (url || path))!.nodeId,
    }));
    return photos([...own, ...ofType(brought, "image").flatMap(({ id, src }) => (src ? { id, src } : []))]);
  }

  /** The user sees the run's texts on the canvas: a post among them goes out as it stands there. */
  async function writtenBy({ run: { toolCalls }, workspace }: PublishOrder): Promise<string> {
    const calls = toolCalls.filter(({ tool }) => WRITES.includes(tool));
    const nodes = workspace ? await nodesOfCalls(canvas, calls, workspace) : [];
    const texts = nodes.flatMap(({ type, title, text = "" }) =>
      type === "text" && text && text.length <= LONGEST_POST ? `\n文本「${title}」：${text}` : [],
    );
    return texts.length > 0 ? `${texts.join("")}\n${KEEP_COPY}` : "";
  }

  /** The task's own words win, then those that the run has written; a model writes what is left. */
  async function generateAutoPublishCopy(task: ScheduledTask, order: PublishOrder) {
    const { run, signal } = order;
    const { titleTemplate, contentTemplate, tags } = task.autoPublish;
    const own = {
      title: filled(titleTemplate, task),
      content: filled(contentTemplate, task),
      tags,
      credits: 0,
    };
    if (own.title && own.content && tags.length > 0) return own;
    const message = `主题：${task.name}\n创作要求：${cutTo(filled(task.prompt, task), 1500)}\n成果：${cutTo(run.reply, 1500)}${await writtenBy(order)}`;
    const write = () => ask({ system: WRITE_COPY, message });
    const answer = await whenFree(write, { signal, callId: "" }, { wait, busy() {} }).catch(() => undefined);
    const written = outermostObject(answer?.content ?? "") ?? {};
    return {
      credits: answer?.credits ?? 0,
      title: own.title || textIn(written, "title") || task.name,
      content: own.content || textIn(written, "content", "text", "body") || task.name,
      tags:
        tags.length > 0
          ? tags
          : normalizeTagTokenList(namesIn(written.tags))
              .filter((tag) => tag.length <= 24)
              .slice(0, 8),
    };
  }

  const runAutoPublishPipeline: Publish = async (task, order) => {
    const wanted = order.publishing();
    if (!wanted.enabled) return { report: whyOff(wanted), error: "" };
    const { films, run } = order;
    const { chosen } = run;
    // An agent that has chosen nothing has not seen what was made after its run.
    const isChosen = chosen && !films?.film && (chosen.length > 0 || !films?.report);
    const {
      postType,
      works,
      missing = NOTHING,
    } = await (isChosen ? chosenWorks(chosen, order) : newWorks(order));
    if (works.length === 0) return { report: "", error: missing };
    const files = works.map(({ src }) => src);
    const sources = filesBehind(works, order.run.toolCalls);
    if (!order.mayGoOn()) return { report: "", error: "任务已停止，没有发布" };
    const { credits, ...copy } = await generateAutoPublishCopy(task, order);
    order.onStep(credits);
    const lines: string[] = [];
    let hasFailed = false;
    for (const [index, platform] of order.publishing().platforms.entries()) {
      const { name } = PLATFORM_CONFIG[normalizePlatform(platform)];
      const present = order.publishing();
      const { enabled, platforms, profileId, submitMode, aiGenerated } = present;
      if (!enabled || !platforms.includes(platform)) {
        lines.push(`${name}：${whyOff(present)}`);
        continue;
      }
      if (order.mayGoOn()) order.onStep(credits, { [name]: CUT_OFF[submitMode] });
      const request = {
        platform,
        postType,
        files,
        ...copy,
        profileId,
        submitMode,
        aiGenerated,
        newTab: index > 0,
      };
      const result: PublishPostResult = order.mayGoOn()
        ? await publishSocialPost({ ...request, notifyRenderer: false }, order.signal).catch((error) => ({
            ok: false,
            error: reasonOf(error),
          }))
        : { ok: false, error: "任务已停止，没有发布" };
      const { words, isKept } = outcomeOf(result);
      lines.push(`${name}：${words}`);
      order.onStep(credits, { [name]: words });
      hasFailed ||= !result.ok;
      if (!isKept) continue;
      knowledge.upsert({
        category: "published",
        // An entry of the same title would be written over, and a task may post under one title every day.
        title: `${cutTo(copy.title, 40)} · ${name} ${filled("{{date}} {{time}}", task)}`,
        content: [
          `${words}：${copy.title}`,
          copy.content,
          sources.length > 0 && `素材文件：${sources.join("、")}`,
        ]
          .filter(Boolean)
          .join("\n"),
        platform,
        tags: copy.tags,
        workspace: order.workspace,
        mediaUrl: files[0],
      });
    }
    // Whoever mends a failure must see where the post is out already.
    return { report: lines.join("\n"), error: hasFailed ? lines.join("；") : "" };
  };
  return runAutoPublishPipeline;
}
