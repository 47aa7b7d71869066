/*
 * Finds skills in a row of library folders and answers with their summaries, instructions and
 * files. Listing gathers folder names, drops hidden and invalid ones, and sends the rest through
 * read, which parses SKILL.md and keeps the record until the file's time or size changes. The file
 * calls skip that cache: they turn an id and a relative path into a place inside the skill, fall
 * back to a shared base skill for missing drama references, and return text in pieces. The records
 * map is the only state kept between calls.
 */
import { type Dirent, existsSync, readdirSync, readFileSync, realpathSync, statSync } from "node:fs";
import { extname, join, resolve, sep } from "node:path";
import type { SkillCard, SkillFile, SkillFileText, SkillSummary } from "../../common/channels/agent";
import { cutTo, trimmedText } from "../../common/values";
import { listOf, parseFrontMatter } from "./document";
import { dramaSection } from "./drama-sections";
import { isSkillId, skillFolder } from "./folder";
import { HIDDEN_SKILL_IDS } from "./hidden";

const MAX_SKILL_CHARS = 24_000;
const MAX_FILE_CHARS = 200_000;
const DEFAULT_CHUNK = 40_000;
const MAX_LIST_ENTRIES = 400;
/**
 * The skill's own folder is level 0, so files up to six folders down are listed and deeper ones
 * are left out without setting truncated.
 */
const MAX_DEPTH = 6;

const SKIPPED = new Set("node_modules .git __pycache__ .venv venv .cache dist build".split(" "));
const TEXT_FILES = new Set(
  `.md .markdown .txt .yaml .yml .json .json5 .js .mjs .cjs .ts .py .sh .ps1 .bat .cmd .html .htm .css .csv .tsv .xml
  .svg .ini .cfg .conf .toml .env .sql .glsl .frag .vert .lua .rb`.split(/\s+/),
);
const isTextFile = (name: string) => TEXT_FILES.has(extname(name).toLowerCase());

export interface SkillRecord extends SkillCard {
  content: string;
  truncated: boolean;
  totalChars: number;
  maxChars: number;
  dir: string;
}

/** The genre skills of the short dramas share the references of one base skill. */
export interface DramaSkills {
  baseSkillId: string;
  isGenreSkill(id: string): boolean;
  /** Other skills whose references are read by section; what they lack is the base skill's too. */
  sectionedSkillIds: readonly string[];
}

export interface SkillStoreOptions {
  /** In each one folder a skill, with its SKILL.md. The first wins; the last is the user's own. */
  skillsDirs: readonly string[];
  drama?: DramaSkills;
}

interface ReadOptions {
  offset?: number;
  limit?: number;
  section?: string;
}

/**
 * Each side declares the other's field as undefined, so a caller can read data or error without
 * testing ok first.
 */
type Reply<Data> =
  { ok: true; data: Data; error?: undefined } | { ok: false; error: string; data?: undefined };
export type SkillStore = ReturnType<typeof createSkillStore>;

const refuse = (error: string) => ({ ok: false, error }) as const;
const byName = (one: string, other: string) => one.localeCompare(other);

/** A skill's commands name its folder, which changes with each update. */
const withPlace = (text: string, dir: string) => text.replaceAll("{{SKILL_DIR}}", () => dir);

/**
 * Sorted here, so the result does not depend on the order the file system gives. A folder that is
 * missing or unreadable counts as empty, so a library need not exist yet.
 */
function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((one, other) => byName(one.name, other.name));
  } catch {
    return [];
  }
}

function sizeOf(file: string): number {
  try {
    return statSync(file).size;
  } catch {
    return 0;
  }
}

/** Whether a link leads out of the folder. */
export function leaves(folder: string, file: string): boolean {
  try {
    // Both sides are resolved, since the library itself may be reached through a link. The
    // separator matters: without it, a file in "poster-old" would pass as lying inside "poster".
    return !realpathSync(file).startsWith(realpathSync(folder) + sep);
  } catch {
    // A missing file ends up here too; read then fails at its own statSync and returns null.
    return false;
  }
}

/** A path inside a skill as its parts; the reason when it is none. */
function partsOf(path: string): string[] | string {
  if (!path) return "缺少文件路径";
  if (path.includes("\0")) return "路径非法";
  // Backslashes and drive letters are refused on every platform, so the same path gets the same
  // answer everywhere.
  if (/^(?:[/\\]|[a-z]:)/i.test(path)) return "只允许技能包内的相对路径";
  // "./references//a.md" becomes ["references", "a.md"]; empty parts and single dots vanish.
  const parts = path.split(/[/\\]+/).filter((part) => part && part !== ".");
  if (parts.length === 0) return "路径非法";
  // Two dots are refused wherever they stand, even in "a/../b", which would stay inside. Callers
  // can therefore join the parts to the folder as they are.
  return parts.includes("..") ? "不允许跳出技能目录" : parts;
}

/** The skills library. Nothing throws; what cannot be read is answered as a text that the model can act on. */
export function createSkillStore({ skillsDirs, drama }: SkillStoreOptions) {
  const roots = skillsDirs.map((dir) => resolve(dir));
  // Keyed by the full path of SKILL.md, so equal ids in two libraries could not share a record.
  const records = new Map<string, { stamp: string; record: SkillRecord }>();

  function read(id: string): SkillRecord | null {
    const dir = skillFolder(roots, id);
    const file = dir && join(dir, "SKILL.md");
    if (!file || leaves(dir, file)) return null;
    try {
      const { mtimeMs, size } = statSync(file);
      // Taken before the text is read: if the file changes in between, the old stamp no longer
      // matches and the next call parses it again.
      const stamp = `${mtimeMs}:${size}`;
      const known = records.get(file);
      if (known?.stamp === stamp) return known.record;
      // The folder is filled in before parsing, so it also reaches the fields, and totalChars
      // counts the longer text.
      const { meta, body } = parseFrontMatter(withPlace(readFileSync(file, "utf8"), dir));
      const record: SkillRecord = {
        id: trimmedText(id),
        name: meta.name || trimmedText(id),
        description: (meta.description ?? "").replace(/\s+/g, " ").trim(),
        triggers: listOf(meta["trigger-words"]),
        categories: listOf(meta.categories),
        cover: meta.cover ?? "",
        showcase: listOf(meta.showcase),
        author: meta.author ?? "",
        guide: meta.guide ?? "",
        isFeatured: meta.featured === "true",
        showInGallery: meta.showInGallery === "true",
        content: cutTo(body, MAX_SKILL_CHARS),
        truncated: body.length > MAX_SKILL_CHARS,
        totalChars: body.length,
        maxChars: MAX_SKILL_CHARS,
        dir,
      };
      records.set(file, { stamp, record });
      return record;
    } catch {
      return null;
    }
  }

  // The set keeps an id that stands in two libraries once, at its first place. Linked folders are
  // not listed, and a skill whose document cannot be read drops out.
  const listed = () =>
    [...new Set(roots.flatMap(entriesOf).flatMap((entry) => (entry.isDirectory() ? entry.name : [])))]
      .filter((id) => isSkillId(id) && !HIDDEN_SKILL_IDS.has(id))
      .flatMap((id) => read(id) ?? []);

  /** What the model has to know to choose one. */
  const list = (): SkillSummary[] =>
    listed().map(({ id, name, description, triggers }) => ({ id, name, description, triggers }));

  const cards = (): SkillCard[] =>
    listed().map(({ content, truncated, totalChars, maxChars, dir, ...card }) => card);

  function listFiles(
    id: string,
  ): Reply<{ id: string; count: number; truncated: boolean; files: SkillFile[] }> {
    const dir = skillFolder(roots, id);
    if (!dir) return refuse("技能 id 不合法");
    // For a valid id that no library has, skillFolder still gives a path in the first one, so
    // existence is tested here.
    if (!existsSync(dir)) return refuse(`没有找到技能 ${trimmedText(id)}`);
    const files: SkillFile[] = [];
    /** False when there is no room for more. */
    function walk(inside: string, level: number): boolean {
      // every stops at the first false, and that false travels up through all levels and ends the
      // whole walk.
      return entriesOf(join(dir!, inside)).every((entry) => {
        if (entry.name.startsWith(".")) return true;
        const path = inside ? `${inside}/${entry.name}` : entry.name;
        if (entry.isDirectory()) {
          return SKIPPED.has(entry.name.toLowerCase()) || level >= MAX_DEPTH || walk(path, level + 1);
        }
        if (!entry.isFile()) return true;
        // Tested before adding, so exactly 400 files are a complete list and only a 401st makes it
        // truncated.
        if (files.length >= MAX_LIST_ENTRIES) return false;
        files.push({ path, bytes: sizeOf(join(dir!, path)), text: isTextFile(path) });
        return true;
      });
    }
    const truncated = !walk("", 0);
    return { ok: true, data: { id: trimmedText(id), count: files.length, truncated, files } };
  }

  function readFile(id: string, path: string, options: ReadOptions = {}): Reply<SkillFileText> {
    const dir = skillFolder(roots, id);
    if (!dir) return refuse("技能 id 不合法");
    const parts = partsOf(trimmedText(path));
    if (typeof parts === "string") return refuse(parts);
    const file = join(dir, ...parts);
    const skill = trimmedText(id);
    if (!existsSync(file)) {
      const shares = drama?.isGenreSkill(skill) || drama?.sectionedSkillIds.includes(skill);
      // Only missing files under references are looked for in the base skill. The base skill
      // itself is excluded, so the call repeats once at most.
      if (parts[0] === "references" && drama && shares && skill !== drama.baseSkillId) {
        return readFile(drama.baseSkillId, path, options);
      }
      return refuse(`技能包里没有 ${trimmedText(path)}`);
    }
    // The text of the path was checked above, but a link on the way can still point elsewhere,
    // which shows only once the file exists.
    if (leaves(dir, file)) return refuse("不允许跳出技能目录");
    try {
      const status = statSync(file);
      if (!status.isFile()) return refuse("只能读取文件");
      const about = { path: parts.join("/"), bytes: status.size };
      if (!isTextFile(file)) {
        const note = "二进制素材，只能按路径引用，无法作为文本读取";
        return { ok: true, data: { ...about, binary: true, content: "", note } };
      }
      const stored = readFileSync(file, "utf8");
      const whole = about.path === "SKILL.md" ? withPlace(stored, dir) : stored;
      const section = trimmedText(options.section);
      const isSectioned = drama && (drama.isGenreSkill(skill) || drama.sectionedSkillIds.includes(skill));
      // Null stands for the whole file, because none was asked for, the skill has no sections or
      // the text lacks that part. The reply then carries no section.
      const part = section && isSectioned ? dramaSection(about.path, whole, section) : null;
      return {
        ok: true,
        data: {
          ...about,
          ...(part !== null && { section }),
          binary: false,
          ...slice(part ?? whole, options),
        },
      };
    } catch (error) {
      return refuse(`读取失败：${(error as Error).message}`);
    }
  }

  return {
    /** Where the user puts a skill of their own. */
    ownFolder: roots.at(-1)!,
    read,
    list,
    cards,
    listFiles,
    readFile,
    /** The skills that can be loaded, one a line, for the system prompt. */
    catalogText: (limit = 30) =>
      list()
        .slice(0, limit)
        .map(({ id, name, description }) => `- ${id}（${name}）：${cutTo(description, 120)}`)
        .join("\n"),
    /** A skill's instructions as a block of the system prompt; empty when there is no such skill. */
    resolve(id: string): string {
      const skill = read(id);
      return skill ? `<skill name="${skill.id}">\n${skill.content}\n</skill>` : "";
    },
  };
}

/**
 * Missing or non-numeric input becomes 0, and 2.7 becomes 2.
 */
const counted = (value: unknown) => Math.floor(Number(value)) || 0;

function slice(text: string, options: ReadOptions) {
  // Offsets count within the chosen section, so the next piece must be asked for with the same
  // section. One past the end gives empty content and a null nextOffset.
  const offset = Math.max(0, counted(options.offset));
  // A limit of 0 or none means 40,000; a negative one becomes 1, and anything above 200,000 is
  // lowered to that.
  const limit = Math.min(MAX_FILE_CHARS, Math.max(1, counted(options.limit) || DEFAULT_CHUNK));
  const rest = text.slice(offset, offset + limit);
  // A character in two halves is whole again in the next piece.
  const content = offset + limit < text.length ? cutTo(rest, limit) || rest : rest;
  // Measured from what was really returned: "一😀二" with limit 2 gives "一", so the next piece starts
  // at 1, not 2. If the cut would leave nothing, the uncut piece is used, so that the offset still
  // moves on.
  const end = offset + content.length;
  const truncated = end < text.length;
  return {
    offset,
    limit,
    chars: text.length,
    total: text.length,
    nextOffset: truncated ? end : null,
    content,
    truncated,
  };
}
