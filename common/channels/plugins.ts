import type { HostAnswer, HubEvent, PanelConfig, PanelName, PluginRow, Theme } from "../plugins/records";
import type { Fields } from "../values";
import { call, event, notice } from "./define";

export interface PluginAsk {
  id?: string;
  pluginId?: string;
  instance?: string;
  message?: string;
  reset?: boolean;
  maxSteps?: number;
}

export interface PluginReply {
  ok: boolean;
  reply: string;
  error?: string;
}

/** Between the host and whichever page holds a panel's frame. */
export const relay = {
  relayCall: call<PanelName & { op: string; payload: Fields }, unknown>("kelvo:hub:call"),
  onRelayEvent: event<PanelName & HubEvent>("kelvo:hub:event"),
  /** The page had lost the program, and has found it again. */
  onReconnected: event<void>("host:reconnected"),
};

/** All that the page of a panel window may ask beside the relay. */
export const panelWindow = {
  attachWindow: call<void, PanelConfig & { instance: string; description: string; card: boolean }>(
    "kelvo:plugin:window:attach",
  ),
  expandCard: notice<void>("kelvo:plugin:card-expand"),
};

export const plugins = {
  ...relay,
  list: call<void, { ok: true; data: PluginRow[] }>("kelvo:plugin:list"),
  paneConfig: call<{ id: string }, HostAnswer<PanelConfig>>("kelvo:plugin:pane:config"),
  attachPane: call<PanelName, HostAnswer<PanelName & { pane: true }>>("kelvo:plugin:pane:attach"),
  detachPane: call<PanelName, HostAnswer<PanelName & { pane: false; detached: boolean }>>(
    "kelvo:plugin:pane:detach",
  ),
  onPaneClose: event<PanelName>("kelvo:plugin:pane:close"),
  /** Without an instance it goes to every panel. */
  emitHubEvent: notice<{ instance: string } & HubEvent>("kelvo:hub:emit"),
  onHubRequest: event<{ requestId: string; op: string; payload: Fields }>("kelvo:hub:request"),
  hubReply: notice<{ requestId: string; ok: boolean; data?: unknown; error?: string }>("kelvo:hub:reply"),
  onHubNotify: event<{ message: string; kind: string; pluginId: string; instance: string }>(
    "kelvo:hub:notify",
  ),
  syncTheme: notice<{ theme: Theme }>("kelvo:host:theme"),
  ask: call<PluginAsk, PluginReply>("kelvo:plugins:ask"),
};
