/**
 * What went wrong, in the server's own words where it gave any: the IMAP library's message is only "Command failed", and that of
 * a refused connection can be empty. Some servers quote the login that they refuse, so the password is taken out.
 */
export function failureText(error: unknown, password?: string): string {
  const text = error instanceof Error ? describe(error) : String(error);
  return password ? text.replaceAll(password, "***") : text;
}

function describe(error: Error & { code?: unknown; serverResponseCode?: unknown; responseText?: unknown }): string {
  const systemCode = typeof error.code === "string" && /^[A-Z_]+$/.test(error.code) ? error.code : undefined;
  const additions = [error.serverResponseCode, error.responseText, systemCode].filter(
    (part) => typeof part === "string" && !error.message.includes(part),
  );
  return [error.message, ...additions].join(" ").trim() || error.name;
}
