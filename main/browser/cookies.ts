/*
 * Derives a sign-in status per platform from a space's cookies and keeps the latest one in memory
 * and in a JSON file. A running space is asked for its cookies; otherwise the remembered status
 * serves, then the file. `watch` has to be called for a space if its cookies are to be noted when
 * it ends.
 */
import { rmSync } from "node:fs";
import { byPlatform, domainMatches, type PlatformTable } from "../../common/platforms";
import type { CookieStatus } from "../../common/records/browser";
import { at } from "../../common/values";
import type { Cookie, Sessions } from "../../host";
import { readJson, writeFileAtomic } from "../base/json-files";
import { SIGN_IN_COOKIES } from "./publish/signs";

type Crumb = Pick<Cookie, "name" | "value" | "domain">;

export const onDomains = <One extends Crumb>(cookies: One[], domains: readonly string[]) =>
  cookies.filter((cookie) => domains.some((domain) => domainMatches(cookie.domain, domain)));

/** What a space's cookies say of its sign-ins. A hint only: the platform may have ended them. */
export const inspectCookieStatus = (cookies: Crumb[], platforms: PlatformTable): CookieStatus =>
  byPlatform((id) => {
    const { cookieDomains, commerceCookieDomains: commerce } = platforms[id];
    const own = onDomains(cookies, [...cookieDomains, ...(commerce ?? [])]);
    // An empty value is no sign-in, though the cookie still counts in `own`: one sign-in cookie
    // with value "" gives `cookieCount` 1 and `loggedIn` false.
    const signs = own.filter(({ name, value }) => value !== "" && SIGN_IN_COOKIES[id].includes(name));
    return {
      loggedIn: signs.length > 0,
      cookieCount: own.length,
      authCookies: [...new Set(signs.map(({ name }) => name))],
      ...(commerce && {
        creatorLoggedIn: onDomains(signs, cookieDomains).length > 0,
        commerceLoggedIn: onDomains(signs, commerce).length > 0,
      }),
    };
  });

/** Each space's last status lies beside its folder, so that no browser is started only to be asked. */
export function createCookieStatuses(
  sessions: Sessions,
  platforms: PlatformTable,
  log: (line: string) => void,
) {
  const known = new Map<string, CookieStatus>();
  // The text last written for each space, which spares writing an equal file again.
  const written = new Map<string, string>();
  const fileOf = (id: string) => `${sessions.space(id).folder}.status.json`;

  function note(id: string, cookies: Cookie[]) {
    known.set(id, inspectCookieStatus(cookies, platforms));
    // Session cookies count in memory but not in the file, as they do not outlast the session. A
    // sign-in resting on one alone reads true now and false from the file.
    const lasting = cookies.filter((cookie) => !cookie.session);
    const text = JSON.stringify(inspectCookieStatus(lasting, platforms));
    if (written.get(id) === text) return;
    try {
      writeFileAtomic(fileOf(id), text, 0o600);
      // Set only after the write succeeds, so a failed one is tried again at the next note.
      written.set(id, text);
    } catch {
      log(`[browser] 账号空间 ${id} 的登录状态未能写入`);
    }
  }

  function stored(id: string): CookieStatus {
    const status = readJson(fileOf(id));
    // One platform without a boolean `loggedIn` discards the whole file, and every platform then
    // reads as signed out.
    const whole = Object.keys(platforms).every((one) => typeof at(status, one, "loggedIn") === "boolean");
    return whole ? (status as CookieStatus) : inspectCookieStatus([], platforms);
  }

  return {
    watch: (id: string) => sessions.space(id).onEnding((cookies) => note(id, cookies)),
    async of(id: string): Promise<CookieStatus> {
      const space = sessions.space(id);
      // A failed read falls back to the last status, while an empty list is a real result and is
      // noted.
      const cookies = space.running ? await space.cookies().catch(() => undefined) : undefined;
      if (cookies) note(id, cookies);
      if (!known.has(id)) known.set(id, stored(id));
      // A copy, so that callers cannot alter the remembered status.
      return structuredClone(known.get(id)!);
    },
    forget(id: string) {
      known.delete(id);
      // Were this text kept, an equal status noted later would be skipped and the deleted file
      // would not return.
      written.delete(id);
      rmSync(fileOf(id), { force: true });
    },
  };
}
