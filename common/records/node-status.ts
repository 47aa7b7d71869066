/** What the node shows is still being made. */
export const isRunning = ({ status }: { status?: string }) => status === "queued" || status === "generating";

/** There is nothing to be seen or heard of it yet, and there will be. */
export const isComing = (node: { src?: string; status?: string }) => !node.src && isRunning(node);
