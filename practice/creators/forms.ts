/**
 * The upload pages as public reports of 2026 describe them: their words, their order and their pitfalls, but not their
 * looks. Each form is drawn by its script, in the page or in a shadow root.
 */

const MOODS = [
  /** The press of the publish button is asked about once more. */
  "asks-again",
  "wants-cover",
  /** What is chosen as the declaration is not taken. */
  "deaf-list",
  /** Its user presses the publish button while the declaration is being made. */
  "user-sends",
  /** The same while the files are being uploaded. */
  "user-hurries",
] as const;
/** What a form does only at times. */
export type Mood = (typeof MOODS)[number];
/**
 * Narrows a fault's name to `Mood`, by which the server decides which form to draw. The cast is
 * there because `includes` on the literal tuple would not take a plain string.
 */
export const isMood = (fault: string): fault is Mood => (MOODS as readonly string[]).includes(fault);

/**
 * Holds plain data only, since it goes through `JSON.stringify` into the page. An empty
 * `titleHint` or `draft` means that the form has no such field or button.
 */
interface Form {
  titleHint: string;
  titleLimit: number;
  textHint: string;
  /** The field that opens the list of declarations, its lines, and which of them tells of AI. */
  question: string;
  lines: string[];
  /**
   * Must be one of `lines`, character for character: `send` compares the chosen line with it by
   * `===`.
   */
  ai: string;
  publish: string;
  draft: string;
  successPath: string;
}

/**
 * The keys are the platform names of the host, and `drawForm` branches on the same names. Lines
 * may contain one another: on `shipinhao`, "不含AI生成内容" has the whole of "含AI生成内容" in it, so a
 * search by part of the text finds both.
 */
const FORMS: Record<string, Form> = {
  xiaohongshu: {
    titleHint: "填写标题会有更多赞哦",
    titleLimit: 20,
    textHint: "输入正文描述，真诚有价值的分享予人温暖",
    question: "添加内容类型声明",
    lines: ["虚构演绎，仅供娱乐", "笔记含AI合成内容", "非AI合成内容"],
    ai: "笔记含AI合成内容",
    publish: "发布",
    draft: "暂存离开",
    successPath: "/publish/success",
  },
  douyin: {
    titleHint: "填写作品标题，为作品获得更多流量",
    titleLimit: 30,
    textHint: "添加作品简介",
    question: "请选择自主声明",
    lines: ["内容取材网络", "内容由AI生成", "非AI生成内容"],
    ai: "内容由AI生成",
    publish: "发布",
    draft: "暂存离开",
    successPath: "/creator-micro/content/manage",
  },
  kuaishou: {
    titleHint: "",
    titleLimit: 0,
    textHint: "",
    question: "为作品添加补充说明",
    lines: ["内容为AI生成", "演绎情节，仅供娱乐", "非AI生成内容"],
    ai: "内容为AI生成",
    publish: "发布",
    draft: "",
    successPath: "/article/manage/video",
  },
  shipinhao: {
    titleHint: "填写短标题有机会获得更多流量",
    titleLimit: 0,
    textHint: "添加描述",
    question: "选择视频标注",
    lines: ["无需标注", "含AI生成内容", "不含AI生成内容"],
    ai: "含AI生成内容",
    publish: "发表",
    draft: "保存草稿",
    successPath: "/platform/post/list",
  },
};

/**
 * Goes inside the form's root, because styles of the page do not reach into a shadow root.
 * `!important` lets `hidden` win over the `display` rules below it. A layer slides in for 0.3
 * seconds, so its buttons are still moving when they first appear.
 */
const STYLE = `<style>
  [hidden] { display: none !important } p { margin: 0 }
  #form { display: grid; gap: 12px; justify-items: start; width: min(560px, 80vw) }
  input:not([type]), #content { box-sizing: border-box; width: 100%; padding: 8px; border: 1px solid #bbb; background: #fff; font: inherit }
  #content { min-height: 96px; white-space: pre-wrap }
  button, .button, .field { padding: 6px 18px; border: 1px solid #bbb; border-radius: 8px; background: #fff; font: inherit; cursor: pointer }
  .away { position: absolute; left: -9999px; top: 90px }
  .field { width: 260px } .field span { pointer-events: none }
  .layer { position: fixed; inset: 0; display: grid; place-items: center; background: #0006; z-index: 3 }
  .layer > div { animation: open .3s } @keyframes open { from { transform: translate(200px, 200px) scale(.2) } }
  .layer > div, .list, .topics { display: grid; gap: 8px; padding: 14px; background: #fff; border: 1px solid #bbb }
  .list { position: absolute; z-index: 2 } .topics { position: fixed; inset: 30% 0 0; z-index: 2 }
  .covers { display: flex; gap: 8px } .long { height: 1200px }
  .btn_disabled { opacity: .4; pointer-events: none }
</style>`;

/** In the page. Everything it is told travels in `told`. */
function drawForm(told: { id: string; form: Form; style: string; mood: string }) {
  // `formPage` writes this function into the page as source text, so nothing of the module's scope
  // exists when it runs. Whatever it needs has to come in through `told` and survive JSON.
  const { id, form, style, mood } = told;
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const place = document.querySelector("#place")!;
  const isChannels = id === "shipinhao";
  // `$` and `make` read this at each call. `open` replaces it with the shadow root on `shipinhao`,
  // and has to do so before anything is drawn.
  let root: HTMLElement | ShadowRoot = place as HTMLElement;
  // The `!` only quiets the type checker. The result is null where a form lacks the element, which
  // is why some callers still write `?.`.
  const $ = <Kind extends HTMLElement = HTMLElement>(selector: string) => root.querySelector<Kind>(selector)!;
  // Keeps the first element of the markup and drops the rest, so the markup needs a single outer
  // element.
  const make = (markup: string, parent: ParentNode & Node = root) => {
    const holder = document.createElement("div");
    holder.innerHTML = markup;
    return parent.appendChild(holder.firstElementChild as HTMLElement);
  };
  // Filled by `take` once the uploads are answered, and read by `send`. Each later choice of files
  // replaces the whole list.
  let files: object[] = [];
  let declared = "";

  // Two forms show whether they are ready: one by an attribute on its host element, one by a class
  // that also stops the pointer. On `douyin` and `kuaishou` this changes nothing. The fields must
  // have been drawn before.
  function setReady(ready: boolean) {
    $("xhs-publish-btn")?.setAttribute("submit-disabled", String(!ready));
    if (isChannels) $("#direct").classList.toggle("btn_disabled", !ready);
  }

  // Runs from the choice of files to a form that is ready: the address, the fields, staged
  // progress, the real upload, then the signs that it is done.
  async function take(input: HTMLInputElement) {
    // Copied before the input is emptied, because emptying it also empties its list of files. The
    // emptying lets the same file be chosen again and still raise a change.
    const chosen = [...input.files!];
    const isFilm = chosen[0].type.startsWith("video");
    input.value = "";
    if (id === "douyin") history.pushState({}, "", "/creator-micro/content/post/video");
    // The address changes 1.5 seconds before the fields appear, so the new address does not yet
    // mean that there is a form.
    if (id === "douyin") await wait(1500);
    // A second choice of files keeps the fields and what has been typed into them.
    if (!$("#form")) drawFields();
    const status = $("#status");
    // Whether progress is shown in words: never on `shipinhao`, and on `xiaohongshu` for a film
    // but not for pictures.
    const tells = !isChannels && (isFilm || id !== "xiaohongshu");
    setReady(false);
    // It stands there from the first moment, and so does a button that can be pressed.
    if (id === "kuaishou") {
      $("#again").hidden = false;
      await wait(3500);
    }
    // These figures are staged and take 1.2 seconds before the real upload begins. Where they are
    // shown, 73% stays until the server has answered for all files.
    for (const part of [0, 37, 73]) {
      if (tells) status.textContent = `${part}% 上传中`;
      await wait(400);
    }
    // Leaves before the files are sent, so on a first choice the post goes out with an empty list.
    if (mood === "user-hurries") return submit("direct");
    // The files travel side by side, but `Promise.all` keeps their order, so the post lists them
    // as they were chosen.
    const answers = await Promise.all(
      chosen.map((file) =>
        fetch(`/api/upload?name=${encodeURIComponent(file.name)}`, { method: "POST", body: file }),
      ),
    );
    files = await Promise.all(answers.map((answer) => answer.json()));
    status.textContent = "";
    if (tells) $("#again").hidden = false;
    setReady(true);
  }

  function declare(field: HTMLElement) {
    // No list or layer opens in this case, so `declared` stays as it was while the post goes out.
    if (mood === "user-sends") return submit("direct");
    // Sets the value that is sent and the words in the field together, so that the page shows what
    // was taken.
    const answer = (line: string) => {
      declared = line;
      field.querySelector("span")!.textContent = line;
    };
    if (id === "douyin") {
      const radios = form.lines
        .map((line) => `<label><input type="radio" name="own">${line}</label>`)
        .join("");
      const layer = make(
        `<div class="layer"><div><p>自主声明</p>${radios}<button>取消</button><button>确定</button></div></div>`,
      );
      const [cancel, settle] = layer.querySelectorAll("button");
      cancel.onclick = () => layer.remove();
      // Marking a radio button declares nothing until this button is pressed. Without a mark the
      // layer closes and the earlier answer stands.
      settle.onclick = () => {
        const line = [...layer.querySelectorAll("label")].find((one) => one.querySelector("input")!.checked);
        if (line) answer(line.textContent!);
        layer.remove();
      };
      return;
    }
    const list = make(`<div class="list">${form.lines.map((line) => `<div>${line}</div>`).join("")}</div>`);
    // The rectangle is measured from the window and the list is placed on the page, so the scroll
    // is added: a field ending at 300 with the page scrolled by 200 puts the list at 500.
    const { left, bottom } = field.getBoundingClientRect();
    Object.assign(list.style, { left: `${left + scrollX}px`, top: `${bottom + scrollY}px` });
    // With `deaf-list` the list closes just as usual, and only the unchanged words in the field
    // tell that nothing was taken.
    list.onclick = ({ target }) => {
      if (mood !== "deaf-list") answer((target as Element).textContent!);
      list.remove();
    };
  }

  // biome-ignore lint/performance/useDomNodeTextContent: only this has the line breaks
  const textOf = () => $("#content").innerText;

  // Gives the reason for not sending, or an empty string. A draft is let through before any other
  // check.
  function refusal(mode: string) {
    const title = $<HTMLInputElement>("#title")?.value ?? "";
    if (mode === "draft") return "";
    if (mood === "wants-cover") return "请设置封面";
    // Forms without an entry get no limit. Five topics pass on `douyin` and are refused on
    // `kuaishou`; "#a#b" counts as two, since a topic ends at the next sign.
    const limit = { kuaishou: 4, douyin: 5 }[id] ?? Infinity;
    if ((textOf().match(/#[^\s#]+/g) ?? []).length > limit) return `最多添加${limit}个话题`;
    // Spaces do not count towards the six characters but do count towards the sixteen: "ab cd e"
    // has five and is too short, "ab cd ef" has six and passes. An empty title is not checked.
    const isShort = title.replace(/\s/g, "").length < 6;
    if (isChannels && title && (isShort || title.length > 16)) return "短标题字数需在6到16个字之间";
    if (isChannels && /[^\p{L}\p{N}\s《》“”:+?%°]/u.test(title)) return "短标题包含不支持的符号";
    return "";
  }

  async function send(mode: string) {
    const title = $<HTMLInputElement>("#title")?.value ?? "";
    const post = { mode, title, text: textOf(), aiGenerated: declared === form.ai, files };
    const answer = await fetch("/api/post", { method: "POST", body: JSON.stringify(post) });
    const { notice } = await answer.json();
    // A published post leaves the page, and so does a draft on `shipinhao`. Other drafts stay and
    // show the server's notice.
    if (mode === "direct" || isChannels) location.href = form.successPath;
    else $("#notice").textContent = notice;
  }

  async function submit(mode: string) {
    // Counted before the checks, so a press that is refused or asked about again counts too. The
    // confirming button below goes straight to `send` and adds no press.
    await fetch("/api/press");
    const why = refusal(mode);
    if (why) {
      $("#notice").textContent = why;
      return;
    }
    if (mood !== "asks-again") return send(mode);
    const layer = make(
      '<div class="layer"><div><p>作品发布后，封面不能再修改</p><button>取消</button><button>确认发布</button></div></div>',
    );
    const [cancel, confirm] = layer.querySelectorAll("button");
    cancel.onclick = () => layer.remove();
    confirm.onclick = () => send(mode);
  }

  /** Opens at the first topic, and stays open until Escape. */
  function proposeTopics() {
    // Runs at each input, so the second test keeps a second list from opening. The list covers the
    // lower 70% of the window and takes the clicks meant for what lies under it.
    if (!/#\S/.test(textOf()) || $(".topics")) return;
    make('<div class="topics"><div>#热门话题 9.9亿次播放</div><div>#同城 1.2亿次播放</div></div>');
  }

  function drawFields() {
    // An empty hint makes the whole expression empty, so no field is drawn; `button` below leaves
    // out a button in the same way.
    const title = form.titleHint && `<input id="title" placeholder="${form.titleHint}">`;
    const covers =
      '<p>设置封面</p><div class="covers"><button>AI生成封面</button><button>智能推荐封面</button></div>';
    const standing = id === "douyin" ? "<p>如作品还在上传中，请勿关闭页面</p>" : "";
    const button = (name: string, words: string) => words && `<button id="${name}">${words}</button> `;
    const buttons =
      id === "xiaohongshu"
        ? '<xhs-publish-btn submit-disabled="true"></xhs-publish-btn>'
        : `<p>${button("draft", form.draft)}${button("direct", form.publish)}</p>`;
    make(`<div id="form"><p id="status"></p><p id="again" hidden>重新上传</p>${title}
      <div id="content" contenteditable="true" data-placeholder="${form.textHint}"></div>${covers}
      <div><label>作品声明</label><div class="field"><span>${form.question}</span></div></div>
      <div class="long"></div>${standing}${buttons}<p id="notice" role="status"></p></div>`);
    $("#content").oninput = proposeTopics;
    $(".field").onclick = () => declare($(".field"));
    // Takes the place to search, because the buttons of a closed shadow root cannot be found from
    // `root`. A missing button is passed over.
    const bind = (buttons: ParentNode) => {
      for (const mode of ["draft", "direct"]) {
        const one = buttons.querySelector<HTMLElement>(`#${mode}`);
        if (one) one.onclick = () => submit(mode);
      }
    };
    bind(root);
    const host = $("xhs-publish-btn");
    if (host) {
      // The host's `shadowRoot` is null for a closed root, so this reference is the one way to
      // reach and bind its buttons.
      const closed = host.attachShadow({ mode: "closed" });
      // Its middle lies between the two.
      closed.innerHTML = `<div style="display:flex;justify-content:space-between;width:560px">
        <button id="draft">${form.draft}</button><button id="direct"><span>${form.publish}</span></button></div>`;
      bind(closed);
    }
    if (isChannels) {
      // Lies over the whole window, so the form beneath takes no clicks until it is dismissed.
      const tip = make(
        '<div class="layer"><div><p>新功能：作品标注</p><button>我知道了</button></div></div>',
      );
      tip.querySelector("button")!.onclick = () => tip.remove();
    }
  }

  function open() {
    if (isChannels) {
      history.pushState({}, "", "/platform/post/create");
      // Takes away the first page, whose nodes would not show once the element has a shadow root.
      place.textContent = "";
      root = place.attachShadow({ mode: "open" });
    }
    // A menu's entry has the same name as the form's button.
    const menu = id === "xiaohongshu" ? '<nav><button onclick="location.reload()">发布</button></nav>' : "";
    const tabs = ["上传视频", "上传图文"].map((words) => `<span class="button">${words}</span>`).join(" ");
    root.append(document.createRange().createContextualFragment(style));
    make(
      `<div>${menu}<p>${tabs}</p><p class="away">${tabs}</p><input type="file" accept="video/*" hidden></div>`,
    );
    // Must be looked up before `drawFields` adds the title, which is an input as well.
    const input = $<HTMLInputElement>("input");
    // The copies outside the window have the same words but get no handler. A tab sets what the
    // input accepts, and opens no file chooser.
    for (const tab of root.querySelectorAll<HTMLElement>("p:not(.away) > .button")) {
      const isPictures = tab.textContent === "上传图文";
      tab.onclick = () =>
        Object.assign(input, { accept: isPictures ? "image/*" : "video/*", multiple: isPictures });
    }
    input.onchange = () => take(input);
  }

  addEventListener("keydown", ({ key }) => key === "Escape" && $(".topics")?.remove());
  // Exists only on the first page of `shipinhao`; the other forms open at once.
  const way = document.querySelector<HTMLElement>("#way");
  if (way) way.onclick = open;
  else if (!isChannels) open();
}

/** The page at an address. On 视频号 the form is reached by a button of the first page, and by nothing else. */
export function formPage(id: string, pathname: string, mood: Mood | ""): string {
  const told = { id, form: FORMS[id], style: STYLE, mood };
  const way = pathname === "/platform" ? '<button id="way">发表视频</button>' : "";
  const overview = id === "shipinhao" ? `<p>昨日数据 · 最近视频</p>${way}` : "";
  // The function's own source is called with its argument written as a literal. The script follows
  // `#place` because it looks for it as soon as it runs.
  return `<div id="place">${overview}</div><script>(${drawForm})(${JSON.stringify(told)})</script>`;
}

/**
 * The server answers at this same path, so the form's last step lands on a page that exists.
 */
export const successPathOf = (id: string) => FORMS[id].successPath;
