import type { Host } from "../host";
import { createMainChannels } from "./channels";
import type { Settings } from "./settings";
import { createPreferences } from "./shell/preferences";
import { createSecretStore } from "./shell/secret-store";
import { answerProjects } from "./stores/channels";
import { createProjectStore } from "./stores/project-store";

export interface Surroundings {
  host: Host;
  settings: Settings;
  /** The folder of all stores. */
  userData: string;
  /** The folder that holds the application's own files. */
  appRoot: string;
  log: (line: string) => void;
}

/** Creates every service once, in the order in which they need each other; read from top to bottom. */
export function startServices({ host, userData, log }: Surroundings) {
  const channels = createMainChannels(host);
  const secrets = createSecretStore(host.secrets);
  const preferences = createPreferences({ dir: userData, log });
  const projects = createProjectStore({ userData, log });
  answerProjects(channels, projects);
  return { channels, secrets, preferences, projects };
}
