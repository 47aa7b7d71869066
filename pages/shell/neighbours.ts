import type { CitationAsset } from "../canvas/commands/assets";
import type { CanvasNode } from "../canvas/core/types";
import type { ChatAction, ChatContext } from "../canvas/tools/chat-actions";
import type { DramaCard } from "../canvas/tools/drama-cards";

/** The canvas's page object, as far as the shell uses it. Its script runs after the shell's. */
export interface CanvasPage {
  addNode(type: string, fields?: Record<string, unknown>): unknown;
  getProjectName(): string;
  getState(): { nodes: CanvasNode[] };
  setProject(name: string): void;
  /** Answers the name that the shown project has afterwards. */
  renameCurrentProject(name: string): Promise<string>;
  /** Also for a project that is not shown; `renamed` is told when the name changes, and when it changes back. */
  renameProject(from: string, to: string, renamed?: (from: string, to: string) => void): Promise<boolean>;
  forgetProject(name: string): void;
  /** Somebody else has made a project of this name: whatever it meant before is over. */
  projectMade(name: string): void;
  flushSave(reason: string): Promise<unknown>;
  /** Also for a project that is not shown; answers whether it is on disk. */
  flushSaveFor(name: string, reason: string): Promise<boolean>;
  scheduleSave(reason: string): void;
  /** Puts what a plain reply proposes on the project's canvas; answers the new nodes. */
  addChatActions(
    actions: ChatAction[],
    context: ChatContext,
  ): Promise<{ id: string; type: string; title?: string }[]>;
  projectAssets(): { id: string; title: string; src: string; kind: "image" | "video" | "audio" }[];
  projectCitationAssets(): CitationAsset[];
  /** What was last copied on the canvas. */
  clipboardSnapshot(): {
    text: string;
    stale: boolean;
    nodes: { id: string; title: string; kind: string; text: string }[];
  };
  getExportableNodes(): any[];
  importLocalPaths(paths: (string | { path: string; name?: string; type?: string })[]): Promise<number>;
  afterNavigate(): void;
  resize(): void;
  clearDemoNodes(): boolean;
  setDraft(text: string): void;
  /** Shows a decision on the project's canvas; once it is taken, its record stays there. */
  syncDramaCard(projectName: string, card: DramaCard, open: boolean): Promise<void>;
  fit(): void;
  showHelp(): void;
  /** Models and voices may be others with this key. */
  refreshGatewayLists(): void;
}

/** Nothing, or an object without some of its members, while the canvas is not there yet. */
export const canvas = (): Partial<CanvasPage> | undefined => (window as any).canvasDemo;

/** The gateway and the agent; nothing when the page runs outside the desktop application. */
export const miraboBridge = () => window.kelvoDesktop?.mirabo;

interface PageObjects {
  kelvoSkillsPage: { show(): void };
  kelvoCharactersPage: { show(): void; syncSafety(): void };
  kelvoSchedulesPage: { show(): void };
}

/** The object that a page script publishes for the shell, if it has run. */
export const pageObject = <Name extends keyof PageObjects>(
  name: Name,
): Partial<PageObjects[Name]> | undefined => (window as any)[name];
