/**
 * Strings are stored as UTF-8; the comment is written as Latin-1.
 */
export declare function zip(files: Iterable<[string, string | Uint8Array]>, comment?: string): Buffer;
