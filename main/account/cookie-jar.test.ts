/*
 * Tests how cookies travel from a Set-Cookie line through the jar into its sealed file and back
 * into a Cookie header, and how the cached user is cut down for display. The jars run on real
 * temporary folders with a clock that the tests move by hand. A second jar on the same folder
 * plays the next start of the program, because a jar reads its file once and then trusts its
 * memory.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { sealedSecrets, temporaryFolder } from "./account-site.fixture";
import { createCookieJar, migrateSessionSecrets, SESSION_FILE } from "./cookie-jar";
import { publicUser } from "./public-user";
import { parseCookie } from "./set-cookie";

const NOW = Date.parse("2026-03-01T00:00:00Z");
const DAY = 86_400_000;
const past = "Wed, 09 Jun 2021 10:18:14 GMT";
const tomorrow = "Mon, 02 Mar 2026 00:00:00 GMT";

/**
 * Passing the dataDir of an earlier jar reopens its file with fresh memory. The clock starts at
 * NOW again, whatever the earlier jar's clock had reached.
 */
function openJar({ dataDir = temporaryFolder(), secrets = sealedSecrets() } = {}) {
  const clock = { now: NOW };
  const jar = createCookieJar({ dataDir, secrets, now: () => clock.now });
  const file = join(dataDir, SESSION_FILE);
  return {
    jar,
    clock,
    dataDir,
    stored: () => (existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : null),
    /** Whether the answer's cookies made the jar write its file. */
    absorb(...lines: string[]) {
      const before = existsSync(file) ? readFileSync(file, "utf8") : "";
      // One millisecond passes per answer, so a rewritten file differs at least in its updatedAt
      // and the text comparison can't miss a write.
      clock.now += 1;
      const headers = new Headers();
      for (const line of lines) headers.append("set-cookie", line);
      jar.absorbCookies(new Response("", { headers }));
      return (existsSync(file) ? readFileSync(file, "utf8") : "") !== before;
    },
  };
}

// Max-Age wins over Expires in either order, and an unreadable Max-Age leaves the decision to
// Expires. A cookie already over is reported by the expired flag, with expires null, which alone
// would mean a session cookie.
test.each([
  ["a=1", { value: "1", expires: null, expired: false }],
  ["a = b=c ; Path=/; HttpOnly", { value: "b=c", expires: null, expired: false }],
  ["a=", { value: "", expires: null, expired: false }],
  [`a=1; Max-Age=60; Expires=${past}`, { value: "1", expires: NOW + 60_000, expired: false }],
  [`a=1; Expires=${past}; max-age=60`, { value: "1", expires: NOW + 60_000, expired: false }],
  [`a=1; Expires=${tomorrow}; Max-Age=0`, { value: "1", expires: null, expired: true }],
  [`a=1; Max-Age=soon; Expires=${tomorrow}`, { value: "1", expires: NOW + DAY, expired: false }],
  ["a=1; Expires=Monday, 02-Mar-26 00:00:00 GMT", { value: "1", expires: NOW + DAY, expired: false }],
  ["a=1; Expires=0", { value: "1", expires: null, expired: false }],
  [`a=1; Expires=${past}`, { value: "1", expires: null, expired: true }],
])("reads %s", (line, cookie) => expect(parseCookie(line, NOW)).toEqual({ name: "a", ...cookie }));

// No equals sign, a blank name, a line break or no string at all gives undefined, which
// absorbCookies skips.
test.each(["", "a", "=1", " =1", "a=1\r\nb", null])("ignores the line %j", (line) =>
  expect(parseCookie(line, NOW)).toBeUndefined(),
);

test("the file is written only when the jar really changes", () => {
  const { jar, clock, absorb } = openJar();
  expect(absorb("sid=1; Max-Age=604800")).toBe(true);
  // 700000 seconds reach beyond the stored 604800, but nearly seven days are left and a new expiry
  // counts only in the last day.
  expect(absorb("sid=1; Max-Age=700000")).toBe(false);
  // The same value without an expiry doesn't turn the stored cookie into a session cookie.
  expect(absorb("sid=1")).toBe(false);
  // Half a day of the seven is left now, which is inside the renewal window of one day.
  clock.now += 6.5 * DAY;
  expect(absorb("sid=1; Max-Age=604800")).toBe(true);
  // Deleting a name that the jar doesn't hold is no change.
  expect(absorb("other=; Max-Age=0")).toBe(false);
  expect(absorb("plain=1", "last=1")).toBe(true);
  // A session cookie that gains an expiry is written at once, outside the window rule.
  expect(absorb("plain=1; Max-Age=60")).toBe(true);
  expect(absorb("sid=2; Max-Age=604800")).toBe(true);
  // The new value of sid keeps its first place, since a Map doesn't move a key that is set again.
  expect(jar.cookieHeader()).toBe("sid=2; plain=1; last=1");
  // The 60 seconds of plain are over, so building the header drops it from the jar.
  clock.now += 61_000;
  expect(jar.cookieHeader()).toBe("sid=2; last=1");
  expect(absorb("sid=2; Max-Age=0")).toBe(true);
  expect(jar.cookieHeader()).toBe("last=1");
});

test("cookies lie sealed on disk and open only on the machine that stored them", () => {
  const first = openJar();
  first.absorb("b=secret-b", "a=secret-a; Max-Age=60");
  expect(JSON.stringify(first.stored())).not.toContain("secret");

  const { dataDir } = first;
  expect(openJar({ dataDir }).jar.cookieHeader()).toBe("b=secret-b; a=secret-a");
  // A value that can't be opened comes back empty, and load drops such a cookie instead of sending
  // it without its value.
  expect(openJar({ dataDir, secrets: sealedSecrets("elsewhere") }).jar.cookieHeader()).toBe("");
  // A file that is no valid JSON yields an empty state, not an error.
  writeFileSync(join(dataDir, SESSION_FILE), "{");
  expect(openJar({ dataDir }).jar.readState()).toMatchObject({ user: null, credits: null });
});

test("plain cookies of an older file are read, and sealed once at start", () => {
  const { jar, dataDir, stored } = openJar();
  const older = {
    cookies: { sid: { value: "secret", expires: null }, odd: 1 },
    user: { phone: "x" },
    credits: 2,
  };
  // The jar loads at its first use, not when it is created, so a file written after openJar still
  // counts.
  writeFileSync(join(dataDir, SESSION_FILE), JSON.stringify(older));
  expect(jar.cookieHeader()).toBe("sid=secret");
  // The entry odd is no record and is passed over, which leaves one sealed value.
  expect(migrateSessionSecrets(dataDir, sealedSecrets())).toMatchObject({ migrated: true, changed: 1 });
  expect(stored().cookies.sid.value).toMatch(/^enc:v1:/);
  // Needs a new jar: the first one still has the plain value in memory and would pass without
  // reading the sealed file.
  expect(openJar({ dataDir }).jar.cookieHeader()).toBe("sid=secret");
  expect(migrateSessionSecrets(dataDir, sealedSecrets())).toMatchObject({ migrated: false });
});

/**
 * The length covers the whole data URL with its prefix, so the limit checked below is 716800
 * characters of text, not bytes of image.
 */
const picture = (type: string, length: number) => `data:image/${type};base64,`.padEnd(length, "A");

test.each([
  [
    { username: "13800000001", phone: "138 0000-0001" },
    { username: "13800000001", phone: "138****0001" },
  ],
  [
    { phone: "13800000001", role: "admin" },
    { username: "138****0001", phone: "138****0001", role: "admin" },
  ],
  [
    { username: "anna", phone: "12345" },
    { username: "anna", phone: "12345" },
  ],
  [{ avatar: picture("png", 716_800) }, { avatar: picture("png", 716_800) }],
  [{ avatar: picture("png", 716_801) }, {}],
  [{ avatar: picture("gif", 100) }, {}],
  [{ avatar: "https://example.com/a.png" }, {}],
])("shows the user %#", (user, shown) => {
  const expected = { username: "", phone: "", role: "user", needsPassword: false, avatar: "", ...shown };
  expect(publicUser(user)).toEqual(expected);
  // The jar stores the shown user and runs it through publicUser again on loading, so a second
  // pass must change nothing, masked phone included.
  expect(publicUser(expected)).toEqual(expected);
});
