/**
 * Some upstreams answer with success and a page that says they failed. It is no answer of the model, and the same
 * request must not go to the same model again: every attempt is billed by its input.
 */
export interface UpstreamSoftError {
  code: "UPSTREAM_SOFT_ERROR";
  /**
   * Equal to upstreamStatus; 502 when the page names no status.
   */
  status: number;
  upstreamStatus: number;
  requestId: string;
  model: string;
  oversizedPrompt: boolean;
  noRetrySameRequest: true;
  message: string;
  hint: string;
  upstream: string;
}

/**
 * Longer text is taken for a real answer and not examined further.
 */
const PAGE_MAX = 4000;

/**
 * Kept in lower case, because the incoming text is lowered before it is compared.
 */
const UPSTREAM_SOFT_ERROR_PREFIXES = [
  "ai provider temporarily unavailable",
  "upstream ai provider",
  "upstream provider",
  "provider temporarily unavailable",
  "service temporarily unavailable",
  "# ai provider temporarily unavailable",
  "## ai provider temporarily unavailable",
  "### ai provider temporarily unavailable",
  "**ai provider temporarily unavailable",
];

/**
 * Without the m flag this matches only at the very start of the page, while the line patterns
 * below match at the start of any line.
 */
const HEADER =
  /^(?:#*\s*|\*\*)(?:(?:(?:AI )?provider|service) temporarily unavailable|upstream (?:AI )?provider (?:error|unavailable))\b/i;
const STATUS_LINE = /^[ \t]*UpstreamResponseCode[ \t]*:[ \t]*(\d{3})\b/im;
const REQUEST_LINE = /^[ \t]*Request[ \t]+ID[ \t]*:[ \t]*(\S+)/im;
const MODEL_LINE = /^[ \t]*Model[ \t]*:(.*)$/im;
const REF_LINE = /^[ \t]*Ref[ \t]*:/im;
const OVERSIZED =
  /oversized prompt|prompt is too long|context[_\-\s]*(?:length|window)|payload too large|request entity too large/i;

/**
 * The patterns must stay without the g flag, or test would resume from its last position and give
 * changing answers.
 */
const has = (page: string, ...patterns: RegExp[]) => patterns.every((pattern) => pattern.test(page));

function isErrorPage(page: string): boolean {
  // One signal is not enough, since an answer may quote such a phrase. A header together with
  // "UpstreamResponseCode: 503" makes two and counts as an error page; the header alone does not.
  const signals = [
    HEADER.test(page),
    STATUS_LINE.test(page) || has(page, REQUEST_LINE, REF_LINE),
    has(
      page,
      /Do not resend the same request/i,
      /Recommended tools|opencode|Claude Code|minimum\s+1,000\s+prompt|billed based on its input/i,
    ),
    has(
      page,
      /The AI provider failed to process your request/i,
      /How to fix|This was retried automatically|Do not (?:keep retrying|resend) the same request/i,
    ),
  ];
  // The page of a test endpoint needs both of its phrases but none of the signals above.
  return (
    signals.filter(Boolean).length >= 2 ||
    has(
      page,
      /This is a test endpoint/i,
      /To acknowledge|\bACK\s+[a-z0-9]{10}|provide more details about what you['’]d like to know/i,
    )
  );
}

export function detectUpstreamSoftError(text: unknown): UpstreamSoftError | undefined {
  const page = String(text ?? "").trim();
  if (page === "" || page.startsWith("{") || page.length > PAGE_MAX || !isErrorPage(page)) return undefined;
  // Without a status line this is NaN, which 502 replaces.
  const status = Number(STATUS_LINE.exec(page)?.[1]) || 502;
  const requestId = REQUEST_LINE.exec(page)?.[1] ?? "";
  return {
    code: "UPSTREAM_SOFT_ERROR",
    status,
    upstreamStatus: status,
    requestId,
    model: MODEL_LINE.exec(page)?.[1]?.trim() ?? "",
    oversizedPrompt: OVERSIZED.test(page),
    noRetrySameRequest: true,
    message: `上游通道返回 ${status} 异常${requestId && `（${requestId}）`}，当前模型暂时不可用或上下文过大`,
    hint: "上游已自动重试失败，将切换备用模型或精简上下文后继续（避免重复扣费）",
    upstream: page.slice(0, 600),
  };
}

/** Whether a reply that is still arriving may turn out to be such a page, and is better held back. */
export function couldBeUpstreamSoftErrorPrefix(text: unknown): boolean {
  const start = String(text ?? "")
    .trimStart()
    .toLowerCase();
  // Both directions count: "upst" may still grow into a listed opening, and a longer text may
  // already begin with one. Empty text is ruled out first because every string starts with it.
  return (
    start !== "" &&
    UPSTREAM_SOFT_ERROR_PREFIXES.some((prefix) => prefix.startsWith(start) || start.startsWith(prefix))
  );
}
