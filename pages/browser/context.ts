import type { KelvoDesktop } from "../../common/channels";
import { platformTable } from "../../common/platforms";
import {
  type BrowserState,
  DEFAULT_PROFILE_ID,
  DEFAULT_PROFILE_NAME,
  type ProfileListing,
} from "../../common/records/browser";
import { failureOf } from "../../common/values";
import type { Replica } from "../shell/replica";

export const SUBNAV_TITLES = {
  publish: "发布作品（极简视图）",
  profiles: "多账号与登录态",
  grab: "采集当前网页素材",
  upload: "传素材到当前网页",
  platforms: "平台直达与创作者后台",
};
export type Subnav = keyof typeof SUBNAV_TITLES;

/** What the pane's screens share. */
export interface Pane {
  shell: Replica;
  desktop: KelvoDesktop;
  browser: KelvoDesktop["browser"];
  /** The last that the main process told. */
  state?: BrowserState;
  open(): Promise<boolean>;
  setSubnav(name?: string): void;
}

export const element = <Kind extends HTMLElement = HTMLElement>(id: string) =>
  document.getElementById(id) as Kind;

export const platformsOf = (pane: Pane) => platformTable(pane.state?.practiceSites);

export const complain = (pane: Pane, message: string) => pane.shell.showToast(message, "alert");

type Answer = { ok: boolean; error?: unknown };

/** The answer of a request that went well; otherwise the user is told, and there is none. */
export async function succeeded<Given extends Answer>(
  pane: Pane,
  request: Promise<Given>,
  otherwise: string,
) {
  const answer = await request.catch((error) => ({ ok: false, error: failureOf(error).message }));
  if (answer.ok) return answer as Exclude<Given, { ok: false }>;
  complain(pane, (typeof answer.error === "string" && answer.error) || otherwise);
  return undefined;
}

export const ignore = () => undefined;

/** The spaces with their sign-ins, or as much of that as can be had. */
export async function loadProfilesData({ browser, state }: Pane): Promise<ProfileListing> {
  for (const ask of [browser.profilesCookieStatus, browser.listProfiles]) {
    const answer = await ask().catch(ignore);
    if (answer?.ok) return answer.data;
  }
  const [id, name] = [DEFAULT_PROFILE_ID, DEFAULT_PROFILE_NAME];
  return (
    state ?? {
      activeProfileId: id,
      activeProfileName: name,
      profiles: [
        { id, name, platform: "all", note: "", partition: "", isDefault: true, active: true, tabCount: 0 },
      ],
    }
  );
}
