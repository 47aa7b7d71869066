import {
  DEFAULT_AUDIO_MODEL,
  DEFAULT_IMAGE_MODEL,
  KELVO_DEFAULT_VIDEO_MODEL,
} from "../../common/models/catalogue";
import type { FolderAsset } from "../../common/records/folders";
import type { ChatAttachment, ChatEntry, QuestionEntry, RunRecord } from "../conversation/records";
import type { ChatSuggestion } from "../conversation/suggestions/rules";
import { readStoredFolders, readStoredProjects } from "./library/stored";
import {
  readStoredDefaultModels,
  readStoredHiddenModels,
  readStoredSuggestionsDismissed,
  readStoredThinkingLevel,
} from "./preferences";
import type { FolderMeta, ProjectMeta } from "./records";

export const ROUTES = ["home", "projects", "skills", "characters", "schedules", "viral", "canvas"] as const;
export type Route = (typeof ROUTES)[number];

export type Theme = "light" | "dark";
export type SortMode = "updated" | "created" | "name";
export type MediaType = "image" | "video" | "audio";
export type ThinkingLevel = "auto" | "low" | "high";
export type ComposerScope = "home" | "chat";
export type PickerKind = "skill" | "model" | "version" | "thinking" | "mention";

/** The model ids that a new conversation starts with; `chat` was once an index into the chat models. */
export interface DefaultModels {
  chat?: string | number;
  image?: string;
  video?: string;
  audio?: string;
}

/** Keyed by project name or folder id; made without inherited keys, so that any name is a safe key. */
export type NameMap<Value> = Record<string, Value>;
export const nameMap = <Value>(): NameMap<Value> => Object.create(null);

/** The one global record of the page. Only the shell changes it; other page scripts read it. */
export interface ShellState {
  route: Route;
  folders: FolderMeta[];
  projects: ProjectMeta[];
  activeKind: "local";
  /** The library's tab: "all", "ungrouped" or a folder id. */
  activeFolderFilter: string;
  /** The folder of canvases made on the home page; empty means 未分组. */
  selectedFolderId: string;
  ungroupedCollapsed: boolean;
  folderAssetsCache: NameMap<{ fetchedAt: number; items: FolderAsset[]; loading: boolean }>;
  agentTools: "auto" | "on" | "off";
  keyword: string;
  sortMode: SortMode;
  theme: Theme;
  sidebarCollapsed: boolean;
  recentExpanded: boolean;
  recentBatchMode: boolean;
  recentBatchSelected: Set<string>;
  projectsBatchMode: boolean;
  projectsBatchSelected: Set<string>;

  composerPicker: PickerKind | null;
  pickerTrigger: HTMLElement | null;
  activeModelType: MediaType;
  imageModelId: string;
  videoModelId: string;
  audioModelId: string;
  unlockedModels: boolean;
  nsfwUnlocked: boolean;
  v3ModelIndex: number;
  /** The user has chosen it since the page was opened. */
  v3ModelChosen: boolean;
  skillTab: string;
  skillQuery: string;
  skillCursor: number;
  modelTab: string;
  previewSkillId: string;
  thinkingLevel: ThinkingLevel;
  defaultModels: DefaultModels;
  hiddenModelIds: Set<string>;
  skillId: string;
  skillFromComposer: boolean;
  skillScope: "" | "chatInput" | "homePrompt";
  composerGhost: { inputId: string; text: string } | null;

  runs: NameMap<RunRecord>;
  pendingQuestions: NameMap<QuestionEntry>;
  choiceCollapsedByProject: NameMap<boolean>;
  attachmentBusy: boolean;
  homeMentions: ChatAttachment[];
  chatMentions: ChatAttachment[];
  composerInsertion: {
    scope: ComposerScope;
    inputId: string;
    start: number;
    end: number;
    query: string;
  } | null;
  composerQuery: string;
  chatSuggestions: ChatSuggestion[];
  suggestionsDismissed: boolean;
  replacingAttachment: { scope: ComposerScope; id: string } | null;
  chatSessions: NameMap<ChatEntry[]>;
  /** The folder chosen for a project's runs, where it is not the project's own. */
  agentRoots: NameMap<string>;
  /** Credits spent per project; absent until the first run reports some. */
  agentSpent?: NameMap<number>;
}

export const createState = (): ShellState => ({
  route: "home",
  folders: readStoredFolders(),
  projects: readStoredProjects(),
  activeKind: "local",
  activeFolderFilter: "all",
  selectedFolderId: "",
  ungroupedCollapsed: false,
  folderAssetsCache: nameMap(),
  agentTools: "auto",
  keyword: "",
  sortMode: "updated",
  theme: "light",
  sidebarCollapsed: false,
  recentExpanded: false,
  recentBatchMode: false,
  recentBatchSelected: new Set(),
  projectsBatchMode: false,
  projectsBatchSelected: new Set(),

  composerPicker: null,
  pickerTrigger: null,
  activeModelType: "video",
  imageModelId: DEFAULT_IMAGE_MODEL,
  videoModelId: KELVO_DEFAULT_VIDEO_MODEL,
  audioModelId: DEFAULT_AUDIO_MODEL,
  unlockedModels: false,
  nsfwUnlocked: false,
  v3ModelIndex: 0,
  v3ModelChosen: false,
  skillTab: "all",
  skillQuery: "",
  skillCursor: 0,
  modelTab: "chat",
  previewSkillId: "",
  thinkingLevel: readStoredThinkingLevel(),
  defaultModels: readStoredDefaultModels(),
  hiddenModelIds: readStoredHiddenModels(),
  skillId: "",
  skillFromComposer: false,
  skillScope: "",
  composerGhost: null,

  runs: nameMap(),
  pendingQuestions: nameMap(),
  choiceCollapsedByProject: nameMap(),
  attachmentBusy: false,
  homeMentions: [],
  chatMentions: [],
  composerInsertion: null,
  composerQuery: "",
  chatSuggestions: [],
  suggestionsDismissed: readStoredSuggestionsDismissed(),
  replacingAttachment: null,
  chatSessions: nameMap(),
  agentRoots: nameMap(),
});
