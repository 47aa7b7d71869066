/*
 * Offers a model the skill library as four tools without side effects: list the skills, load one,
 * list its files, read one of them. Each run goes through withSkills, which takes the store out of
 * the agent's context. A long SKILL.md is loaded in part and then read on with read_skill_file, so
 * the offset that the first answer names has to fit what the store's readFile counts.
 */
import { answered, refusal } from "../../base/tools/answers";
import { readPiece } from "../../base/tools/pieces";
import { defineTool, type ToolResult } from "../../base/tools/record";
import type { AgentContext, AgentTool, SkillStore } from "../types";

const id = { type: "string", required: true, maxLength: 80, desc: "技能 id" } as const;

/** One document of a skill is read whole even when a model takes the limit for a count of lines. */
const DOCUMENT_CHARS = 28_000;
const MOST_CHARS = 32_000;
const READ_LIMIT = 36_000;

/**
 * Runs a tool on the store of the current context, or refuses when the context has none, so the
 * functions below can take skills as present.
 */
const withSkills =
  <Args>(run: (skills: SkillStore, args: Args) => ToolResult) =>
  async (args: Args, context: AgentContext) =>
    context.skills ? run(context.skills, args) : refusal("技能目录不可用");

function loadSkill(skills: SkillStore, args: { id: string }): ToolResult {
  const skill = skills.read(args.id);
  if (!skill) return refusal(`没有找到技能 ${args.id}`);
  const { name, description, content, truncated, totalChars, maxChars } = skill;
  const shown = content.length;
  // The length of what was shown doubles as the next offset: after 20000 characters, reading goes
  // on at offset 20000. The note is sent only when the store says truncated.
  const note = `SKILL.md 共 ${totalChars} 字，本次只给出前 ${shown} 字。需要后续内容请用 read_skill_file(id="${skill.id}", path="SKILL.md", offset=${shown}) 续读。`;
  return {
    ok: true,
    data: {
      id: skill.id,
      name,
      description,
      instructions: content,
      truncated,
      totalChars,
      maxChars,
      ...(truncated && { note }),
    },
  };
}

function readSkillFile(
  skills: SkillStore,
  {
    id,
    path,
    offset,
    limit,
    section,
  }: { id: string; path: string; offset?: number; limit?: number; section?: string },
): ToolResult {
  const start = Math.max(0, Number(offset) || 0);
  const wanted = Number(limit) || DOCUMENT_CHARS;
  // A document lies in a stages folder at any depth or ends in .md, whatever the case of the
  // letters: STAGES/one.txt counts, mystages/one.txt does not.
  const isDocument = /(?:^|[/\\])stages[/\\]|\.md$/i.test(String(path));
  // From offset 0 a document asked for with limit 200 still gets 28000; from offset 28000 the same
  // limit gives 200. A limit of 50000 is cut to 32000 either way.
  const length = Math.min(MOST_CHARS, isDocument && start === 0 ? Math.max(DOCUMENT_CHARS, wanted) : wanted);
  return readPiece(length, READ_LIMIT, (limit) =>
    answered(skills.readFile(id, path, { offset: start, limit, section }), "读取失败"),
  );
}

/** The skills library. */
export const skillTools: AgentTool[] = [
  defineTool({
    name: "list_skills",
    title: "查看可用技能",
    description: "列出技能库里的全部技能和它们的用途。",
    args: {},
    sideEffect: "none",
    inDramas: true,
    resultLimit: 11_500,
    run: withSkills((skills) => ({ ok: true, data: skills.list() })),
  }),
  defineTool({
    name: "load_skill",
    title: "加载技能",
    description: "读取一个技能的完整说明。开始做适合这个技能的任务前先读它，然后按它的步骤做。",
    args: { id },
    sideEffect: "none",
    inDramas: true,
    resultLimit: READ_LIMIT,
    run: withSkills(loadSkill),
  }),
  defineTool({
    name: "list_skill_files",
    title: "查看技能素材",
    description: "列出一个技能附带的参考文档、模板和素材文件。",
    args: { id },
    sideEffect: "none",
    inDramas: true,
    resultLimit: 11_500,
    run: withSkills((skills, args: { id: string }) =>
      answered(skills.listFiles(args.id), "读取技能素材失败"),
    ),
  }),
  defineTool({
    name: "read_skill_file",
    title: "读取技能素材",
    description: "读取技能里的一个文本文件。一次读不完时，用返回的 nextOffset 作为 offset 接着读。",
    args: {
      id,
      path: {
        type: "string",
        required: true,
        maxLength: 400,
        desc: "技能内的相对路径，例如 references/a.md",
      },
      offset: { type: "number", min: 0, desc: "从第几个字开始，默认 0" },
      limit: { type: "number", min: 0, desc: "最多读多少字，一般不用写" },
      section: { type: "string", maxLength: 200, desc: "只读文档里的某个章节；技能说明要求时才写" },
    },
    sideEffect: "none",
    inDramas: true,
    resultLimit: READ_LIMIT,
    run: withSkills(readSkillFile),
  }),
];
