/*
 * Starts the desktop host with fixed test values, an empty command and a silent announce, so a
 * test gives just its data folder and browser choices.
 */
import { join } from "node:path";
import { type Host, type HostOptions, startHost } from "../../host";

/** The desktop alone, without the program on it. */
export const startBareHost = (
  options: Pick<HostOptions, "dataDir" | "headless" | "browser">,
): Promise<Host> =>
  startHost({
    name: "Test",
    id: "test.kelvo",
    command: [],
    domain: "kelvo.localhost",
    wireDir: join(import.meta.dirname, "../../dist/host"),
    browserSetting: "",
    announce: () => undefined,
    ...options,
  });
