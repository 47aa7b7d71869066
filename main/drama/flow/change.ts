import { type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { addNote } from "../../agent/run/hosting";
import type { BatchEntry, RunEnd, RunFlow } from "../../agent/run/state";
import { compileClips, keepAuditedTable, syncStoryboard, tookStoryboard } from "./handoffs";
import { takeLandedPictures } from "./landed";
import { forgetLostPictures } from "./lost";
import { type DramaOptions, placeProductPhotos } from "./opening";
import type { Production } from "./production";

/** A film that is done: the model does what the message asks, and the host only keeps the clips in step with it. */

async function videosOn({ run }: Production): Promise<NodeView[]> {
  const { canvas } = run.context;
  const listed = nodesIn(await canvas.call("canvas_list_nodes", { type: "video" }));
  const read = await Promise.all(listed.map(({ id }) => canvas.call("canvas_get_node", { id })));
  return read.flatMap((answer) => nodeIn(answer) ?? []);
}

/** Clips refer to nodes, and a new version of a picture is another node. */
async function passPicturesOn(production: Production, replaced: ReadonlyMap<string, string>) {
  const { run } = production;
  const titles: string[] = [];
  for (const { id, title = id, upstream = [] } of await videosOn(production)) {
    const sources = upstream.map((source) => source.id);
    if (!sources.some((source) => replaced.has(source))) continue;
    const reference_node_ids = sources.map((source) => replaced.get(source) ?? source);
    const { ok } = await run.context.canvas.call("canvas_update_node", { id, reference_node_ids });
    if (ok) titles.push(title);
  }
  if (titles.length > 0)
    addNote(
      run,
      `「${titles.join("」「")}」的视频节点已改用新图。已经生成的成片不会自己变，要在节点上重新生成：请在回复里告诉用户。`,
    );
}

/** Waiting clips are written anew; made ones are paid for, and stay until the user wants others. */
async function passStoryboardOn(production: Production): Promise<RunEnd | undefined> {
  const { run, guard } = production;
  const isMade = (await videosOn(production)).some(({ src }) => src);
  if (guard.isDaihuoShipin && !isMade) return compileClips(production);
  addNote(
    run,
    "分镜已改，视频节点里还是原来的内容。请在回复里告诉用户；用户要更新视频时，再只重做有变化的分段。",
  );
  return undefined;
}

export function changeFilm(production: Production, options: DramaOptions): Partial<RunFlow> {
  const { guard } = production;
  const pictures = () => new Map(guard.state.generatedImages.map(({ title, node_id }) => [title, node_id]));
  let before = pictures();
  async function passNewPicturesOn() {
    const now = pictures();
    const replaced = new Map(
      [...before].flatMap(([title, old]): [string, string][] => {
        const fresh = now.get(title);
        return fresh && fresh !== old ? [[old, fresh]] : [];
      }),
    );
    before = now;
    if (replaced.size > 0) await passPicturesOn(production, replaced);
  }
  return {
    async begin() {
      await placeProductPhotos(production, options);
      await forgetLostPictures(production);
      return undefined;
    },
    async beforeStep() {
      if (await takeLandedPictures(production)) await passNewPicturesOn();
      await syncStoryboard(production);
      return undefined;
    },
    async afterBatch(entries: BatchEntry[]) {
      keepAuditedTable(production.run, entries);
      await passNewPicturesOn();
      return (await tookStoryboard(production, entries)) ? passStoryboardOn(production) : undefined;
    },
  };
}
