/** A brand that was verified and waits for the next start. */
export const ARRIVAL_DIRECTORY = "brand-import";
/** In the server's own secrets: that brand's credentials, until then. */
export const ARRIVING_SECRETS_ID = "brand-import";
