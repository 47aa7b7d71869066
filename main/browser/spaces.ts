/*
 * Carries out what can be done to an account space: create, switch, rename, clear, delete and list
 * with login states. The stored data, the profile list, the tabs and the remembered login results
 * are kept in step here, so the order of steps matters wherever something is awaited. Changes are
 * announced through the core, and the replies to them carry its new state.
 */
import { existsSync } from "node:fs";
import { normalizePlatform, PLATFORM_ORDER } from "../../common/platforms";
import {
  type BrowserProfile,
  type Cleared,
  type ClearRequest,
  DEFAULT_PROFILE_ID,
  type ProfileListing,
  type ProfileResult,
} from "../../common/records/browser";
import { reasonOf, trimmedText } from "../../common/values";
import { isWebAddress } from "./addresses";
import { createCookieStatuses, onDomains } from "./cookies";
import type { BrowserCore } from "./core";
import type { LoginChecks } from "./login-checks";
import { refused, refusing } from "./outcomes";
import type { ProfileFields } from "./profiles";

function originOf(text: string): string {
  if (!URL.canParse(text)) throw new Error(`无效的网站地址：${text}`);
  // Path and query are dropped, so any page of a site stands for the whole site.
  const { origin, href } = new URL(text);
  if (!isWebAddress(href)) throw new Error("仅支持清理 http/https 网站的独立 Cookie");
  return origin;
}

export type Spaces = ReturnType<typeof createSpaces>;

/** What the user does with account spaces. */
export function createSpaces(core: BrowserCore, checks: LoginChecks) {
  const { sessions, profiles, tabs, platforms } = core;
  const statuses = createCookieStatuses(sessions, platforms, core.log);
  // Covers only the spaces that exist at this moment; `createProfile` registers later ones itself.
  for (const { id } of profiles.list()) statuses.watch(id);

  /** A refusal of the list is an answer; what goes wrong after it, a refused address, is thrown. */
  function withProfile(find: () => BrowserProfile, work: (profile: BrowserProfile) => void): ProfileResult {
    let profile: BrowserProfile;
    try {
      profile = find();
    } catch (error) {
      return refused(error);
    }
    try {
      work(profile);
    } finally {
      // Runs even when `work` throws, because the list may have changed by then: a newly added
      // space stays although its address was refused.
      core.changed();
    }
    return { ok: true, profile: { ...profile }, state: core.snapshotState() };
  }

  function enter(profile: BrowserProfile, url = "") {
    profiles.activate(profile);
    if (url) core.navigate(url);
    else core.showActiveSpace();
  }

  async function clearProfileSession(request: ClearRequest): Promise<Cleared> {
    const { id, name } = profiles.getProfile(request.profileId);
    const platform = trimmedText(request.platform)
      ? platforms[normalizePlatform(request.platform)]
      : undefined;
    // A named platform takes precedence: an origin given with it is not even parsed, so an invalid
    // one causes no error.
    const origin = !platform && trimmedText(request.origin) ? originOf(trimmedText(request.origin)) : "";
    const space = sessions.space(id);
    checks.forget(id);
    // One that was never used has nothing to clear, and needs no browser for it.
    if (existsSync(space.folder)) {
      if (platform) {
        for (const one of platform.origins) await space.clearSiteData(one);
        // Cookies are picked by domain, apart from the clearing by origin, and read only after
        // that clearing is done.
        await space.removeCookies(onDomains(await space.cookies(), platform.clearCookieDomains));
      } else await space.clearSiteData(origin || undefined);
      // Leaving `clearCache` out means yes; only an explicit false keeps the cache. `reload` below
      // works alike.
      if (request.clearCache !== false) await space.clearCache();
      await statuses.of(id);
    }
    // Forgotten a second time, since a check that ended during the waits above may have recorded
    // the login that has just been cleared.
    checks.forget(id);
    // Not waited for: the answer may be returned before the page has loaded again.
    if (request.reload !== false) void tabs.getActiveTab(id)?.page?.reload();
    return {
      ok: true,
      profileId: id,
      profileName: name,
      platform: platform?.id ?? "",
      origin,
      clearedAt: new Date().toISOString(),
      state: core.changed(),
    };
  }

  async function deleteProfile(given: unknown) {
    const id = trimmedText(given);
    // A missing id is refused with the same message as the default space, so it never falls back
    // to some other space.
    if (!id || id === DEFAULT_PROFILE_ID) {
      throw new Error("默认账号空间不可删除（如需清空登录态请使用「清除登录态」）");
    }
    const profile = profiles.list().find((one) => one.id === id);
    if (!profile) throw new Error(`找不到账号空间：${id}`);
    const closeTabs = () => tabs.tabsForProfile(id).forEach(tabs.remove);
    checks.forget(id);
    // A sheet showing a page of this space has to go as well, before the data beneath it is
    // removed.
    if (core.sheet.content()?.profileId === id) core.sheet.close();
    closeTabs();
    try {
      // The list entry goes last: if removing the data fails, the space is still listed and can be
      // deleted again, though its tabs are already closed.
      await sessions.space(id).remove();
      statuses.forget(id);
      // One may have been opened during the wait.
      closeTabs();
      profiles.remove(profile);
    } catch (error) {
      throw new Error(`账号空间的本地数据未能删除，账号空间已保留：${reasonOf(error)}`);
    } finally {
      // Needed after a failure too, because the tabs have been closed in either case.
      core.showActiveSpace();
      core.changed();
    }
    return { ok: true as const, deletedId: id, state: core.snapshotState() };
  }

  return {
    clearProfileSession: refusing(clearProfileSession),
    deleteProfile: refusing(deleteProfile),
    createProfile: ({
      switchTo = true,
      url,
      ...fields
    }: ProfileFields & { switchTo?: boolean; url?: string }) =>
      withProfile(
        () => profiles.add(fields),
        (profile) => {
          statuses.watch(profile.id);
          if (switchTo) enter(profile, url);
        },
      ),
    switchProfile: (query: unknown, { url = "" } = {}) =>
      withProfile(
        () => profiles.getProfile(query),
        (profile) => enter(profile, url),
      ),
    // Unlike the work given to `withProfile`, a failing rename is answered with a refusal, and
    // nothing is announced then.
    renameProfile(query: unknown, fields: ProfileFields): ProfileResult {
      try {
        const profile = profiles.getProfile(query);
        profiles.rename(profile, fields);
        return { ok: true, profile: { ...profile }, state: core.changed() };
      } catch (error) {
        return refused(error);
      }
    },
    async inspectProfilesWithCookies(): Promise<ProfileListing> {
      const listing = core.listProfiles();
      for (const profile of listing.profiles) {
        profile.cookieStatus = await statuses.of(profile.id);
        for (const id of PLATFORM_ORDER) {
          // A recent login check replaces the status that came with the cookie reading; without
          // one, that status stands.
          const recent = checks.recent(profile.id, id);
          if (recent) profile.cookieStatus[id].creatorLoginStatus = recent;
        }
      }
      return listing;
    },
  };
}
