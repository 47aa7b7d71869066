/** Records of the embedded browser. */
import type { PlatformId } from "../platforms";

export const DEFAULT_PROFILE_ID = "default";
export const DEFAULT_PROFILE_NAME = "默认账号";

export interface Refusal {
  ok: false;
  error: string;
}

/** An account space as it is stored. */
export interface BrowserProfile {
  id: string;
  name: string;
  platform: PlatformId | "all";
  note: string;
  partition: string;
  createdAt: string;
}

export interface ListedProfile extends Omit<BrowserProfile, "createdAt"> {
  isDefault: boolean;
  active: boolean;
  tabCount: number;
  cookieStatus?: CookieStatus;
}

export interface ProfileListing {
  activeProfileId: string;
  activeProfileName: string;
  profiles: ListedProfile[];
}

export type LoginStatus = "signed-in" | "signed-out" | "unknown";

export interface PlatformCookies {
  loggedIn: boolean;
  cookieCount: number;
  /** Names only. */
  authCookies: string[];
  creatorLoggedIn?: boolean;
  commerceLoggedIn?: boolean;
  /** What the platform's own page said in the last minutes. */
  creatorLoginStatus?: Exclude<LoginStatus, "unknown">;
}
export type CookieStatus = Record<PlatformId, PlatformCookies>;

export interface ListedTab {
  id: string;
  url: string;
  title: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  lastError: string;
  /** What its user must know before working in it; empty when there is nothing. */
  warning: string;
}

/** Always that of the active account space. */
export interface BrowserState extends ProfileListing {
  open: boolean;
  visible: boolean;
  activeTabId: string;
  activeUrl: string;
  activeTitle: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  tabs: ListedTab[];
  ai: { busy: boolean; tip: string };
  /** The port of the practice sites, while they stand in for the platforms. */
  practiceSites?: number;
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface BoundsReport extends Partial<Bounds> {
  visible?: boolean;
  open?: boolean;
  /** The screen's pixels to one of the page. */
  scale?: number;
}

export interface ActionRequest {
  url?: string;
  tabId?: string;
  tab_id?: string;
  profile?: string;
  profileId?: string;
  profile_id?: string;
}

export type ProfileResult =
  { ok: true; profile: Omit<BrowserProfile, "createdAt">; state: BrowserState } | Refusal;

export type ActionResult =
  ({ ok: true; state?: BrowserState; tabId?: string } & Partial<ProfileListing>) | ProfileResult;

export interface ClearRequest {
  profileId?: string;
  platform?: string;
  origin?: string;
  clearCache?: boolean;
  reload?: boolean;
}

export interface Cleared {
  ok: true;
  profileId: string;
  profileName: string;
  platform: string;
  origin: string;
  clearedAt: string;
  state: BrowserState;
}

export interface LoginRequest {
  profileId?: string;
  platform?: string;
  mode?: string;
  targetUrl?: string;
  /** In a sheet above everything, and answered when that has closed; else in the pane. */
  windowed?: boolean;
}

export interface LoginOpened {
  ok: true;
  platform: PlatformId;
  mode: "creator" | "commerce";
  profileId: string;
  url: string;
  state?: BrowserState;
}

export interface LoginProgress {
  profileId: string;
  platform: PlatformId;
  status: LoginStatus;
}

export interface VisionSettings {
  mode: "gateway" | "custom";
  gatewayModel: string;
  customBaseUrl: string;
  customModel: string;
  customFamily: string;
}

export const DEFAULT_VISION_CONFIG: VisionSettings = {
  mode: "gateway",
  gatewayModel: "gemini-4-neon",
  customBaseUrl: "",
  customModel: "",
  customFamily: "gemini",
};

export type MaskedVisionConfig = VisionSettings & { hasApiKey: boolean; apiKeyMasked: string };
export type VisionPatch = Partial<VisionSettings> & { apiKey?: string; clearApiKey?: boolean };

export interface PageImage {
  url: string;
  width: number;
  height: number;
  alt: string;
}

export interface PageVideo {
  url: string;
  isBlob: boolean;
  poster: string;
  width: number;
  height: number;
  durationSec: number;
}

export interface PageMediaScan {
  url: string;
  title: string;
  textPreview: string;
  images: PageImage[];
  videos: PageVideo[];
  tabId: string;
  isShareableVideoPage: boolean;
}

export interface ViewportShot {
  ok: true;
  tabId: string;
  url: string;
  title: string;
  width: number;
  height: number;
  dataUrl: string;
  /** These four only when it was saved. */
  fileName?: string;
  filePath?: string;
  bytes?: number;
  mediaUrl?: string;
}

export interface SavedPageMedia {
  ok: true;
  kind: "image" | "video";
  title: string;
  fileName: string;
  filePath: string;
  bytes: number;
  mediaUrl: string;
  sourceUrl: string;
}

export interface FileInputItem {
  idx: number;
  id: string;
  name: string;
  accept: string;
  multiple: boolean;
  disabled: boolean;
  visible: boolean;
  label: string;
}

export type FileInputList = { count: number; inputs: FileInputItem[] } & (
  | { ok: true; url: string; title: string }
  | Refusal
);

export interface UploadFilesRequest {
  /** Media addresses, file addresses or local paths. */
  files: string[] | string;
  selector?: string;
  accept?: string;
  index?: number;
  tabId?: string;
}

export interface UploadFilesResult {
  ok: boolean;
  error?: string;
  url?: string;
  title?: string;
  uploaded?: { fileName: string; bytes: number }[];
  inputCount?: number;
  inputNames?: string[];
  matchedInput?: FileInputItem;
  totalInputs?: number;
  inputs?: FileInputItem[];
}

/** "preview" fills the page in and stops before its buttons. */
export type SubmitMode = "preview" | "draft" | "direct";

export interface PublishPostRequest {
  platform?: string;
  /** Empty: as the files say. */
  postType?: string;
  /** An id or a name; empty: the active space. */
  profileId?: string;
  files: string[];
  title?: string;
  content?: string;
  tags?: string[];
  submitMode?: SubmitMode;
  aiGenerated?: boolean;
  newTab?: boolean;
  /** False works in an unseen tab and leaves the pane and the active space as they are. */
  notifyRenderer?: boolean;
}

export interface PublishPostResult {
  /** For "draft" and "direct" only when the page itself said so. */
  ok: boolean;
  error?: string;
  message?: string;
  needLogin?: boolean;
  platform?: PlatformId;
  profileId?: string;
  url?: string;
  /** The publish button was pressed: without `ok` the post may be out all the same, and must not be sent again. */
  clickedPublish?: boolean;
  savedDraft?: boolean;
  aiDisclosure?: { checked: boolean };
  filled?: { aiGeneratedChecked: boolean };
}

/** Where a web page is shown: in the pane, or in a sheet above everything. */
export type Surface = "pane" | "sheet";

/** A JPEG of the page, and the page's size in its own pixels. */
export interface SurfaceFrame {
  surface: Surface;
  bytes: Uint8Array;
  width: number;
  height: number;
}

/** What hands do to a shown page. `modifiers` adds Alt 1, Control 2, Meta 4 and Shift 8. */
export type HandInput =
  | ({ type: "mouse"; action: "move" | "down" | "up" } & Record<
      "x" | "y" | "button" | "buttons" | "clicks" | "modifiers",
      number
    >)
  | ({ type: "wheel" } & Record<"x" | "y" | "deltaX" | "deltaY" | "modifiers", number>)
  | { type: "key"; action: "down" | "up"; key: string; code: string; keyCode: number; modifiers: number }
  | { type: "compose" | "text"; text: string };

/** "drawn" makes room for the next frame; "resized" and "close" are the sheet's. */
export type SurfaceInput =
  HandInput | { type: "drawn" } | { type: "resized"; width: number; height: number } | { type: "close" };
