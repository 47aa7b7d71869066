/*
 * Describes the calls for app information, relaunch, quit and window actions; these constants hold
 * only channel names and types, and send nothing themselves.
 */
import { call } from "./define";

export interface AppInfo {
  name: string;
  version: string;
  platform: string;
  shell: string;
}

export const app = {
  info: call<void, AppInfo>("kelvo:app-info"),
  relaunch: call<void, { ok: true }>("kelvo:app:relaunch"),
  quit: call<void, { ok: true }>("kelvo:app:quit"),
};

export type WindowAction = "minimize" | "toggle-maximize" | "close";
/**
 * `windowAction` may answer null instead, so check before reading a flag.
 */
export interface WindowState {
  maximized: boolean;
  minimized: boolean;
}

/** Members that stand on the bridge itself, outside any group. */
export const top = {
  windowAction: call<WindowAction, WindowState | null>("kelvo:window-action"),
};
