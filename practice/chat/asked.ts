/** A chat request as its answerers read it. */
export interface Asked {
  system: string;
  turns: Turn[];
  /** The last thing that the user said. */
  text: string;
  /** The addresses of the pictures in that turn. */
  images: string[];
}

export interface Turn {
  role: string;
  text: string;
  images: string[];
  /** A card is attached to it, or was pressed on the canvas last; or it does not say what it means. */
  points: boolean;
}

export interface Call {
  tool: string;
  args: Record<string, unknown>;
}

export interface Answer {
  content?: string;
  reasoning?: string;
  /** Sent the way of native tool calls. */
  calls?: Call[];
  finish?: string;
  /** Of an answer that a test has set: it waits for a request with this text in it. */
  containing?: string;
}

const BARE = /^请?重新生成(?:一[遍次下])?[吧。！!\s]*$/;

export function readRequest(body: Record<string, unknown>): Asked {
  const turns = (Array.isArray(body.messages) ? body.messages : []).map(readTurn);
  const media = turns.findLast(({ text }) => text.includes("到现在为止的素材"))?.text ?? "";
  if (/\n- 用户选中：.*$/.test(media)) for (const turn of turns) turn.points = true;
  // Something else may have been made since a film: only the program tells that the message is about that.
  const isOfFilm = turns.some(({ text }) => text.includes("用户的下一条消息只是对它说的"));
  for (const turn of turns) turn.points ||= !isOfFilm && BARE.test(turn.text);
  const last = turns.filter((turn: Turn) => turn.role === "user").at(-1);
  return {
    system: turns
      .filter((turn: Turn) => turn.role === "system")
      .map((turn: Turn) => turn.text)
      .join("\n\n"),
    turns: turns.filter((turn: Turn) => turn.role !== "system"),
    text: last?.text ?? "",
    images: last?.images ?? [],
  };
}

function readTurn({ role, content }: Record<string, unknown>): Turn {
  const parts = Array.isArray(content) ? content : [{ type: "text", text: String(content ?? "") }];
  const text = parts.flatMap((part) => (part?.type === "text" ? [String(part.text)] : [])).join("\n");
  return {
    role: String(role),
    text,
    points: text.includes("\n附件：\n"),
    images: parts.flatMap((part) => (part?.type === "image_url" ? [String(part.image_url?.url)] : [])),
  };
}

/** What a request is about, without the words that ask for it. */
export function topicOf(text: string, longest = 40): string {
  const topic = text
    .replace(/\[[^\]]*\]/g, " ")
    .replace(
      /^(?:请|麻烦|先问我|你好|您好|能不能|可以|能|帮我|帮忙|给我|替我|为我|我想要?|我要|来|再|，|,|\s)+/g,
      "",
    )
    .replace(
      /^(?:生成|画|做|写|创作|制作|设计|拍|想|起|出)(?:一下)?(?:[一两三四五六七八九十\d]+)?(?:张|个|只|幅|段|条|首|篇|份|套|组|支|版)?/,
      "",
    )
    .replace(/^(?:关于|有关)/, "")
    .replace(/\s+/g, " ")
    .replace(/[。！？!?~～\s]+$/, "")
    .trim();
  const short = [...(topic || text.trim())].slice(0, longest).join("");
  return short || "这个想法";
}
