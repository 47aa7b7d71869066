import { call } from "./define";

/** Files in and out of the media folder, and share links. */
export const media = {
  pickFiles: call<any, any>("kelvo:media:pick-files"),
  importFiles: call<any, any>("kelvo:media:import-files"),
  importPaths: call<any, any>("kelvo:media:import-files"),
  save: call<any, any>("kelvo:media:save"),
  export: call<any, any>("kelvo:media:export"),
  exportLive: call<any, any>("kelvo:media:export-live"),
  probe: call<any, any>("kelvo:media:probe"),
  download: call<any, any>("kelvo:media:download"),
  ytdlpInstall: call<void, any>("kelvo:media:ytdlp-install"),
  muxRefAudio: call<any, any>("kelvo:media:mux-ref-audio"),
  tikhubStatus: call<void, any>("kelvo:media:tikhub-status"),
  tikhubSave: call<any, any>("kelvo:media:tikhub-save"),
  tikhubCheck: call<void, any>("kelvo:media:tikhub-check"),
};

export const clipboard = {
  read: call<void, any>("kelvo:clipboard:read"),
  write: call<any, any>("kelvo:clipboard:write"),
};

export const doc = {
  extract: call<any, any>("kelvo:doc:extract"),
};
