/** Words by which requests and replies are judged, and the names that the loop knows. */

/** Models whose replies are fetched in one piece. */
export const STREAM_EXCLUDED: ReadonlySet<string> = new Set();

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
const ACTION_REQUEST = words(
  `帮我 给我 替我 生成 出片 出图 出视频 生图 画图 做图 补图 出参考图 参考图 写一 写个 写版 改一 改下 优化 润色 做一个 做一版
  做一 做个 做张 画一 画只 画个 画张 来一版 来一段 来张 来个 想要一 剪 配音 配乐 拉片 复刻 继续 接着 往下 开始 下一步 执行 重做 重试 解析 提取 下载 转成 去掉 去除
  去水印 去AI 扩图 重绘 抠图 去背景 放大 超分 截帧 音轨 转写 拼接 合片 白膜 拆解 导回 导出 连接 编组 裁剪 旋转 打光 重打光
  多角度 六视图 实况 反推 扫描 克隆音色 打开 访问 浏览 搜索 点击 抓取 采集 截屏 截图`,
  WEB_ADDRESS,
  SHORT_LINK,
);

export const asksForWork = (message: string) => ACTION_REQUEST.test(message);
/** A wrong guess costs a short question. Who orders a film names it last: 做条视频, but 视频能做多长. */
export const mayWantWork = (message: string) =>
  asksForWork(message) ||
  /[来要][一两三]|要[个张]|画[两三]|改|换|删|画布|(?:[来做画拍剪出变]|设计|制作).*(?:视频|片|短剧|图|海报)/.test(
    message,
  );

/** A word that says that work was done. */
export const CLAIMED_DONE =
  /已提交|已生成|已创建|已建好|已写好|已为你写好|为你写好了|已放到画布|已落到画布|已加到画布|已写到画布|任务已创建|已开始生成|正在生成中|已经为你生成|已为你生成|已保存到画布/;

/** Whether it is the reply's last word, and none in a text that was ordered. */
export const asksToWait = (reply: string) => /请?您?稍[等候][^。！!\n」”"]*[^\p{L}」”"]*$/u.test(reply);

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

/** A prompt that the user asks for belongs on a node, where it can be used; how one is written does not. */
export const PROMPT_REQUEST =
  /(?<!(?:怎么|怎样|如何)[^，。！？\n]{0,4})(?:重写|写|改|优化|润色|生成|来|再写|补)[一版下个]*[^。！？\n]{0,10}(?:提示词|prompt)/i;

/** 不同, 不锈钢, 不粘锅, 特别, 分别 and 级别 say no to nothing. */
const NO = "(?:不(?![同锈粘])|(?<![特分级])别)";
/** "先不生成视频": then a stage must not press for it either. "不一样的图片" is one that is wanted. */
export const REFUSES_MEDIA = new RegExp(`${NO}[^，。；！？,;!?\\n的]{0,6}(?:[图画片]|视频|生成)`);

export const WANTS_VIDEO = /视频|出片|成片|短剧/;
export const WANTS_IMAGE = /出图|生图|画图|做图|补图|出参考图|参考图|分镜图|首帧图|尾帧图|角色图|海报/;
