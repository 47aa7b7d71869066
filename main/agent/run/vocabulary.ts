/** Words by which requests and replies are judged, and the names that the loop knows. */

/** Models whose replies are fetched in one piece. */
export const STREAM_EXCLUDED: ReadonlySet<string> = new Set();

/** All that the model sees beside the long instructions of a staged production. */
export const DRAMA_CORE_TOOLS = [
  "list_skills",
  "load_skill",
  "list_skill_files",
  "read_skill_file",
  "canvas_list_nodes",
  "canvas_get_node",
  "canvas_write_node",
  "canvas_write_table",
  "canvas_update_node",
  "canvas_list_projects",
  "canvas_switch_project",
  "canvas_inspect_project",
  "channel_send_media",
  "kb_search",
  "kb_upsert",
  "kb_list",
  "kb_delete",
  "folder_list_files",
  "folder_read_file",
  "folder_import_to_canvas",
  "audit_dialogue",
  "audit_video_prompt",
  "generate_image",
  "generate_video",
  "generate_audio",
  "stitch_image_grid",
  "submit_video_node",
  "audio_voice_op",
  "character_gallery_op",
] as const;

const words = (list: string, ...patterns: string[]) =>
  new RegExp([...list.trim().split(/\s+/), ...patterns].join("|"), "i");

const WEB_ADDRESS = "https?:\\/\\/\\S+";
/** As people paste it, without its scheme. */
const SHORT_LINK = "\\b(?:[a-z0-9-]+\\.)+[a-z]{2,}\\/[\\w-]{5,}";

/** The user needs more than a drama's own tools. */
export const EXTRA_TOOL_INTENT = words(
  `裁剪 旋转 水印 标注 去AI 去背景 抠图 扩图 重绘 高清 放大 多角度 重打光 六视图 图层 消除 实况 反推 全景 白膜 拆解 转写
  抽音轨 截帧 剪辑 时间线 拼接 导出 主体库 编组 连线 浏览器 网页 打开网站 网站 搜索网页 访问 抓取 采集 上传 表单 填写 发布
  账号 cookie 抖音 小红书 淘宝 京东 电商 页面 截屏 定时 计划任务 每天 每周 每月 cron schedule 知识库 入库 对标 防重`,
  WEB_ADDRESS,
  SHORT_LINK,
);

/** The user wants something done; only then is an answer in mere words sent back. */
export const ACTION_REQUEST = words(
  `帮我 给我 替我 生成 出片 出图 出视频 生图 画图 做图 补图 出参考图 参考图 写一 写个 写版 改一 改下 优化 润色 做一个 做一版
  做一 做个 做张 画一 画只 画个 画张 来一版 来一段 来张 来个 想要一 剪 配音 配乐 拉片 复刻 继续 接着 往下 开始 下一步 执行 重做 重试 解析 提取 下载 转成 去掉 去除
  去水印 去AI 扩图 重绘 抠图 去背景 放大 超分 截帧 音轨 转写 拼接 合片 白膜 拆解 导回 导出 连接 编组 裁剪 旋转 打光 重打光
  多角度 六视图 实况 反推 扫描 克隆音色 打开 访问 浏览 搜索 点击 抓取 采集 截屏 截图`,
  WEB_ADDRESS,
  SHORT_LINK,
);

/** Whoever only asks how far it is may be told of an earlier run. */
export const ASKS_PROGRESS = /(?:好|完|成|出来)(?:了[吗么没]|没)有?[\s?？。]*$/;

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

/** A prompt that the user asks for belongs on a node, where it can be used. */
export const PROMPT_REQUEST =
  /(?:重写|写|改|优化|润色|生成|来|再写|补)[一版下个]*[^。！？\n]{0,10}(?:提示词|prompt)/i;

const DECLINES =
  /(?:不要|不用|别|先不|无需|不需要)(?:再|急着|直接)?(?:生成|出图|出片|生图|画图|做图|调用工具)|只要?(?:文字|文案|回答|聊|说)/;
const ASKS = /讲了什么|是什么|为什么|怎么|如何|多少|哪个|吗[？?]?\s*$|[？?]\s*$/;
const TEXTS = "提示词|prompt|文案|脚本|剧本|标题|大纲";
const TALK = new RegExp(`${TEXTS}|分析|解释|介绍|总结|评价|建议|看看`, "i");
/** What is to stand in a picture or film says nothing of the order: "标题是…", quoted words, all behind a colon. */
const DETAILS = new RegExp(
  `(?:${TEXTS})(?:是|为|叫|写)(?!什么)[^，。；,;]*|[「“"][^」”"]*[」”"]|：[^]*`,
  "gi",
);
/** "生成视频", but not "生成视频脚本" or "生成的视频". */
const ORDERS_MEDIA = new RegExp(
  "(?:出图|生图|画图|做图|补图|出片|" +
    "(?:生成|制作|做|画(?!面)|拍|出(?=一|个|视频|参考图)|来[一个]|[转改变]成)(?![的好得])[^，。；,;]{0,16}?" +
    `(?:视频|成片|短剧|海报|(?:参考|分镜|首帧|尾帧|角色)图))(?![^，。；,;]{0,4}(?:${TEXTS}))`,
  "i",
);

/** The user wants an answer or a text, not a film or a picture. */
export function wantsNoDeliverable(message: string): boolean {
  const order = message.replace(DETAILS, "");
  if (DECLINES.test(message)) return true;
  return ORDERS_MEDIA.test(order) ? ASKS.test(order) : ASKS.test(message) || TALK.test(message);
}

export const WANTS_VIDEO = /视频|出片|成片|短剧/;
export const WANTS_IMAGE = /出图|生图|画图|做图|补图|出参考图|参考图|分镜图|首帧图|尾帧图|角色图|海报/;
