/*
 * Builds two HTML pages as strings around one shared shell: a page of forms for speaking to the
 * bots, and a list of what the bots sent. Nothing is kept here; the caller passes in the scan
 * state and the sent messages on each call.
 */
import { PRACTICE_USER, type Sent } from "./log";
import { QQ_SECRET } from "./qq";

/**
 * Turns markup signs into numeric references, so "<" becomes "&#60;". Single quotes stay as they
 * are, so an escaped value belongs in a double-quoted attribute.
 */
const escaped = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

const framed = (
  head: string,
  body: string,
) => `<!doctype html><html lang="zh-CN"><meta charset="utf-8">${head}
<style>:root{color-scheme:light dark}body{font:15px/1.6 system-ui,sans-serif;max-width:640px;margin:24px auto;padding:0 12px}
form{display:flex;gap:8px;margin:12px 0}input,select,button{font:inherit;padding:4px 10px}[name=text]{flex:1}
iframe{width:100%;height:60vh;border:1px solid #8884}p{white-space:pre-wrap}img{max-width:240px}</style>${body}`;

export const botsPage = (awaitsScan: boolean) =>
  framed(
    "<title>练习 · 消息通道</title>",
    `<h1>练习用的手机</h1>
<p>这是练习页面，不是真的微信或 QQ，消息不会离开这台电脑。QQ 的 AppID 填任意数字，密钥填 ${QQ_SECRET}。</p>
${awaitsScan ? `<form method="post" action="/bots/scan"><button>确认微信扫码登录</button></form>` : ""}
<form method="post" action="/bots/say"><select name="channel" aria-label="通道"><option value="weixin">微信<option value="qqbot">QQ</select>
<input name="from" value="${PRACTICE_USER}" size="12" required aria-label="发送者">
<input name="text" placeholder="画一只猫" required autofocus aria-label="消息"><button>发送</button></form>
<iframe src="/bots/sent" title="Bot 发出的消息"></iframe>`,
  );

function contentOf({ text = "", file }: Sent) {
  if (!file) return escaped(text);
  if (file.kind === "image") return `<img src="${file.address}" alt="图片">`;
  const name = escaped(file.name || "视频.mp4");
  return `<a href="${file.address}" download="${name}">${name}</a>`;
}

/**
 * Reloads itself every three seconds. The last entry comes first; map has made a new array, so
 * reversing leaves the caller's untouched. An empty list joins to "", which brings up the fallback
 * paragraph.
 */
export const sentPage = (sent: Sent[]) =>
  framed(
    `<meta http-equiv="refresh" content="3">`,
    sent
      .map((one) => `<p><small>${one.channel} → ${escaped(one.to)}</small><br>${contentOf(one)}</p>`)
      .reverse()
      .join("") || "<p>Bot 还没有发出消息。</p>",
  );
