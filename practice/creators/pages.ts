/**
 * The frame of the practice creator sites, which look like no real site and say that they are practice, and the plain
 * form that serves the faults.
 */

export type PlainFault =
  | "silent"
  | "refuse"
  | "no-ai-box"
  | "upload-fails"
  /** The upload is followed by a check that only a person can pass. */
  | "captcha"
  /** The AI box lies in a list that opens first. */
  | "folded-ai-box"
  /** The title field says nothing of itself. */
  | "bare-title";

/**
 * What the server and the plain form need to know of a platform. The optional marks change how
 * `uploadForm` builds the page and how a post is answered.
 */
export interface Site {
  name: string;
  /**
   * Set at sign-in and looked for in each request. Two sites share a name without mixing, because
   * the cookie is set without a domain and so stays with its own host.
   */
  cookie: string;
  publish: string;
  /** Its form lies in a shadow root. */
  shadow?: boolean;
  /** Its body is an editor and not a text area. */
  editor?: boolean;
  /** It tells of a published post by going there, and not by a notice. */
  successPath?: string;
}

/**
 * The keys are the middle part of the host name and must match those of `FORMS`, from which the
 * server also takes each platform's success path.
 */
export const SITES: Record<string, Site> = {
  xiaohongshu: { name: "小红书", cookie: "galaxy_creator_session_id", publish: "发布", editor: true },
  douyin: {
    name: "抖音",
    cookie: "sessionid",
    publish: "发布",
    editor: true,
    successPath: "/creator-micro/content/manage",
  },
  kuaishou: { name: "快手", cookie: "passToken", publish: "发布" },
  shipinhao: { name: "视频号", cookie: "sessionid", publish: "发表", shadow: true },
};

/**
 * Used twice: in the head of each page and, for a form in a shadow root, once more inside it.
 */
const STYLE = `<style>
  body { margin: 0; font: 15px/1.6 system-ui, sans-serif; background: #f6f6f8; color: #222 }
  header { padding: 10px 24px; background: #fbeed6; color: #92590a }
  main, form { display: grid; gap: 12px; justify-items: start; max-width: 620px } main { padding: 20px 24px }
  h1, p { margin: 0 } [hidden] { display: none !important }
  button, .pick { padding: 6px 18px; border: 1px solid #bbb; border-radius: 8px; background: #fff; font: inherit }
  #fields { display: grid; gap: 12px; width: min(560px, 80vw) }
  #title, #content { box-sizing: border-box; width: 100%; padding: 8px; border: 1px solid #bbb; background: #fff; font: inherit }
  #content { min-height: 96px; white-space: pre-wrap }
</style>`;

/**
 * Puts `body` in as markup and not as text, so callers pass finished HTML.
 */
export const frame = ({ name }: Site, body: string) =>
  `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${name}创作者中心（练习）</title>${STYLE}
<header>练习站点：不是真正的${name}，这里的内容不会公开</header><main><h1>${name}创作者中心（练习）</h1>${body}</main>`;

/**
 * The form has no action, so it posts to the address it was opened at, and the `next` in the query
 * is still there when the server sets the cookie.
 */
export const SIGN_IN = `<form method="post"><p>练习账号不需要手机号。</p><button id="signIn">立即登录</button></form>`;

/**
 * Without `way` the last part is empty and no button is drawn.
 */
export const overview = (text: string, way = "") =>
  `<p>${text}</p><p>昨日数据：0 次播放 · 最近视频见 <a href="/">上传页</a></p>${
    way && `<button onclick="location.href = '/platform/post/create'">${way}</button>`
  }`;

/**
 * Runs in the browser and needs `root` to be declared before it. Files are uploaded side by side;
 * if one answer is not ok, the list is emptied and the fields are hidden again. A text area has a
 * `value`, while an editor has none and gives its `innerText`. Each press is reported before the
 * post is sent, and the answer's `next` decides between leaving the page and showing the notice.
 */
const FORM_SCRIPT = `
  const $ = (id) => root.getElementById(id);
  let files = [];
  for (const [id, accept] of [["videoTab", "video/*"], ["imageTab", "image/*"]]) {
    $(id).onclick = () => Object.assign($("file"), { accept, multiple: id === "imageTab" });
  }
  $("file").onchange = async () => {
    const chosen = [...$("file").files];
    $("file").value = "";
    $("progress").textContent = "上传中…";
    const answers = await Promise.all(chosen.map((file) =>
      fetch("/api/upload?name=" + encodeURIComponent(file.name), { method: "POST", body: file })));
    const arrived = answers.every((answer) => answer.ok);
    files = arrived ? await Promise.all(answers.map((answer) => answer.json())) : [];
    $("progress").textContent = arrived ? "上传成功" : "上传失败，请重试";
    $("fields").hidden = !arrived;
    if (arrived && $("captcha")) $("captcha").textContent = "请完成安全验证";
  };
  if ($("declare")) $("declare").onclick = () => ($("declarations").hidden = false);
  for (const mode of ["draft", "direct"]) $(mode).onclick = async () => {
    await fetch("/api/press");
    const text = $("content").value ?? $("content").innerText;
    const post = { mode, title: $("title").value, text, aiGenerated: $("ai")?.checked ?? false, files };
    const { notice, next } = await (await fetch("/api/post", { method: "POST", body: JSON.stringify(post) })).json();
    if (next) location.href = next;
    else $("notice").textContent = notice;
  };`;

export function uploadForm({ publish, shadow, editor }: Site, fault?: PlainFault): string {
  // Both kinds have the same id, so the script finds either; it tells them apart by whether there
  // is a `value`.
  const content = editor
    ? '<div id="content" contenteditable="true" data-placeholder="添加正文"></div>'
    : '<textarea id="content" placeholder="添加作品描述"></textarea>';
  const aiBox = '<label><input type="checkbox" id="ai">内容由AI生成</label>';
  // In the folded case the box is in the page from the start but hidden until the button is
  // pressed. With `no-ai-box` it is left out altogether, and the script then sends `false`.
  const declaration =
    fault === "folded-ai-box"
      ? `<button type="button" id="declare">添加声明</button><div id="declarations" hidden>${aiBox}</div>`
      : aiBox;
  // Without the hint the field can still be found by its id, but shows no words.
  const titleHint = fault === "bare-title" ? "" : "填写作品标题";
  // `onsubmit` keeps the Enter key in the title from reloading the page, which would lose the
  // uploaded files. The fields stay hidden until an upload has succeeded.
  const form = `<form onsubmit="return false">
    <p><button type="button" id="videoTab">上传视频</button> <button type="button" id="imageTab">上传图文</button></p>
    <label class="pick">选择文件<input type="file" id="file" accept="video/*" hidden></label><p id="progress"></p>
    <div id="fields" hidden><input id="title" type="text" placeholder="${titleHint}">${content}
      <label><input type="checkbox" id="original">原创声明</label>
      ${fault === "no-ai-box" ? "" : declaration}
      <p><button type="button" id="draft">保存草稿</button> <button type="button" id="direct">${publish}</button></p>
    </div>${fault === "captcha" ? '<p id="captcha"></p>' : ""}<p id="notice" role="status"></p></form>`;
  // The browser turns the template into an open shadow root while it reads the page, so no script
  // has to attach it. The styles go in with the form because those of the page stop at its edge.
  const placed = shadow
    ? `<div id="app"><template shadowrootmode="open">${STYLE}${form}</template></div>`
    : form;
  // This is source text and not an element: it is evaluated in the browser. Both a document and a
  // shadow root have `getElementById`, so one script serves both.
  const root = shadow ? 'document.getElementById("app").shadowRoot' : "document";
  // The script comes after the markup, since it binds its handlers at once and the elements must
  // be there.
  return `${placed}<script>const root = ${root};${FORM_SCRIPT}</script>`;
}
