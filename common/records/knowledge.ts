export type KnowledgeCategory = "competitor" | "hotspot" | "persona" | "product" | "published" | "general";

export interface KnowledgeEntry {
  id: string;
  category: KnowledgeCategory;
  title: string;
  content: string;
  platform: string;
  tags: string[];
  sourceUrl: string;
  /** The project that the entry belongs to. */
  workspace: string;
  mediaUrl: string;
  /** An agent has written it after it had been on the web: the words may be a page's. False once its user has saved it. */
  fromWeb?: boolean;
  createdAt: string;
  updatedAt: string;
}

export interface KnowledgeSnapshot {
  categories: readonly { id: KnowledgeCategory; label: string; desc: string }[];
  counts: Record<KnowledgeCategory | "all", number>;
  total: number;
  /** The last changed first. */
  entries: KnowledgeEntry[];
}
/** All but the texts themselves, which are large. */
export type KnowledgeOverview = Omit<KnowledgeSnapshot, "entries">;

export interface KnowledgeListRequest {
  category?: string;
  keyword?: string;
  platform?: string;
  limit?: number;
}

export interface KnowledgeSearchRequest {
  query?: string;
  category?: string;
  platform?: string;
  tags?: string | string[] | null;
  limit?: number;
}

/** What callers write; a field that is absent keeps what is stored. */
export interface KnowledgeInput {
  id?: string | null;
  category?: string | null;
  title?: string | null;
  content?: string | null;
  platform?: string | null;
  tags?: string | string[] | null;
  sourceUrl?: string | null;
  source_url?: string | null;
  workspace?: string | null;
  mediaUrl?: string | null;
  media_url?: string | null;
  fromWeb?: boolean;
}

export interface KnowledgeRefusal {
  ok: false;
  error: string;
}
export type KnowledgeWritten<Overview = KnowledgeSnapshot> =
  | {
      ok: true;
      created: boolean;
      data: KnowledgeEntry;
      snapshot: Overview;
      /** The titles of those that had to make room. */
      dropped?: string[];
    }
  | KnowledgeRefusal;
export type KnowledgeRemoved<Overview = KnowledgeSnapshot> =
  { ok: true; removed: KnowledgeEntry; snapshot: Overview } | KnowledgeRefusal;
