/*
 * Joins the two bot services into one set of routes and one object for the rest of the program.
 * Both write to the same log, so the page of sent messages and the file route cover both channels.
 * A message goes in through `say`, from the web form or straight from code, and is passed on by
 * its channel.
 */
import { Refusal, type Routes } from "../http";
import { createBotLog, type Said } from "./log";
import { botsPage, sentPage } from "./page";
import { createQq } from "./qq";
import { createWeixin } from "./weixin";

const type = "text/html; charset=utf-8";
/**
 * A 303 makes the browser fetch the page anew with GET, so reloading it does not send the form
 * again.
 */
const back = { status: 303, headers: { location: "/bots" }, text: "" };

/** Stands in for the bot services of QQ and WeChat, and for the phone at their other end. */
export function createBots(tell: (line: string) => void) {
  const log = createBotLog();
  const qq = createQq(log);
  const weixin = createWeixin(log, tell);
  const say = (said: Said) => (said.channel === "qqbot" ? qq : weixin).say(said);

  const routes: Routes = {
    ...qq.routes,
    ...weixin.routes,
    "GET /bots": () => ({ type, text: botsPage(weixin.awaitsScan()) }),
    "GET /bots/sent": () => ({ type, text: sentPage(log.sent) }),
    "GET /bots/files/:id": ({ params }) => {
      // The log keeps only the latest 200 files, so an older address ends in this 404.
      const bytes = log.file(params.id);
      if (!bytes) throw new Refusal(404, "not_found", "文件已过期");
      return { bytes };
    },
    "POST /bots/scan": () => {
      weixin.scan();
      return back;
    },
    "POST /bots/say": ({ body }) => {
      say({
        channel: body.channel === "qqbot" ? "qqbot" : "weixin",
        from: String(body.from),
        text: String(body.text),
      });
      return back;
    },
  };
  // `sent` returns the log's own array, which goes on changing as messages arrive; copy it to keep
  // a fixed state.
  return { routes, say, scan: weixin.scan, sent: () => log.sent, drop: qq.drop, upgrade: qq.upgrade };
}

export type Bots = ReturnType<typeof createBots>;
