interface Options {
  /** The folder of copies, for files whose own path cannot be known. */
  picked: string;
  /** Asks the host for the path of a file that is held here; empty when it cannot tell. */
  realPath(token: string): Promise<string>;
  /** The address to which a copy is sent. */
  keyed(path: string): URL;
}

const inJson = (text: string) => JSON.stringify(text).slice(1, -1);

const LONGEST_NAME = 255;

/** The browser may run on another system, whose files may have longer names. */
function shortened(name: string): string {
  const extension = /\.[^.]{1,10}$/.exec(name)?.[0] ?? "";
  const stem = [...name.slice(0, name.length - extension.length)];
  const bytes = () => new TextEncoder().encode(stem.join("") + extension).length;
  while (bytes() > LONGEST_NAME) stem.pop();
  return stem.join("") + extension;
}

/**
 * A page wants the path of a picked file at once, but learns it only a moment later. Until then it gets a
 * stand-in, which every message to the main process carries as the true path: a message that names a file
 * waits until its path is known, or its copy has arrived.
 */
export function createPickedFiles({ picked, realPath, keyed }: Options) {
  const standIns = new WeakMap<File, string>();
  const held = new Map<string, File>();
  const settling = new Map<string, Promise<unknown>>();
  const real = new Map<string, string>();

  async function settle(token: string, standIn: string, name: string, file: File) {
    // Without an answer nobody knows who would get the copy.
    const path = await realPath(token);
    held.delete(token);
    if (path) real.set(inJson(standIn), inJson(path));
    else {
      const address = keyed(`/__host/file/${token}/${encodeURIComponent(name)}`);
      await fetch(address, { method: "PUT", body: file });
    }
  }

  return {
    pathForFile(file: File): string {
      const known = standIns.get(file);
      if (known) return known;
      if (!picked) return "";
      const token = crypto.randomUUID();
      const name = shortened(file.name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, "_")) || "file";
      const standIn = `${picked}/${token}/${name}`;
      standIns.set(file, standIn);
      held.set(token, file);
      const done = settle(token, standIn, name, file).finally(() => settling.delete(token));
      done.catch(() => undefined);
      settling.set(token, done);
      return standIn;
    },
    pickedFile: (token: string) => held.get(token),
    /** What must be known before a message with this text may leave; undefined when nothing is missing. */
    missing(text: () => string): Promise<unknown> | undefined {
      if (settling.size === 0) return undefined;
      const json = text();
      const needed = [...settling].filter(([token]) => json.includes(token)).map(([, done]) => done);
      return needed.length > 0 ? Promise.allSettled(needed) : undefined;
    },
    truePaths(json: string): string {
      if (real.size === 0 || !json.includes(inJson(picked))) return json;
      for (const [standIn, path] of real) json = json.replaceAll(standIn, path);
      return json;
    },
  };
}
