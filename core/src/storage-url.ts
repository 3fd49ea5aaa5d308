/*
 * Turns a storage URL into an open driver, or into a text that can be shown. Both ways first
 * settle the dialect from the scheme, which throws for an unsupported one before anything is
 * opened; SQLite URLs are then cut down to a path.
 */
import { fileURLToPath } from "node:url";
import { openPostgresDriver, type PostgresDriverOptions } from "./postgres-driver.ts";
import type { SqlDialect, SqlDriver } from "./sql-driver.ts";
import { SqlDriverError } from "./sql-error.ts";
import { openSqliteDriver } from "./sqlite-driver.ts";
import { hasBrokenLogin } from "./url-login.ts";

export interface DriverOptions extends Pick<PostgresDriverOptions, "url" | "schema" | "max" | "ssl"> {
  fullSync?: boolean;
}

export function dialectOf(url: string): SqlDialect {
  if (/^postgres(?:ql)?:\/\//i.test(url)) return "postgres";
  const scheme = /^([a-z][a-z0-9+.-]*):\/\//i.exec(url)?.[1];
  if (scheme === undefined || /^(?:sqlite|file)$/i.test(scheme)) return "sqlite";
  throw new SqlDriverError(`unsupported storage url scheme: ${scheme}`, "invalid_input");
}

export async function openDriver({ url, fullSync, ...postgresOptions }: DriverOptions): Promise<SqlDriver> {
  return dialectOf(url) === "postgres"
    ? openPostgresDriver({ url, ...postgresOptions })
    : openSqliteDriver({ path: sqlitePathOf(url), fullSync });
}

/** Where the data is stored, as it can be shown: without the name and the password of the login. */
export function describeUrl(url: string): { dialect: SqlDialect; display: string } {
  const dialect = dialectOf(url);
  if (dialect === "sqlite") return { dialect, display: sqlitePathOf(url) };
  // What can't be parsed reliably is not quoted at all, since a part of the login could show up in
  // it.
  if (!URL.canParse(url) || hasBrokenLogin(url)) return { dialect, display: "postgres" };
  const { hostname, port, pathname } = new URL(url);
  return { dialect, display: `${hostname}:${port || "5432"}/${pathname.slice(1)}` };
}

/** The file of "sqlite:data.db", "sqlite:///srv/data.db", "file:///srv/data.db" or a plain path. */
function sqlitePathOf(url: string): string {
  if (/^file:\/\/\//i.test(url)) return fileURLToPath(url);
  const path = url.replace(/^(?:sqlite|file):/i, "");
  return path.startsWith("//") ? path.slice(2) : path;
}
