import { type Answer, type Asked, type Call, type Turn, topicOf } from "./asked";
import { plannedFilmChange } from "./long-changes";
import { withoutPanels } from "./panels";
import { calling, isFilmedLater, skillIn } from "./progress";
import { withoutYes } from "./results";
import { skillStep } from "./skill";
import { orderIn, PICTURE, talk } from "./talk";
import { imagePrompt, videoPrompt } from "./writing";

interface Done {
  tool: string;
  ok: boolean;
  /** Its result is still being made, or waits for the user to have it made. */
  open: "" | "made" | "waits";
  error: string;
  nodeId: string;
}

/**
 * One step of an agent run: look at the canvas, call the tool that the wish needs, report what came of it. What was
 * done already is read from the conversation, so a resumed run goes on where it stopped.
 */
export function agentStep(asked: Asked): Answer {
  const { turns, system } = asked;
  const isHost = (text: string) => /^\[(?:tool:|system\]|question_answer\])/.test(text);
  const isWish = (turn: Turn) => turn.role === "user" && !isHost(turn.text);
  const start = turns.findLastIndex(isWish);
  // Its reports offer to try again what has failed.
  const again = turns[start]?.text.startsWith("再试一次")
    ? turns.slice(0, start).findLast(isWish)
    : undefined;
  // What is attached is listed below the wish.
  const [wish, attached = ""] = withoutPanels((again ?? turns[start])?.text ?? "").split("\n\n附件：\n");
  const after = turns.slice(start + 1);
  const answer = after.findLast((turn) => turn.text.startsWith("[question_answer]"));
  // What was written meanwhile and calls nothing off leaves the step as it was, and an answer opens what waited for it.
  const isOpen = ({ error }: Done) =>
    (answer && ASKS_FIRST.test(error)) || (WROTE.test(error) && !CALLS_OFF.test(error));
  const done = after.flatMap((turn) => readResult(turn.text) ?? []).filter((result) => !isOpen(result));
  const offered = (tool: string) => new RegExp(`\\b${tool}\\b`).test(system);

  // Whoever writes a call into the message wants exactly that one.
  const written = wish.match(/\{\s*"(?:tool|tools|kind)"[\s\S]*\}/)?.[0];
  if (written && done.length === 0 && after.length === 0) return { content: written };

  const mustAsk = done.some(({ error }) => ASKS_FIRST.test(error));
  if (mustAsk || (/先问我|问我|让我选/.test(wish) && !answer && done.length === 0))
    return { content: JSON.stringify(question(wish)) };

  const reminder = wish.match(/^提醒(?:我|一下|大家|[：:，,\s])*(.+)/)?.[1];
  if (reminder && system.includes('"words_only"'))
    return { content: JSON.stringify({ reply: `时间到了：${reminder}`, words_only: true }) };

  const skill = wish.match(/加载技能\s*([a-z][\w-]*)/i)?.[1];
  if (skill && offered("load_skill")) {
    const canDelegate = /"kind":"delegate"/.test(system);
    return { content: JSON.stringify(skillStep({ id: skill, wish, after, canDelegate })) };
  }

  const isCode = /脚本|代码|程序/.test(wish) && /文件|文件夹|图片列|CSV|JSON|统计|重命名/i.test(wish);
  if (isCode && /"kind":"delegate"/.test(system)) {
    const coded = after.findLast((turn) => turn.text.startsWith("[tool:code-agent]"));
    if (!coded)
      return { content: JSON.stringify({ kind: "delegate", thought: "交给代码助手", brief: wish }) };
    const summary = coded.text.match(/"summary":"((?:[^"\\]|\\.)*)"/)?.[1] ?? "代码助手没有说明结果";
    return { content: JSON.stringify({ thought: "代码助手已经结束", reply: summary }) };
  }

  const connector = wish.match(/^(?:请|帮我)?连接\s*([a-z][\w-]*)/i)?.[1];
  if (connector && offered("connect_connector")) {
    const [tried] = done;
    const reply = tried?.ok ? `已经连上 ${connector}。` : `没有连上 ${connector}：${tried?.error}`;
    const call = { tool: "connect_connector", args: { id: connector } };
    return { content: JSON.stringify({ thought: `连接 ${connector}`, ...(tried ? { reply } : call) }) };
  }

  if (/剪辑台|时间线/.test(wish) && offered("canvas_editor_op") && done.every(({ ok }) => ok)) {
    const source_node_ids = filmsIn(after.map((turn) => turn.text));
    const steps = [
      { tool: "canvas_list_nodes", args: {} },
      { tool: "canvas_editor_op", args: { action: "create", source_node_ids } },
      { tool: "canvas_editor_op", args: { action: "open_workspace" } },
    ];
    const reply = `剪辑台已经打开，时间线上新放了 ${source_node_ids.length} 段视频。`;
    return {
      content: JSON.stringify({ thought: "把画布上的视频排进时间线", ...(steps[done.length] ?? { reply }) }),
    };
  }

  if (isGoAhead(wish) && !isFilmedLater(asked) && offered("submit_video_node"))
    return { content: JSON.stringify(filmWhatWaits(after, done, report(wish, done, asked))) };

  // What is shown to the model, or pointed at, is what the message speaks of.
  const isOther = attached
    ? /^- 图片「(?!定妆参考|场景空镜|第 \d+ 段)/m.test(attached)
    : /这[张只幅]/.test(wish);
  const change = isOther ? undefined : plannedFilmChange(system, wish, turns.slice(start));
  if (change) return { content: JSON.stringify(change) };

  const shots = shotsFor(wish);
  // Several shots, and those of a scheduled film, are sent by somebody else.
  const leavesFilms = shots.length > 0 || isFilmedLater(asked);
  const plan =
    recreation(system, wish, attached) ??
    planFor(wish, (tool) => offered(tool) && !(leavesFilms && tool === "submit_video_node"));
  const next = plan.find((call) => !done.some((result) => result.tool === call.tool));
  const failed = done.find((result) => !result.ok);
  if (next && !failed) {
    const node = done.find((result) => result.nodeId)?.nodeId;
    if (next.tool === "submit_video_node") next.args = { node_id: node };
    if (next.tool === "video_stitch_clips") next.args.node_ids = filmsIn(after.map((turn) => turn.text));
    if (next.tool === "video_extract_frame")
      next.args.node_id = node ?? filmsIn(after.map((turn) => turn.text))[0];
    // What is to change, move or be shown is the picture that was attached, else the last that the program tells of.
    const told = turns
      .slice(0, start)
      .findLast(({ text }) => /^\[system\][\s\S]*到现在为止的素材/.test(text));
    const meant =
      namedPictures(attached)[0] ??
      namedPictures(told?.text ?? "").at(-1) ??
      picturesIn(after.map((turn) => turn.text)).at(-1);
    const isShown = namedPictures(attached).length > 0 || /[这那][张幅]/.test(wish);
    if (
      meant &&
      !next.args.reference_node_ids &&
      (isShown || isAboutPicture(wish)) &&
      /^generate_(?:image|video)$/.test(next.tool)
    )
      next.args = { ...next.args, reference_node_ids: [meant] };
    // Edits of one picture do not wait for each other.
    const step =
      next.tool === "image_ai_tool"
        ? { tools: pictureEdits(wish, meant) }
        : next.tool === "generate_video" && shots.length > 0
          ? { tools: shots.map((args) => ({ ...next, args: { ...next.args, ...args } })) }
          : next;
    const thought =
      done.length === 0
        ? `先看清画布，再${plan.length > 1 ? "分步完成" : "完成"}：${topicOf(wish)}`
        : "上一步已完成，继续下一步";
    return {
      reasoning: `用户想要「${topicOf(wish)}」。这一步调用 ${next.tool}。`,
      content: JSON.stringify({ thought, ...step }),
    };
  }
  return { content: JSON.stringify({ thought: "可以收尾了", reply: report(wish, done, asked) }) };
}

/** "那就出片吧": what is there already is to be made. */
const isGoAhead = (wish: string) =>
  /^(?:[那就好的行可以现在马上开始直接请帮我给全都一起，,\s])*出片(?:[吧了啦呀啊。！!~\s])*$/.test(wish);

const FILMED = "视频做好了，已经放在画布上。想换画面或节奏，直接告诉我。";
function filmWhatWaits(after: Turn[], done: Done[], end: string): object {
  const resultOf = (tool: string) => after.findLast(({ text }) => text.startsWith(`[tool:${tool}]`))?.text;
  const listed = resultOf("canvas_list_nodes");
  if (!listed) return { thought: "先看看有哪些视频等着生成", tool: "canvas_list_nodes", args: {} };
  const sent = done.filter(({ tool }) => tool === "submit_video_node");
  const made = sent.flatMap(({ ok, nodeId }) => (ok && nodeId) || []);
  const waiting = [
    ...listed.matchAll(/"id":"([^"]+)","type":"video","title":"(?:[^"\\]|\\.)*","status":"empty"/g),
  ].flatMap(([, id]) => (made.includes(id) ? [] : id));
  const submits = waiting.map((node_id) => ({ tool: "submit_video_node", args: { node_id } }));
  if (sent.length > 0) {
    if (waiting.length === 0) return { thought: "可以收尾了", reply: FILMED };
    // Whoever speaks in several clips lends them the voice of the first.
    const [first] = made;
    const isHeldBack = sent.some(({ ok, error }) => !ok && error.includes("video_extract_voices"));
    const isSentAgain = sent.length > made.length + waiting.length;
    if (!first || !isHeldBack || isSentAgain) return { thought: "可以收尾了", reply: end };
    if (resultOf("video_extract_voices")) return { thought: "其余各段接着出片", ...calling(submits) };
    const args = { video_node_id: first, attach_to_video_node_ids: waiting };
    return { thought: "先从第一段剪出音色", tool: "video_extract_voices", args };
  }
  return submits.length > 0
    ? { thought: "提交等着生成的视频", ...calling(submits) }
    : {
        thought: "没有可提交的",
        reply: "画布上没有等着生成的视频。先告诉我想拍什么，例如「做一段海边的视频」。",
      };
}

const DIGITS = "零一二三四五六七八九十";
const COUNT = `(\\d+|[两${DIGITS}])\\s*`;
const FILM = "(?:视频|短片|动画)";

/** How many a wish asks for, up to four. */
function countOf(wish: string, thing: string) {
  const [, count = ""] = wish.match(new RegExp(COUNT + thing)) ?? [];
  return Math.min(4, Number(count) || Math.max(1, DIGITS.indexOf(count.replace("两", "二"))));
}

/** "给我三张猫的图" is an order; 帮我看看这两张图 and 选一张 are none. */
const isCounted = (wish: string) =>
  new RegExp(`(?:^|[我来要再，,\\s])${COUNT}(?:[张幅]|[条部支个].*${FILM})`).test(wish);

/**
 * "三个镜头的短片", "两条短视频": what tells each from the others. Somebody speaks in each. 两个人吵架的视频 is one film.
 */
function shotsFor(wish: string) {
  const [shots, films] = ["个镜头", `[条部支个]短?${FILM}`].map((thing) => countOf(wish, thing));
  const name = shots > 1 ? "镜头" : "视频";
  const count = Math.max(shots, films);
  return Array.from({ length: count > 1 ? count : 0 }, (_, index) => ({
    title: `${name} ${index + 1}`,
    prompt: `[Subject 1] 主角，年轻女性。\n${topicOf(wish, 60)}。<Subject 1>（温和的女声）speaks in Chinese: "你好，这是第${"一二三四"[index]}个${name}。"`,
  }));
}

/** The films that the canvas listed. */
const filmsIn = (texts: string[]) =>
  texts.flatMap((text) => [...text.matchAll(/"id":\s*"([^"]+)",\s*"type":\s*"video"/g)].map(([, id]) => id));

const picturesIn = (texts: string[]) =>
  [...texts.join("\n").matchAll(/"id":\s*"([^"]+)",\s*"type":\s*"image"/g)].map(([, id]) => id);

/** The pictures that a message names, by the ids that calls take. */
const namedPictures = (text: string) =>
  [...text.matchAll(/^- .*图片「.*」（(?:画布节点|.*node_id 写) (\S+)）/gm)].map(([, id]) => id);

const CHANGES = /换成|改成|变成|换个/;
/** "再亮一点" */
const TUNES =
  /^(?:(?:请|把|让|给|它|这张|图片?|画面|颜色|光线|背景|整体|人物|主体|调得?|再|更|稍微)\s*)*[亮暗淡浓深浅暖冷艳柔大小近远清晰]+(?:一?点|一些)[儿吧。！!\s]*$/;
const MOVES = /动起来|活起来|动一动/;
const isAboutPicture = (wish: string) =>
  MOVES.test(wish) ||
  TUNES.test(wish) ||
  (CHANGES.test(wish) &&
    /[把将让给]|这|背景/.test(wish) &&
    !/标题|文案|文字|台词|提示词|分镜|剧本|音乐|配乐/.test(wish));

/** What a wish wants done to a picture that is there already. */
function pictureEdits(wish: string, node_id?: string): Call[] {
  const ratio = wish.match(/\d+:\d+/)?.[0];
  const edits: [RegExp, object][] = [
    [/去.{0,3}背景|背景.{0,3}去|抠图/, { tool: "remove-bg" }],
    [/扩图/, { tool: "outpaint", ratio }],
    [/高清|放大/, { tool: "super-resolution" }],
  ];
  return edits
    .filter(([words]) => words.test(wish))
    .map(([, args]) => ({ tool: "image_ai_tool", args: { ...args, node_id } }));
}

/** A film that follows the attached one, and the pictures beside it. Its user has it made. */
function recreation(system: string, wish: string, attached: string): Call[] | undefined {
  const film = attached.match(/^- 视频「.*」（画布节点 (\S+)）/m)?.[1];
  if (!film || skillIn(system) !== "reference-video-recreation-workflow") return undefined;
  const pictures = namedPictures(attached);
  const marks = ["@视频1", ...pictures.map((_, index) => `@图${index + 1}`)];
  const prompt = videoPrompt({ idea: topicOf(wish, 300), seconds: 5, marks });
  const reference_node_ids = [film, ...pictures];
  const args = { title: topicOf(wish, 16), prompt, seconds: 5, reference_node_ids };
  return [
    { tool: "canvas_list_nodes", args: {} },
    { tool: "generate_video", args },
  ];
}

const ratioIn = (wish: string) => wish.match(/(?<!\d)(?:16:9|9:16|4:3|3:4|1:1|21:9)(?!\d)/)?.[0];

function planFor(given: string, offered: (tool: string) => boolean): Call[] {
  if (/不要生成|不用生成|只聊|多少[钱点]|怎么|[?？]\s*$/.test(given)) return [];
  const wish = orderIn(given);
  // It is made in stages, which its skill tells.
  if (/(?:拍|做|作|剪|来|要|给我|生成).*短剧/.test(wish) && offered("load_skill"))
    return [{ tool: "load_skill", args: { id: "duanju-dushi" } }];
  const title = topicOf(wish, 16);
  const idea = topicOf(given, 300);
  const ratio = ratioIn(wish) ?? (/竖/.test(wish) ? "9:16" : undefined);
  if (
    /(?:整理|排列|排整齐|对齐).{0,6}(?:画布|节点|素材|卡片)|(?:画布|节点).{0,6}(?:整理|排整齐)/.test(wish)
  ) {
    const tidy = [
      { tool: "canvas_list_nodes", args: {} },
      { tool: "canvas_graph_op", args: { action: "tidy" } },
    ];
    return tidy.every(({ tool }) => offered(tool)) ? tidy : [];
  }
  const asks =
    isAboutPicture(wish) ||
    isCounted(wish) ||
    /生成|画|做|制作|创作|设计|写|拼|截|去掉|来一|来个|出一|出图|出片|拍|配音/.test(wish);
  if (!asks) return [];
  const calls: Call[] = [{ tool: "canvas_list_nodes", args: {} }];
  const edits = pictureEdits(wish);
  if (edits.length > 0) calls.push(edits[0]);
  else if (MOVES.test(wish)) {
    const args = { title, prompt: videoPrompt({ idea, seconds: 5, marks: [] }), seconds: 5 };
    calls.push({ tool: "generate_video", args }, { tool: "submit_video_node", args: {} });
  } else if (isAboutPicture(wish)) {
    calls.push({
      tool: "generate_image",
      args: { title, prompt: imagePrompt(idea), ...(ratio && { ratio }) },
    });
  } else if (/拼|截/.test(wish)) {
    if (/拼/.test(wish)) calls.push({ tool: "video_stitch_clips", args: {} });
    if (/截/.test(wish)) calls.push({ tool: "video_extract_frame", args: { time: 0 } });
  } else if (/提示词|文案|脚本|故事|文字|介绍|标题/.test(wish)) {
    const content = /视频/.test(wish) ? videoPrompt({ idea, seconds: 8, marks: [] }) : imagePrompt(idea);
    calls.push({ tool: "canvas_write_node", args: { kind: "text", title, content } });
  } else if (/分镜|表格|清单/.test(wish)) {
    const rows = ["全景，交代地点", "近景，主角出场", "特写，关键动作", "远景，收尾"].map((text, index) => [
      String(index + 1),
      text,
      "4 秒",
    ]);
    calls.push({ tool: "canvas_write_table", args: { title, columns: ["镜号", "画面", "时长"], rows } });
  } else if (/视频|短片|出片|动画|镜头/.test(wish)) {
    const seconds = Math.min(15, Math.max(4, Number(wish.match(/(\d+)\s*秒/)?.[1]) || 5));
    const prompt = videoPrompt({ idea, seconds, marks: [] });
    // Without one the film has the shape of its picture.
    calls.push({ tool: "generate_video", args: { title, prompt, seconds, ...(ratio && { ratio }) } });
    if (/生成|出片|做/.test(wish)) calls.push({ tool: "submit_video_node", args: {} });
  } else if (/配音|音频|音乐|旁白|朗读|声音/.test(wish)) {
    const words = idea.replace(/^[^：:]*(?:配音|旁白|朗读|音频)[^：:]*[：:]/, "");
    calls.push({ tool: "generate_audio", args: { title, prompt: words } });
  } else if (PICTURE.test(wish) || /[一两三四\d][张幅]/.test(wish)) {
    const count = countOf(wish, "[张幅]");
    calls.push({
      tool: "generate_image",
      args: { title, prompt: imagePrompt(idea), ...(count > 1 && { count }), ...(ratio && { ratio }) },
    });
  } else return [];
  // Without the tool that makes a work, its node is prepared for the user to start.
  const maker = calls[1];
  const kind = maker.tool.match(/^generate_(image|video|audio)$/)?.[1];
  if (kind && !offered(maker.tool)) {
    return [calls[0], { tool: "canvas_write_node", args: { ...maker.args, kind } }].filter((call) =>
      offered(call.tool),
    );
  }
  const usable = calls.filter((call) => offered(call.tool));
  // Looking alone is no work.
  return usable.length === 1 && usable[0].tool === "canvas_list_nodes" ? [] : usable;
}

function readResult(text: string): Done | null {
  const [, tool, json] = text.match(/^\[tool:([\w-]+)\]\s*([\s\S]*)/) ?? [];
  if (!tool) return null;
  // Long results arrive cut; their beginning still tells how the call went.
  const ok = !/^\{[^{]*"ok":\s*false/.test(json);
  const isPlaced = tool === "canvas_write_node" || /"awaiting_user":\s*true/.test(json);
  const open = /"(?:queued|started)":\s*true/.test(json) ? "made" : isPlaced ? "waits" : "";
  const error = JSON.parse(json.match(/"error":\s*("(?:[^"\\]|\\.)*")/)?.[1] ?? '""');
  return { tool, ok, open, error, nodeId: json.match(/"node_id":\s*"([^"]+)"/)?.[1] ?? "" };
}

/** A skill wants its user asked before anything is made. */
const ASKS_FIRST = /^拦截：.*请先发起提问/;
/** From the phone, while the run worked. */
const WROTE = /刚才又发来「/;
const CALLS_OFF = /刚才又发来「[^」]*(?:别|不要|不用|取消|算了|停)/;

function report(wish: string, done: Done[], asked: Asked): string {
  const failed = done.find((result) => !result.ok);
  const declined = withoutYes(failed?.error);
  if (declined) return declined;
  if (failed && CALLS_OFF.test(failed.error)) return "好的，先不做了。";
  if (failed)
    return `这一步没有成功：${failed.error || "工具没有给出原因"}。我先停在这里，调整后可以让我再试一次。`;
  const made = done.filter((result) => result.tool !== "canvas_list_nodes");
  if (made.length === 0) return talk({ ...asked, text: wish });
  const topic = topicOf(wish, 24);
  const last = made[made.length - 1];
  if (last.open === "made") return `「${topic}」已经提交，完成后会自动出现在画布上。`;
  if (last.tool === "generate_video" && isFilmedLater(asked)) return `「${topic}」的镜头已经排好。`;
  if (last.tool === "canvas_graph_op") return "画布整理好了。不合适的话按 Ctrl+Z 就能回到原来的样子。";
  const isText = /提示词|文案|脚本|故事|文字|介绍|标题/.test(wish);
  if (last.open === "waits" && !isText)
    return `「${topic}」的节点已经建好，还没有生成。选好模型和参数后，在节点上点「生成」就会开始。`;
  return `「${topic}」做好了，已经放在画布上。想换构图、光线或节奏，直接告诉我。`;
}

const question = (wish: string) => ({
  kind: "question",
  header: "先定个方向",
  question: `「${topicOf(wish, 24)}」你更想要哪种感觉？`,
  options: [
    { id: "warm", label: "温暖日常", description: "自然光，生活气息" },
    { id: "film", label: "电影质感", description: "强光影，慢节奏" },
    { id: "bold", label: "明快大胆", description: "高饱和，节奏轻快" },
  ],
});
