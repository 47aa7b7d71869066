import type { Answer, Asked } from "./asked";

/** The copy of a post, about the first piece of its material. */
function postCopy({ text }: Asked) {
  const topic = (/《(.+?)》|标题草稿：(.+?)；/.exec(text)?.slice(1).find(Boolean) ?? "今天的作品").slice(
    0,
    10,
  );
  return {
    title: `${topic}，值得一看`,
    content: `这一条记录的是${topic}。从构思到成片改了好几遍，最喜欢的是光线落下来的那一刻。你最喜欢哪一个画面？在评论区告诉我吧。（练习文案）`,
    tags: [topic.replace(/\s+/g, ""), "创作日常", "灵感记录"],
  };
}

/** What the embedded browser asks; undefined for every other request. */
export function browserAnswer(asked: Asked): Answer | undefined {
  if (/^你是网页视觉助手/.test(asked.system)) {
    return { content: JSON.stringify({ giveUp: "练习网关的模型看不懂网页截图" }) };
  }
  return /^你是.*资深新媒体运营专家/.test(asked.system)
    ? { content: JSON.stringify(postCopy(asked)) }
    : undefined;
}
