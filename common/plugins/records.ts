import type { Fields } from "../values";

export interface PluginMethod {
  name: string;
  description: string;
  timeoutMs: number;
  readOnly: boolean;
}

/** A folder of plugins/, as its manifest describes it. */
export interface PluginRecord {
  id: string;
  name: string;
  description: string;
  version: string;
  width: number;
  height: number;
  /** "launcher" first shows a small card. */
  displayMode: string;
  instructions: string;
  methods: PluginMethod[];
  methodCount: number;
  /** It says how the agent is to work it. */
  agentReady: boolean;
  ok: boolean;
  errors: string[];
}

export interface PluginRow extends PluginRecord {
  open: boolean;
  instances: string[];
  cards: string[];
}

/** One panel of a plugin; the default instance is the empty text. */
export interface PanelName {
  id: string;
  instance: string;
}

export type Theme = "light" | "dark";

export interface PanelConfig {
  id: string;
  name: string;
  /** The entry page, with theme and locale in its query. */
  src: string;
  width: number;
  height: number;
}

export type HostAnswer<Data> = { ok: true; data: Data } | { ok: false; error: string; code?: string };

/** A medium of the canvas as a panel sees it. */
export interface HubResource {
  assetId: string;
  id: string;
  url: string;
  path: string;
  name: string;
  kind: string;
  mime: string;
  width: number | null;
  height: number | null;
}

export interface HubTextItem {
  kind: "text";
  nodeId: string;
  title: string;
  text: string;
}

/** Of several pictures that are ordered together: which this one is, from 0. They stand in a row. */
export interface InRow {
  at: number;
  of: number;
}

export interface HubModel {
  id: string;
  label: string;
  credits: number | null;
  maxRefImages: number;
}

export interface HubDocument {
  canceled?: boolean;
  name?: string;
  text?: string;
}

/** How a run ended. */
export interface DagEnvelope {
  status: "succeeded" | "failed";
  run_id: string;
  credits?: number | null;
  /** After a success: why the canvas does not show the pictures. The user has been told. */
  error?: string;
  asset_outputs: {
    status: "finished";
    url: string;
    path: string;
    name: string;
    index: number;
    assetId: string;
  }[];
}

export interface HubEvent {
  event: string;
  data: unknown;
}

/** What a panel's frame asks of the page that holds it, and what that page sends back. */
export type FrameCall = { call: number; op: string; payload: Fields };
export type HolderMessage = { answer: number; data?: unknown; error?: string } | HubEvent;

export const HUB_CHANGED = "canvas:incoming";
/** The code of a refusal: the program does not know the pane from which a question came. */
export const NOT_ATTACHED = "not_attached";
/** The host has a panel run one of its methods. */
export const METHOD_REQUEST = "plugin:request";
/** What the host told in the last moments has not arrived, and it may have forgotten what it was told. */
export const HOST_FOUND_AGAIN = "host:found";
/** The launcher card is to give way to the panel. */
export const CARD_EXPANDED = "card:expand";

export const isReadOnlyMethod = (name: string) =>
  /(?:^|\.)(?:get|list|read|snapshot|describe|status|query|inspect|check)$/i.test(name);
