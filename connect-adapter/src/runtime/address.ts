/** Names a runtime that somebody else runs. */
export const CONNECT_URL_ENV = "PLENVARO_CONNECT_URL";
/** "1": the desktop shell keeps the installed runtime running, and gave the server the two secrets. */
export const LOCAL_RUNTIME_ENV = "PLENVARO_LOCAL_CONNECT_RUNTIME";
export const DEFAULT_CONNECT_PORT = 7791;
export const DEFAULT_CONNECT_URL = `http://127.0.0.1:${DEFAULT_CONNECT_PORT}`;

/** Where the server finds the runtime. */
export function connectBaseUrl(env: Readonly<Record<string, string | undefined>>): string {
  const raw = env[CONNECT_URL_ENV]?.trim();
  if (!raw) return DEFAULT_CONNECT_URL;
  const url = URL.parse(raw);
  if (!url) throw new Error(`${CONNECT_URL_ENV} 不是合法 URL：${raw}`);
  if (url.protocol !== "http:" && url.protocol !== "https:") {
    throw new Error(`${CONNECT_URL_ENV} 只能是 http / https：${raw}`);
  }
  return url.origin + url.pathname.replace(/\/+$/, "");
}
