import { join } from "node:path";
import { isBuilt } from "../../build/stamp.mjs";

/** These tests start the program as it was built last, and would pass or fail for what it was then. */
export default function requireBuild() {
  if (!isBuilt(join(import.meta.dirname, "../.."))) {
    throw new Error("dist/ is older than its sources: run `npm run build` first");
  }
}
