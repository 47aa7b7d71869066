import type { ListenOptions, Server } from "node:net";

/** Answers the code of what went wrong; empty when the server listens. */
export const tryListen = (server: Server, where: ListenOptions) =>
  new Promise<string>((resolve) => {
    const settle = (problem: string) => {
      // A server that is tried again would otherwise collect what waits for each try.
      server.off("error", failed);
      server.off("listening", listens);
      resolve(problem);
    };
    const failed = (error: NodeJS.ErrnoException) => settle(error.code ?? error.message);
    const listens = () => settle("");
    server.once("error", failed);
    server.once("listening", listens);
    server.listen(where);
  });
