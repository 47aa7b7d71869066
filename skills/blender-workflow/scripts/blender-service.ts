import { runVerdict, usageOf } from "../../_shared/desktop/verdict";
import { ensureService } from "./service";

export { ensureService };

const HELP = [
  usageOf(
    import.meta.url,
    "[--status | --start] [--package REGISTERED_PACKAGE_DIR] [--app ABSOLUTE_APP_PATH]",
  ),
  "Windows: inspect the installed connector, open/reuse Blender, enable its matching addon for this session and start its service.",
  "Without --package, the registered package is obtained from the current conversation.",
  "Allow 120000 ms for --start. Keep Blender free of dialogs; dispatch briefly uses its Python Console.",
  "No project switching, saving, rendering, downloads or global preference changes. Unknown outcomes must be inspected before retrying.",
  "Success requires a real addon and scene read; re-read through the current conversation before creative edits.",
  "Other platforms keep the existing host helper workflow.",
];

await runVerdict(import.meta.url, HELP, ensureService, ([first]) => first === "--help");
