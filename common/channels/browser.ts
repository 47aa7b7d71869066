import type { PlatformId } from "../platforms";
import type {
  ActionRequest,
  ActionResult,
  Bounds,
  BoundsReport,
  BrowserState,
  Cleared,
  ClearRequest,
  FileInputList,
  LoginOpened,
  LoginProgress,
  LoginRequest,
  LoginStatus,
  MaskedVisionConfig,
  PageMediaScan,
  ProfileListing,
  ProfileResult,
  PublishPostRequest,
  PublishPostResult,
  Refusal,
  SavedPageMedia,
  Surface,
  SurfaceFrame,
  SurfaceInput,
  UploadFilesRequest,
  UploadFilesResult,
  ViewportShot,
  VisionPatch,
} from "../records/browser";
import { call, event, notice } from "./define";

type Reply<Data> = { ok: true; data: Data } | Refusal;
type OfTab = { tabId?: string } | undefined;
type OfProfile = { profileId?: string; id?: string };
type Described = { name?: string; platform?: string; note?: string };

/** The embedded browser. Failures carry a plain text. */
export const browser = {
  state: call<void, Reply<BrowserState>>("kelvo:browser:state"),
  open: call<{ url?: string; newTab?: boolean; waitLoad?: boolean } | undefined, Reply<BrowserState>>(
    "kelvo:browser:open",
  ),
  close: call<void, Reply<BrowserState>>("kelvo:browser:close"),
  setBounds: call<BoundsReport, { ok: true; bounds: Bounds; visible: boolean }>("kelvo:browser:set-bounds"),
  navigate: call<{ url: string; tabId?: string }, { ok: true; tabId: string; url: string } | Refusal>(
    "kelvo:browser:navigate",
  ),
  action: call<ActionRequest & { action: string }, ActionResult>("kelvo:browser:action"),

  extractMedia: call<OfTab, Reply<PageMediaScan>>("kelvo:browser:extract-media"),
  captureToCanvas: call<
    { tabId?: string; format?: string; title?: string } | undefined,
    Reply<{ kind: "image" } & Omit<ViewportShot, "ok" | "tabId" | "dataUrl" | "bytes">>
  >("kelvo:browser:capture-to-canvas"),
  importMedia: call<{ url: string; kind?: string; title?: string; tabId?: string }, Reply<SavedPageMedia>>(
    "kelvo:browser:import-media",
  ),
  listFileInputs: call<OfTab, FileInputList>("kelvo:browser:list-file-inputs"),
  uploadFiles: call<UploadFilesRequest, UploadFilesResult>("kelvo:browser:upload-files"),
  publishPost: call<PublishPostRequest, PublishPostResult>("kelvo:browser:publish-post"),

  getConfig: call<void, Reply<MaskedVisionConfig>>("kelvo:browser:config-get"),
  saveConfig: call<VisionPatch, Reply<MaskedVisionConfig>>("kelvo:browser:config-save"),

  listProfiles: call<void, Reply<ProfileListing>>("kelvo:browser:profiles-list"),
  profilesCookieStatus: call<void, Reply<ProfileListing>>("kelvo:browser:profiles-cookie-status"),
  createProfile: call<Described & { switchTo?: boolean; url?: string }, ProfileResult>(
    "kelvo:browser:profile-create",
  ),
  switchProfile: call<{ profileId?: string; profile?: string; url?: string }, ProfileResult>(
    "kelvo:browser:profile-switch",
  ),
  renameProfile: call<OfProfile & Described, ProfileResult>("kelvo:browser:profile-rename"),
  deleteProfile: call<OfProfile, { ok: true; deletedId: string; state: BrowserState } | Refusal>(
    "kelvo:browser:profile-delete",
  ),
  clearProfile: call<ClearRequest, Cleared | Refusal>("kelvo:browser:profile-clear"),

  /** With a whole number as `requestId`, each platform's result is also told as soon as it is known. */
  checkCreatorLogins: call<
    { profileId?: string; requestId?: number } | undefined,
    Reply<{ profileId: string; statuses: Record<PlatformId, LoginStatus> }>
  >("kelvo:browser:check-creator-logins"),
  openPlatformLogin: call<LoginRequest, LoginOpened | Refusal>("kelvo:browser:platform-login"),

  onState: event<BrowserState>("kelvo:browser:state"),
  /** Somebody else opens the browser: the pane shows itself and reports its rectangle. */
  onOpenRequest: event<{ url: string }>("kelvo:browser:open-request"),
  onCreatorLoginStatus: event<LoginProgress & { requestId: number }>("kelvo:browser:creator-login-status"),

  onFrame: event<SurfaceFrame>("kelvo:browser:frame"),
  /** How the pointer looks over what it has come upon, as a style names it. */
  onPointer: event<{ surface: Surface; cursor: string }>("kelvo:browser:pointer"),
  /** The page has copied this at the user's press: a text, or a picture's data address. */
  onCopied: event<{ surface: Surface; copying?: true; copied?: string; copiedPicture?: string }>(
    "kelvo:browser:copied",
  ),
  input: notice<{ surface: Surface; event: SurfaceInput }>("kelvo:browser:input"),
  /** Files that the user lets fall on the shown page, by their paths. */
  drop: notice<{ surface: Surface; x: number; y: number; files: string[] }>("kelvo:browser:drop"),
  /** The text that is selected in the shown page. */
  selection: call<{ surface: Surface }, string>("kelvo:browser:selection"),
  /** The sheet is to open or come to the front under this title; null closes it. */
  onSheet: event<{ title: string } | null>("kelvo:browser:sheet"),
  /** Something that a page wanted was refused. */
  onRefusal: event<{ message: string }>("kelvo:browser:refusal"),
};
