/*
 * Checks what becomes of a long answer that went back to the model once its parts have been laid
 * on canvas cards. Each case scripts that answer, one step of canvas calls and a short last reply,
 * run against a canvas held in memory. What lies on a card must not be repeated, and paragraphs
 * found on none must stand above the last reply.
 */
import { expect, test } from "vitest";
import type { NodeView } from "../../../common/records/node-view";
import { type Script, startAgent } from "./run.fixture";

/**
 * Keeps just enough of a canvas for cards to be read back. Reading leaves a record alone, while
 * another call replaces it whole, so a title that is not passed is lost. New ids are counted from
 * the records there, which stays unique because nothing is deleted.
 */
function memoryCanvas() {
  const nodes: Record<string, Partial<NodeView>> = { n1: { id: "n1", type: "text", text: "雨夜的巷子" } };
  async function call(tool: string, { id, title, content, columns, rows }: Record<string, any> = {}) {
    const node_id = tool.startsWith("canvas_write") ? `n${Object.keys(nodes).length + 1}` : id;
    if (tool !== "canvas_get_node") nodes[node_id] = { id: node_id, title, text: content, columns, rows };
    return { ok: true, error: "", node_id, data: nodes[node_id] };
  }
  return { call } as never;
}

const PROMPT = "主体：撑伞的女子\n环境：雨夜旧巷，石板路反着昏黄的灯光，胶片颗粒";
const TITLES = "标题：\n1. 雨停之前\n2. 旧巷来信\n3. 雨夜";
const DONE = "已经放在卡片上了。";
const update = { tool: "canvas_update_node", args: { id: "n1", content: PROMPT } };
const write = { tool: "canvas_write_node", args: { kind: "text", content: PROMPT } };
const rows = [
  ["周一", "番茄牛腩"],
  ["周二", "清蒸鲈鱼"],
];
const table = { tool: "canvas_write_table", args: { title: "菜单", columns: ["日期", "菜"], rows } };
/**
 * The same table as text. Pipes, dashes and spaces drop out in the comparison, so its first row
 * becomes 「周一番茄牛腩」, just like the joined cells of the card.
 */
const MENU = "| 日期 | 菜 |\n| --- | --- |\n| 周一 | 番茄牛腩 |\n| 周二 | 清蒸鲈鱼 |";

const OPTIMISE = "优化一下这段提示词";
const AND_TITLES = `${OPTIMISE}，再想三条标题`;
const AND_POEM = `${OPTIMISE}，再配一首小诗`;
const POEM = "雨停在伞沿，\n灯停在石板上，\n我停在这里。";
const LIST = "把本周的菜单列到画布上";
const AND_SLOGANS = "想三句广告语，写到画布上";
const slogans = [
  "山里的雾，泡进一杯清早的茶里",
  "一芽一叶，都是等了一冬的春天",
  "慢慢喝，山一直都在那里等你",
];
const SLOGANS = `三句广告语：\n${slogans.map((one, at) => `${at + 1}. ${one}`).join("\n")}`;
/**
 * One card for each slogan, without its number, which the comparison strips from the list too.
 * With `cards[1]` alone the list is kept whole, as taking out the second line would leave a hole.
 */
const cards = slogans.map((content) => ({ tool: "canvas_write_node", args: { kind: "text", content } }));
const NOTE = "写一篇露营笔记，放到画布上";
const CAMP = "带上帐篷和一壶热茶，沿着溪边走四十分钟，就能看见整片松林。";
const TAGGED = `${CAMP}\n\n#露营 #周末`;
const note = (content: string, title = "笔记") => ({
  tool: "canvas_write_node",
  args: { kind: "text", title, content },
});
/**
 * Answers the question about a rest that lies on no card; with it, that rest stays in the reply.
 */
const judged = { is: false };
test.each<[string, string, string, Script, string]>([
  ["a card that was changed", OPTIMISE, `优化后的**提示词**：\n\n${PROMPT}`, [update], DONE],
  ["a table", LIST, MENU, [table], DONE],
  ["a new card, beside an offer", OPTIMISE, `说明：更亮了。\n${PROMPT}\n\n要出图就告诉我。`, [write], DONE],
  ["a new card, but for a poem", AND_POEM, `${PROMPT}\n\n${POEM}`, [write], `${POEM}\n\n${DONE}`],
  ["a card, but for its titles", AND_TITLES, `${PROMPT}\n\n${TITLES}`, [update], `${TITLES}\n\n${DONE}`],
  ["a new card, but for its titles", AND_TITLES, `${PROMPT}\n\n${TITLES}`, [write], `${TITLES}\n\n${DONE}`],
  ["a card, below a heading", OPTIMISE, `### 好的，优化后的提示词\n\n${PROMPT}`, [update], DONE],
  ["cards of their own", AND_SLOGANS, SLOGANS, [{ tools: cards }], DONE],
  ["a card, but for its list", AND_SLOGANS, SLOGANS, [cards[1]!], `${SLOGANS}\n\n${DONE}`],
  ["a card, with its tags", NOTE, `这是笔记：\n\n${TAGGED}\n\n要调整就告诉我。`, [note(TAGGED)], DONE],
  ["a card and in its title", NOTE, `标题：松林一夜\n\n${CAMP}`, [note(CAMP, "松林一夜")], DONE],
  [
    "a card, but for titles that are ordered without a comma",
    `${OPTIMISE} 再想三条标题`,
    `${PROMPT}\n\n${TITLES}`,
    [write],
    `${TITLES}\n\n${DONE}`,
  ],
  ["a table, but for a line", LIST, `${MENU}\n\n好好吃饭。`, [table], `好好吃饭。\n\n${DONE}`],
])(
  "what went back is not said again, nor asked about, where it lies on %s",
  async (_, message, text, calls, said) => {
    const { run, requests } = startAgent({ services: { canvas: memoryCanvas() } });
    const { reply } = await run([{ reply: text }, ...calls, { reply: DONE }, judged], { message });
    // Three requests are the answer, the calls and the last reply. A rest costs a fourth to ask
    // about it, so the count shows that nothing was asked when the cards hold it all.
    expect([reply, requests.length]).toEqual([said, said === DONE ? 3 : 4]);
  },
);
