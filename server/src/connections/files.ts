import { ADAPTER_STATE_FILE, CONNECT_OWNERS_FILE } from "@plenvaro/connect-adapter/files";

export { ADAPTER_STATE_FILE, CONNECT_OWNERS_FILE };
export const CONNECTIONS_FILE = "connections.json";
export const PERSONAL_CONNECTIONS_FILE = "personal-connections.json";
/** Names a JSON file with the Google clients that came with the installation. */
export const GOOGLE_CLIENTS_ENV = "PLENVARO_GOOGLE_CLIENTS_FILE";
export const MCP_SERVERS_FILE = "mcp-servers.json";
