/*
 * Builds the gateway's parts around one shared store, joins their route tables into one HTTP
 * server and returns a handle to reach, steer and stop it. Parts receive what they depend on as
 * arguments, so the order of creation matters: tasks needs the workers, videos needs tasks, and
 * control comes last. Once the server runs, refunds for abandoned work go first, then the state is
 * saved and the tasks resume.
 */
import { createAccounts } from "./accounts";
import { createAudio, createSpeaker } from "./audio";
import { createBots } from "./bots";
import { QQ_SOCKET } from "./bots/qq";
import { createChat } from "./chat";
import { createEyes } from "./chat/eyes";
import { controlRoutes, createControl } from "./control";
import { createCreators } from "./creators";
import { createFaults } from "./faults";
import { createGateway } from "./gateway";
import { startHttp } from "./http";
import { createImages } from "./images";
import { createLedger } from "./ledger";
import { createLinks } from "./links";
import { createPay } from "./pay";
import { createRelay } from "./relay";
import { createSite } from "./site";
import { openStore } from "./store";
import { createTasks } from "./tasks";
import { createFilmer, createVideos } from "./videos";

interface Options {
  /** Accounts, keys, orders, tasks and results. */
  dir: string;
  /** Opens the control path to whoever knows it; without it there is none. */
  token?: string;
  say?(line: string): void;
  /** The program listens here and hands over what connects; else the gateway listens itself. */
  heldPort?: number;
}

export async function startGateway({ dir, token, say = () => undefined, heldPort }: Options) {
  // The parts change `store.state` in place and a save writes it whole, so they must share this
  // one object; a second store on the same folder would overwrite its changes.
  const store = openStore(dir);
  const accounts = createAccounts(store);
  const ledger = createLedger(store);
  const faults = createFaults();
  const relay = createRelay();
  const site = createSite({ store, accounts, ledger, relay, say });
  const pay = createPay({ store, accounts, ledger, say });
  const workers = { video: createFilmer(store), speech: createSpeaker(store) };
  const tasks = createTasks({ store, accounts, ledger, workers });
  const eyes = createEyes(store);
  const chat = createChat({ store, accounts, ledger, eyes });
  const creators = createCreators();
  const bots = createBots(say);
  const videos = createVideos({ accounts, tasks });
  const images = createImages({ store, accounts, ledger, eyes });
  const control = createControl({
    store,
    accounts,
    faults,
    site,
    pay,
    tasks,
    videos,
    images,
    chat,
    creators,
    bots,
  });

  // Of two tables with the same path, the one spread later wins. Without a token the last spread
  // adds nothing, though `control` is still returned to the caller.
  const server = await startHttp({
    port: store.state.port,
    heldPort,
    faults,
    // The whole `url` is compared, query included; whatever differs from QQ_SOCKET goes to the
    // relay.
    upgrade: (request, socket, head, origin) =>
      request.url === QQ_SOCKET
        ? bots.upgrade(request, socket, head)
        : relay.upgrade(request, socket, head, origin),
    otherSites: creators.serve,
    routes: {
      ...createGateway({ store, accounts }),
      ...images.routes,
      ...videos.routes,
      ...createAudio({ store, accounts, ledger, tasks }),
      ...createLinks({ store, accounts, ledger }),
      ...tasks.routes,
      ...chat.routes,
      ...site.routes,
      ...relay.routes,
      ...pay.routes,
      ...bots.routes,
      ...(token && controlRoutes(control, token)),
    },
  });
  // The next start passes this to `startHttp`, so it has to be set before the save below.
  store.state.port = server.port;
  ledger.refundAbandoned();
  store.save();
  tasks.resume();
  // Runs once per start; `unref` keeps the waiting timer from holding the process open.
  setTimeout(store.tidy, 30_000).unref();
  return {
    origin: server.origin,
    take: server.take,
    control,
    close() {
      relay.close();
      bots.drop();
      return server.close();
    },
  };
}
