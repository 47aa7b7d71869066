/*
 * Checks which proxy an address gets from settings given as text or variables, without reading
 * those of the computer that runs the tests. In each row a parser first turns its source into
 * settings; `proxyFor` then chooses by the address's protocol, the exceptions and the rule for
 * loopback hosts. An expected `undefined` means that no proxy is used.
 */
import { expect, test } from "vitest";
import { environmentProxy, macProxy, type ProxySettings, proxyFor, windowsProxy } from "./proxy";

/**
 * HTTP is off and HTTPS is on, so one text serves both the row with a proxy and the row without.
 */
const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : files.test
  }
  HTTPEnable : 0
  HTTPSEnable : 1
  HTTPSPort : 7890
  HTTPSProxy : 10.0.0.2
}`;
/**
 * `enabled` lands behind `0x`, and `Number("0x1")` reads it as 1. `<local>` covers names without a
 * dot, such as `nas`.
 */
const windows = (enabled: number, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    192.168.*;<local>
`;
const env = (values: Record<string, string>) => environmentProxy(values);

test.each<[string, ProxySettings | undefined, string, string | undefined]>([
  ["no environment", env({}), "https://a.test", undefined],
  ["the environment", env({ https_proxy: "http://u:p@p.test:1" }), "https://a.test", "http://u:p@p.test:1/"],
  ["only the other protocol's", env({ HTTP_PROXY: "p.test:1" }), "https://a.test", undefined],
  [
    "a proxy for all",
    env({ ALL_PROXY: "p.test:1", NO_PROXY: ".b.test,c.test:8" }),
    "http://a.test",
    "http://p.test:1/",
  ],
  [
    "an excepted host",
    env({ ALL_PROXY: "p.test:1", NO_PROXY: ".b.test,c.test:8" }),
    "http://x.b.test",
    undefined,
  ],
  [
    "another port",
    env({ ALL_PROXY: "p.test:1", NO_PROXY: ".b.test,c.test:8" }),
    "http://c.test",
    "http://p.test:1/",
  ],
  ["everything excepted", env({ ALL_PROXY: "p.test:1", NO_PROXY: "*" }), "http://a.test", undefined],
  ["a kind that is not spoken", env({ ALL_PROXY: "socks5://p.test:1" }), "http://a.test", undefined],
  ["this computer", env({ ALL_PROXY: "p.test:1" }), "http://main.kelvo.localhost:80", undefined],
  ["this computer", env({ ALL_PROXY: "p.test:1" }), "http://127.0.0.1:80", undefined],
  ["Windows", windowsProxy(windows(1, "p.test:1")), "https://a.test", "http://p.test:1/"],
  [
    "Windows, one for each",
    windowsProxy(windows(1, "http=p.test:1;https=q.test:2")),
    "https://a.test",
    "http://q.test:2/",
  ],
  ["Windows, switched off", windowsProxy(windows(0, "p.test:1")), "https://a.test", undefined],
  ["Windows, the own network", windowsProxy(windows(1, "p.test:1")), "http://192.168.0.9", undefined],
  ["Windows, the own network", windowsProxy(windows(1, "p.test:1")), "http://nas", undefined],
  ["macOS", macProxy(MAC), "https://a.test", "http://10.0.0.2:7890/"],
  ["macOS, switched off", macProxy(MAC), "http://a.test", undefined],
  ["macOS, an excepted host", macProxy(MAC), "https://nas.local", undefined],
])("the proxy by %s", (_, settings, address, proxy) => {
  expect(proxyFor(new URL(address), settings)?.href).toBe(proxy);
});
