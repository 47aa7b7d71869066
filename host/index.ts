import { join } from "node:path";
import { type Channels, createChannels } from "./channels";
import { type Clipboard, createOwnClipboard } from "./clipboard";
import { createDialogs, type Dialogs } from "./dialogs";
import { takeInstanceLock } from "./instance";
import { createLifecycle, type Lifecycle } from "./lifecycle";
import { createPictures, type Pictures } from "./pictures";
import { openSecretBox, type SecretBox, systemKeychain } from "./secrets";
import { type HostServer, startServer } from "./server";
import { systemChooser } from "./system/chooser";
import { type OpenPath, systemOpener } from "./system/open";
import { run } from "./system/run";
import { createHeadlessWindows, type Windows } from "./windows";

export interface HostOptions {
  name: string;
  /** All pages live at names below `<domain>`, for example "kelvo.localhost". */
  domain: string;
  dataDir: string;
  /** The folder that holds the built `wire.js`. */
  wireDir: string;
  headless: boolean;
}

/** The desktop as the program sees it. */
export interface Host {
  server: HostServer;
  channels: Channels;
  windows: Windows;
  dialogs: Dialogs;
  clipboard: Clipboard;
  pictures: Pictures;
  secrets: SecretBox;
  /** Absent without a screen, or where the system has no program for it. */
  openPath?: OpenPath;
  lifecycle: Lifecycle;
}

export async function startHost(options: HostOptions): Promise<Host> {
  const dataDir = join(options.dataDir, "host");
  const log = (line: string) => console.log(`[host] ${line}`);
  const keychain = systemKeychain({ service: options.name, dataDir, run });
  const secrets = openSecretBox(keychain, log);
  const server = await startServer({
    domain: options.domain,
    dataDir,
    wireDir: options.wireDir,
  });
  const channels = createChannels(server);
  const windows = createHeadlessWindows(channels, (window) =>
    console.log(`[kelvo] open ${server.keyedAddress(window.origin, window.path)}`),
  );
  const lifecycle = createLifecycle(async () => {
    await windows.destroyAll();
    await server.close();
  });
  return {
    server,
    channels,
    windows,
    dialogs: createDialogs(channels, windows, options.headless ? undefined : systemChooser(run)),
    clipboard: createOwnClipboard(),
    pictures: createPictures(),
    secrets: await secrets,
    openPath: options.headless ? undefined : systemOpener(run),
    lifecycle,
  };
}

export type { Page } from "./channels";
export type { Clipboard, ClipboardContent } from "./clipboard";
export type { ChooserOptions, Dialogs, MessageOptions } from "./dialogs";
export type { FileFilter } from "./page/questions";
export type { PictureChange, PictureSource, Pictures } from "./pictures";
export type { SecretBox } from "./secrets";
export { type SchemeHandler, serveFolder } from "./server";
export type { PageWindow } from "./windows";
export { takeInstanceLock };
