declare module "../core/canvas" {
  interface Canvas {
    /** The name under which a project is known now; "" when there is none. */
    resolveProjectName(name: string): string;
    /** Writes a project that may not be the shown one; answers whether it is on disk. */
    flushProjectSaveFor(name: string, reason: string): Promise<boolean>;
  }
}

export {};
