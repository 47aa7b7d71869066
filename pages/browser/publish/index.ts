import { modalTitle } from "../../shell/markup";
import type { Pane } from "../context";
import type { Asset } from "../parts";
import { type DraftSeed, isHandoff, newPublishDraft, type PublishDraft, seedPublishDraft } from "./draft";
import { paintAll, renderPublishWorkbench } from "./workbench";

/** The subnav and the dialog show the same draft, for as long as the page lives. */
const sharedPublishDraft = newPublishDraft();

/** Posts go out from the account in use, until another is chosen for them. */
export function publishFrom(profileId: string) {
  // Its own post has gone there; what was chosen since is for the next one.
  if (sharedPublishDraft.takesTo === profileId) return void delete sharedPublishDraft.takesTo;
  sharedPublishDraft.profileId = profileId;
  paintAll();
}

async function showDialog(pane: Pane, draft: PublishDraft): Promise<boolean> {
  const title = isHandoff(draft) ? "抖音发布前检查" : "发布作品（仿真人键鼠填写）";
  const dialog = pane.shell.openModal(`${modalTitle(title, "send")}<div class="browser-stack"></div>`);
  if (dialog) await renderPublishWorkbench(pane, dialog.querySelector(".browser-stack")!, draft);
  return dialog !== undefined;
}

export async function openPublishModal(pane: Pane, initial: DraftSeed = {}) {
  seedPublishDraft(sharedPublishDraft, initial, pane.state?.activeProfileId);
  await showDialog(pane, sharedPublishDraft);
}

/** A finished film comes with its own words; those of an earlier post would go out with it. */
export function handToPublish(pane: Pane, post: DraftSeed) {
  Object.assign(sharedPublishDraft, { title: "", content: "", tags: [] });
  seedPublishDraft(sharedPublishDraft, post, pane.state?.activeProfileId);
  pane.setSubnav("publish");
}

export const renderPublishSubnav = (pane: Pane, screen: HTMLElement) =>
  renderPublishWorkbench(pane, screen, sharedPublishDraft, () => {
    pane.setSubnav();
    // Not seeded: that would change the chosen account to the active one.
    void showDialog(pane, sharedPublishDraft);
  });

export interface DouyinPost {
  title?: string;
  content?: string;
  tags?: string[];
  aiGenerated?: boolean;
  asset?: Partial<Asset>;
}

/** Shows a prepared post for checking, in a draft of its own. */
export async function openDouyinPreview(pane: Pane, { asset, aiGenerated, ...copy }: DouyinPost = {}) {
  if (!asset?.src) return false;
  const kind = asset.kind === "image" ? "image" : "video";
  const draft: PublishDraft = {
    ...newPublishDraft(),
    aiGenerated: aiGenerated === true,
    selectedSrcs: new Set([asset.src]),
    extraLocalAssets: [{ id: "local-0", title: "", ...asset, src: asset.src, kind }],
  };
  const { title, content, tags } = copy;
  // A pane that was never opened has not been told which space is active.
  const told = pane.state ?? (await pane.browser.listProfiles().then((answer) => answer.ok && answer.data));
  seedPublishDraft(
    draft,
    { platform: "douyin", postType: kind, title, content, tags },
    told ? told.activeProfileId : "",
  );
  return showDialog(pane, draft);
}
