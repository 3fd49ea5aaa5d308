/**
 * The bare tool names, without the prefix that a call may carry.
 */
export const OWNER_POSITIONS_TOOL = "list_positions";
export const OWNER_CONNECTIONS_TOOL = "list_connections";
