import { call } from "./define";

/** The only form in which the account's user is stored or shown. */
export type PublicUser = Record<string, any>;

export const account = {
  session: call<any, any>("kelvo:mirabo:auth:session"),
  sendSms: call<any, any>("kelvo:mirabo:auth:send-sms"),
  verifySms: call<any, any>("kelvo:mirabo:auth:verify-sms"),
  logout: call<void, any>("kelvo:mirabo:auth:logout"),
  setAvatar: call<any, any>("kelvo:mirabo:auth:set-avatar"),
};

export const points = {
  overview: call<any, any>("kelvo:points:overview"),
  usage: call<any, any>("kelvo:points:usage"),
  plans: call<any, any>("kelvo:points:plans"),
  createOrder: call<any, any>("kelvo:points:create-order"),
  order: call<any, any>("kelvo:points:order"),
  qr: call<any, any>("kelvo:points:qr"),
  ensureKey: call<any, any>("kelvo:points:ensure-key"),
};
