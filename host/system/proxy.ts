import { type Run, run as runProgram } from "./run";

export interface ProxySettings {
  http?: string;
  https?: string;
  /** Hosts that are reached without it. */
  except: string[];
}

const LOOPBACK = /^(?:(?:.+\.)?localhost|127\.[\d.]+|\[::1\])$/i;
const KEEP = 30_000;
const listOf = (text = "") => text.split(/[\s,;]+/).filter(Boolean);

export function environmentProxy(env: NodeJS.ProcessEnv): ProxySettings | undefined {
  const named = (name: string) => env[name] || env[name.toUpperCase()];
  const any = named("all_proxy");
  const [http, https] = [named("http_proxy") || any, named("https_proxy") || any];
  return http || https ? { http, https, except: listOf(named("no_proxy")) } : undefined;
}

/** What `reg query` prints of the Internet Settings. */
export function windowsProxy(text: string): ProxySettings | undefined {
  const value = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+?)\\s*$`, "im").exec(text)?.[1];
  const server = value("ProxyServer");
  if (!server || Number(value("ProxyEnable")) !== 1) return undefined;
  // One for all, or "http=host:80;https=host:81".
  const of = (kind: string) =>
    server.includes("=") ? new RegExp(`(?:^|;)${kind}=([^;]+)`, "i").exec(server)?.[1] : server;
  return { http: of("http"), https: of("https"), except: listOf(value("ProxyOverride")) };
}

/** What `scutil --proxy` prints. */
export function macProxy(text: string): ProxySettings | undefined {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.+?)\\s*$`, "m").exec(text)?.[1];
  const of = (kind: string) =>
    value(`${kind}Enable`) === "1" ? `${value(`${kind}Proxy`)}:${value(`${kind}Port`)}` : undefined;
  const [http, https] = [of("HTTP"), of("HTTPS")];
  const except = /ExceptionsList : <array> \{([^}]*)\}/.exec(text)?.[1] ?? "";
  return http || https
    ? { http, https, except: [...except.matchAll(/^\s*\d+ : (.+?)\s*$/gm)].map(([, host]) => host) }
    : undefined;
}

/** "*", "example.com" with all below it, "10.*", and the system's word for names without a dot. */
function isExcepted({ hostname, port }: URL, pattern: string): boolean {
  if (pattern === "<local>") return !hostname.includes(".");
  const [, name, only] = /^\*?\.?(.*?)(?::(\d+))?$/.exec(pattern)!;
  if (only && only !== port) return false;
  const written = name.replace(/[\\^$+?.()|[\]{}]/g, "\\$&").replaceAll("*", ".*");
  return new RegExp(`^(?:.*\\.)?${written}$`, "i").test(hostname) || pattern === "*";
}

/** The proxy for an address by these settings; one of a kind that cannot be spoken to here counts as none. */
export function proxyFor(url: URL, settings: ProxySettings | undefined): URL | undefined {
  const named = url.protocol === "https:" ? settings?.https : settings?.http;
  if (!named || LOOPBACK.test(url.hostname)) return undefined;
  if (settings!.except.some((pattern) => isExcepted(url, pattern))) return undefined;
  const address = named.includes("://") ? named : `http://${named}`;
  return /^https?:/i.test(address) && URL.canParse(address) ? new URL(address) : undefined;
}

const INTERNET_SETTINGS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";

async function readSystem(run: Run): Promise<ProxySettings | undefined> {
  const told = async (program: string, ...args: string[]) =>
    (await run(program, args, { limit: 5000 })).stdout.toString();
  if (process.platform === "win32") return windowsProxy(await told("reg.exe", "query", INTERNET_SETTINGS));
  if (process.platform === "darwin") return macProxy(await told("/usr/sbin/scutil", "--proxy"));
  return undefined;
}

let known: { settings: Promise<ProxySettings | undefined>; at: number } | undefined;

/** The proxy that this computer is set to use for an address: the environment's, else the system's. */
export async function systemProxy(url: URL): Promise<URL | undefined> {
  const own = environmentProxy(process.env);
  if (own) return proxyFor(url, own);
  if (!known || Date.now() - known.at > KEEP) known = { settings: readSystem(runProgram), at: Date.now() };
  return proxyFor(url, await known.settings);
}
