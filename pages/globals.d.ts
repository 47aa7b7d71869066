import type { KelvoDesktop } from "../common/channels";
import type { HostWire } from "./bridge/wire";

declare global {
  interface Window {
    hostWire?: HostWire;
    /** The main process; absent when the page is opened without the program. */
    kelvoDesktop?: KelvoDesktop;
  }
}
