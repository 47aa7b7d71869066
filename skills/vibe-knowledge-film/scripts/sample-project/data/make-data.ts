// Writes data.json beside itself. The same seeds give the same numbers.
import { writeFileSync } from "node:fs";
import { DATA_JSON } from "./simulation";

writeFileSync(new URL("data.json", import.meta.url), DATA_JSON);
