import { fieldsOf } from "../../../common/values";
import { filmOf, leftBefore } from "../../agent/run/earlier-films";
import { addNote } from "../../agent/run/hosting";
import { isOfUser } from "../../agent/run/messages";
import { titleOf } from "../../agent/run/which-film";
import { restoreState } from "../guard/state";
import { type DramaImageRecord, ofCategory } from "../pictures";
import { secondsOf } from "./length";
import { picturesOn } from "./lost";
import type { Production } from "./production";
import { lookByHand } from "./redrawn";

/** Who has played in the project's earlier films, and how long these are. Only the model knows whether its user wants more of one. */

const HEAD =
  "这个项目以前的片子里的角色，最新的片子在前。用户这次还要他们时（例如再拍一集），沿用他们的名字和长相，没有说时长就和接着拍的那一部一样长，画他们的角色图时把原图的 node_id 写进 reference_node_ids；用户没有要他们时，不用下面这些，角色照定好的剧本和分镜来，没有就另写新的：";

/** All that are still known: another film may have come between two episodes. */
async function peopleBefore({ run, guard }: Production): Promise<string> {
  const films = leftBefore(run).flatMap((film) => {
    const { generatedImages, storyboardTableSnapshot: table } = restoreState(fieldsOf(film.xijuGuard));
    const people = ofCategory(generatedImages, "base_character");
    const seconds = Math.round(secondsOf(table, guard.isDuanju));
    return filmOf(film) && people.length > 0 ? { film, people, seconds } : [];
  });
  if (films.length === 0) return "";
  const nodes = await picturesOn(run);
  const isHere = (id: string) => !nodes || nodes.some((node) => node.id === id);
  async function told(picture: DramaImageRecord) {
    const { node_id: id, title } = picture;
    const { visualAnchor } = (await lookByHand(run, picture)) ?? picture;
    return `${title}（${isHere(id) ? `node_id ${id}` : "图已经删除，不能引用"}）${visualAnchor ? `：${visualAnchor}` : ""}`;
  }
  const lines = films.map(
    async ({ film, people, seconds }) =>
      `- 《${titleOf(film)}》${seconds > 0 ? `（${seconds} 秒）` : ""}：${(await Promise.all(people.map(told))).join("；")}`,
  );
  return [HEAD, ...(await Promise.all(lines))].join("\n");
}

export async function tellEarlierPeople(production: Production) {
  const { run, guard, from } = production;
  if (guard.active) production.earlierPeople = await peopleBefore(production);
  // A film that goes on has heard of them when it began. An order that was not understood has begun none.
  if (!production.earlierPeople || (from && filmOf(from))) return;
  addNote(run, production.earlierPeople);
  // What its user says is the last word.
  const message = run.conversation.findLastIndex(isOfUser);
  run.conversation.splice(message, 0, ...run.conversation.splice(-1));
}
