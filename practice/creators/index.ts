/*
 * Serves the practice sites by host name and keeps in memory what was posted, for the caller to
 * read. A request passes from `serve` to `answer`, which deals with sign-in first, then the calls
 * that the forms' scripts make, then the pages. Each platform has at most one fault at a time, and
 * it decides which form is drawn and how an upload or a post ends. Posts, faults and the count of
 * presses are shared by all the sites of one `createCreators` call.
 */
import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { json } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { newId } from "../ids";
import { formPage, isMood, type Mood, successPathOf } from "./forms";
import { frame, overview, type PlainFault, SIGN_IN, SITES, uploadForm } from "./pages";

export type CreatorFault = PlainFault | Mood;

export interface Post {
  platform: string;
  /** The value of the sign-in cookie that it came with. */
  account: string;
  mode: "draft" | "direct";
  title: string;
  content: string;
  tags: string[];
  aiGenerated: boolean;
  files: { name: string; bytes: number; sha256: string }[];
}

/**
 * Milliseconds added once the body has been read, so that an upload takes time even with a tiny
 * file.
 */
const UPLOAD_TAKES = 500;
const TAG = /#([^\s#]+)/g;

export type Creators = ReturnType<typeof createCreators>;

/** Four small sites at `creator.<platform>.localhost` that stand in for the platforms' creator centres. */
export function createCreators() {
  const posts: Post[] = [];
  const faults = new Map<string, CreatorFault>();
  let presses = 0;

  async function upload(request: IncomingMessage, name: string) {
    const hash = createHash("sha256");
    let bytes = 0;
    // Hashed as it arrives, so a large film is never held in memory whole.
    for await (const chunk of request) {
      hash.update(chunk);
      bytes += chunk.length;
    }
    await sleep(UPLOAD_TAKES);
    return { name, bytes, sha256: hash.digest("hex") };
  }

  async function post(request: IncomingMessage, platform: string, account: string) {
    // `text` is set apart because the stored post has `content` and `tags` in its place.
    const { text, ...sent } = (await json(request)) as Pick<
      Post,
      "mode" | "title" | "aiGenerated" | "files"
    > & {
      text: string;
    };
    const fault = faults.get(platform);
    if (fault === "refuse") return { notice: "发布失败：练习站点拒绝了这条作品" };
    // "好物 #护肤 #精华" gives the tags "护肤" and "精华", and the content "好物".
    const tags = [...text.matchAll(TAG)].map(([, tag]) => tag);
    posts.push({ ...sent, platform, account, tags, content: text.replace(TAG, "").trim() });
    // The worst case: the post is out, and nobody is told.
    if (fault === "silent") return { notice: "" };
    // Where a site has no `successPath`, JSON drops the undefined `next`, and the plain form shows
    // the notice instead.
    const { successPath, publish } = SITES[platform];
    return sent.mode === "draft"
      ? { notice: "草稿保存成功" }
      : { notice: `${publish}成功`, next: successPath };
  }

  async function answer(platform: string, request: IncomingMessage, response: ServerResponse) {
    const site = SITES[platform];
    const { pathname, search, searchParams } = new URL(request.url ?? "/", "http://site");
    const account = new RegExp(`(?:^|; )${site.cookie}=([^;]+)`).exec(request.headers.cookie ?? "")?.[1];
    const fault = faults.get(platform);
    /** The plain form is for the faults; without one the form is as on the site itself. */
    const mood = !fault || isMood(fault) ? (fault ?? "") : undefined;
    const page = (body: string) =>
      response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(frame(site, body));
    const goTo = (location: string, headers = {}) => response.writeHead(303, { location, ...headers }).end();
    const reply = (body: object, status = 200) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));

    if (pathname === "/login") {
      if (request.method !== "POST") return page(SIGN_IN);
      const next = searchParams.get("next") ?? "";
      const cookie = `${site.cookie}=${newId("account")}; Path=/; Max-Age=2592000; HttpOnly`;
      // Goes back only to a path on this site: a word character must follow the first slash, so
      // "//host" falls back to "/".
      return goTo(/^\/\w[\w/?=-]*$/.test(next) ? next : "/", { "set-cookie": cookie });
    }
    // Everything below needs the cookie. The address asked for travels along, so that signing in
    // leads back to it.
    if (!account) return goTo(`/login?next=${encodeURIComponent(pathname + search)}`);
    if (pathname === "/api/upload") {
      // The body is read and hashed even when the answer is to be a 500.
      return reply(
        await upload(request, searchParams.get("name") ?? ""),
        fault === "upload-fails" ? 500 : 200,
      );
    }
    if (pathname === "/api/press") return reply({ presses: (presses += 1) });
    if (pathname === "/api/post") return reply(await post(request, platform, account));
    if (pathname === "/commerce") return page(overview("带货后台"));
    if (pathname === successPathOf(platform)) return page(overview("作品管理"));
    // Compared with `undefined` because an empty mood is a real value: it stands for no fault and
    // still gets the detailed form.
    if (mood !== undefined) return page(formPage(platform, pathname, mood));
    if (pathname === "/platform") return page(overview("作品管理", "发表视频"));
    return page(uploadForm(site, fault as PlainFault));
  }

  return {
    /** False for a request to another host. */
    serve(request: IncomingMessage, response: ServerResponse): boolean {
      // The port is required: "creator.douyin.localhost:3000" gives `douyin`, and a host without a
      // colon is left to others.
      const platform = /^creator\.(\w+)\.localhost:/.exec(request.headers.host ?? "")?.[1];
      // `hasOwn` keeps out names that every object inherits, such as "constructor".
      if (!platform || !Object.hasOwn(SITES, platform)) return false;
      // Not awaited: `serve` says at once that the request is taken, and a later failure closes
      // the connection.
      answer(platform, request, response).catch(() => response.destroy());
      return true;
    },
    // The live array, which goes on growing. `clear` drops the faults and leaves the posts and
    // presses.
    posts: () => posts,
    presses: () => presses,
    fault({ platform, fault }: { platform: string; fault?: CreatorFault }) {
      if (fault) faults.set(platform, fault);
      else faults.delete(platform);
    },
    clear: () => faults.clear(),
  };
}
