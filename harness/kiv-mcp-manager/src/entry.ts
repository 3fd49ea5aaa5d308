/*
 * Defines how a configured MCP server looks, checks it beyond its schema, and turns it into the
 * client's settings.
 */
import {
  type ClientConfig,
  CREDENTIAL_TEMPLATE,
  mapTransportTexts,
  serverFields,
  validateServer,
} from "@quorvane-ai/kiv-mcp-client/config";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

/** Short enough to leave room for the tool in a public tool name. */
const SERVER_NAME = /^[A-Za-z0-9_-]{1,32}$/;

export const Entry = Schema.object({ ...serverFields, enabled: Schema.boolean().default(true) }).required();

export type ServerEntry = Resolved<typeof Entry>;
export type ServerEntryInput = Pick<ServerEntry, "transport"> & Partial<ServerEntry>;

export function validateEntry(name: string, entry: ServerEntry): void {
  if (!SERVER_NAME.test(name)) {
    throw new Error(`mcp-manager: server name "${name}" must be 1 to 32 letters, digits, "_" or "-"`);
  }
  validateServer(entry, `servers.${name}`);
  // Used only to visit the texts with their places; the mapped result is dropped.
  mapTransportTexts(entry, `servers.${name}`, (text, where) => {
    // Well-formed templates are taken out first, so an opening that remains belongs to a malformed
    // one, such as "${credential:A-B}".
    if (!text.replace(CREDENTIAL_TEMPLATE, "").includes("${credential:")) return text;
    throw new Error(`${where}: a template is written \${credential:NAME}, with letters, digits and "_" in the name`);
  });
}

/**
 * Drops the enabled flag, which is not a client setting. The clone keeps the client from sharing
 * nested objects with the entry.
 */
export function toClientConfig(serverName: string, { enabled: _, ...settings }: ServerEntry): ClientConfig {
  return { ...structuredClone(settings), serverName, failOnStartupError: false, expandTemplates: true };
}
