import { realpath } from "node:fs/promises";
import { delimiter, isAbsolute } from "node:path";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { isLexicallyUnder } from "@quorvane-ai/kiv-sandbox-policy";
import type { ShellExecutor } from "@quorvane-ai/kiv-shell";
import type { Context } from "@quorvane-ai/trellon";

const FORMATS = {
  sessionName: "#{session_name}",
  windowIndex: "#{window_index}",
  windowName: "#{window_name}",
  paneIndex: "#{pane_index}",
  paneId: "#{pane_id}",
  windowActive: "#{window_active}",
  paneActive: "#{pane_active}",
  windowLayout: "#{window_layout}",
} as const;

/** Printable, because tmux rewrites control characters in its output. */
const SEPARATOR = "|:kiv:|";

/** Each as tmux prints it. */
export type TmuxLocation = Readonly<Record<keyof typeof FORMATS, string>>;

export interface TmuxQuery {
  readonly processId: number;
  /** Where agents can write. No program is taken from there. */
  readonly writableRoots: readonly string[];
  readonly timeoutMs: number;
  readonly signal: AbortSignal;
}

/** Where a process is, if it runs in the very pane that `TMUX_PANE` names. */
export async function queryTmuxLocation(
  bash: ShellExecutor,
  logger: Context["logger"],
  { processId, writableRoots, timeoutMs, signal }: TmuxQuery,
): Promise<TmuxLocation | undefined> {
  try {
    const spec = bash.resolve({
      command: locationScript(processId),
      workdir: "/",
      env: { PATH: await searchPathOutside(writableRoots) },
      // A sandbox hides both the harness's process and the socket of tmux.
      sandboxPolicy: { mode: "danger-full-access", workspaceRoot: "/" },
      timeoutMs,
      signal,
    });
    const { exitCode, stdout, timedOut } = await (await bash.execute(spec)).result();
    if (timedOut) throw new Error(`no answer within ${timeoutMs} ms`);
    return exitCode === 0 ? parseLocation(stdout.text) : undefined;
  } catch (error) {
    logger.warn("%s", `tmux location query failed: ${errorChain(error)}; injecting no location this turn`);
    return undefined;
  }
}

/** `TMUX_PANE` is inherited by whatever is started from a pane, such as an editor: the terminal tells them apart. */
function locationScript(processId: number): string {
  return [
    '[ -n "$TMUX_PANE" ] || exit 1',
    `own=$(ps -o tty= -p ${processId} | tr -d ' ')`,
    `pane=$(tmux display-message -p -t "$TMUX_PANE" '#{pane_tty}') || exit 1`,
    '[ -n "$own" ] && [ "$pane" = "/dev/$own" ] || exit 1',
    `tmux -u display-message -p -t "$TMUX_PANE" '${Object.values(FORMATS).join(SEPARATOR)}'`,
  ].join("\n");
}

/** The script isn't confined, so a `ps` that an agent has put into its project's `bin` must not be the one that runs. */
async function searchPathOutside(roots: readonly string[]): Promise<string> {
  const searchPath = await realDirectories((process.env["PATH"] ?? "").split(delimiter).filter(isAbsolute));
  const realRoots = await realDirectories(roots);
  return searchPath.filter((directory) => !realRoots.some((root) => isLexicallyUnder(directory, root))).join(delimiter);
}

/** With links followed. What can't be resolved holds no program, and is left out. */
async function realDirectories(paths: readonly string[]): Promise<string[]> {
  return (await Promise.all(paths.map((path) => realpath(path).catch(() => [])))).flat();
}

function parseLocation(output: string): TmuxLocation | undefined {
  const names = Object.keys(FORMATS);
  const fields = (output.split("\n")[0] ?? "").split(SEPARATOR);
  if (fields.length !== names.length) return undefined;
  const location = Object.fromEntries(names.map((field, place) => [field, fields[place]])) as TmuxLocation;
  return location.paneId === "" ? undefined : location;
}
