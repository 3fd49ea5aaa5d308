/*
 * Turns a failed start into two outputs: the short message on the terminal, and a dump of the
 * error with its surroundings in a new log file under the home. The dump is redacted once as a
 * finished text, so the file and the terminal fallback carry the same report.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { inspect } from "node:util";

export interface StartupReportContext {
  readonly version: string;
  readonly profile: string;
  readonly home: string;
  /** Takes secrets out of a text. */
  readonly redact?: (text: string) => string;
}

const WARNING =
  "WARNING: Raw diagnostics may contain configuration or credential values from plugin errors. Review before sharing.";

/** Tells why a start failed: in short on the terminal, and in full in a file of its owner's. */
export async function reportStartupFailure(
  error: Error,
  { version, profile, home, redact = (text) => text }: StartupReportContext,
  write: (text: string) => void = (text) => process.stderr.write(text),
): Promise<void> {
  const timestamp = new Date().toISOString();
  const { platform, arch, version: nodeVersion } = process;
  const record = { timestamp, kivVersion: version, nodeVersion, platform, arch, profile, error };
  const report = redact(`${WARNING}\n\n${dump(record)}\n`);
  write(`${redact(error.message)}\n`);
  const directory = join(home, "logs");
  // Windows allows no colons in file names, so 10:15:30 becomes 10-15-30. The random id keeps
  // apart two failures of the same millisecond.
  const file = join(directory, `startup-${timestamp.replaceAll(":", "-")}-${randomUUID()}.log`);
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    await writeFile(file, report, { flag: "wx", mode: 0o600 });
    write(`\nFull diagnostics: ${file}\n`);
  } catch (failure) {
    write(`\nkiv: warning: could not write startup diagnostics: ${String(failure)}\nFull diagnostics:\n${report}`);
  }
}

/**
 * With showHidden, non-enumerable properties such as an error's stack are printed too, and
 * accessors are not run because getters is false.
 */
function dump(record: object): string {
  return inspect(record, {
    depth: Infinity,
    maxArrayLength: Infinity,
    maxStringLength: Infinity,
    showHidden: true,
    customInspect: false,
    getters: false,
    colors: false,
  });
}
