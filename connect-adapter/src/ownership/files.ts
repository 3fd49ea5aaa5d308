export const CONNECT_OWNERS_FILE = "connect-owners.json";
/** Each brand has one. */
export const ADAPTER_STATE_FILE = "connect-state.json";
