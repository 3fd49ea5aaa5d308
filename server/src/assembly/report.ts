import { inspect } from "node:util";
import { defaultLogRedactor } from "@plenvaro/contracts";

/** The trace and the causes, for whoever runs the server. A library's error may quote a credential. */
export function reportToStandardError(what: string, error: unknown): void {
  const text = typeof error === "string" ? error : inspect(error);
  process.stderr.write(`[plenvaro] ${what}: ${defaultLogRedactor(text)}\n`);
}
