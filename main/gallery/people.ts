/*
 * Keeps the user's people as a JSON list with a folder of pictures beside it. Each operation reads
 * the list from disk, so there is no copy in memory to fall out of step. An import writes the
 * pictures before the entry and a deletion drops the entry before the pictures, so a break in
 * between leaves stray files rather than an entry without its picture.
 */
import { randomBytes } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import {
  type ListedPortrait,
  PORTRAIT_NAME_LENGTH,
  PORTRAIT_SECTIONS,
  type Portrait,
} from "../../common/records/gallery";
import { isRecord, trimmedText } from "../../common/values";
import type { Pictures } from "../../host";
import { previousName, readJson, writeJsonKeepingPrevious } from "../base/json-files";
import { contentRoute } from "../chat/text-rules";
import type { MediaFolder } from "../gateway/types";
import { MediaError } from "../media/errors";
import type { Materials } from "../media/material";
import { CUSTOM_FOLDER } from "./files";

export interface PeopleOptions {
  userData: string;
  pictures: Pictures;
  materials: Pick<Materials, "withMaterial">;
  media: Pick<MediaFolder, "saveMedia">;
  ensureCachedFile(address: string): Promise<string>;
}

/** Kept as they are; what else can be read becomes a PNG. */
const KEPT: Record<string, string> = { jpeg: ".jpg", png: ".png", webp: ".webp" };
/**
 * Up to this width a picture serves as its own thumbnail.
 */
const WIDE = 420;
const THUMBNAIL = { width: 360, format: "jpeg", quality: 84 } as const;

/** A name is no description: only what says it outright blurs somebody's picture. */
const ADULT_NAME = /性感|内衣|情趣|诱惑|裸体|色情|nude|naked|sexy|nsfw/i;

/**
 * The form that ensureCachedFile leads back to the images folder, so names must fit its pattern of
 * word characters and hyphens with one ending.
 */
const addressOf = (name: string) => `kelvo-gallery://custom/images/${name}`;
const isPortrait = (one: unknown): one is Portrait => isRecord(one) && !!one.id && !!one.原图;

/** The people whom the user keeps: one list, and their pictures beside it. */
export function createPeople({ userData, pictures, materials, media, ensureCachedFile }: PeopleOptions) {
  const file = join(userData, CUSTOM_FOLDER, "portraits.json");
  const folder = join(userData, CUSTOM_FOLDER, "images");

  function readCustomPortraits(): Portrait[] {
    // The previous list is used only if the current one is no array. An empty current list is
    // valid and wins.
    const stored = [file, previousName(file)].map(readJson).find(Array.isArray) ?? [];
    return stored.filter(isPortrait);
  }
  const save = (people: Portrait[]) => writeJsonKeepingPrevious(file, people);

  function find(id: unknown): Portrait {
    // Compared as texts, so an id stored as a number is found too.
    const found = readCustomPortraits().find((one) => String(one.id) === String(id));
    if (!found) throw new MediaError("这个人物已经不在人物库里了", "NOT_FOUND");
    return found;
  }

  function nameFrom(title: unknown): string {
    // Cut by code points, so no surrogate pair is split, and trimmed again because the cut may end
    // on a space. The check below judges the name as it would be stored.
    const name = [...trimmedText(title).normalize()].slice(0, PORTRAIT_NAME_LENGTH).join("").trim();
    if (contentRoute(name) === "refused") {
      throw new MediaError("人物库不能收入涉及未成年人的色情内容", "CONTENT_REFUSED");
    }
    return name;
  }
  // Anything but a known section becomes the first one.
  const sectionFrom = (given: unknown) =>
    PORTRAIT_SECTIONS.find((section) => section === given) ?? PORTRAIT_SECTIONS[0];

  /** Writes the picture and its small form; answers their names. */
  async function store(source: string, id: string) {
    const size = await pictures.measure(source);
    if (!size) throw new MediaError("这张图片读不了，请换成 JPG、PNG 或 WebP", "NOT_IMAGE");
    await mkdir(folder, { recursive: true });
    const original = `${id}${KEPT[size.format] ?? ".png"}`;
    const target = join(folder, original);
    // Like the wx flag below, COPYFILE_EXCL makes the write fail when the name is taken, instead
    // of replacing another person's picture.
    if (KEPT[size.format]) await copyFile(source, target, constants.COPYFILE_EXCL);
    else await writeFile(target, await pictures.convert(source, { format: "png" }), { flag: "wx" });
    // Both addresses then name the same file.
    if (size.width <= WIDE) return { original, small: original };
    const small = `${id}-small.jpg`;
    await writeFile(join(folder, small), await pictures.convert(target, THUMBNAIL), { flag: "wx" });
    return { original, small };
  }

  // With force a file that is already gone is no error.
  const remove = (files: string[]) => Promise.all(files.map((one) => rm(one, { force: true })));

  async function importCustomPortrait(request: {
    src: string;
    title?: string;
    section?: string;
  }): Promise<Portrait> {
    // Comes first, so that a refused name costs no reading or writing.
    const name = nameFrom(request.title);
    // The time in base 36 and eight random hex digits. The file names start with it, which is how
    // a failed import finds its files again.
    const id = `person-${Date.now().toString(36)}-${randomBytes(4).toString("hex")}`;
    try {
      const stored = await materials.withMaterial(trimmedText(request.src), (source) => store(source, id));
      if (!stored) throw new MediaError("图片内容为空", "EMPTY_DATA");
      const person: Portrait = {
        id,
        custom: true,
        标题: name || `导入人物 ${id.slice(-4)}`,
        分区: sectionFrom(request.section),
        原图: addressOf(stored.original),
        缩略图: addressOf(stored.small),
      };
      // Read and written in one go: two imports at once both stay.
      save([person, ...readCustomPortraits()]);
      return person;
    } catch (error) {
      // How far the import got is unknown here, so every ending that store can give is tried:
      // .jpg, .png, .webp and -small.jpg.
      await remove([...Object.values(KEPT), "-small.jpg"].map((end) => join(folder, id + end)));
      throw error;
    }
  }

  function updateCustomPortrait({ id, title, section }: { id: string; title?: string; section?: string }) {
    const person = find(id);
    // Id and pictures stay. An empty title keeps the old name, and a refused one throws before
    // anything is saved.
    const changed: Portrait = {
      ...person,
      标题: nameFrom(title) || person.标题,
      分区: section ? sectionFrom(section) : person.分区,
    };
    save(readCustomPortraits().map((one) => (one.id === person.id ? changed : one)));
    return changed;
  }

  async function deleteCustomPortrait({ id }: { id: string }) {
    const people = readCustomPortraits();
    // All entries with this id go. If there is none, the id is still answered without an error,
    // unlike in updating and copying.
    const gone = people.filter((one) => String(one.id) === String(id));
    if (gone.length > 0) save(people.filter((one) => !gone.includes(one)));
    const pictures = gone.flatMap(({ 原图, 缩略图 }) => [原图, 缩略图]);
    // The Set is for small pictures, whose two addresses are one. A picture that cannot be found
    // is passed over, so the others are still removed.
    const files = await Promise.allSettled([...new Set(pictures)].map(ensureCachedFile));
    await remove(files.flatMap((one) => (one.status === "fulfilled" ? [one.value] : [])));
    return { id };
  }

  async function copyCustomPortrait({ id }: { id: string }) {
    const person = find(id);
    const source = await ensureCachedFile(person.原图);
    // The bytes are saved anew, so the copy outlives the person in the gallery.
    const saved = await media.saveMedia(await readFile(source), "person", extname(source));
    return { ...saved, title: person.标题 };
  }

  // The mark needs both the word list and contentRoute to agree. It is worked out at each listing
  // and not stored, so a new name changes it at once.
  const listCustomPortraits = (): ListedPortrait[] =>
    readCustomPortraits().map((person) =>
      ADULT_NAME.test(person.标题) && contentRoute(person.标题) === "adult"
        ? { ...person, adult: true }
        : person,
    );

  return {
    readCustomPortraits,
    listCustomPortraits,
    importCustomPortrait,
    updateCustomPortrait,
    deleteCustomPortrait,
    copyCustomPortrait,
  };
}
