/*
 * Gives the agent its tools for searching, writing, listing and deleting knowledge entries, all
 * working on the one KnowledgeBase passed in. Each handler turns checked arguments into a call on
 * that base and wraps the answer as a result with ok and either data or error. Writing is the
 * involved path: it looks up the entry that would be overwritten, may send a much shorter text
 * back once with the old entry, and then upserts. The only state kept between calls is the map of
 * texts sent back, keyed by run and entry.
 */
import type { KnowledgeInput } from "../../common/records/knowledge";
import { isGiven } from "../../common/values";
import {
  type ArgSpecs,
  type ArgsOf,
  defineTool,
  type ToolContext,
  type ToolDefinition,
  type ToolResult,
} from "../base/tools/record";
import type { KnowledgeBase } from "./knowledge-base";
import { CATEGORIES, CATEGORY_GLOSS, isFromWeb, STANDING } from "./knowledge-rules";

const PREVIEW = 220;
/**
 * Without "all", which is a filter and not a category that an entry can have.
 */
const WRITTEN = CATEGORIES.map(({ id }) => id);
const anyCategory = {
  type: "string",
  enum: ["all", ...WRITTEN],
  desc: `all 全部、${CATEGORY_GLOSS}；默认 all`,
} as const;

/**
 * The advice is the opposite of how the call was made, because kb_upsert takes exactly that switch
 * as the confirmation.
 */
const muchShorter = (isNamed: boolean) =>
  `没有写入：content 会替换整条正文，而它比原文短得多。原文在 data.entry 里：要补充就把全文连同新的内容写回来；确实只留这一段，就${isNamed ? "去掉 id，用原来的标题" : "写上它的 id"}再调用`;

/** Who is told 记住了 counts on it. */
const NOT_STANDING =
  "这条可能有网页上的话，以后的对话不会自动照做，检索时才看得到。用户要以后都照做的，就在 reply 里请他到「定时任务 → 知识库」编辑这条，核对后保存";

/** With which the agent reads and keeps the local knowledge base. */
export function createKnowledgeTools({ knowledgeBase }: { knowledgeBase: KnowledgeBase }) {
  /**
   * For these a short text was sent back, which named them by their id or not. Who then does it the other way, as told, means
   * it; a mistake is only repeated.
   */
  const sentBack = new Map<string, boolean>();

  // The const type parameter keeps the literal types of the declared args, so that each handler
  // gets its arguments typed from its own declaration.
  const tool = <const Specs extends ArgSpecs>(
    declaration: Pick<ToolDefinition, "name" | "title" | "description" | "resultLimit" | "changes"> & {
      args: Specs;
    },
    run: (base: KnowledgeBase, args: ArgsOf<Specs>, context: ToolContext) => ToolResult,
  ) =>
    defineTool<Specs>({
      ...declaration,
      sideEffect: "none",
      inDramas: true,
      group: "knowledge",
      run: async (args, context) => run(knowledgeBase, args, context),
    });

  const tools = [
    tool(
      {
        name: "kb_search",
        title: "检索创作知识库",
        description:
          "免费检索本地创作知识库：生成图片或发布前核对账号人设与产品卖点，查已发记录避免选题重复，找以前的对标账号和热点。",
        args: {
          query: { type: "string", maxLength: 300, desc: "关键词，用空格分开；不传返回该分类最新的条目" },
          category: anyCategory,
          platform: { type: "string", maxLength: 40, desc: "平台，如 小红书、抖音" },
          tags: { type: "array", items: "string", desc: "标签" },
          limit: { type: "number", min: 1, max: 30, desc: "默认 10" },
        },
        resultLimit: 11_500,
      },
      (base, { query, category, platform, tags, limit = 10 }) => {
        const items = base.search({ query, category, platform, tags: tags?.map(String), limit });
        // count is what this query returned; counts comes from the snapshot, whatever the query
        // was.
        return { ok: true, data: { count: items.length, counts: base.snapshot().counts, items } };
      },
    ),
    tool(
      {
        name: "kb_upsert",
        title: "写入/更新创作知识库",
        changes: true,
        description:
          "免费写入对标拆解、热点选题、人设风格、产品卖点或已发布记录；传 id，或同分类下标题相同，就更新那一条：content 替换整条正文，要补充时先读原文，把全文写回来。",
        args: {
          id: { type: "string", maxLength: 80, desc: "要更新的条目 id" },
          category: { type: "string", enum: WRITTEN, required: true, desc: CATEGORY_GLOSS },
          title: { type: "string", maxLength: 120, required: true, desc: "简短准确的标题" },
          content: { type: "string", maxLength: 12_000, required: true, desc: "正文" },
          platform: { type: "string", maxLength: 40, desc: "适用平台" },
          tags: { type: "array", items: "string", desc: "标签" },
          source_url: { type: "string", maxLength: 1000, desc: "来源链接" },
          workspace: { type: "string", maxLength: 80, desc: "相关画布项目，默认当前项目" },
          media_url: { type: "string", maxLength: 500, desc: "相关图片或视频的 kelvo-media:// 地址" },
        },
        // What is missing from the old text would be lost when the rest is written back.
        resultLimit: 11_500,
      },
      (base, args, context) => {
        // Renames the snake_case arguments to the field names of an entry. The default fills in
        // the workspace before the filter below, so a call without one still carries that of the
        // context.
        const { source_url: sourceUrl, media_url: mediaUrl, workspace = context.workspace, ...rest } = args;
        // What the call leaves out stays as it was.
        const given = Object.entries({ ...rest, sourceUrl, mediaUrl, workspace }).filter(([, value]) =>
          isGiven(value),
        );
        const request = Object.fromEntries(given) as KnowledgeInput;
        // Set to true or left out, never false: a later edit without web content then keeps the
        // mark that is stored.
        if (context.hasBrowsed || sourceUrl) request.fromWeb = true;
        const old = base.writtenOver(request);
        // The run is part of the key, so a text sent back in one run confirms nothing in another.
        const place = `${context.runId} ${old?.id}`;
        const isNamed = rest.id === old?.id;
        // Sent back with the id, the map holds true; the same entry then reached by its title has
        // isNamed false, and true === !false lets it through. Repeating the id gives true ===
        // !true, and the text goes back again. With nothing in the map, undefined equals neither.
        const isMeant = sentBack.get(place) === !isNamed;
        // An answer counts for the very next write to this entry; after that the check starts
        // afresh.
        sentBack.delete(place);
        // For an old text of 1000 characters, 499 are sent back and 500 are written.
        if (old && rest.content.length < old.content.length / 2 && !isMeant) {
          // The calls of one step run at once: the second knows nothing of this answer.
          queueMicrotask(() => sentBack.set(place, isNamed));
          // The whole old entry goes along, so the agent can add to the text without another call.
          return { ok: false, error: muchShorter(isNamed), data: { entry: old } };
        }
        const written = base.upsert(request);
        if (!written.ok) return { ok: false, error: written.error || "写入知识库失败" };
        // dropped and note appear only when they apply. A product entry with a source link gets
        // the note; a hotspot entry does not, as its category is not standing.
        return {
          ok: true,
          data: {
            created: written.created,
            entry: written.data,
            total: written.snapshot.total,
            ...(written.dropped && { dropped: written.dropped }),
            ...(STANDING.includes(written.data.category) &&
              isFromWeb(written.data) && { note: NOT_STANDING }),
          },
        };
      },
    ),
    tool(
      {
        name: "kb_list",
        title: "浏览创作知识库目录",
        description: "免费查看知识库各分类的条目数和最近更新的条目。",
        args: {
          category: anyCategory,
          keyword: { type: "string", maxLength: 120, desc: "按标题和正文筛选" },
          limit: { type: "number", min: 1, max: 50, desc: "默认 20" },
        },
        resultLimit: 11_500,
      },
      (base, { category, keyword, limit = 20 }) => {
        const { total, counts } = base.snapshot();
        // The catalogue leaves out the full text, both links and the creation time, but keeps the
        // id that updating and deleting need.
        const items = base
          .list({ category, keyword, limit })
          .map(({ content, sourceUrl: _source, mediaUrl: _media, createdAt: _created, ...entry }) => ({
            ...entry,
            preview: content.slice(0, PREVIEW),
          }));
        return { ok: true, data: { total, counts, items } };
      },
    ),
    tool(
      {
        name: "kb_delete",
        title: "删除知识库条目",
        changes: true,
        description: "按 id 删除一条不再需要的知识库条目。",
        args: { id: { type: "string", maxLength: 80, required: true, desc: "条目 id" } },
      },
      (base, { id }) => {
        const gone = base.remove(id);
        if (!gone.ok) return { ok: false, error: gone.error || "删除失败" };
        return { ok: true, data: { removedId: id, total: gone.snapshot.total } };
      },
    ),
  ];
  return { tools };
}
