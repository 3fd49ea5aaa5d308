/** The modes of what the backend creates. */
export const PRIVATE = { mode: 0o600, dirMode: 0o700 };
