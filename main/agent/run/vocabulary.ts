/** Words by which requests and replies are judged, and the names that the loop knows. */

/** Models whose replies are fetched in one piece. */
export const STREAM_EXCLUDED: ReadonlySet<string> = new Set();

const words = (list: string, ...patterns: string[]) =>
  new RegExp([...list.trim().split(/\s+/), ...patterns].join("|"), "i");

const WEB_ADDRESS = "https?:\\/\\/\\S+";
/** As people paste it, without its scheme. */
const SHORT_LINK = "\\b(?:[a-z0-9-]+\\.)+[a-z]{2,}\\/[\\w-]{5,}";
export const HAS_LINK = new RegExp(`${WEB_ADDRESS}|${SHORT_LINK}`, "i");

/** The user needs more than a drama's own tools. */
export const EXTRA_TOOL_INTENT = words(
  `裁剪 旋转 水印 标注 去AI 去背景 抠图 扩图 重绘 高清 放大 多角度 重打光 六视图 图层 消除 实况 反推 全景 白膜 拆解 转写
  抽音轨 截帧 剪辑 时间线 拼接 导出 主体库 编组 连线 浏览器 网页 打开网站 网站 搜索网页 访问 抓取 采集 上传 表单 填写 发布
  账号 cookie 抖音 小红书 淘宝 京东 电商 页面 截屏 定时 计划任务 每天 每周 每月 cron schedule 知识库 入库 对标 防重`,
  WEB_ADDRESS,
  SHORT_LINK,
);

/** The user wants something done; only then is an answer in mere words sent back. */
const ACTION_REQUEST = words(
  `帮我 给我 替我 生成 出片 出图 出视频 生图 画图 做图 补图 出参考图 参考图 写一 写个 写版 改一 改下 优化 润色 做一个 做一版
  做一 做个 做张 画一 画只 画个 画张 来一版 来一段 来张 来个 想要一 剪 配音 配乐 拉片 复刻 继续 接着 往下 开始 下一步 执行 重做 重试 解析 提取 下载 转成 去掉 去除
  去水印 去AI 扩图 重绘 抠图 去背景 放大 超分 截帧 音轨 转写 拼接 合片 白膜 拆解 导回 导出 连接 编组 裁剪 旋转 打光 重打光
  多角度 六视图 实况 反推 扫描 克隆音色 打开 访问 浏览 搜索 点击 抓取 采集 截屏 截图`,
  WEB_ADDRESS,
  SHORT_LINK,
);

/** Whoever only asks how far it is may be told of an earlier run. */
const ASKS_PROGRESS = /(?:好|完|成|出来)(?:了[吗么没]|没)有?[\s?？。]*$/;

/** A word that says that work was done. */
const CLAIMED_DONE =
  /已提交|已生成|已创建|已建好|已写好|已为你写好|为你写好了|已放到画布|已落到画布|已加到画布|已写到画布|任务已创建|已开始生成|正在生成中|已经为你生成|已为你生成|已保存到画布/;
/** 25 Chinese characters. */
const PHRASE_BYTES = 75;
export const isPhrase = (reply: string) => Buffer.byteLength(reply.trim()) <= PHRASE_BYTES;
/** What only the user can give. "如需修改请告诉我" asks for nothing. */
const ASKS_FOR = /(?:^|[，。！!：:\n])\s*(?:麻烦|请)[^，。！!\n]{0,12}(?:附上|上传|发|提供|告诉我)/;
/** Also with a last word behind the question: 想要什么风格？告诉我就开始。 "画好了！喜欢吗？" asks for nothing that is needed. */
export const asksBack = (reply: string) =>
  (ASKS_FOR.test(reply) || /[?？][^?？。！!\n]{0,20}[。！!]?\s*$/.test(reply)) &&
  !CLAIMED_DONE.test(reply) &&
  !/[画做写改拍剪]好[了啦](?![吗么没])/.test(reply);

/** Whether it is the reply's last word, and none in a text that was ordered. */
export const asksToWait = (reply: string) => /请您?稍[等候][^。！!\n」”"]*[^\p{L}」”"]*$/u.test(reply);

/** Whether the message wants something done, and not only an answer. */
export const asksForWork = (message: string) => ACTION_REQUEST.test(message) && !ASKS_PROGRESS.test(message);

/** The reply claims or announces work, or is a call that was written as words. */
export const speaksOfWork = (reply: string, tools: readonly string[] = []) =>
  CLAIMED_DONE.test(reply) || /[：:]\s*$/.test(reply) || tools.some((name) => reply.includes(name));

/**
 * Whether the reply may be too little for the message: a promise, a claim, or a call that was written as words. It may
 * also be just right, so whoever asks must be able to live with a wrong guess.
 */
export function isMerePhrase(message: string, reply: string, tools: readonly string[] = []): boolean {
  // The answer to a text that the message brings may be short: a translation, a name.
  if (asksBack(reply) || (BRINGS_TEXT.test(message) && !ordersMedia(message))) return false;
  return isPhrase(reply) || speaksOfWork(reply, tools);
}

/** Talk about the model itself instead of the task. */
export const LEAKED_META =
  /reasoning visible|version unconfirmed|你看到的是我的推理过程|底层是由.{0,20}训练的大模型/i;

/** The model says that it may not go on, which only the program decides. */
export const FAKE_EXHAUSTION = new RegExp(
  [
    "(?:步数|次数|额度|上限)已(?:用尽|耗尽|达上限|用完)",
    "系统自动停止了工具执行",
    "无法(?:在当前回合)?继续调用`?(?:read_skill_file|audit_dialogue|canvas_write_table)",
    "请(?:直接)?回复[\"'“”‘’「*\\s]*继续",
    "工具(?:未挂载|不可用|被禁用)",
  ].join("|"),
);

/** An account can be empty, and a tool may need a folder that is not bound. */
export const MAY_BE_TRUE = /额度已|工具(?:未挂载|不可用|被禁用)/;

/** A prompt that the user asks for belongs on a node, where it can be used; how one is written does not. */
export const PROMPT_REQUEST =
  /(?<!(?:怎么|怎样|如何)[^，。！？\n]{0,4})(?:重写|写|改|优化|润色|生成|来|再写|补)[一版下个]*[^。！？\n]{0,10}(?:提示词|prompt)/i;

const THING =
  "视频|短片|成片|影片|短剧|动画|广告片|宣传片|海报|插画|照片|封面|壁纸|头像|贺卡|(?:图|漫)画|图片|(?:参考|分镜|首帧|尾帧|角色)?图";
const SOME = "(?:一|两|三|几|\\d+)?\\s?[张个条段部支幅只]";
/** 不同, 不锈钢, 不粘锅, 特别, 分别 and 级别 say no to nothing. */
const NO = "(?:不(?![同锈粘])|(?<![特分级])别)";
const UNDENIED = `(?:(?!${NO}).)`;
/** "把这张照片怎么做成海报" asks, also without its mark. */
const SOURCE = `(?:(?!${NO}|怎[么样]|如何).){1,20}?`;
/** 优先, 先生 and 先锋 put nothing off; 先生成 does. */
const FIRST = "(?<![优祖领率])先(?!生(?!成)|锋|进)";
const BARE = `(?:(出图|生图|画图|做图|补图|出参考图|出片|出视频)|(?:生成|做成)(${THING}))`;
/**
 * The whole clause is an order, or it is none: "拍视频" is what people do themselves, "生成视频要多久" a question, and
 * "做一张海报的文案" orders a text. What is missed here costs nothing; what is wrongly taken for an order leads to a price.
 */
const ORDER = new RegExp(
  "^(?:请|麻烦|现在|直接|再)*(?:[帮给替]我)?" +
    `(?:(?:把|将|用|根据)${SOURCE})?(?:[帮给替]我)?` +
    `(?:${BARE}|(?:生成|制作|设计|做|画|来|出)${SOME}(?:[不别].{0,12}?的)?${UNDENIED}{0,24}?(${THING})` +
    `|画(?:一|两|三|几|\\d+)[只张个条幅](?!.*(?:${THING}|[很太真多难要会能]))(${UNDENIED}{1,20}))吧?$`,
);
/** "我写脚本，出图，剪辑" tells of a day's work. */
const IN_PASSING = new RegExp(`^再?${BARE}$`);
/** Also all that follows a colon, but for that of 16:9. */
const QUOTED = /「[^」]*」|『[^』]*』|“[^”]*”|"[^"]*"|《[^》]*》|[：:](?!\/\/|(?<=\d[：:])\d)[\s\S]*/g;

const BRINGS_TEXT = /[「『“"]|[：:](?!\/\/)/;

const ASKS_OR_WAITS = new RegExp(`${FIRST}|[?？]|[吗呢](?:[，。,.！!\\s]|$)`);
/** What a message says itself, clause by clause; none when it asks, or wants something else first. */
function clausesOf(message: string): string[] {
  const words = message.replace(QUOTED, "");
  if (ASKS_OR_WAITS.test(words)) return [];
  return words.split(/[，。；！,;!\n]/).map((clause) => clause.trim());
}

/** The pictures and films that a message orders, by their names; empty when it orders none. */
export const ordersMedia = (message: string): string =>
  clausesOf(message)
    .flatMap((clause, index) =>
      index > 0 && IN_PASSING.test(clause) ? [] : (ORDER.exec(clause)?.slice(1) ?? []),
    )
    .filter(Boolean)
    .join(" ");

const FILM = `${UNDENIED}{0,24}?(?:视频|短片|成片|影片|短剧|vlog)吧?$`;
const FOR_ME = "(?:请|麻烦|现在|直接|再)*(?:[帮给替]我)?";
const MAKE = "(?:生成|制作|做成?|拍成?|变成|转成|输出)";
/** Without a measure word it must be said for whom, or of what: "拍视频" and "用手机拍视频" is what people do themselves. */
const FILM_ORDER = new RegExp(
  `^(?:我?(?:想要?|要))?${FOR_ME}(?:(?:把|将|用|根据|照着?|按照?|[给为替])${SOURCE})?(?:[帮给替]我)?` +
    `(?:(?:${MAKE}|来|出|剪|我?想?要)(?:一|两|三|几|\\d+)?\\s?[个条段部支]|` +
    `(?<=^再?(?:请|麻烦|[帮给替]我|把|将|根据|照|按|用[这那上刚图@]).*)${MAKE})${FILM}`,
  "i",
);
const BARE_FILM_ORDER = new RegExp(`^(?:生成|制作|输出)${FILM}`, "i");
/** Whether a film is ordered. A wrong guess costs a short answer and no credits: a film's card is laid for nothing. */
export const ordersFilm = (message: string): boolean =>
  clausesOf(message).some(
    (clause, index) => FILM_ORDER.test(clause) || (index === 0 && BARE_FILM_ORDER.test(clause)),
  );

const WHEN =
  /^(?:每[天日周月早晚][一二三四五六]?|每[个隔].{1,4}?(?:[天日周月]|小时)|今天|早[上晨]|[上中下]午|晚上|(?:\d{1,2}|[一二两三四五六七八九十]{1,3})\s*(?:[点号]半?|[:：]\d\d)|[都在\s])+/;
/** As `ordersMedia`, for a run that a schedule has started: at the window a time in front would order a schedule. */
export const scheduleOrdersMedia = (message: string) => ordersMedia(message.replace(WHEN, ""));

const ONTO_CANVAS =
  /(?:(?:[写放存贴加]|[理列录新](?=[到进在入]))(?:[到进在入].{0,8})?画布(?:[上里中左右][面边]?)?吧?$|^(?:请|并|再|然后|最后|[帮给替]我)*[在往].{0,8}画布[上里中]?面?(?:写|画|做|加|放|列|记|贴|新?建|整理)(?![的好完过了]))/;
/** Whether something is to lie on the canvas when the work is done. What is missed here stays an answer like any other. */
export function ordersOnCanvas(message: string): boolean {
  const words = message.replace(QUOTED, "").replace(WHEN, "");
  // What is only asked, or hangs on a condition, may rightly leave the canvas as it is.
  if (/如果|要是|的话|有.{1,12}[就才]|[?？]|[吗呢](?:[，。,.！!\s]|$)/.test(words)) return false;
  return words
    .split(/[，。；！,;!\n]/)
    .some((clause) => ONTO_CANVAS.test(clause.trim()) && !/[不没别未已怎哪看]|什么|提醒|检查/.test(clause));
}

/** "先不生成视频": then a stage must not press for it either. "不一样的图片" is one that is wanted. */
export const REFUSES_MEDIA = new RegExp(`${NO}[^，。；！？,;!?\\n的]{0,6}(?:[图画片]|视频|生成)`);

export const WANTS_VIDEO = /视频|出片|成片|短剧/;
export const WANTS_IMAGE = /出图|生图|画图|做图|补图|出参考图|参考图|分镜图|首帧图|尾帧图|角色图|海报/;
