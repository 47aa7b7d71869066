/*
 * Tries the gallery from end to end on real files: sharp draws the pictures, a new temporary
 * folder holds them, and only the network is a mock. Each test opens its own gallery, so none
 * depends on another. They follow a person from import through copying and deletion, then turn to
 * a damaged list, refused names and pictures, the adult mark, and finally which addresses lead to
 * a file.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { createPictures } from "../../host/pictures";
import { createMediaFolder } from "../gateway/media-folder";
import { createMaterials } from "../media/material";
import { createCharacterGallery } from ".";
import { createGalleryFiles } from "./files";

/**
 * Only the width varies, since it decides whether a separate thumbnail is made.
 */
const picture = (width: number, format: "png" | "gif" = "png") =>
  sharp({ create: { width, height: 300, channels: 3, background: "teal" } })
    .toFormat(format)
    .toBuffer();
/**
 * Labelled PNG whatever the bytes are, so a GIF or plain text can be sent under a wrong type.
 */
const data = (bytes: Buffer) => `data:image/png;base64,${bytes.toString("base64")}`;

async function open(fetch = vi.fn()) {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-gallery-"));
  const media = createMediaFolder(join(userData, "media"));
  // The user's folder doubles as the stock folder, and no stock picture lies in it.
  const files = createGalleryFiles({ userData, stockDir: userData, hosts: ["pictures.example"], fetch });
  const gallery = createCharacterGallery({
    userData,
    files,
    pictures: createPictures(),
    materials: createMaterials({ ...media, galleryFile: files.ensureCachedFile }),
    media,
  });
  // At 200 wide it is below the limit of 420, so each person added with it has one file for both
  // addresses.
  const small = data(await picture(200));
  const images = () => readdirSync(join(userData, "gallery-custom/images"));
  return {
    ...gallery,
    userData,
    small,
    images,
    add: (title: string) => gallery.importCustomPortrait({ src: small, title }),
  };
}

test("people are kept with their pictures, the newest first, also when several come at once", async () => {
  const { importCustomPortrait, readCustomPortraits, ensureCachedFile, add } = await open();
  const wide = data(await picture(900));
  const first = await importCustomPortrait({ src: wide, title: " 小美 ", section: "造型氛围" });
  expect(first).toMatchObject({ custom: true, 标题: "小美", 分区: "造型氛围" });
  const width = async (address: string) => (await sharp(await ensureCachedFile(address)).metadata()).width;
  // 900 is above the limit: the original keeps its width and the thumbnail is scaled to 360.
  expect([await width(first.原图), await width(first.缩略图)]).toEqual([900, 360]);

  // GIF is not among the formats kept as they are, so a .png is expected below.
  const moving = data(await picture(100, "gif"));
  const others = await Promise.all([
    add("甲"),
    add("乙"),
    importCustomPortrait({ src: moving, section: "别的" }),
  ]);
  // Without a title the name is built from the end of the id, and an unknown section falls back to
  // the first.
  expect(others[2]).toMatchObject({ 标题: `导入人物 ${others[2].id.slice(-4)}`, 分区: "正脸参考" });
  expect(others[2].原图).toMatch(/\.png$/);
  const people = readCustomPortraits();
  expect(people.at(-1)).toEqual(first);
  // The order among the three simultaneous imports is open, so they are compared as sets; only the
  // older person has a fixed place, the last.
  expect(new Set(people.slice(0, 3).map(({ id }) => id))).toEqual(new Set(others.map(({ id }) => id)));
  // Somebody in the gallery can be taken in once more.
  expect(await importCustomPortrait({ src: first.原图, title: "又是小美" })).toMatchObject({
    标题: "又是小美",
  });
});

test("who is deleted is gone with every picture, but not from where they were used", async () => {
  const { add, copyCustomPortrait, deleteCustomPortrait, readCustomPortraits, images, importCustomPortrait } =
    await open();
  const stays = await add("留下");
  // Wide enough for two files, so the deletion has both an original and a thumbnail to remove.
  const { id } = await importCustomPortrait({ src: data(await picture(900)), title: "走了" });
  const copy = await copyCustomPortrait({ id });
  expect(copy).toMatchObject({ title: "走了", mediaUrl: expect.stringMatching(/^kelvo-media:/) });
  await deleteCustomPortrait({ id });
  expect(readCustomPortraits()).toEqual([stays]);
  // Only the one file of the person who stays is left.
  expect(images()).toEqual([stays.原图.split("/").at(-1)]);
  // The copy lies in the media folder, out of reach of the deletion.
  expect(existsSync(copy.filePath)).toBe(true);
  await expect(copyCustomPortrait({ id })).rejects.toMatchObject({ code: "NOT_FOUND" });
});

test("a damaged list gives way to the one before it", async () => {
  const { add, userData, readCustomPortraits } = await open();
  const first = await add("甲");
  await add("乙");
  // Broken JSON in the main list. The kept previous one dates from before 乙 came, so only 甲 is
  // read.
  writeFileSync(join(userData, "gallery-custom/portraits.json"), "[{");
  expect(readCustomPortraits()).toEqual([first]);
  const third = await add("丙");
  // The next import builds on the list that could be read, so 乙 does not come back.
  expect(readCustomPortraits()).toEqual([third, first]);
});

test("neither what is no picture nor sexual words for a minor come in", async () => {
  const { importCustomPortrait, updateCustomPortrait, listCustomPortraits, add, small, images } =
    await open();
  // Either word alone is accepted: a child with a plain name, and an adult word without a minor.
  const child = await add("小女孩 朵朵");
  await add("内衣模特");
  // Taken before the refusals, so that the comparison below shows they left no file behind.
  const before = images();
  // Refused at different points: the name before the source is read, the bytes when they are
  // measured, and the empty source for having no content.
  for (const [request, code] of [
    [{ src: small, title: "性感萝莉" }, "CONTENT_REFUSED"],
    [{ src: data(Buffer.from("no picture")) }, "NOT_IMAGE"],
    [{ src: "" }, "EMPTY_DATA"],
  ] as const) {
    await expect(importCustomPortrait(request)).rejects.toMatchObject({ code });
  }
  // The update is synchronous and throws directly, hence no rejects.
  expect(() => updateCustomPortrait({ id: child.id, title: "性感小女孩" })).toThrow("未成年人");
  expect(images()).toEqual(before);
  expect(listCustomPortraits().map(({ 标题, adult }) => [标题, adult])).toEqual([
    ["内衣模特", true],
    ["小女孩 朵朵", undefined],
  ]);
});

test("nobody is blurred for a syllable of their name", async () => {
  const { add, listCustomPortraits } = await open();
  // None of these fits ADULT_NAME: 裸妆 shares only 裸 with 裸体.
  const names = ["兽医小王", "成人礼 汉服姑娘", "裸妆 模特小林", "酒吧驻唱 身材修长", "Beauty and the Beast"];
  for (const name of [...names, "Sexy Lin"]) await add(name);
  const marked = listCustomPortraits().filter(({ adult }) => adult);
  // The capital letter shows that case is ignored.
  expect(marked.map(({ 标题 }) => 标题)).toEqual(["Sexy Lin"]);
});

test("gallery addresses reach pictures alone", async () => {
  const body = await picture(50);
  // A new Response for each call, as a body can be read only once.
  const fetch = vi.fn(async (_: string, __: RequestInit) => new Response(new Uint8Array(body)));
  const { ensureCachedFile, add, userData } = await open(fetch);
  // Makes portraits.json exist, so the addresses naming it are refused for their form and not for
  // a missing file.
  await add("甲");
  for (const [address, message] of [
    [" ", "缺少图库参考图地址"],
    ["kelvo-gallery://custom/portraits.json", "非法的自定义图库路径"],
    ["kelvo-gallery://custom/images/..%2Fportraits.json", "非法的自定义图库路径"],
    ["kelvo-gallery://custom/images/gone.png", "自定义图库文件不存在"],
    ["kelvo-gallery://asset/a/b.webp", "图库资源拉取失败: a/b.webp"],
    ["kelvo-gallery://remote?url=ftp%3A%2F%2Fpictures.example%2Fa.png", "无效的远程图库地址"],
    ["https://other.example/a.png", "不允许访问该图库域名: other.example"],
  ]) {
    await expect(ensureCachedFile(address)).rejects.toThrow(message);
  }

  // The wrapped form of the direct address below; both parse to the same address and so to one
  // cached file.
  const remote = "kelvo-gallery://remote?url=https%3A%2F%2Fpictures.example%2Fa.png%3Fv%3D1";
  const files = await Promise.all([
    ensureCachedFile(remote),
    ensureCachedFile("https://pictures.example/a.png?v=1"),
  ]);
  // Asked again after the download has ended, so this one is answered from disk.
  files.push(await ensureCachedFile(remote));
  expect(new Set(files).size).toBe(1);
  expect(readFileSync(files[0])).toEqual(body);
  expect(fetch).toHaveBeenCalledTimes(1);
  expect(fetch.mock.calls[0][1]).toMatchObject({ redirect: "error" });
  // One entry also means that no .part file was left.
  expect(readdirSync(join(userData, "gallery-cache/_remote"))).toHaveLength(1);
});
