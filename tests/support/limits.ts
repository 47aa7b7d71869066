/**
 * A wait ends with its state. Its limit only has to end what hangs, such as a wrong selector, and to outlast a busy
 * machine: `build/test.mjs`, which runs everything at once, sets a longer one, in seconds.
 */
export const PATIENCE = 1000 * (Number(process.env.KELVO_TEST_PATIENCE) || 30);
/** A test has several waits. */
export const TEST_LIMIT = 900_000;
