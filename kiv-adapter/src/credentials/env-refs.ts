import { HarnessError } from "@quorvane-ai/kiv-error";

/** Named secrets, such as API keys. */
export interface ReferenceSource {
  resolve(name: string): { value: string; source: string } | undefined;
  describe(name: string): { configured: boolean; source?: string; writable: boolean };
  set?(name: string, value: string): void;
  unset?(name: string): void;
}

/** With these, a plugin or a tool could read every record of the server, or every connection. */
const SERVER_KEYS: ReadonlySet<string> = new Set([
  "PLENVARO_SESSION_KEY",
  "PLENVARO_SECRETS_KEY",
  "REVEV_CONNECT_ENCRYPTION_KEY",
  "REVEV_CONNECT_ADMIN_TOKEN",
]);

/** The launch environment, and behind it a table that lives as long as the process. */
export function envRefSource(
  table: Readonly<Record<string, string>> = {},
  env: Readonly<Record<string, string | undefined>> = process.env,
): Required<ReferenceSource> {
  const own = new Map(Object.entries(table));
  const launched = (name: string): string | undefined =>
    (!SERVER_KEYS.has(name) && Object.hasOwn(env, name) && env[name]) || undefined;
  const assertOwn = (name: string, what: string): void => {
    if (SERVER_KEYS.has(name)) throw new HarnessError(`凭据 ${name} 是服务器自己的，${what}`, "read_only");
    if (launched(name) === undefined) return;
    throw new HarnessError(`凭据 ${name} 由启动环境提供，${what}（先在 shell 里清掉它）`, "read_only");
  };
  const resolve = (name: string) => {
    const [value, source] = launched(name) === undefined ? [own.get(name), "store"] : [launched(name), "env"];
    return value ? { value, source } : undefined;
  };
  return {
    resolve,
    describe(name) {
      const source = resolve(name)?.source;
      const writable = launched(name) === undefined && !SERVER_KEYS.has(name);
      return { configured: source !== undefined, ...(source !== undefined && { source }), writable };
    },
    set(name, value) {
      assertOwn(name, "改不了");
      own.set(name, value);
    },
    unset(name) {
      assertOwn(name, "删不掉");
      own.delete(name);
    },
  };
}
