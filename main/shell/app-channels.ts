/*
 * Answers the page's calls for program details, relaunch and quit; the last two reply first and
 * act from a timer.
 */
import { channels as table } from "../../common/channels";
import type { Host } from "../../host";
import type { MainChannels } from "../channels";
import type { Life } from "./life";

interface Options {
  channels: MainChannels;
  host: Host;
  life: Life;
  name: string;
  version: string;
}

// The page hears the answer before its window goes.
const RELAUNCH_WAIT = 80;
const QUIT_WAIT = 60;

const OK = { ok: true } as const;

export function answerApp({ channels, host, life, name, version }: Options) {
  channels.handle(table.app.info, () => ({
    name,
    version,
    platform: process.platform,
    shell: process.versions.node,
  }));
  channels.handle(table.app.relaunch, async () => {
    // True ends it here: the page still gets ok, but no relaunch is scheduled and force is not
    // called.
    if (await life.keepsEdits()) return OK;
    life.force();
    // Passed without its object, so relaunch must not rely on "this".
    setTimeout(host.lifecycle.relaunch, RELAUNCH_WAIT);
    return OK;
  });
  channels.handle(table.app.quit, () => {
    life.force();
    setTimeout(host.lifecycle.quit, QUIT_WAIT);
    return OK;
  });
}
