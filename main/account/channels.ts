/*
 * Connects the account and points channels of the shared table to the methods of two services.
 * Every handler is wrapped with an error converter whose fallback message belongs to its area, so
 * the services can simply throw. The handlers hold no state: they take the payload apart and pass
 * its fields on.
 */
import { channels as table } from "../../common/channels";
import type { ErrorRecord } from "../../common/channels/define";
import { enveloped } from "../base/enveloped";
import type { MainChannels } from "../channels";
import type { AuthService } from "./auth-service";
import { errorRecord, MiraboAuthError } from "./errors";
import type { PointsService } from "./points-service";

/**
 * A plain Error keeps its own message and gets an empty hint. Spreading false adds nothing, so for
 * errors of other types the details key is absent rather than null.
 */
const authError = (error: unknown): ErrorRecord => ({
  ...errorRecord(error, "登录服务暂不可用"),
  hint: error instanceof MiraboAuthError ? error.hint : "",
  ...(error instanceof MiraboAuthError && { details: error.details }),
});
const pointsError = (error: unknown) => errorRecord(error, "额度服务暂不可用");

/** A malformed payload fails like the operation itself. */
const answeredWith =
  (toRecord: (error: unknown) => ErrorRecord) =>
  <Payload, Data>(run: (payload: NonNullable<Payload>) => Promise<Data>) =>
    enveloped((payload: Payload) => run(payload ?? ({} as NonNullable<Payload>)), toRecord);

export function registerAuthChannels({ handle }: MainChannels, auth: AuthService) {
  const { session, sendSms, verifySms, logout, setAvatar } = table.account;
  const answer = answeredWith(authError);
  // The method is handed over bare: it runs without its service as this, and gets the payload, or
  // {} when none came, as its argument.
  handle(session, answer(auth.session));
  handle(
    sendSms,
    answer(({ phone }) => auth.sendSms(phone)),
  );
  handle(
    verifySms,
    answer(({ phone, code }) => auth.verifySms(phone, code)),
  );
  handle(logout, answer(auth.logout));
  handle(
    setAvatar,
    answer(({ avatar }) => auth.updateAvatar(avatar)),
  );
}

export function registerPointsChannels({ handle }: MainChannels, points: PointsService) {
  const { overview, ensureKey, plans, createOrder, order, qr, usage } = table.points;
  const answer = answeredWith(pointsError);
  handle(overview, answer(points.overview));
  // Without a payload, force is undefined and becomes false.
  handle(
    ensureKey,
    answer(({ force }) => points.ensureKey({ force: Boolean(force) })),
  );
  handle(plans, answer(points.plans));
  handle(
    createOrder,
    answer(({ planId, keyId, bucket }) => points.createOrder(planId, keyId, bucket)),
  );
  handle(
    order,
    answer(({ orderId }) => points.order(orderId)),
  );
  handle(
    qr,
    answer(({ orderId }) => points.qrImage(orderId)),
  );
  handle(usage, answer(points.usage));
}
