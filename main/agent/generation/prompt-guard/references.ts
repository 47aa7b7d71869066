/*
 * Compares the picture tokens of a prompt with the pictures that go with the call. The caller has
 * already read the slots, sections, definitions and tokens, whose offsets must come from the same
 * prompt string. Tokens that name no picture are errors, and pictures that no token names are
 * warnings. After that the role of a picture is held against the section, and then the subject
 * definition, in which its token stands. Findings leave through the two callbacks of the report.
 */
import type { Definition, RefToken, Role, Section, Slot } from "./reading";
import { type Report, slotList } from "./report";

interface Reading {
  mapping: Slot[];
  sections: Section[];
  definitions: Definition[];
  tokens: RefToken[];
}

/**
 * Keyed by the kind of a section. "audio" and "other" have no entry, so pictures named there are
 * not held to a role.
 */
const WANTED = {
  scene: {
    role: "scene",
    name: () => "[Scene]",
    not: "不是场景图",
    hint: "场景必须引用场景空镜节点；产品/角色图不能当场景",
  },
  product: {
    role: "product",
    name: () => "[Product]",
    not: "不是产品图",
    hint: "产品必须引用产品锚点节点",
  },
  subject: {
    role: "character",
    name: ({ number }: Section) => `[Subject ${number}]`,
    not: "不是角色定妆照",
    hint: "说话的角色必须引用角色锚点节点，否则模型会让空镜/产品开口说话",
  },
};

/** What a line that defines a subject says that it is; tried in this order. */
const DECLARED: [Role, RegExp][] = [
  ["character", /character|person|actor|actress|role\b/i],
  ["scene", /environment|scene|plate|interior|location|backdrop/i],
  ["product", /product|packaging|package|goods|item\b/i],
];
/**
 * Taken out up to the next "." or ";" before the kind is read. Otherwise "does not show any
 * person; kitchen interior" would pass for a character, which is tried before scene.
 */
const NEGATED =
  /\b(?:does not|do not|doesn't|don't|never|cannot|without|not)\s+(?:provide|include|contain|show|depict|feature|add|carry)[^.;]*/gi;

/** Labels and tokens must name the pictures that they mean. */
export function checkReferences(
  { mapping, sections, definitions, tokens }: Reading,
  { error, warn }: Report,
) {
  const count = mapping.length;
  for (const { raw, slot, fromLabel } of tokens) {
    if (slot >= 1 && slot <= count) continue;
    if (!fromLabel) {
      error(
        "R01",
        `正文引用了 ${raw}，但该节点不在 reference_node_ids 里`,
        "要么补传该节点，要么删掉这个记号",
      );
      continue;
    }
    const hint = count
      ? `实际槽位：${slotList(mapping)}`
      : "本段没有传任何参考图，请删掉 @图N 或补 reference_node_ids";
    error("R01", `正文写了 ${raw}，但本段只传了 ${count} 张参考图`, hint);
  }

  const named = new Set(tokens.map(({ slot }) => slot));
  for (const [index, { slot, title, id }] of mapping.entries()) {
    // A prompt that names no picture at all gets no warning.
    if (tokens.length === 0 || named.has(index + 1)) continue;
    const hint = "要么在正文里点名它，要么别传这张图";
    warn("R02", `${slot}（${title || id}）传进来了但正文一次都没引用`, hint);
  }

  /** The picture behind a token when it is surely of another kind. */
  const misfit = ({ slot }: RefToken, role: Role) => {
    // Slot 0 or one past the end finds nothing here and gives "", so what was already told as R01
    // is not told again as R03.
    const found = mapping[slot - 1];
    if (!found || found.role === "unknown" || found.role === role) return "";
    return `${slotList([found])}（${found.role}）`;
  };
  for (const section of sections) {
    const wanted = WANTED[section.kind as keyof typeof WANTED];
    if (!wanted) continue;
    for (const token of tokens.filter(({ index }) => index >= section.start && index < section.end)) {
      const actual = misfit(token, wanted.role as Role);
      if (!actual) continue;
      error(
        "R03",
        `${wanted.name(section)} 引用了 ${token.raw}，但它实际是「${actual}」，${wanted.not}`,
        wanted.hint,
      );
    }
  }
  for (const { number, body, start } of definitions) {
    const said = body.replace(NEGATED, "");
    // Without a recognised kind no token of the definition is compared.
    const kind = DECLARED.find(([, pattern]) => pattern.test(said))?.[0];
    const inBody = tokens.filter(({ index }) => index >= start && index < start + body.length);
    for (const token of kind ? inBody : []) {
      const actual = misfit(token, kind!);
      if (!actual) continue;
      error(
        "R03",
        `<Subject ${number}> 声明自己是「${kind}」，但 ${token.raw} 实际是「${actual}」`,
        "主体定义里的来源图必须和锚点类型一致，否则模型会照着错图生成",
      );
    }
  }
}
