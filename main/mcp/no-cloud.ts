/*
 * Gives callers an object whose readings are blank, whose start, save and rotate reject, and whose
 * other methods do nothing.
 */
import type { CloudAddresses } from "./types";

/** Stands in where no address in the cloud can be had. */
export function noCloud(): CloudAddresses {
  // Being async, it hands the error over as a rejected promise, not as a throw.
  const refuse = async () => {
    throw new Error("此版本无法自动创建云端 MCP 地址");
  };
  const nothing = async () => undefined;
  return {
    current: () => null,
    status: () => ({
      cloudUrl: "",
      cloudToken: "",
      cloudAgentPrompt: "",
      cloudAgentCopyPrompt: "",
      cloudAutomatic: false,
      cloudPublicVerified: false,
      cloudStarting: false,
      cloudError: "",
    }),
    start: refuse,
    save: refuse,
    rotate: refuse,
    invalidate: () => undefined,
    serviceMoved: nothing,
    close: nothing,
  };
}
