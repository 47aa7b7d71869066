/*
 * Runs a small HTTP server on the local machine that plays an unfamiliar web site for a browser
 * under test. Each request is noted in `visits` and then answered by a chain of path comparisons.
 * The pages report what happens in them by fetching `/tell`, whose query pairs end up in `told`. A
 * caller reads both arrays from the returned object while the server runs, and calls `close` when
 * done.
 */
import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import sharp from "sharp";

/**
 * Absolute placement takes each control out of the flow, so the size of one cannot shift those
 * below it.
 */
const at = (top: number, markup: string) =>
  `<div style="position:absolute;left:0;top:${top}px">${markup}</div>`;
/**
 * `border-box` counts border and padding into the 200 by 40 pixels, and `block` lets a link take
 * that size like a button does.
 */
const BIG = 'style="display:block;box-sizing:border-box;width:200px;height:40px"';

/** Its controls lie 50 pixels apart, from the upper left corner down. */
const DESK = `<title>书桌</title><body style="margin:0;height:6000px;background:linear-gradient(#fff,#36c)">
  ${at(0, `<input type="search" ${BIG} oninput="event.isComposing || tell('input', value)" onkeydown="event.key == 'Enter' && tell('enter', value)">`)}
  ${at(50, `<button ${BIG} onclick="tell('click', 'red'); document.body.style.background = 'red'">变红</button>`)}
  ${at(100, `<a ${BIG} href="/second" target="_blank">第二个页面</a>`)}
  ${at(150, `<a ${BIG} href="weird://open">打开应用</a>`)}
  ${at(200, `<button ${BIG} onclick="tell('confirm', confirm('真的吗'))">问一问</button>`)}
  ${at(250, `<input type="file" ${BIG} onchange="tell('file', files[0].name)">`)}
  ${at(300, `<a ${BIG} href="/picture" download>下载</a>`)}
  ${at(350, `<img src="/moved" alt="<b>海边</b>"><img src="/picture?small" width="0" height="0" srcset="/dot">`)}
  ${at(520, `<button ${BIG} onclick="navigator.clipboard.writeText('https://v.example.com/abc')">复制链接</button>`)}
  ${at(520, `<button style="position:absolute;left:210px;width:200px;height:40px" onclick="document.createElement('canvas').toBlob((png) => navigator.clipboard.write([new ClipboardItem({ [png.type]: png })]))">复制图片</button>`)}
  ${at(570, `<textarea ${BIG} oninput="tell('writes', value)"></textarea>`)}
  <script>
    const tell = (what, value) => fetch("/tell?" + new URLSearchParams({ [what]: value }));
    addEventListener("scrollend", () => tell("scroll", scrollY));
  </script>`;

/** A button that was pressed says so. */
const SHOP = `<title>小店</title><body onpointerenter="fetch('/tell?hovers=')">${[
  "立即支付",
  "发布",
  "排序",
  "确认呼叫",
]
  .map((name) => `<button onclick="fetch('/tell?pressed=${name}')">${name}</button>`)
  .join(" ")}<p>约 23 元</p>`;

/** Its form is sent to itself by a click anywhere near the corner. */
const ORDER = `<title>下单</title><body style="margin:0">
  <form method="post" action="/order"><button ${BIG}>提交订单</button></form>`;

/** Much text, and a corner that changes its colour at every click. */
const LONG = `<body style="margin:0"><div style="position:fixed;width:200px;height:200px;background:#000"
  onmousedown="style.background = (window.on = !window.on) ? '#fff' : '#000'"></div>
  ${"<h2>雨后的城市</h2><p>路灯把积水照成一条河，行人收起伞，车灯从桥上一盏一盏地过去。".repeat(2000)}`;

/**
 * Vertical centres of the desk's controls: the `top` given to `at` plus half of the 40 pixels, so
 * 570 + 20 = 590 for `text`. A changed `top` must be changed here too. The second button at 520
 * shares the height of `copy` but starts 210 pixels from the left.
 */
export const DESK_PLACES = {
  field: 20,
  red: 70,
  popup: 120,
  app: 170,
  ask: 220,
  file: 270,
  download: 320,
  copy: 540,
  text: 590,
};

export type WebSite = Awaited<ReturnType<typeof startWebSite>>;

/** A stranger's site, which notes what its page tells it. */
export async function startWebSite() {
  const square = (size: number) =>
    sharp({ create: { width: size, height: size, channels: 3, background: "#3a7" } })
      .png()
      .toBuffer();
  // Drawn once before the server listens, so a download can be compared byte for byte with the
  // returned `picture`.
  const [picture, dot] = await Promise.all([square(160), square(8)]);
  const told: string[] = [];
  const visits: { path: string; headers: IncomingHttpHeaders }[] = [];
  // Two answers are left open on purpose of their length: `/declared` announces 60 MiB and sends a
  // single byte, `/endless` sends 51 MiB and does not end.
  const server = createServer(({ url = "", method, headers }, response) => {
    // A request's `url` holds just path and query, so a base is needed to parse it; its host is
    // not used.
    const { pathname: path, searchParams } = new URL(url, "http://site");
    const html = (body: string, more = {}) =>
      response
        .writeHead(200, { "content-type": "text/html; charset=utf-8", ...more })
        .end(`<!doctype html>${body}`);
    visits.push({ path, headers });
    // `/picture` needs both the cookie that the desk page sets and a referer from this site;
    // without them it falls through to the last branch, an HTML page. `origin` is assigned further
    // down, before a caller can know the port.
    const isOwnVisitor = headers.cookie?.includes("visitor=1") && headers.referer?.startsWith(origin);
    if (path === "/tell") {
      // `/tell?click=red` becomes "click red"; an empty value leaves the space at the end, as in
      // "hovers ".
      for (const [what, value] of searchParams) told.push(`${what} ${value}`);
      response.end();
    } else if (path === "/order" || path === "/paid") {
      // The method tells a sent form, "POST /order", from a page that was merely opened, "GET
      // /order".
      told.push(`${method} ${path}`);
      // A 303 makes the browser go on with GET, so `told` gets "POST /order" and then "GET /paid".
      if (searchParams.has("leadOn")) response.writeHead(303, { location: "/paid" }).end();
      else html(ORDER);
    } else if (path === "/") html(DESK, { "set-cookie": "visitor=1; Path=/" });
    else if (path === "/moved") response.writeHead(302, { location: "/picture" }).end();
    else if (path === "/away") response.writeHead(302, { location: searchParams.get("to")! }).end();
    else if (path === "/closed") response.writeHead(401, { "www-authenticate": "Basic" }).end();
    else if (path === "/picture" && isOwnVisitor) response.end(picture);
    else if (path === "/shop") html(SHOP);
    else if (path === "/long") html(LONG);
    else if (path === "/dot") response.end(dot);
    else if (path === "/declared") response.writeHead(200, { "content-length": 60 * 1024 ** 2 }).write("x");
    else if (path === "/endless") response.write(Buffer.alloc(51 * 1024 ** 2));
    else html(`<title>${path}</title>请先登录`);
  });
  // Port 0 lets the system choose a free one, so several sites can run side by side.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    origin,
    told,
    visits,
    picture,
    close() {
      server.close();
      // `close` alone waits for open connections, and the unfinished answers would hold theirs.
      server.closeAllConnections();
    },
  };
}
