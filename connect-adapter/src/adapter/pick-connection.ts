import { parseBrandConnectionName } from "../ownership/brand-names.ts";

/** A connection as the runtime lists it. */
export interface RuntimeConnection {
  id: string;
  service: string;
  /** Unique in its service. */
  connectionName: string;
  default?: boolean;
  /** False when the provider no longer takes its credentials. */
  configured?: boolean;
  profile?: { accountId?: string; displayName?: string; grantedScopes?: string[] };
}

/**
 * The connection that is meant by an id, an upstream name or an alias. An id counts whatever its service is, so that the
 * caller can say what is wrong with it. `branded` says that the list holds one brand's connections only.
 */
export function pickConnection(
  list: readonly RuntimeConnection[],
  service: string,
  requested: string | undefined,
  branded: boolean,
  aliasOf: (connection: RuntimeConnection) => string | undefined,
): RuntimeConnection | undefined {
  const ofService = list.filter((connection) => connection.service === service);
  if (requested === undefined) {
    return ofService.find((connection) => connection.default) ?? (branded ? ofService[0] : undefined);
  }
  return (
    list.find(({ id }) => id === requested) ??
    ofService.find(({ connectionName }) => connectionName === requested) ??
    ofService.find((connection) => aliasOf(connection) === requested) ??
    (branded
      ? ofService.find(({ connectionName }) => parseBrandConnectionName(connectionName)?.alias === requested)
      : undefined)
  );
}
