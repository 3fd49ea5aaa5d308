const NAME = /^[A-Za-z][A-Za-z0-9_.-]*$/;

/** Names become parts of endpoints such as "session/rename", and thereby of web addresses. */
export function assertName(kind: string, name: string): void {
  if (NAME.test(name)) return;
  throw new TypeError(
    `rendix-protocol: ${kind} ${JSON.stringify(name)} must be a letter followed by letters, digits, "_", "." or "-"`,
  );
}
