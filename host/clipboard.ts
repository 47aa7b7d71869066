/** What programs exchange; a field is empty when the clipboard holds nothing of the kind. */
export interface ClipboardContent {
  text: string;
  html: string;
  /** PNG. */
  image: Uint8Array | null;
}

export interface Clipboard {
  /** Never fails: what cannot be read is empty. The files were copied in a file manager; their full paths. */
  read(): Promise<ClipboardContent & { files: string[] }>;
  /** Replaces everything that the clipboard held. */
  write(content: Partial<ClipboardContent>): Promise<void>;
}

const EMPTY: ClipboardContent = { text: "", html: "", image: null };

/** A clipboard of this program alone, for machines without a screen. */
export function createOwnClipboard(): Clipboard {
  let held = EMPTY;
  return {
    read: async () => ({ ...held, files: [] }),
    write: async (content) => void (held = { ...EMPTY, ...content }),
  };
}
