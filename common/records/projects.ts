/** The canvas of one project as the page hands it over; the store reads nothing inside but the two lists. */
export interface CanvasDocument {
  nodes: unknown[];
  edges: unknown[];
  chatHistory?: unknown;
}

/** One project on disk. */
export interface ProjectRecord {
  schemaVersion: number;
  projectName: string;
  projectId: string;
  /** The account that the project belongs to; absent when it belongs to nobody. */
  ownerKey?: string;
  folderId: string;
  savedAt: string;
  reason: string;
  doc: CanvasDocument;
}

export interface ProjectRow {
  name: string;
  projectId: string;
  folderId: string;
  savedAt: string;
  reason: string;
  nodes: number;
  edges: number;
  bytes: number;
}

export type ProjectErrorCode =
  | "PROJECT_OWNER_DENIED"
  | "PROJECT_EXISTS"
  | "PROJECT_CHANGED"
  | "BAD_DOC"
  | "SERIALIZE_FAILED"
  | "DOC_TOO_LARGE"
  | "WRITE_FAILED"
  | "NO_PROJECT"
  | "BAD_REQUEST";

export interface ProjectRefusal {
  ok: false;
  /** Nothing is stored under the name. */
  empty?: true;
  /** There is a file, and no version of it can be read. */
  damaged?: true;
  error: { code: ProjectErrorCode; message: string };
}

export interface ProjectSaveRequest<Document = Partial<CanvasDocument>> {
  projectName?: string;
  doc: Document;
  reason?: string;
  /** Absent: the project stays in its folder. */
  folderId?: string;
  /** The old name, when this save renames the project. */
  renameFrom?: string;
  /** Refuse to write over anything. */
  createOnly?: boolean;
  /** Refuse unless the name still belongs to this project. */
  expectedProjectId?: string;
  /** The project does not become the one that opens at the next start. */
  background?: boolean;
  /** The page that edits the project; it never writes over what another page has saved since it read the project. */
  editor?: string;
}

export type ProjectSaveReply =
  | {
      ok: true;
      file: string;
      bytes: number;
      savedAt: string;
      projectId: string;
      folderId: string;
      /** Another page had changed the project: what this one saved is a project of its own, under this name. */
      copiedTo?: string;
    }
  | ProjectRefusal;

export interface ProjectLoadRequest {
  /** Absent: the project that was worked on last. */
  projectName?: string;
  projectId?: string;
  /** The page that is going to edit what it reads. */
  editor?: string;
}

export interface LoadedProject<Document = ProjectRecord> {
  ok: true;
  doc: Document;
  file: string;
  projectId: string;
  folderId: string;
  /** The newest version was unreadable; this is the one before it. */
  recovered?: true;
}

export type ProjectLoadReply<Document = ProjectRecord> = LoadedProject<Document> | ProjectRefusal;

export interface ProjectListReply {
  ok: true;
  lastProject: string;
  projects: ProjectRow[];
}

/**
 * A document as its JSON text in UTF-8. Documents reach many megabytes: the page writes and parses them, the
 * main process only moves the bytes.
 */
export interface PackedDocument {
  packed: Uint8Array;
  nodes: number;
  edges: number;
}

const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export function packDocument(doc: Partial<CanvasDocument>): PackedDocument {
  const whole = { ...doc, nodes: list(doc.nodes), edges: list(doc.edges) };
  return {
    packed: new TextEncoder().encode(JSON.stringify(whole)),
    nodes: whole.nodes.length,
    edges: whole.edges.length,
  };
}

export const isPackedDocument = (value: unknown): value is PackedDocument =>
  (value as PackedDocument | null)?.packed instanceof Uint8Array;

/** The form in which a save and a loaded project cross the channel. */
export const packSave = (request: ProjectSaveRequest): ProjectSaveRequest<PackedDocument> =>
  typeof request?.doc === "object" && request.doc !== null
    ? { ...request, doc: packDocument(request.doc) }
    : (request as unknown as ProjectSaveRequest<PackedDocument>);

export const unpackLoad = (reply: ProjectLoadReply<Uint8Array>): ProjectLoadReply =>
  reply.ok ? { ...reply, doc: JSON.parse(new TextDecoder().decode(reply.doc)) } : reply;
