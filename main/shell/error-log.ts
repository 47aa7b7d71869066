import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";

/** The last resort: what nobody caught is written down and the program goes on. */
export function installErrorLog(userData: string) {
  const write = (kind: string) => (failure: unknown) => {
    console.error(`[kelvo] ${kind}:`, failure);
    try {
      const text = failure instanceof Error && failure.stack ? failure.stack : String(failure);
      const folder = join(userData, "logs");
      mkdirSync(folder, { recursive: true });
      appendFileSync(join(folder, "main-error.log"), `[${new Date().toISOString()}] ${kind}\n${text}\n\n`);
    } catch {
      // The console line stands.
    }
  };
  process.on("uncaughtException", write("uncaughtException"));
  process.on("unhandledRejection", write("unhandledRejection"));
}
