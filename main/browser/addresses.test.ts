/*
 * Pins down which address comes from typed text, from a site with search words, and which
 * addresses and cookies count as a platform's own. The cases are tables of input and outcome, run
 * against the real functions without a browser. The start pages are made up, so that a fallback to
 * them can be told from a real site.
 */
import { expect, test } from "vitest";
import { isPlatformLoginUrl, PLATFORM_CONFIG, platformTable } from "../../common/platforms";
import { buildPlatformSearchUrl, normalizeUrl } from "./addresses";
import { inspectCookieStatus } from "./cookies";

const PAGES = { browserHome: "https://home.example/", browserSearch: "https://find.example/?q=" };

// Control characters go first, so a line break inside a host joins its halves and a tab cannot
// hide a scheme. A pattern in place of an address means that the call must throw.
test.each([
  [" \u0007", "https://home.example/"],
  ["LOCALHOST:3000/test", "http://localhost:3000/test"],
  ["example.com:8443", "https://example.com:8443/"],
  ["exam\nple.com/a?b", "https://example.com/a?b"],
  ["HTTP://Example.com", "http://example.com/"],
  ["ABOUT:BLANK", "about:blank"],
  ["露营 example.com", "https://find.example/?q=%E9%9C%B2%E8%90%A5%20example.com"],
  ["about:config", /不允许导航到 about:config/],
  ["java\tscript:alert(1)", /已拦截协议 javascript:/],
  ["FILE:///etc/passwd", /已拦截协议 file:/],
])("%j leads to %s", (typed, address) => {
  if (typeof address === "string") expect(normalizeUrl(typed, PAGES)).toBe(address);
  else expect(() => normalizeUrl(typed, PAGES)).toThrow(address);
});

// "constructor" is a name that plain objects inherit: it must lead to the general search, or to
// nothing without words, and not to an inherited function.
test.each([
  ["Douyin", "a b/c", "https://www.douyin.com/search/a%20b%2Fc"],
  ["shipinhao", "a", "https://channels.weixin.qq.com/"],
  ["taobao", " ", "https://www.taobao.com/"],
  ["constructor", "a&b", "https://www.baidu.com/s?wd=a%26b"],
  ["constructor", "", ""],
])("site %s with %j", (site, query, address) => expect(buildPlatformSearchUrl(site, query)).toBe(address));

// What stands before an "@" is a user name, so that row's host is evil.example. URL parsing drops
// port 80 from an http address, which must still match the practice port.
test.each([
  ["https://sso.douyin.com/a", 0, true],
  ["http://creator.douyin.com/", 0, false],
  ["https://notdouyin.com/", 0, false],
  ["https://douyin.com@evil.example/", 0, false],
  [PLATFORM_CONFIG.douyin.commerceUrl, 0, false],
  ["http://creator.douyin.localhost:80/", 80, true],
  ["https://creator.douyin.com/", 80, false],
])("%s is Douyin's with the practice port %i: %s", (address, port, belongs) => {
  expect(isPlatformLoginUrl(address, platformTable(port).douyin)).toBe(belongs);
});

test("a sign-in is a filled cookie of the platform's own name on its own domain", () => {
  const status = inspectCookieStatus(
    [
      { name: "sessionid", value: "", domain: ".douyin.com" },
      { name: "sessionid", value: "secret", domain: ".example.com" },
      { name: "passToken", value: "secret", domain: ".KwaiXiaodian.com" },
    ],
    PLATFORM_CONFIG,
  );
  // Douyin's empty cookie is counted but signs nobody in, and the one of example.com is not
  // counted at all.
  expect(status).toMatchObject({
    douyin: { loggedIn: false, cookieCount: 1 },
    shipinhao: { loggedIn: false, cookieCount: 0 },
    kuaishou: { loggedIn: true, creatorLoggedIn: false, commerceLoggedIn: true, authCookies: ["passToken"] },
  });
  expect(JSON.stringify(status)).not.toContain("secret");
});
