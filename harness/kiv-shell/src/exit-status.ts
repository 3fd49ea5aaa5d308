export interface ExitStatus {
  readonly exitCode: number | null;
  readonly signal: string | null;
}

const STATUS_LINE = /(?:^|\n)\[(?:exit code: (?<exitCode>-?\d+)|killed by signal: (?<signal>\w+))\]$/;

/** The line that tells a model how a command ended. Nothing for success. */
export function exitStatusLine({ exitCode, signal }: ExitStatus): string | undefined {
  if (signal !== null) return `[killed by signal: ${signal}]`;
  return exitCode === 0 || exitCode === null ? undefined : `[exit code: ${exitCode}]`;
}

/** Takes that line off the text that the model got. */
export function parseExitStatus(text: string): ExitStatus & { readonly output: string } {
  const found = STATUS_LINE.exec(text);
  if (!found) return { output: text, exitCode: 0, signal: null };
  const { exitCode, signal = null } = found.groups ?? {};
  return {
    output: text.slice(0, found.index),
    exitCode: exitCode === undefined ? null : Number(exitCode),
    signal,
  };
}
