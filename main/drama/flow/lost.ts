import { nodesIn } from "../../../common/records/node-view";
import { addNote } from "../../agent/run/hosting";
import { voidVideoAudits } from "../guard/state";
import type { Production } from "./production";

const PHOTO = "产品照片";

/** Pictures that the user has deleted from the canvas: nothing can refer to them any more. */
export async function forgetLostPictures(production: Production): Promise<void> {
  const { run, guard } = production;
  const { generatedImages: images, attachmentImageIds: photos } = guard.state;
  if (images.length + photos.size === 0) return;
  const listed = await run.context.canvas.call("canvas_list_nodes", { type: "image" });
  // A canvas that does not answer has lost nothing.
  if (!listed.ok) return;
  const here = new Set(nodesIn(listed).map(({ id }) => id));
  const gone = images.filter(({ node_id }) => !here.has(node_id));
  const lostPhotos = [...photos].filter((id) => !here.has(id));
  const titles = [...gone.map(({ title }) => title), ...lostPhotos.map(() => PHOTO)];
  if (titles.length === 0) return;
  guard.state.generatedImages = images.filter((image) => !gone.includes(image));
  for (const id of lostPhotos) photos.delete(id);
  voidVideoAudits(guard.state);
  production.lostPictures.push(...titles);
  const ids = [...gone.map(({ node_id }) => node_id), ...lostPhotos].join(", ");
  addNote(
    run,
    `画布上已经没有「${titles.join("」「")}」（${ids}），不要再引用。本阶段缺少它时，用原标题重新 generate_image。`,
  );
}
