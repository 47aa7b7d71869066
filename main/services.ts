import { startAgent } from "./stages/agent";
import { startAnalysis } from "./stages/analysis";
import { startBrowser } from "./stages/browser";
import { startChatBots } from "./stages/chat-bots";
import { startCloud } from "./stages/cloud";
import { startMedia } from "./stages/media";
import { startPlugins } from "./stages/plugins";
import { startQuickCut } from "./stages/quickcut";
import { type Surroundings, startShell } from "./stages/shell";
import { startAgentAccess, startSchedules } from "./stages/starters";
import { startStores } from "./stages/stores";

/** Each stage takes what the earlier ones made, and returns what it adds. */
const stages = <Made extends object>(made: Made) => ({
  made,
  add: <Added extends object>(start: (earlier: Made) => Added) => stages({ ...made, ...start(made) }),
});

/** Creates every service once, from the ground up. They are cleaned up in the same order. */
export const startServices = (surroundings: Surroundings) =>
  stages(surroundings)
    .add(startShell)
    .add(startCloud)
    .add(startMedia)
    .add(startAnalysis)
    .add(startQuickCut)
    .add(startStores)
    .add(startAgent)
    .add(startBrowser)
    .add(startPlugins)
    .add(startAgentAccess)
    .add(startChatBots)
    .add(startSchedules).made;
