// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { openPage, press } from "../../../tests/support/page";
import { attachmentKindForFile } from "./kinds";
import { parseShortcutUrlText } from "./read-file";
import { normalizedChatAttachment } from "./record";

// Makes window.fetch fail by default. The test about an unreadable picture lays its own replies
// over this, one per call.
beforeEach(() => void vi.spyOn(window, "fetch").mockRejectedValue(new Error("没有网络")));

const toast = () => document.querySelector("#toastRegion")!.textContent;
const file = (name: string, content: BlobPart = "x", type = "") => new File([content], name, { type });
/**
 * Overrides the size of a one-byte file, so that the limits can be tried without filling memory.
 */
const sized = (name: string, size: number) => Object.defineProperty(file(name), "size", { value: size });

/**
 * Members replace whole entries, not parts of them: a test that passes doc must bring its own
 * extract. The blanks around 正文 are there to show that extracted text gets trimmed.
 */
const desktop = (members = {}) => ({
  media: {
    save: vi.fn(async ({ ext }: any) => ({ ok: true, data: { mediaUrl: `kelvo-media://media/a${ext}` } })),
  },
  pathForFile: ({ name }: File) => `/home/${name}`,
  doc: { extract: vi.fn(async (): Promise<any> => ({ ok: true, data: { text: " 正文 " } })) },
  ...members,
});

// The extension outranks the type: store.ts is text although its type says video, and a.csv is a
// document. The type decides for clip, which has no extension. A bare "png" without a dot is no
// extension either.
test.each([
  ["a.PNG", "", "image"],
  ["clip", "video/mp4", "video"],
  ["store.ts", "video/mp2t", "text"],
  ["a.csv", "application/vnd.ms-excel", "document"],
  ["a.webloc", "", "link"],
  ["a.exe", "application/octet-stream", undefined],
  ["IMG_1.HEIC", "image/heic", undefined],
  ["png", "", undefined],
])("%s of type %j is taken as %s", (name, type, kind) => {
  expect(attachmentKindForFile({ name, type })).toBe(kind);
});

// The cases cover a lower-case key with blanks around the equals sign, an escaped ampersand in a
// property list, an address that is not a web address and so gives nothing, and a bare address
// whose closing quote must stay out.
test.each([
  ["[InternetShortcut]\r\nIconIndex=0\r\n url = https://a.example/b?c=1 \r\n", "https://a.example/b?c=1"],
  [
    "<dict><key>URL</key><string>https://a.example/?a=1&amp;b=2</string></dict>",
    "https://a.example/?a=1&b=2",
  ],
  ["URL=file:///etc/passwd", ""],
  ["see 'http://a.example/x' there", "http://a.example/x"],
])("the address in a shortcut %#", (text, address) => {
  expect(parseShortcutUrlText(text)).toBe(address);
});

test("an attachment knows its kind and name from whatever is given", () => {
  const of = (source: object) => {
    const { kind, name, size, text } = normalizedChatAttachment(source)!;
    // Compares the length of the text, which keeps 120,000 characters out of a failure message.
    return [kind, name, size, text.length];
  };
  // A data address alone does not make an image: without a kind the source counts as text. Its
  // media type still supplies the extension for the name.
  expect(of({ title: "截图", src: "data:image/jpeg;base64,AA" })).toEqual(["text", "截图.jpeg", 0, 0]);
  // The kind is accepted in capitals, and the name is the decoded last part of the address, with
  // the blank before the dot kept.
  expect(of({ kind: "VIDEO", src: "kelvo-media://media/%E7%89%87%20.mp4" })).toEqual([
    "video",
    "片 .mp4",
    0,
    0,
  ]);
  expect(of({ url: "https://a.example" })).toEqual(["link", "附件", 0, 0]);
  // The size tells the full 150,000 characters, while the text itself is cut at 120,000.
  expect(of({ kind: "text", text: "字".repeat(150_000) })).toEqual(["text", "附件", 150_000, 120_000]);
  // The address ends in a broken escape that cannot be decoded; the name falls back to 附件 instead
  // of an error being thrown.
  expect(of({ src: "https://a.example/%E0%A4%A" })).toEqual(["text", "附件", 0, 0]);
});

test("a file that cannot be taken is told and leaves the others", async () => {
  const replica = await openPage({ desktop: desktop() });
  // A file name that is itself markup. It must appear letter by letter in the chip and must not
  // create an element, which the search for [onerror] checks.
  const hostile = `<img src=x onerror="alert(1)">.png`;
  // Three of the six are taken: the picture, the old text and the PDF. The program, the video of
  // 200 MB and the text made of blanks are refused. The bytes in 旧.txt are not valid UTF-8 and
  // must still come out as readable text.
  const added = await replica.addChatFiles([
    file(hostile),
    file("a.exe"),
    sized("片.mp4", 200 * 1024 ** 2),
    file("空.txt", " \n"),
    file("旧.txt", new Uint8Array([1, 2, 3].flatMap(() => [0xc4, 0xe3, 0xba, 0xc3]))),
    file("书.pdf"),
  ]);
  expect(added).toBe(3);
  // One toast covers the whole batch. Of the three reasons it quotes the one for a.exe, the first
  // file refused.
  expect(toast()).toBe(
    "已添加 3 个附件，3 个没有添加：暂不支持这种文件，请选择图片、视频、音频、文档、链接快捷方式或常见文本文件",
  );
  const held = replica.state.homeMentions;
  // A PDF ends up as kind text, since its extracted words are what is kept.
  expect(held.map(({ kind, src, text }) => [kind, src || text])).toEqual([
    ["image", "kelvo-media://media/a.png"],
    ["text", "你好你好你好"],
    ["text", "正文"],
  ]);
  const row = document.querySelector<HTMLElement>("#homeMentions")!;
  expect([row.hidden, row.children.length, row.querySelector("[onerror]")]).toEqual([false, 3, null]);
  expect(row.querySelector("strong")!.textContent).toBe(hostile);
});

// The sizes lie a little above each limit, such as 51 MB against 50. When the only file is
// refused, the toast gives the bare reason without counts.
test.each([
  [sized("片.mp4", 51 * 1024 ** 2), "媒体附件不能超过 50 MB"],
  [sized("a.txt", 2 * 1024 ** 2), "文本附件不能超过 1 MB"],
  [sized("a.pdf", 31 * 1024 ** 2), "文档附件不能超过 30 MB"],
  [file("a.url", "[InternetShortcut]"), "链接文件「a.url」里没有找到网址"],
  [sized("a.png", 0), "无法读取文件：a.png"],
  [file("IMG_1.HEIC"), "HEIC 照片打不开，请先另存为 JPG 再添加"],
])("the reason why a file was not taken %#", async (given, reason) => {
  const replica = await openPage({ desktop: desktop() });
  expect([await replica.addChatFiles([given]), toast()]).toEqual([0, reason]);
});

test("a document is found by its path, or by its name on the system's clipboard", async () => {
  // Answers with the path it was given, so the text of the attachment reveals which path was used.
  const extract = vi.fn(async (path: string): Promise<any> => {
    return path.endsWith("坏.pdf")
      ? { ok: false, error: { message: "文件损坏" } }
      : { ok: true, data: { text: path } };
  });
  const read = async () => ({ ok: true, data: { files: [{ name: "书.pdf", path: "/copied/书.pdf" }] } });
  // An empty path from pathForFile forces the search by name among the files on the clipboard.
  const replica = await openPage({
    desktop: desktop({ doc: { extract }, pathForFile: () => "", clipboard: { read } }),
  });
  await replica.addChatFiles([file("书.pdf")]);
  expect(replica.state.homeMentions[0].text).toBe("/copied/书.pdf");
  // This name is not on the clipboard either, so no path is left and the file is refused.
  await replica.addChatFiles([file("别的.pdf")]);
  expect(toast()).toBe("PDF / Office 文档需要在桌面版里导入（网页环境没有解析器）");
  // With a path again, the failure now comes from extract, whose message is quoted after the file
  // name.
  window.kelvoDesktop!.pathForFile = ({ name }) => `/x/${name}`;
  await replica.addChatFiles([file("坏.pdf")]);
  expect(toast()).toBe("《坏.pdf》读不出来：文件损坏");
});

test("of thirty files a composer takes as many as a message may carry", async () => {
  const replica = await openPage({ desktop: desktop() });
  const thirty = Array.from({ length: 30 }, (_, at) => file(`${at}.png`));
  // Of thirty files 14 fit, and the other 16 are counted as refused in the toast.
  expect(await replica.addChatFiles(thirty, "chat")).toBe(14);
  expect(toast()).toBe("已添加 14 个附件，16 个没有添加：最多添加 14 个附件");
  // The limit holds for cited nodes as well as for files.
  expect(replica.addChatMention({ id: "n", kind: "text", text: "字" }, "chat")).toBe(false);
});

test("a message waits for files that are still being read, and what was sent leaves the rest", async () => {
  // Holds the resolver of each save that is still open, so the test decides when a file arrives.
  const arrivals: ((value: any) => void)[] = [];
  const save = () => new Promise((resolve) => arrivals.push(resolve));
  const replica = await openPage({ desktop: desktop({ media: { save } }) });
  // Completes the oldest open save and takes it off the list.
  const arrive = (name: string) =>
    arrivals.shift()!({ ok: true, data: { mediaUrl: `kelvo-media://media/${name}` } });

  // Both are started without awaiting them, so that two files are being read at once.
  const [first, second] = [
    replica.addChatFiles([file("a.png")], "chat"),
    replica.addChatFiles([file("b.png")], "chat"),
  ];
  // Saving starts some time after the call; the placeholders are counted once both saves are open.
  await vi.waitFor(() => expect(arrivals).toHaveLength(2));
  expect(document.querySelectorAll("#chatMentions .is-reading")).toHaveLength(2);
  const ready = vi.fn();
  void replica.attachmentsRead().then(ready);
  arrive("a.png");
  await first;
  // One file has arrived and one has not, so the message must still wait.
  expect(ready).not.toHaveBeenCalled();
  arrive("b.png");
  await second;
  expect(ready).toHaveBeenCalled();

  // A copy, because the list in the state goes on changing while the message is on its way.
  const sent = [...replica.state.chatMentions];
  replica.addChatMention({ id: "late", kind: "text", text: "字" }, "chat");
  // Given a list, clearing removes just those attachments; the one added afterwards stays.
  replica.clearChatMentions(sent);
  expect(replica.state.chatMentions.map(({ id }) => id)).toEqual(["late"]);

  // The canvas shows another project before the file is there.
  const third = replica.addChatFiles([file("c.png")], "chat");
  // The two earlier resolvers have been taken off, so one entry means that c.png is being saved.
  await vi.waitFor(() => expect(arrivals).toHaveLength(1));
  // Without a list, clearing also gives up files still being read: c.png arrives later, is not
  // added and counts as 0.
  replica.clearChatMentions();
  arrive("c.png");
  expect([await third, replica.state.chatMentions]).toEqual([0, []]);
});

test("a replacement takes the place and the id of the old one", async () => {
  const replica = await openPage({ desktop: desktop() });
  await replica.addChatFiles([file("a.txt"), file("b.txt"), file("c.txt")], "home");
  // The middle one of three, so that a replacement put at either end would be noticed.
  const [, { id }] = replica.state.homeMentions;
  press(`[data-replace-mention='${id}']`);
  const picker = document.querySelector<HTMLInputElement>("#attachmentReplaceInput")!;
  // An input's files cannot be filled with a plain array, so the property is redefined on this
  // element.
  Object.defineProperty(picker, "files", { value: [file("新.txt")] });
  picker.dispatchEvent(new Event("change"));
  // The change event does not wait for the file to be read; the toast marks the end.
  await vi.waitFor(() => expect(toast()).toBe("已替换附件：新.txt"));
  expect(replica.state.homeMentions.map(({ title }) => title)).toEqual(["a.txt", "新.txt", "c.txt"]);
  // Because the id survives, the remove button can still be found by it below.
  expect(replica.state.homeMentions[1].id).toBe(id);
  press(`[data-remove-mention='${id}']`);
  expect(document.querySelectorAll("#homeMentions .mention-chip")).toHaveLength(2);
});

test("a canvas node is cited once, and only with something to show", async () => {
  const replica = await openPage();
  const node = { id: "n1", title: "雨夜", kind: "image", src: "kelvo-media://media/a.png" };
  expect([replica.addChatMention(node, "chat"), toast()]).toEqual([true, "已添加图片：雨夜"]);
  // The same id a second time is refused, and the toast names the title.
  expect([replica.addChatMention(node, "chat"), toast()]).toEqual([false, "已经添加过「雨夜」"]);
  // A new id makes sure that the refusal comes from the empty address and not from repetition.
  expect(replica.addChatMention({ ...node, id: "n2", kind: "panorama", src: "" }, "chat")).toBe(false);
  expect(toast()).toBe("图片还没有可用的文件数据");
  // Both share the title 文案 but differ in id and text, so a common title alone does not count as a
  // repetition.
  const texts = ["早餐", "晚餐"].map((text, at) => ({ id: `t${at}`, title: "文案", kind: "text", text }));
  expect(texts.map((text) => replica.addChatMention(text, "chat"))).toEqual([true, true]);
});

/**
 * Answers whether the page took over the paste. False means that the browser goes on to insert the
 * text itself.
 */
function paste(data: Record<string, string>, files: File[] = []) {
  // Must be cancelable, or defaultPrevented would stay false whatever the page did.
  const event = new Event("paste", { bubbles: true, cancelable: true });
  const clipboardData = { files, items: [], getData: (type: string) => data[type] ?? "" };
  Object.assign(event, { clipboardData });
  document.querySelector("#homePrompt")!.dispatchEvent(event);
  return event.defaultPrevented;
}

test("a paste becomes text or attachments, whichever was copied", async () => {
  // A table node whose text matches what the canvas last copied; pasting that text should bring
  // back the node itself.
  const nodes = [{ id: "t", title: "分镜", kind: "table", text: "| 1 |\n| 2 |" }];
  const clipboardSnapshot = () => ({ text: "| 1 |\n| 2 |\n", stale: true, nodes });
  const replica = await openPage({ desktop: desktop(), canvas: { clipboardSnapshot } });
  const names = () => replica.state.homeMentions.map(({ name }) => name);
  expect(paste({ "text/plain": "一句话" })).toBe(false);
  // An office program adds a picture of the cells that were copied.
  expect(paste({ "text/plain": "1\t2", "text/html": "<table></table>" }, [file("image.png")])).toBe(false);
  // A picture with markup but no plain text is taken as a file, unlike the copied cells above.
  expect(paste({ "text/html": "<img>" }, [file("image.png")])).toBe(true);
  await vi.waitFor(() => expect(names()).toEqual(["image.png"]));
  // Windows line breaks differ from those in the snapshot, yet the text must still be recognised
  // as the same.
  expect(paste({ "text/plain": "| 1 |\r\n| 2 |\r\n" })).toBe(true);
  expect(names()).toEqual(["image.png", "分镜.md"]);
  // The repeated node is refused, but the paste stays taken over, so its text does not land in the
  // prompt. The missing line break at the end makes no difference.
  expect([paste({ "text/plain": "| 1 |\n| 2 |" }), toast()]).toEqual([true, "已经添加过「分镜」"]);
});

test("a picture that cannot be read stops the message with its name", async () => {
  const replica = await openPage();
  // Applies to one call; afterwards fetch fails again until another reply is queued.
  const reply = vi.spyOn(window, "fetch").mockResolvedValueOnce(new Response("", { status: 404 }));
  const picture = { id: "n", title: "雨夜", kind: "image", src: "kelvo-media://media/a.png" };
  replica.addChatMention(picture, "chat");
  // A picture on the web is passed on with its address. Fetching it would need a second reply, and
  // none is queued.
  replica.addChatMention({ ...picture, id: "w", name: "w", src: "https://a.example/a.png" }, "chat");
  const held = replica.state.chatMentions;
  await expect(replica.prepareChatAttachments(held)).rejects.toThrow("无法读取图片「雨夜」：HTTP 404");
  reply.mockResolvedValueOnce(new Response(new Blob(["GIF"], { type: "image/gif" })));
  const [own, web] = await replica.prepareChatAttachments(held);
  // The type comes from the reply, not from the .png in the address. The three bytes "GIF" become
  // the four characters R0lG.
  expect([own.src, own.mime, web]).toEqual(["data:image/gif;base64,R0lG", "image/gif", held[1]]);
  // Preparing works on copies: the held attachment keeps its short address, so a failed message
  // can be tried again.
  expect(held[0].src).toBe(picture.src);
});

test("a subject that is sent brings its pictures, and tells how many it has", async () => {
  const replica = await openPage();
  const members = ["正面", "红裙"].map((name) => ({ id: name, name, src: `https://a.example/${name}.png` }));
  // The attachment carries only the id and title; its pictures are looked up in the canvas node
  // with the same id.
  const nodes = [{ id: "s", type: "subject", title: "小雅", members }];
  window.canvasDemo = { getState: () => ({ nodes }) } as any;
  // One attachment goes in and three come out: the subject first, then its two pictures in the
  // order of the members.
  const [subject, ...pictures] = await replica.prepareChatAttachments([
    normalizedChatAttachment({ id: "s", kind: "subject", title: "小雅" })!,
  ]);
  expect([subject.id, subject.title]).toEqual(["s", "小雅（2 张）"]);
  // Each picture is titled with subject and member name. toMatchObject compares the named fields
  // and ignores the rest.
  expect(pictures).toMatchObject([
    { kind: "image", title: "小雅 · 正面", subjectId: "s" },
    { kind: "image", title: "小雅 · 红裙" },
  ]);
});
