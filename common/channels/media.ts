import type { SavedMediaFile } from "../gateway";
import type {
  ClipboardData,
  ClipboardWrite,
  ClipboardWritten,
  DocumentText,
  DownloadedLink,
  ExportedFile,
  ExportLiveRequest,
  ExportRequest,
  ImportedFile,
  ImportedItem,
  LinkServiceCheck,
  LinkServiceStatus,
  LivePhoto,
  LivePhotoRequest,
  MediaFileKind,
  MuxedVideo,
  MuxRequest,
  PickedFiles,
  ResolvedLink,
  SaveMediaRequest,
  YtdlpState,
} from "../records/media";
import { call, type Envelope } from "./define";

/** Pages read these envelopes themselves. */
const answering = <Request, Data>(channel: string) => call<Request, Envelope<Data>>(channel);
/** The same where the user may think better of it. */
type Cancelled = { ok: false; canceled: true; error?: undefined };
const asking = <Request, Data>(channel: string) => call<Request, Envelope<Data> | Cancelled>(channel);

/** Files in and out of the media folder, and share links. */
export const media = {
  save: answering<SaveMediaRequest, SavedMediaFile>("kelvo:media:save"),
  pickFiles: answering<{ title?: string; kinds?: MediaFileKind[] } | undefined, PickedFiles>(
    "kelvo:media:pick-files",
  ),
  /** Documents come as their text. */
  importFiles: answering<{ paths: string[] }, { items: ImportedItem[] }>("kelvo:media:import-files"),
  /** Every file is copied, whatever it is. */
  importPaths: answering<{ paths: string[] }, { files: ImportedFile[] }>("kelvo:media:import-paths"),
  /** Deletes a file that a page has just brought in and cannot use; no other. */
  discard: answering<{ mediaUrl: string }, void>("kelvo:media:discard"),
  export: asking<ExportRequest, ExportedFile>("kelvo:media:export"),
  exportLive: asking<ExportLiveRequest, { dir: string; files: ExportedFile[] }>("kelvo:media:export-live"),
  /** Packs a picture and the film that begins with it as photos that phones play. */
  livePhoto: answering<LivePhotoRequest, LivePhoto>("kelvo:media:live-encode"),
  muxRefAudio: answering<MuxRequest, MuxedVideo>("kelvo:media:mux-ref-audio"),
  probe: answering<{ url: string }, ResolvedLink>("kelvo:media:probe"),
  download: answering<{ url: string; info?: ResolvedLink | null }, DownloadedLink>("kelvo:media:download"),
  ytdlpInstall: answering<void, YtdlpState>("kelvo:media:ytdlp-install"),
  tikhubStatus: answering<void, LinkServiceStatus>("kelvo:media:tikhub-status"),
  tikhubSave: answering<{ apiKey?: string; baseUrl?: string; mainland?: boolean }, LinkServiceStatus>(
    "kelvo:media:tikhub-save",
  ),
  tikhubCheck: answering<void, LinkServiceCheck>("kelvo:media:tikhub-check"),
};

export const clipboard = {
  read: answering<void, ClipboardData>("kelvo:clipboard:read"),
  write: answering<ClipboardWrite, ClipboardWritten>("kelvo:clipboard:write"),
};

export const doc = {
  extract: answering<string, DocumentText>("kelvo:doc:extract"),
};
