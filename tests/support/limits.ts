/**
 * A wait ends with its state. Its limit only has to outlast a busy machine, and to end what hangs. Whoever writes a test
 * sets a shorter one, in seconds: a wrong selector waits for all of it.
 */
export const PATIENCE = 1000 * (Number(process.env.KELVO_TEST_PATIENCE) || 300);
/** A test has several waits. */
export const TEST_LIMIT = 900_000;
