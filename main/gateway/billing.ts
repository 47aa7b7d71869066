import { at, fieldsOf, numberOrNull } from "../../common/values";

/** What a reply of the gateway says about money; null where it says nothing. */
export function billingOf(reply: unknown) {
  const { cost_credits, reserved_credits, key_budget = null } = fieldsOf(at(reply, "mirabo"));
  return {
    credits: numberOrNull(cost_credits),
    reserved: numberOrNull(reserved_credits),
    budget: key_budget as number | null,
  };
}
