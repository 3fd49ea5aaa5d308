export const DEFAULT_CLOUD_BASE_URL = "https://cloud.plenvaro.invalid";

/** The demo's cloud answers inside the process, so no socket can be opened to it. */
export const CLOUD_STAND_IN_BASE_URL = "https://cloud.demo.plenvaro.invalid";

export function cloudBaseUrl(env: Readonly<Record<string, string | undefined>>): string {
  return withoutTrailingSlashes(env.PLENVARO_CLOUD_BASE_URL?.trim() || DEFAULT_CLOUD_BASE_URL);
}

/** Where a WebSocket to the cloud goes. A base that isn't HTTP stays as it is. */
export function socketBaseOf(cloudBase: string): string {
  return withoutTrailingSlashes(cloudBase).replace(/^http(s?):\/\//, "ws$1://");
}

export function withoutTrailingSlashes(address: string): string {
  return address.replace(/(?<!\/)\/+$/, "");
}
