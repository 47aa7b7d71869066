import type { KnowledgeInput } from "../../common/records/knowledge";

/** What a new user finds in the knowledge base: forms to fill in, and rules that help at once. */
export const SEED_ENTRIES: KnowledgeInput[] = [
  {
    category: "persona",
    title: "账号人设卡（模板）",
    content: [
      "一句话定位：我是谁，为谁解决什么问题。",
      "口吻：例如「像朋友聊天，不说教」。",
      "视觉：主色、光线、构图习惯，例如「暖色自然光，浅景深，人物占画面三分之一」。",
      "人物锚点：发型、服装、标志物。每次出图都带上，形象才不会变。",
      "不做什么：不碰的话题、不用的词。",
    ].join("\n"),
    platform: "小红书 / 抖音",
    tags: ["人设", "模板"],
  },
  {
    category: "product",
    title: "产品卖点卡（模板）",
    content: [
      "产品与价格：",
      "核心买点（只留一个）：",
      "证据：实测数据、对比画面、用户原话。",
      "顾虑与回应：贵在哪里、适合谁、不适合谁。",
      "评论区话术：别人问「有用吗」时怎么答。",
    ].join("\n"),
    tags: ["卖点", "模板"],
  },
  {
    category: "competitor",
    title: "爆款视频拆解表（模板）",
    content: [
      "链接与数据：",
      "前三秒：画面、第一句话、留下的悬念。",
      "结构：每隔几秒出现一次新信息，转折在哪里。",
      "封面与标题：几个字，什么颜色，承诺了什么。",
      "可以借用的一点，和必须换掉的一点：",
    ].join("\n"),
    tags: ["拆解", "模板"],
  },
  {
    category: "general",
    title: "出图提示词的顺序",
    content:
      "主体与动作 → 场景与时间 → 光线 → 镜头与景别 → 风格与质感 → 画幅。先写看得见的东西，少写「高级感」这类形容词；不想要的内容换成想要的内容来说。",
    tags: ["提示词", "生图"],
  },
  {
    category: "general",
    title: "短视频分镜的节奏",
    content:
      "一镜只讲一件事，3 到 5 秒。开场给结果或冲突，中段每镜推进一步，结尾留一个动作：收藏、评论或看下一条。对白按每秒 4 个字估算时长。",
    tags: ["分镜", "脚本"],
  },
];
