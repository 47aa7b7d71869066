/** What the node shows is still being made. */
export const isRunning = ({ status }: { status?: string }) => status === "queued" || status === "generating";
