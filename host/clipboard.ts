/** What several programs exchange; a field is empty when the clipboard holds nothing of the kind. */
export interface ClipboardContent {
  text: string;
  html: string;
  /** PNG. */
  image: Uint8Array | null;
  /** Full paths of files that were copied in a file manager. */
  files: string[];
}

export interface Clipboard {
  /** False when only this program sees what it copies. */
  readonly shared: boolean;
  /** Never fails: what cannot be read is empty. */
  read(): Promise<ClipboardContent>;
  /** Replaces everything that the clipboard held. */
  write(content: Partial<ClipboardContent>): Promise<void>;
}

const EMPTY: ClipboardContent = { text: "", html: "", image: null, files: [] };

/** A clipboard of this program alone, for machines without a screen. */
export function createOwnClipboard(): Clipboard {
  let held = EMPTY;
  return {
    shared: false,
    read: async () => ({ ...held, files: [...held.files] }),
    write: async (content) => void (held = { ...EMPTY, ...content }),
  };
}
