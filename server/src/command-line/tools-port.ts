/*
 * Serves the API's view of the command-line tools and lets it install them, sign in, cancel and
 * sign out. Each of these changes goes through `change`, which finds the tool, opens the command
 * line, acts on it and answers with a view read afterwards. `startJob` translates the job runner's
 * errors into those of the API.
 */
import { ApiError } from "@plenvaro/api";
import type { CliToolsPort, CliToolView } from "@plenvaro/api/routes/upkeep/command-line-tools";
import type { CommandLine } from "./command-line.ts";
import type { OpenCommandLine } from "./feature.ts";
import { CliRunnerError } from "./jobs/runner.ts";
import { CLI_TOOLS, type CliTool } from "./tools.ts";

export function createCliToolsPort(open: OpenCommandLine): CliToolsPort {
  const change = async (
    id: string,
    act: (commandLine: CommandLine, tool: CliTool) => unknown,
  ): Promise<CliToolView> => {
    // Checked before `open()`, so an unknown id is refused without opening the command line.
    const tool = CLI_TOOLS.find((known) => known.id === id);
    if (!tool) throw new ApiError("not_found", `没有这个命令行工具：${id}`);
    const commandLine = await open();
    // An act may be synchronous or a promise; both are awaited. Install and login only start a
    // job, so the view that follows can show it still in progress.
    await act(commandLine, tool);
    return viewOf(commandLine, tool);
  };
  return {
    async list() {
      const commandLine = await open();
      return Promise.all(CLI_TOOLS.map((tool) => viewOf(commandLine, tool)));
    },
    install: (id) => change(id, installCli),
    login: (id) => change(id, (commandLine, tool) => startJob(commandLine, tool, "login")),
    cancel: (id) => change(id, (commandLine) => commandLine.cancel(id)),
    logout: (id) => change(id, (commandLine) => commandLine.logout(id)),
  };
}

/** Begins to install a tool in the background. */
export function installCli(commandLine: CommandLine, tool: CliTool): void {
  startJob(commandLine, tool, "install");
}

function startJob(commandLine: CommandLine, tool: CliTool, action: "install" | "login"): void {
  try {
    commandLine.start(tool, action);
  } catch (error) {
    if (!(error instanceof CliRunnerError)) throw error;
    if (error.code === "conflict") {
      throw new ApiError("conflict", `正在装 / 登录 ${tool.name}，等它好了再点`, { cause: error });
    }
    // "unavailable" becomes `not_implemented`, and each remaining code except "conflict" becomes
    // `unsupported`, with the runner's own message.
    throw new ApiError(error.code === "unavailable" ? "not_implemented" : "unsupported", error.message, {
      cause: error,
    });
  }
}

async function viewOf(commandLine: CommandLine, tool: CliTool): Promise<CliToolView> {
  const { id, name, login_args = [] } = tool;
  const { installed, version, source } = await commandLine.probe(tool);
  const [logged_in_at, job] = [commandLine.loggedInAt(id), commandLine.job(id)];
  // Fields without a value are left out. `source` and `version` appear only for an installed tool,
  // and a tool without `login_args` gets `can_login: false`.
  return {
    id,
    name,
    installed,
    ...(installed && { source, version }),
    can_login: login_args.length > 0,
    ...(logged_in_at && { logged_in_at }),
    ...(job && { job }),
  };
}
