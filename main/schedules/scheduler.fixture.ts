import { createScheduler, type SchedulerOptions } from "./scheduler";
import { createScheduleStore } from "./store";

/** A scheduler over a folder, with nobody around it but whom a test names; secrets are sealed for all to see. */
export function schedulerOver(
  userData: string,
  surroundings: Pick<SchedulerOptions, "run"> & Partial<SchedulerOptions>,
) {
  const secrets = {
    seal: (text: unknown) => `sealed:${text}`,
    open: (text: unknown) => String(text).replace("sealed:", ""),
  };
  return createScheduler({
    store: createScheduleStore({ userData, secrets, log: () => {} }),
    leftBy: () => undefined,
    payer: () => null,
    tell: async () => [],
    onChanged: () => {},
    onSettingsChanged: () => {},
    onProjectSync: () => {},
    keepAwake: () => false,
    hasActiveChannels: () => false,
    log: () => {},
    ...surroundings,
  });
}
