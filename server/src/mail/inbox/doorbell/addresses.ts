/**
 * Builds and reads the addresses of the doorbell, both its socket URL and its mail addresses, and
 * decodes the frames that the socket brings. Nothing here keeps state, and an unusable base URL,
 * frame or address gives undefined.
 */
export const DEFAULT_DOORBELL_DOMAIN = "doorbell.plenvaro.com";

const SOCKET_SCHEMES = new Map([
  ["https:", "wss:"],
  ["http:", "ws:"],
  ["wss:", "wss:"],
  ["ws:", "ws:"],
]);

export function doorbellConnectUrl(baseUrl: string, workspace_id: string): string | undefined {
  const url = URL.parse(baseUrl);
  const scheme = url && SOCKET_SCHEMES.get(url.protocol);
  // Only the scheme and the host of the base URL are kept, so a path in it is dropped.
  return scheme
    ? `${scheme}//${url.host}/v1/doorbell/connect?workspace=${encodeURIComponent(workspace_id)}`
    : undefined;
}

export function decodeWsMessage(message: string | ArrayBuffer | ArrayBufferView): unknown {
  const bytes = ArrayBuffer.isView(message)
    ? new Uint8Array(message.buffer, message.byteOffset, message.byteLength)
    : message;
  try {
    return JSON.parse(typeof bytes === "string" ? bytes : new TextDecoder().decode(bytes));
  } catch {
    // The next pull brings whatever it was meant to tell.
    return undefined;
  }
}

export function doorbellAddress(token: string, domain = DEFAULT_DOORBELL_DOMAIN): string {
  return `bell-${token}@${domain}`;
}

export function extractDoorbellTokenFromAddress(address: string, domain = DEFAULT_DOORBELL_DOMAIN): string | undefined {
  const [, token, at] = /^bell-([\da-f]{16,64})@([^@]+)$/.exec(address.trim().toLowerCase()) ?? [];
  // The address was lowered before the match, so the domain must be lower case to equal it.
  return at === domain ? token : undefined;
}
