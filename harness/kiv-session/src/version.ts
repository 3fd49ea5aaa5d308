/** The version of the log format that this harness writes. */
export const SESSION_FORMAT_VERSION = 4;
