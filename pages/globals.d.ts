import type { KelvoDesktop } from "../common/channels";
import type { HostWire } from "./bridge/wire";
import type { CanvasApi } from "./canvas/api";
import type { CharactersPage } from "./characters";
import type { SchedulesPage } from "./schedules";
import type { Replica } from "./shell/replica";
import type { SkillsPage } from "./skills";
import type { ViralPage } from "./viral";

declare global {
  interface Window {
    hostWire?: HostWire;
    /** Until the clipboard holds the last copy; see `copyUnderWay`. */
    copyUnderWay?: Promise<unknown>;
    /** The main process; absent when the page is opened without the program. */
    kelvoDesktop?: KelvoDesktop;
    /** The shell; exists once its script has run. */
    replica?: Replica;
    /** The canvas; exists once its script has run, which is after the shell's. */
    canvasDemo?: CanvasApi;
    kelvoSchedulesPage?: SchedulesPage;
    kelvoSkillsPage?: SkillsPage;
    kelvoViralPage?: ViralPage;
    kelvoCharactersPage?: CharactersPage;
  }
}
