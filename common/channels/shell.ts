import { call, event } from "./define";

export const legal = {
  docs: call<void, any>("kelvo:legal:docs"),
  doc: call<any, any>("kelvo:legal:doc"),
  status: call<void, any>("kelvo:legal:status"),
  accept: call<any, any>("kelvo:legal:accept"),
};

export const updater = {
  info: call<void, any>("kelvo:update:info"),
  check: call<any, any>("kelvo:update:check"),
  download: call<void, any>("kelvo:update:download"),
  install: call<void, any>("kelvo:update:install"),
  setAuto: call<any, any>("kelvo:update:auto"),
  setFeed: call<any, any>("kelvo:update:feed"),
  onEvent: event<any>("kelvo:update:event"),
};
