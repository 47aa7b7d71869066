import { promptMarker, promptMarkers, replaceMarkers } from "../../../common/prompts/prompt-tokens";
import { type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { ordersInChat } from "../unattended";
import { addNote, changeNode } from "./hosting";
import type { Run } from "./state";

/** By its old node each picture that was drawn anew, with the new one; a version may have taken the old one's place. */
export type Redrawn = ReadonlyMap<string, string>;

export async function videosOn({ context: { canvas } }: Run): Promise<NodeView[]> {
  const listed = nodesIn(await canvas.call("canvas_list_nodes", { type: "video" }));
  const read = await Promise.all(
    listed.map(({ id }) => canvas.call("canvas_get_node", { id, with_maker: true, with_baseline: true })),
  );
  return read.flatMap((answer) => nodeIn(answer) ?? []);
}

/** Clips refer to nodes, and a new version of a picture is another node. What they say of it may be no longer true. */
export async function passPicturesOn(
  run: Run,
  redrawn: Redrawn,
  retell = (prompt: string, _pictures: string[]) => prompt,
  more = "",
  isOthers = (_clip: string) => false,
) {
  const titles: string[] = [];
  const inChat = ordersInChat(run.context, run.context.xijuGuard);
  for (const { id, title = id, status, prompt = "", upstream = [] } of await videosOn(run)) {
    if (isOthers(id)) continue;
    const sources = upstream.map((source) => source.id);
    // A deleted picture feeds nothing any more, but the prompt still names it.
    const named = promptMarkers(prompt).map(({ refId }) => refId);
    const shown = [...new Set([...sources, ...named.filter((source) => redrawn.has(source))])];
    if (!shown.some((source) => redrawn.has(source))) continue;
    const pictures = upstream.filter(({ type }) => type === "image").map((source) => source.id);
    const retold = replaceMarkers(retell(prompt, pictures), (source, marker) =>
      redrawn.has(source) ? promptMarker(redrawn.get(source)!) : marker,
    );
    const isDone = await changeNode(run, {
      id,
      reference_node_ids: [...new Set(shown.map((source) => redrawn.get(source) ?? source))],
      ...(retold !== prompt && { prompt: retold }),
    });
    if (!isDone) continue;
    titles.push(`「${title}」(${id})`);
    // The limit must hold for all of them, also when they are ordered one by one.
    if (inChat && status === "empty") run.state.toolCalls.at(-1)!.laid = "video";
  }
  const anew = inChat
    ? `${inChat}：还没有出片的节点直接提交；已有成片的换不掉，也不用改，照它的提示词、参考、segment_group 和 segment_index 另建一个，字改在新的里。`
    : "，要在节点上重新生成：请在回复里告诉用户。";
  const notes = [
    titles.length > 0 &&
      `${titles.join("")}的视频节点已改用新图。它们的提示词如果还写着旧图的样子（服装、地点、道具），现在就用 canvas_get_node 读出来，用 canvas_update_node 只改这些字。已经生成的成片不会自己变${anew}`,
    more,
  ];
  const note = notes.filter(Boolean).join("\n");
  if (note) addNote(run, note);
}
