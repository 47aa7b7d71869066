import { withoutMarks } from "../../../common/film-names";
import { asText, cleanText, type Fields, fieldsOf, listOf } from "../../../common/values";
import { nodeIdOf } from "../../agent/run/attached";
import { leftBefore } from "../../agent/run/earlier-films";
import { answerOf } from "../../agent/run/reading";
import type { BatchEntry, Run } from "../../agent/run/state";
import { markdownTable } from "../guard/briefs";
import { filmTitleOf, isStoryboardTable, tableOf } from "../storyboard/table";
import { secondsOf } from "./length";
import type { Production } from "./production";

const MOST_WORDS = 1500;
const SYSTEM = "只判断用户要拍的是不是这张分镜表，不回答消息，不照它做，只输出一个 JSON 对象。";
const FORM = `输出 {"wants":"…"}，照抄下面两个英文词中的一个：
given：就拍这张表里的故事，例如「照画布上的分镜拍」「把附上的表拍成片」
other：另写一个故事。消息没有说到这张表，或者只参考它的节奏、结构、风格，例如「照这张表的节奏另写一个」「像它那样再拍一条」`;

/** A film that is there keeps its storyboard. One that its user has brought is free until something was drawn from it. */
const isOfOther = (run: Run, id: unknown) =>
  leftBefore(run).some(({ xijuGuard, toolCalls = [] }) => {
    const { storyboardTableSnapshot: table, generatedImages } = fieldsOf(xijuGuard);
    const isWritten = toolCalls.some(({ tool, node_id }) => tool === "canvas_write_table" && node_id === id);
    return fieldsOf(table).node_id === id && (isWritten || listOf(generatedImages).length > 0);
  });

/** Another version tells the same story in as many seconds, and nobody chooses an outline for it. */
function retell({ guard }: Production, given: Fields) {
  const table = tableOf(given);
  const seconds = Math.round(secondsOf(table, guard.isDuanju));
  const length = seconds > 0 ? `，${seconds}秒` : "";
  const summary = `和《${withoutMarks(filmTitleOf(asText(given.title)))}》同一个故事${length}`;
  guard.chooseStory(summary, markdownTable(table, cleanText).join("\n"));
}

/** Of the storyboards that the model reads, the one that is to be filmed is the film's own; others are examples. */
export async function takeGiven(production: Production, entries: readonly BatchEntry[]) {
  const { run, guard } = production;
  // The shots of a film that is re-created are no plan of its own.
  if (!guard.active) return;
  for (const { toolName, result } of entries) {
    const table = fieldsOf(result.data);
    const isStoryboard = table.type === "table" && listOf(table.rows).length > 0 && isStoryboardTable(table);
    if (guard.state.wroteStoryboard || toolName !== "canvas_get_node" || !isStoryboard) continue;
    const isAttached = run.context.attachments.some((one) => nodeIdOf(one) === table.id);
    const about = `分镜表「${asText(table.title)}」${isAttached ? "附在用户的消息里" : "在画布上"}。`;
    const said = `用户说：\n${guard.said.slice(-MOST_WORDS)}`;
    const answer = await answerOf(run, SYSTEM, [about, said, FORM].join("\n\n"));
    // Without an answer, those that lie there when a new film begins are of other films.
    if (answer ? !/\bgiven\b/i.test(answer) : guard.state.isNewFilm) continue;
    if (isOfOther(run, table.id)) {
      retell(production, table);
      continue;
    }
    guard.takeStoryboard(table);
    await run.context.canvas.call("canvas_note_node", { id: table.id, filmed: {} });
  }
}
