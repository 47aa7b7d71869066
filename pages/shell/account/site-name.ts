/** What the account site and its gateway are called in sentences. */
export const SITE_NAME = "Kelvo";
