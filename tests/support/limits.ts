/** A wait ends with its state. Its limit only has to outlast a busy machine, and to end what hangs. */
export const PATIENCE = 300_000;
/** A test has several waits. */
export const TEST_LIMIT = 900_000;
